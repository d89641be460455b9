#include "agents/cli/opencode_server.h"

#include <gtest/gtest.h>

#include "agents/machine.h"
#include "fakes/model_file.h"
#include "http/client.h"

namespace pelora::agents {
namespace {

class OpenCodeServer : public testing::Test, public Machine {
 protected:
  OpenCodeServer() { fs::create_directories(home() / "path"); }
  // Any server will do that takes a port.
  void install() { fs::create_symlink(fakes::modelServers / "llama-server", home() / "path/opencode"); }
  ManagedOpenCodeServer::Options options() {
    return {.executable = resolveManagedCLIExecutable(launcher, patience, "opencode"),
            .folder = home(),
            .log = [](std::string_view) {}};
  }
};

TEST_F(OpenCodeServer, IsSharedAndReplacedWhenItHasDied) {
  EXPECT_EQ(ManagedOpenCodeServer(launcher, options()).ensure(patience).error().text(),
            "managed OpenCode binary is unavailable");
  install();
  ManagedOpenCodeServer server(launcher, options());
  auto address = server.ensure(patience).value();
  EXPECT_EQ(server.ensure(patience).value(), address);
  (void)http::fetch(patience, {.url = address + "/crash"});
  auto next = server.ensure(patience).value();
  EXPECT_NE(next, address);
  server.stop();
  EXPECT_FALSE(http::fetch(patience, {.url = next}));
}

TEST_F(OpenCodeServer, RestsWhenNobodyNeedsIt) {
  install();
  ManagedOpenCodeServer server(launcher, options());
  std::atomic<bool> isUnused = false;
  std::atomic<int> looks = 0;
  server.restWhen([&] { return ++looks, isUnused.load(); }, 20ms);
  auto address = server.ensure(patience).value();
  while (looks < 2) ASSERT_TRUE(patience.sleep(1ms));
  EXPECT_TRUE(http::fetch(patience, {.url = address + "/health"})) << "a turn runs";
  isUnused = true;
  while (http::fetch(patience, {.url = address + "/health"})) ASSERT_TRUE(patience.sleep(1ms));
  EXPECT_NE(server.ensure(patience).value(), address);
}

TEST_F(OpenCodeServer, RestsSoonWhenItHasOnlyToldItsModels) {
  install();
  ManagedOpenCodeServer server(launcher, options());
  std::atomic<bool> isUnused = true;
  std::atomic<int> looks = 0;
  server.restWhen([&] { return ++looks, isUnused.load(); }, 1h, 20ms);
  auto address = server.ensure(patience).value();
  while (http::fetch(patience, {.url = address + "/health"})) ASSERT_TRUE(patience.sleep(1ms));

  isUnused = false;
  address = server.ensure(patience).value();
  server.endLeftCommands();  // after a turn
  isUnused = true;
  for (int before = looks; looks < before + 2;) ASSERT_TRUE(patience.sleep(1ms));
  EXPECT_TRUE(http::fetch(patience, {.url = address + "/health"}));
}

TEST_F(OpenCodeServer, IsLeftToTheNextCallerByOneInAHurry) {
  program(
      "path/opencode",
      fmt::format(
          "echo x >> \"$HOME/starts\"; until [ -e \"$HOME/go\" ]; do sleep 0.01; done; exec \"{}/llama-server\" \"$@\"",
          fakes::modelServers.string()));
  ManagedOpenCodeServer server(launcher, options());
  EXPECT_TRUE(server.ensure(patience.within(100ms)).error().is(errors::timedOut));
  program("go", "");
  EXPECT_TRUE(server.ensure(patience));
  EXPECT_EQ(files::read(home() / "starts").value(), "x\n");
}

TEST_F(OpenCodeServer, EndsWhatAgentsHaveLeftInTheBackgroundAndNotItsOwnHelpers) {
  program("path/opencode", fmt::format(R"((setsid sleep 600 & echo $! > "$HOME/left")
                                          sleep 600 & echo $! > "$HOME/helper"
                                          exec "{}/llama-server" "$@")",
                                       fakes::modelServers.string()));
  auto process = [&](const char* name) {
    return text::toNumber<pid_t>(text::trim(files::read(home() / name).value())).value();
  };
  ManagedOpenCodeServer server(launcher, options());
  ASSERT_TRUE(server.ensure(patience));
  server.endLeftCommands();
  auto runs = [&](const char* name) {
    return files::read(fmt::format("/proc/{}/cmdline", process(name))).value_or("") != "";
  };
  EXPECT_FALSE(runs("left"));
  EXPECT_TRUE(runs("helper"));
  server.stop();
  EXPECT_FALSE(runs("helper"));
}

TEST_F(OpenCodeServer, FailsAtOnceWhenItOrTheBridgeEndsWhileItStarts) {
  program("path/opencode", "exit 1");
  ManagedOpenCodeServer broken(launcher, options());
  EXPECT_EQ(broken.ensure(patience).error().text(), "opencode did not become ready: the OpenCode server has ended");

  program("path/opencode", "touch \"$HOME/started\"; exec sleep 100");
  ManagedOpenCodeServer slow(launcher, options());
  Tasks others;
  ASSERT_TRUE(others.start("end", [&](const Context&) {
    while (!fs::exists(home() / "started")) (void)patience.sleep(1ms);
    launcher.bridge().context().cancel();
  }));
  EXPECT_TRUE(slow.ensure(patience).error().is(errors::cancelled));
}

}  // namespace
}  // namespace pelora::agents
