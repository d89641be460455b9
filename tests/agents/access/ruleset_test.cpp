#include "agents/access/ruleset.h"

#include <gtest/gtest.h>
#include <re2/re2.h>

namespace pelora::agents {
namespace {

TEST(Ruleset, TakesWhatTheServiceMayWrite) {
  auto ruleset = parseRuleset(R"({"SafetyFloor": [{"tools": [" Bash"], "command": " \\bgit push", "verdict": "Deny "}],
      "postures": {" Auto": [{"network": false, "pathScope": " secrets ", "sizeOver": 1000, "verdict": "ask"}]}})");
  ASSERT_TRUE(ruleset) << ruleset.error().text();
  const auto& floor = ruleset->safetyFloor.at(0);
  EXPECT_EQ(floor.verdict, "deny");
  EXPECT_EQ(floor.match.tools.at(0), " Bash");
  EXPECT_TRUE(re2::RE2::PartialMatch("cd x; git push", *floor.match.command));
  EXPECT_EQ(floor.match.network, std::nullopt);
  const auto& rule = ruleset->postures.at("auto").at(0);
  EXPECT_EQ(rule.match.network, false);
  EXPECT_EQ(rule.match.pathScope, "secrets");
  EXPECT_EQ(rule.match.command, nullptr);
}

TEST(Ruleset, OneFaultRefusesAll) {
  const std::pair<const char*, const char*> cases[] = {
      {"[]", "ruleset JSON: an object expected at position 0"},
      {"null", "ruleset has no postures"},
      {R"({"postures": {"yolo": []}})", "ruleset names unsupported posture \"yolo\""},
      {R"({"postures": {"ask": [], " ASK ": []}})", "ruleset defines posture \"ask\" twice"},
      {R"({"safetyFloor": [{"verdict": "ask"}, {"verdict": "ask"}, {"verdict": "maybe"}]})",
       "safetyFloor: rule 2: invalid verdict \"maybe\""},
      {R"({"postures": {"ask": [{"verdict": "ask", "command": "("}]}})",
       "posture \"ask\": rule 0: bad command regex: missing ): ("},
  };
  for (auto [text, error] : cases) {
    auto ruleset = parseRuleset(text);
    EXPECT_EQ(ruleset ? "" : ruleset.error().text(), error);
  }
}

}  // namespace
}  // namespace pelora::agents
