/*
 * Starts real processes that differ from a leftover in one respect each, lets endLeftovers() loose
 * on them and reads from their exit status who was ended and how. The processes are copies of the
 * shell under other names, which wait for a line of input.
 */
#include "platform/leftovers.h"

#include <gtest/gtest.h>

#include "base/process.h"
#include "fakes/folder.h"
#include "fakes/patience.h"

namespace pelora::platform {
namespace {

// A program of that name which runs until somebody ends it.
std::unique_ptr<Child> start(const fs::path& file, std::vector<std::string> arguments, const char* script = "") {
  fs::create_directories(file.parent_path());
  if (!fs::exists(file)) fs::copy_file("/bin/sh", file);
  // The shell takes "name" as $0 and the rest as its parameters, so "--mode daemon" shows in the
  // command line without any effect. The echo comes after the script, so once output arrives, a
  // trap is already set.
  std::vector<std::string> all{"-c", std::string(script) + " echo; read line", "name"};
  all.insert(all.end(), arguments.begin(), arguments.end());
  Context running;
  auto onOutput = [running](const Context&, std::string_view) { running.cancel(); };
  auto child = Child::start({file, all, {}, {}}, {.output = onOutput, .errorOutput = {}});
  EXPECT_TRUE(child);
  running.awaitEnd(fakes::patience());
  return std::move(*child);
}

std::string endOf(Child& child) {
  (void)child.write(Context(), "\n");  // lets it end by itself if nobody has ended it
  return child.wait(fakes::patience())->text();
}

TEST(Leftovers, EndsOnlyWhatThisInstallationHasLeftBehind) {
  fakes::Folder folder;
  auto bridge = folder.path() / "pelora-bridge", models = folder.path() / "llama";
  auto daemon = start(bridge, {"--mode", "daemon"});
  auto stdio = start(bridge, {"--mode", "stdio"});
  auto stranger = start(folder.path() / "elsewhere" / "pelora-bridge", {"--mode", "daemon"});
  auto server = start(models / "bin" / "llama-server", {}, "trap '' TERM;");
  auto tool = start(models / "bin" / "llama-tool", {});
  fs::remove(bridge);  // an update may have replaced it

  // The daemon ends at the first signal. The server ignores that one and has to be killed after
  // the 100 ms. The others differ in arguments, folder or file name, so they live on until endOf()
  // sends them a line.
  endLeftovers(Context(), {{bridge, "", {"--mode", "daemon"}}, {models, "llama-server", {}}}, 100ms);
  EXPECT_EQ(endOf(*daemon), "signal: terminated");
  EXPECT_EQ(endOf(*server), "signal: killed");
  for (auto* child : {&stdio, &stranger, &tool}) EXPECT_EQ(endOf(**child), "exit status 0");
}

}  // namespace
}  // namespace pelora::platform
