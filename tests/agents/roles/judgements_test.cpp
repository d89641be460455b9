#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/cli/cli_errors.h"
#include "agents/roles/checks.h"
#include "agents/roles/cut_text.h"
#include "agents/roles/design_preview.h"
#include "agents/roles/interview.h"
#include "agents/roles/judge.h"
#include "agents/roles/scripted_roles.h"

namespace pelora::agents {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

class JudgementsTest : public RolesTest {};

TEST_F(JudgementsTest, EachCriterionGetsItsVerdict) {
  const std::vector<AcceptanceCriterion> criteria = {{"c1", "Users can merge two contacts"},
                                                     {"c2", "The page emerges"},
                                                     {"c3", "Open a pull request"},
                                                     {"c4", "The PR is merged."},
                                                     {"c5", "CI passes"}};
  auto statuses = [&] {
    std::string all;
    auto judgement = judgeCriteria(roles, context, task, "spec", criteria, "diff", "tests", "done");
    for (auto& each : judgement.results) all += fmt::format("{} {}, ", nameOf(each.status), each.reason.substr(0, 10));
    return all + (judgement.failure.empty() ? "judged" : "not judged");
  };
  roles.answer = R"({"results":[{"id":"c1","status":"MET ","reason":" )" + task.folder.string() +
                 R"(/seen ","line":3},{"id":"c9"},{"id":" C2","status":"partially met"}]})";
  EXPECT_EQ(statuses(), "met seen, unmet , met handled au, met handled au, met handled au, judged");
  EXPECT_THAT(roles.questions.at(0).input,
              HasSubstr("ACCEPTANCE CRITERIA:\nc1: Users can merge two contacts\nc2: The"));
  roles.answer = R"({"results":[{"id":"c2","status":"met"}]})";
  EXPECT_THAT(statuses(), testing::StartsWith("unmet no verdict, met , "));
  for (Result<std::string> nothing :
       {Result<std::string>(fail("no model")), {R"({"results":[]})"}, {R"([{"id":"c1"}])"}}) {
    roles.answer = nothing;
    EXPECT_EQ(statuses(),
              "unmet judge unav, unmet judge unav, met handled au, met handled au, met handled au, not judged");
  }
  auto reason = [&] { return judgeCriteria(roles, context, task, "", criteria, "", "", "").results.at(0).reason; };
  roles.answer = fail("the plan is used up");
  EXPECT_EQ(reason(), "judge unavailable: model error: the plan is used up");
  context.cancel();
  EXPECT_EQ(reason(), "judge unavailable: model error: the build ended before");
}

TEST_F(JudgementsTest, OnlyWhatHappensAfterTheBuildIsMetUnseen) {
  const char* steps[] = {"Open a PR", "Open a pull request.", "Merge the pull request", "PR is merged", "CI passes"};
  const char* work[] = {"The branch is open from 9 to 17",
                        "Open a PR for each dependency that has a new version",
                        "Orders are merged into production by the importer",
                        "Users can open a project from the dashboard",
                        "Users can request a code review from a colleague",
                        "GET reviews returns the newest first",
                        "The page lists each pull request",
                        "The code review page shows avatars",
                        "Duplicate contacts can be merged from the main menu",
                        "Deploying to production asks for confirmation first",
                        "main() merges the two sorted lists",
                        "A pull request is created when the user clicks Save",
                        "The parser passes circular references through",
                        "Users can merge two contacts",
                        "The page emerges",
                        "A branch is created for each order",
                        "Create pull requests from the command line",
                        "Changes are merged after the device is online again",
                        "Changes are approved by an editor before they go live",
                        "All changes are reviewed by an administrator",
                        "It is created with a default title",
                        "It is opened after the sign-in",
                        "Request a review after a purchase",
                        "Merge changes by timestamp",
                        "Work is approved by a manager",
                        "It is merged with the other list",
                        "Emergency contacts can be edited"};
  roles.answer = R"({"results":[]})";
  auto isMet = [&](const char* text) {
    return judgeCriteria(roles, context, task, "", {{"c1", text}}, "", "", "").results.at(0).isMet();
  };
  for (const auto* text : steps) EXPECT_TRUE(isMet(text)) << text;
  for (const auto* text : work) EXPECT_FALSE(isMet(text)) << text;
}

TEST_F(JudgementsTest, CriteriaOfOneNameAreToldApart) {
  const std::vector<AcceptanceCriterion> criteria = {{"", "Logs in"}, {"", "Logs out"}, {"c1", "Stays"}};
  roles.answer = R"({"results":[{"id":"c1","status":"unmet","reason":""},{"id":"c2","status":"met","reason":""},)"
                 R"({"id":"c3","status":"unmet","reason":"no"},{"id":"c3","status":"met","reason":""}]})";
  std::string statuses;
  for (auto& each : judgeCriteria(roles, context, task, "", criteria, "", "", "").results)
    statuses += fmt::format("{} ", nameOf(each.status));
  EXPECT_EQ(statuses, "unmet met unmet ");
}

TEST_F(JudgementsTest, OnlyAReplyThatSaysSoAndHasNothingAgainstItPasses) {
  struct Case {
    std::string_view reply, verdict, findings;
  } const cases[] = {
      {"VERDICT: PASS\n- [minor] a name", "pass", "[minor] a name"},
      {"VERDICT: PASS\n* [High] a leak\n• [nit] a name\n[blocker]", "must-fix",
       "[blocker] \n[major] a leak\n[minor] a name"},
      {"VERDICT: PASS\n- [ ] check it", "must-fix", "[major] check it"},
      {"VERDICT: PASS, no must fix", "pass", ""},
      {"**VERDICT:** PASS\n\nNo must-fix issues found.\n- [x] tests", "pass", ""},
      {"Here is my review.\n\n## Verdict\n\n✅ **Pass**\n\nThe change is small.", "pass", ""},
      {"# Review\n\nPASS!\n\nVery good.", "pass", ""},
      {"Final verdict: pass with minor notes.\n1. [nit] a name", "pass", "[minor] a name"},
      {"VERDICT: PASS\n\n1. **[Blocker]** a leak", "must-fix", "[blocker] ** a leak"},
      {"Here's my final verdict: **PASS**\n- [a.cpp:3](/shop/a.cpp) is clean", "pass", ""},
      {"I can't say VERDICT: PASS", "must-fix", ""},
      {"Test result: PASS. But there is a leak.", "must-fix", ""},
      {"VERDICT: PASS or MUST-FIX?", "must-fix", ""},
      {"VERDICT: PASS if the tests are added", "must-fix", ""},
      {"VERDICT: PASS, but you must fix the SQL injection", "must-fix", ""},
      {"VERDICT: PASS - no blocking or major issues.\nVerdict rationale: src/a is clean.", "pass", ""},
      {"VERDICT: PASS is not possible while there is a leak", "must-fix", ""},
      {"VERDICT: REQUEST CHANGES\nTests:\nPASSED\nThe password has to go.", "must-fix", ""},
      {"VERDICT: PASS\n\nOn second thought:\nVERDICT: MUST-FIX", "must-fix", ""},
      {"## Names\nPASS\n## Safety\nMUST-FIX: a password", "must-fix", ""},
      {"I can't say PASS", "must-fix", ""},
      {"It is fine. [] [x", "must-fix", ""},
      {"", "must-fix", ""},
  };
  for (const auto& [reply, verdict, findings] : cases) {
    SCOPED_TRACE(reply);
    roles.answer = std::string(reply);
    auto result = runLifecycleReview(roles, context, task, "", {}, {});
    EXPECT_EQ(nameOf(result.verdict), verdict);
    EXPECT_EQ(summarizeFindings(result.findings), findings);
    EXPECT_EQ(result.reviewer, "openai");
  }
  roles.answer = "[minor] " + (task.folder / "a.cpp:3 calls /api/users").string();  // for others, elsewhere
  EXPECT_EQ(summarizeFindings(runLifecycleReview(roles, context, task, "", {}, {}).findings),
            "[minor] a.cpp:3 calls /api/users");
  EXPECT_THAT(roles.questions.at(0).input, HasSubstr("(from the base branch):\n(none provided)\n\nGIT DIFF UNDER"));
}

TEST_F(JudgementsTest, ALongInputLosesItsBeginning) {
  EXPECT_EQ(clampRunes("0123456789", 10), "0123456789");
  EXPECT_EQ(clampRunes("é23", 2), "23");
  auto cut = clampRunes(std::string(200, 'x'), 100);
  EXPECT_EQ(cut.size(), 100u);
  EXPECT_THAT(cut, EndsWith("budget ...]\n" + std::string(34, 'x')));
  EXPECT_EQ(clampRunes(std::string(200, 'x'), 50), std::string(50, 'x'));
}

TEST_F(JudgementsTest, LimitsOfServicesAreKnownByTheirWords) {
  EXPECT_EQ(rateLimitSignal("HTTP 429: quota"), "rate limit");
  EXPECT_EQ(rateLimitSignal("insufficient_quota"), "quota");
  EXPECT_EQ(rateLimitSignal("HTTP 503"), "overloaded");
  EXPECT_EQ(rateLimitSignal("no route"), "");
  EXPECT_EQ(rateLimitSignal("! [rejected] 6c429e01503b -> login (fetch first)"), "");
}

TEST_F(JudgementsTest, EachCheckIsJudgedAlone) {
  const std::vector<RoleSkill> skills = {{.id = 4, .name = "Migrations", .body = "Have one"}};
  auto outcomes = [&] {
    std::string all;
    auto checks = runCheckSkills(roles, context, task, {4, 5}, "", "", skills, {});
    for (auto& each : checks.outcomes) all += fmt::format("{} {} {}\n", each.skillID, each.passed, each.reason);
    return all;
  };
  constexpr std::string_view missing = "\n5 false this check is not available on the device\n";
  roles.answer = "VERDICT: PASS\n[minor] a name";
  EXPECT_EQ(outcomes(), fmt::format("4 true {}", missing));
  roles.answer = "[blocker] none\n[minor] a name\n[major] late";
  EXPECT_EQ(outcomes(), fmt::format("4 false Migrations: none; late{}", missing));
  roles.answer = "no idea";
  EXPECT_EQ(outcomes(), fmt::format("4 false Migrations flagged the change without naming a finding{}", missing));
  roles.answer = fail("no model");
  EXPECT_EQ(outcomes(), fmt::format("4 false this check could not run on the device: no model{}", missing));
  EXPECT_THAT(roles.questions.at(0).input, testing::StartsWith("CHECK - Migrations:\nHave one\n\nBUILD AND TEST"));
}

TEST_F(JudgementsTest, AnInterviewAsksOrFinishes) {
  std::vector<InterviewTurn> answers = {{"What?", "A button"}};
  auto turn = [&] { return askOrFinish(roles, context, task, answers, {.testCmd = "make test"}).reply; };
  roles.answer = R"({"done":false,"question":"Which colour do you want?","options":["red"]})";
  EXPECT_FALSE(turn()->done);
  EXPECT_EQ(turn()->question, "Which colour do you want?");
  EXPECT_THAT(roles.questions.at(0).input,
              HasSubstr("Q: What?\nA: A button\n\nDetected commands - test: \"make test\""));

  roles.answer = R"({"question":" What do\nYOU want the agent to do?","options":["a"],"criteria":[" "]})";
  auto finished = *turn();
  EXPECT_TRUE(finished.done && finished.question.empty() && finished.options.empty());
  EXPECT_EQ(finished.spec, "A button");
  EXPECT_EQ(finished.criteria.size(), 2u);

  roles.answer = R"({"question":"Which font?"})";
  answers.resize(6, {"Which colour?", "Red"});
  finished = *turn();
  EXPECT_TRUE(finished.done);
  EXPECT_THAT(finished.spec, testing::StartsWith("A button\n\n"));
  EXPECT_THAT(finished.spec, testing::EndsWith("\n\nWhich colour?\nRed\n\nWhich font?")) << "its words take no place";

  roles.answer = fail("no text");
  roles.failedStage = "skill_resolution";
  EXPECT_EQ(turn().error().text(), "load plan profile skills: no text");

  auto numbered = assignCriterionIDs({"a", " ", "b "});
  ASSERT_EQ(numbered.size(), 2u);
  EXPECT_EQ(numbered[1].id + numbered[1].text, "c3b");
}

TEST_F(JudgementsTest, APreviewIsADocumentOrAReason) {
  struct Case {
    std::string_view reply, outcome;
  } const cases[] = {
      {R"({"html":"<p>a</p>"})", "<p>a</p>"},
      {R"({"html":"Here it is:\n```html\n<p>a</p>\n```\nIt shows a."})", "<p>a</p>"},
      {R"({"html":""})", "preview model returned no markup"},
  };
  for (const auto& [reply, outcome] : cases) {
    roles.answer = std::string(reply);
    auto document = authorPlanPreview(roles, context, task, "spec", {});
    EXPECT_EQ(document ? *document : document.error().text(), outcome);
  }
  roles.answer = fail("nobody is ready");
  roles.failedStage = "selection";
  EXPECT_EQ(authorPlanPreview(roles, context, task, "", {}).error().text(),
            "no runtime available for the design profile: nobody is ready");
}

}  // namespace
}  // namespace pelora::agents
