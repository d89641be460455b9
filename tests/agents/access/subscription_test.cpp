#include "agents/access/subscription.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/access/turn_folder.h"
#include "fakes/sealed.h"
#include "fakes/variable.h"

namespace pelora::agents {
namespace {

using testing::IsSupersetOf;
using testing::Pair;

class Subscription : public testing::Test {
 protected:
  Result<SubscriptionEnvironment> prepare(std::string cli, std::string type, std::string_view secret) {
    return prepareSubscriptionEnvironment(*bridge, {.cli = std::move(cli),
                                                    .subscriptionCredentialType = std::move(type),
                                                    .subscriptionSealedCredential = fakes::sealFor(*bridge, secret)});
  }

  fakes::Folder folder;
  fakes::TestBridge bridge{{}, {}, fakes::withDeviceKey(folder)};
  fakes::Folder temporary;
  fakes::Variable variable{"TMPDIR", temporary.path()};
};

TEST_F(Subscription, LiesInAPrivateFolderAsLongAsItIsUsed) {
  const struct {
    std::string cli, type, variable, file, other;
  } cases[] = {
      {"codex", "codex_auth_json", "CODEX_HOME", "auth.json", "CODEX_API_KEY"},
      {"claude", "claude_credentials", "CLAUDE_CONFIG_DIR", ".credentials.json", "ANTHROPIC_API_KEY"},
  };
  for (const auto& [cli, type, variable, name, other] : cases) {
    auto made = prepare(cli, type, R"({"key": 1})");
    ASSERT_TRUE(made) << made.error().text();
    const fs::path home = made->variables[variable];
    EXPECT_EQ(files::read(home / name).value_or(""), R"({"key": 1})");
    EXPECT_EQ(fakes::modeOf(home / name), 0600);
    EXPECT_EQ(fakes::modeOf(home.parent_path()), 0700);
    EXPECT_THAT(made->variables, IsSupersetOf({Pair(other, "")})) << "an inherited key would be used instead";

    EXPECT_TRUE(fs::is_empty(temporary.path())) << "where agents can write from within their sandboxes";

    removeLeftTurnFolders(*bridge->config());
    EXPECT_TRUE(fs::exists(home / name)) << "another bridge may start meanwhile";
    made = {};
    EXPECT_FALSE(fs::exists(home));
  }
}

TEST_F(Subscription, OfOpenCodeNeedsNoFile) {
  auto made = prepare("opencode", "opencode_go_key", " a\"b ");
  ASSERT_TRUE(made) << made.error().text();
  EXPECT_EQ(made->variables["OPENCODE_AUTH_CONTENT"], R"({"opencode-go":{"key":" a\"b ","type":"api"}})");
  EXPECT_TRUE(fs::is_empty(temporary.path()));
}

TEST_F(Subscription, IsRefusedWithoutATrace) {
  const struct {
    std::string cli, type, secret;
    std::string_view error;
  } cases[] = {
      {"codex", "claude_credentials", "{}", "the personal subscription credential does not match codex"},
      {"opencode", "codex_auth_json", "{}", "the personal subscription credential does not match OpenCode"},
      {"claude", "claude_credentials", "{} {", "the personal subscription credential is malformed"},
      {"cursor", "", "{}", "unsupported personal subscription CLI"},
  };
  for (const auto& [cli, type, secret, error] : cases) {
    auto made = prepare(cli, type, secret);
    EXPECT_EQ(made ? "made" : made.error().text(), error);
  }
  auto broken = prepareSubscriptionEnvironment(*bridge, {.cli = "cursor", .subscriptionSealedCredential = "c2VhbGVk"});
  EXPECT_EQ(broken ? "made" : broken.error().text(), "could not open the personal subscription credential");
  EXPECT_TRUE(prepareSubscriptionEnvironment(*bridge, {.cli = "cursor", .subscriptionSealedCredential = " "}));
  EXPECT_TRUE(fs::is_empty(temporary.path()));
}

}  // namespace
}  // namespace pelora::agents
