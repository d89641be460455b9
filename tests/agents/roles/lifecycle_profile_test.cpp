#include "agents/roles/lifecycle_profile.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/product_settings.h"
#include "bridge/cloud.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "http/replies.h"

namespace pelora::agents {
namespace {

class LifecycleProfileTest : public testing::Test {
 protected:
  void answer(std::string profile, int status = 200) {
    cloud.replace("/ai-agent-profile/resolve",
                  [=](auto&, auto& reply) { http::writeJSONText(reply, status, profile); });
  }

  std::string outcome(std::string_view role, std::uint64_t conversation,
                      const runtime::LifecycleProfileDelegation& delegation = {}) {
    auto profile = resolveLifecycleProfileForTask(*bridge, {}, account, role, conversation, delegation);
    return profile ? "" : profile.error().text();
  }

  fakes::Cloud cloud;
  fakes::TestBridge bridge{{}, [this](Config& config) { config.apiBase = cloud.apiBase(); }};
  const Account account = accountOf(*bridge->config());
};

TEST_F(LifecycleProfileTest, IsForTheUserTheRoleAndTheConversation) {
  constexpr auto good = R"({"Role":"PLAN","TaskOwnerUserID":7,"ConversationID":5,"PermissionPosture":"ask",
                            "WorkspaceAccess":"read-only","LimitClamps":[],"FieldProvenance":{"Model":{"State":"set"}}})";
  answer(good);
  auto profile = resolveLifecycleProfileForTask(*bridge, {}, account, " Plan ", 5, {});
  ASSERT_TRUE(profile) << profile.error().text();
  EXPECT_EQ(cloud.calls("/ai-agent-profile/resolve").at(0).body,
            R"({"Role":"plan","TargetType":"conversation","TargetID":5})");
  EXPECT_TRUE(profile->limitClamps.text.empty());
  EXPECT_EQ(profile->fieldProvenance.text, R"({"Model":{"State":"set"}})");
  EXPECT_EQ(lifecycleProfileResource(*profile).type, "conversation");

  constexpr auto foreign = "resolved lifecycle profile target does not match its request";
  EXPECT_EQ(outcome("judge", 5), foreign);
  EXPECT_EQ(outcome("plan", 6), foreign);
  answer(R"({"Role":"plan","TaskOwnerUserID":8,"PermissionPosture":"ask","WorkspaceAccess":"read-only"})");
  EXPECT_EQ(outcome("plan", 0), foreign);
  answer(R"({"Role":"plan","TaskOwnerUserID":7,"PermissionPosture":"ask"})");
  EXPECT_EQ(outcome("plan", 0), "resolved lifecycle profile is incomplete");
}

TEST_F(LifecycleProfileTest, IsForWhoeverAsksAlsoOnceAnotherWorkspaceIsOpen) {
  answer(R"({"Role":"judge","TaskOwnerUserID":7,"PermissionPosture":"ask","WorkspaceAccess":"read-only"})");
  const auto own = sessionOf(*bridge->config());
  fakes::need(
      bridge->configuration().update([](Config& config) { config.tenantID = 4, config.accessToken = "other"; }));
  EXPECT_EQ(outcome("judge", 0), "the account that this belongs to isn't signed in");
  EXPECT_TRUE(cloud.calls("/ai-agent-profile/resolve").empty());
  const SignedInAs asker(own);
  EXPECT_EQ(outcome("judge", 0), "");
  EXPECT_EQ(cloud.calls("/ai-agent-profile/resolve").at(0).headers.get("Authorization"), "Bearer " + own.token);
}

TEST_F(LifecycleProfileTest, ADelegationNeedsNoSignInAndNeverFallsBackToOne) {
  fakes::need(bridge->configuration().update([](Config& config) { config.accessToken.clear(); }));
  const runtime::LifecycleProfileDelegation delegation{cloud.apiBase() + "/lifecycle-profile", "t1", "acme"};
  EXPECT_EQ(outcome("plan", 0, delegation), "lifecycle profile delegation is incomplete");
  EXPECT_EQ(outcome("plan", 5, {"", "t1", ""}), "lifecycle profile delegation is incomplete");
  EXPECT_TRUE(cloud.calls("").empty());
}

}  // namespace
}  // namespace pelora::agents
