#include "agents/cli/agent_executables.h"

#include <gtest/gtest.h>

#include "agents/cli/claude_program_cache.h"
#include "agents/machine.h"
#include "base/crypto.h"
#include "base/gzip.h"
#include "base/secrets.h"

namespace pelora::agents {
namespace {

class Executables : public testing::Test, public Machine {
 protected:
  // A Claude that comes packed with the application.
  void ship(const std::string& content, const std::string& checksum) {
    // The checksum is that of the unpacked content and is passed separately, so that a test can
    // ship one that doesn't fit.
    std::string packed;
    Gzip packer(Gzip::Way::pack, [&](std::string_view piece) -> Result<> {
      packed += piece;
      return {};
    });
    ASSERT_TRUE(packer.add(content) && packer.finish());
    ASSERT_TRUE(files::makeFolders(home() / "app/claude-cli"));
    ASSERT_TRUE(files::replace(home() / "app/claude-cli/claude.gz", packed));
    ASSERT_TRUE(files::replace(home() / "app/claude-cli/claude.sha256", checksum + "\n"));
  }

  const fs::path helper = program("app/claude-helper/helper.mjs", "");
  fakes::Variable cache{"PELORA_CLAUDE_CLI_CACHE_DIR", home() / "cache"};
};

TEST_F(Executables, UnpacksTheClaudeThatIsShippedAndMendsADamagedOne) {
  // Nothing is shipped yet, which is a success with an empty path and not an error.
  EXPECT_EQ(materializeManagedClaudeCLI(patience, helper).value(), "");
  auto sum = toHex(sha256("program"));
  ship("program", sum);
  auto program = home() / "cache" / sum / "claude";
  // The first round unpacks and then damages the result; the second must notice that and restore
  // both content and mode.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(materializeManagedClaudeCLI(patience, helper).value(), program);
    EXPECT_EQ(files::read(program).value(), "program");
    EXPECT_EQ(fakes::modeOf(program), 0700);
    ASSERT_TRUE(files::replace(program, "damaged"));
  }

  // With 63 digits this can't be a SHA-256, so it is refused for its form. The next one has all 64
  // but a wrong first digit, so it fails the comparison with the content.
  ship("another", sum.substr(1));
  EXPECT_EQ(materializeManagedClaudeCLI(patience, helper).error().text(), "invalid managed Claude CLI checksum");
  sum[0] = sum[0] == '0' ? '1' : '0';
  ship("another", sum);
  EXPECT_EQ(materializeManagedClaudeCLI(patience, helper).error().text(), "managed Claude CLI checksum mismatch");
  // The folder for the wrong sum has been made, but no unpacked program may stay in it.
  EXPECT_TRUE(fs::is_empty(home() / "cache" / sum));
}

TEST_F(Executables, FindTheHelperBesideTheBridge) {
  fakes::Variable unset{"PELORA_CLAUDE_HELPER_DIR", ""};
  // These files lie beside the running test program and not in the fake home, so the test has to
  // remove them itself.
  auto resources = files::ownProgram().parent_path() / "resources", beside = resources / "claude-helper/helper.mjs";
  ASSERT_TRUE(files::makeFolders(beside.parent_path()));
  ASSERT_TRUE(files::replace(beside, ""));
  EXPECT_EQ(resolveManagedClaudeHelper(), beside);
  fs::remove_all(resources);
  EXPECT_EQ(resolveManagedClaudeHelper(), "");
}

TEST_F(Executables, TellTheHelperWhichClaudeToStart) {
  program("path/node", "echo \"$1 $PELORA_CLAUDE_CLI_PATH $PWD\"");
  program("path/claude", "");
  auto said = [&] {
    auto claude = resolveManagedCLIExecutable(launcher, patience, "claude");
    auto command = managedClaudeHelperCommand(launcher, patience, claude, helper, home());
    return run(patience, command.value()).output;
  };
  // The two blanks surround an empty PELORA_CLAUDE_CLI_PATH: a path is passed on when the user's
  // settings name one, as below.
  EXPECT_EQ(said(), fmt::format("{}  {}\n", helper.string(), home().string()));  // finds the one on the path
  auto named = program("my-claude", "");
  ASSERT_TRUE(bridge->device().storeDevEnvironment({.target = "host", .claudePath = named}));
  EXPECT_EQ(said(), fmt::format("{} {} {}\n", helper.string(), named.string(), home().string()));
}

}  // namespace
}  // namespace pelora::agents
