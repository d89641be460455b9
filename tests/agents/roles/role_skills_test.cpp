#include "agents/roles/role_skills.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/crypto.h"
#include "base/product_settings.h"
#include "base/secrets.h"
#include "fakes/bridge.h"
#include "fakes/cloud_skills.h"

namespace pelora::agents {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class RoleSkillsTest : public testing::Test {
 protected:
  // The names of what comes, or why nothing does.
  std::string namesOf(const Result<std::vector<RoleSkill>>& skills) {
    if (!skills) return skills.error().text();
    std::vector<std::string> names;
    for (const auto& skill : *skills) names.push_back(skill.name);
    return text::join(names, " ");
  }
  std::string merged(std::vector<LifecycleProfileSkillReference> references,
                     const std::vector<RoleSkill>& others = {}) {
    return namesOf(lifecycleProfileSkills({}, skills, account, std::move(references), others));
  }

  fakes::Cloud cloud;
  fakes::CloudSkills cloudSkills{cloud};
  fakes::TestBridge bridge{{}, [this](Config& config) { config.apiBase = cloud.apiBase(); }};
  const Account account = accountOf(*bridge->config());
  chat::Skills skills{*bridge};
};

TEST_F(RoleSkillsTest, ComeFromThisMachineOnceTheyAreThere) {
  cloudSkills.set({{.id = 1, .key = "b", .name = "Style", .body = "x", .activation = "always_on"},
                   {.id = 2, .key = "a", .body = "x", .version = 4}});
  auto fetch = [&](std::vector<std::uint64_t> ids) {
    return namesOf(fetchGateSkills({}, skills, account, ids, std::nullopt));
  };
  EXPECT_EQ(fetch({2, 1}), "a Style");
  EXPECT_EQ(fetch({}), "Style");
  EXPECT_EQ(fetch({7}), "configured review skill 7 is unavailable");
  EXPECT_EQ(merged({{.aiSkillID = 2, .pinnedVersion = 3}}),
            "profile skill 2 pinned version 3 is unavailable in the desktop skill cache (current version 4)");

  fakes::need(bridge->configuration().update([](Config& config) { config.tenantID = 4; }));
  EXPECT_EQ(fetch({2}), "somebody else has signed in");
  fakes::need(bridge->configuration().update([](Config& config) { config.accessToken.clear(); }));
  EXPECT_EQ(fetch({2}), "configured review skills require an authenticated skill session");
  EXPECT_EQ(fetch({}), "");
}

TEST_F(RoleSkillsTest, MayComeLaterWhileTheServiceIsAway) {
  cloud.replace(std::string(product::cloud::skillList), fakes::answers(503, ""));
  for (const auto& ids : {std::vector<std::uint64_t>{}, {7}}) {
    EXPECT_TRUE(mayPass(fetchGateSkills({}, skills, account, ids, std::nullopt).error()));
  }
}

TEST_F(RoleSkillsTest, AGateFollowsOnlyWhatWasApproved) {
  const std::vector<Instruction> approved = {{.skillID = 7, .version = 0, .name = "draft", .body = "x"},
                                             {.skillID = 7, .version = 2, .name = "seven", .body = "x"},
                                             {.skillID = 9, .version = 1, .name = "nine", .body = "x"}};
  auto fetch = [&](std::vector<std::uint64_t> ids, std::vector<Instruction> snapshots) {
    return namesOf(fetchGateSkills({}, skills, account, ids, snapshots));
  };
  EXPECT_EQ(fetch({9, 7}, approved), "nine seven");
  EXPECT_EQ(fetch({9}, {}), "approved gate skill 9 is unavailable");
  EXPECT_EQ(fetch({}, approved), "");
  EXPECT_TRUE(cloud.calls("").empty());
}

TEST_F(RoleSkillsTest, WhatAProfileRequiresComesFirstAndWhole) {
  auto snapshot = [](std::uint64_t id, int position, std::string name, std::string body) {
    auto hash = toHex(sha256(body));
    return LifecycleProfileSkillReference{
        .aiSkillID = id, .position = position, .version = 1, .name = name, .body = body, .contentHash = hash};
  };
  auto lines = [](int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += "line\n";
    return text;
  };
  auto first = snapshot(1, 1, "one", lines(80)), second = snapshot(2, 2, "two", lines(80)),
       third = snapshot(3, 3, "three", lines(80));
  EXPECT_EQ(merged({second, first}, {{.id = 2, .name = "again"}, {.name = "own"}, {.name = "own"}}), "one two own own");
  EXPECT_EQ(merged({first, second, third}, {{.name = "long", .body = lines(500)}, {.name = "short"}}), "one two three");
  EXPECT_EQ(merged({snapshot(5, 1, "five", lines(81))}),
            "required profile skill 5 exceeds the per-skill lifecycle prompt budget");
  const LifecycleProfileSkillReference fromService{
      .aiSkillID = 6,
      .version = 1,
      .name = "six",
      .body = "Style",
      .contentHash = "7E744141B40EA5501412E42C8B40FD0B05F1608AA2E4073944CCCCBD82F24EE8"};
  EXPECT_EQ(merged({fromService}), "six");
  first.body += "changed";
  EXPECT_EQ(merged({first}), "profile skill 1 snapshot is invalid");
}

TEST_F(RoleSkillsTest, StandInThePromptUnlessItWasCut) {
  const std::vector<RoleSkill> required = {{.name = "one", .body = "do\nthis\n"}, {.body = "that"}};
  EXPECT_EQ(clampSkills(required), "## one\ndo\nthis\n\nthat");
  EXPECT_EQ(roleInstructions("Judge. ", required), "Judge.\n\nROLE PROFILE SKILLS:\n## one\ndo\nthis\n\nthat");
  EXPECT_EQ(roleInstructions("Judge. ", {{}}), "Judge. ");
  EXPECT_TRUE(validateRenderedLifecycleSkills("x" + clampSkills(required) + "y", required));
  EXPECT_FALSE(validateRenderedLifecycleSkills(clampSkills(required).substr(1), required));
}

}  // namespace
}  // namespace pelora::agents
