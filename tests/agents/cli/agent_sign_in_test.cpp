#include "agents/cli/agent_sign_in.h"

#include "agents/adapters/coding_agent.h"
#include "agents/machine.h"

namespace pelora::agents {
namespace {

TEST(AgentSignIn, IsKnownToTheProgramOrStandsInAFile) {
  Machine machine;
  auto signedIn = [&](std::string_view agent) { return cliSignedIn(machine.launcher, machine.patience, agent); };
  // Emptied so that a token in the environment of whoever runs the tests can't count as a sign-in.
  fakes::Variable token("CLAUDE_CODE_OAUTH_TOKEN", ""), key("CODEX_API_KEY", "");
  // Succeeds for exactly these arguments and while ~/in exists, so creating and removing that file
  // signs the user in and out.
  machine.program("path/claude", "[ \"$1 $2\" = 'auth status' ] && [ -e ~/in ]");
  machine.program("path/codex", "[ \"$1 $2\" = 'login status' ] && [ -e ~/in ]");
  machine.program("path/cursor-agent", "[ \"$1\" = status ]");
  EXPECT_FALSE(signedIn("claude"));
  EXPECT_FALSE(signedIn("codex"));
  EXPECT_TRUE(signedIn(" Cursor "));
  EXPECT_FALSE(signedIn("gemini"));

  ASSERT_TRUE(files::create(machine.home() / "in", ""));
  EXPECT_TRUE(signedIn("claude"));
  EXPECT_TRUE(signedIn("codex"));

  ASSERT_TRUE(files::remove(machine.home() / "in"));
  ASSERT_TRUE(files::makeFolders(machine.home() / ".claude"));
  ASSERT_TRUE(files::create(machine.home() / ".claude/.credentials.json", R"({"claudeAiOauth":{"accessToken":"t"}})"));
  // The program now denies it, as ~/in is gone, but the credentials file is enough.
  EXPECT_TRUE(signedIn("claude"));
  // With another folder for Claude's files, the credentials in ~/.claude no longer count.
  machine.claudeHome.set(machine.home() / "elsewhere");
  EXPECT_FALSE(signedIn("claude"));
}

TEST(AgentSignIn, OfClaudeMayHaveExpired) {
  Machine machine;
  fakes::Variable token("CLAUDE_CODE_OAUTH_TOKEN", "");
  auto file = machine.home() / ".claude/.credentials.json";
  ASSERT_TRUE(files::makeFolders(file.parent_path()));
  // Gives milliseconds since the epoch, the unit of expiresAt; a negative time lies in the past.
  auto in = [](Duration time) {
    auto then = std::chrono::system_clock::now().time_since_epoch() + time;
    return std::int64_t(std::chrono::duration_cast<std::chrono::milliseconds>(then).count());
  };
  for (auto [expiresAt, expired] : {std::pair(in(-1h), true), std::pair(in(1h), false)}) {
    ASSERT_TRUE(
        files::replace(file, fmt::format(R"({{"claudeAiOauth":{{"accessToken":"t","expiresAt":{}}}}})", expiresAt)));
    EXPECT_EQ(codingAgent("claude").signInTrouble().has_value(), expired) << expiresAt;
  }
  // One millisecond after the epoch has long expired, yet a token in the environment outweighs the
  // file.
  ASSERT_TRUE(files::replace(file, R"({"claudeAiOauth":{"accessToken":"t","expiresAt":1}})"));
  token.set("t");
  EXPECT_FALSE(codingAgent("claude").signInTrouble());

  token.set("");
  ASSERT_TRUE(files::remove(file));
  // With neither token nor credentials, a key helper in the settings is reported as a trouble of
  // its own.
  ASSERT_TRUE(files::create(machine.home() / ".claude/settings.json", R"({"apiKeyHelper":"~/key"})"));
  EXPECT_EQ(codingAgent("claude").signInTrouble()->detail,
            "the sign-in in Claude's settings can't be used in a container");
}

}  // namespace
}  // namespace pelora::agents
