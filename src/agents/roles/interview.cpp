#include "agents/roles/interview.h"

#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t mostAnswers = 6;  // then the user has been asked enough

constexpr auto interviewInstructions =
    "You are a senior engineer running a short requirements interview before an autonomous coding agent starts work. "
    "Given the conversation so far, decide whether there is enough to write a precise spec and a checklist of "
    "acceptance criteria. Default to done=true for a clear, bounded request, and record safe, conventional assumptions "
    "in the spec. For requests to update, merge or rebase a branch, use the latest remote-tracking branch unless the "
    "user asks for a local ref. Ask exactly one focused question only when the answer would materially change the "
    "outcome, cross an authority boundary, discard work or create a meaningful safety risk; never ask merely to "
    "confirm "
    "a standard tool, command, source ref, test or detail. When there is enough, or when told to finish, produce the "
    "spec and 2-5 specific, checkable acceptance criteria. Reply only with the JSON object {\"done\": boolean, "
    "\"question\": string, \"options\": [string], \"spec\": string, \"criteria\": [string], \"testCmd\": string, "
    "\"buildCmd\": string}. When done is false, set only the question. When done is true, set spec and criteria, with "
    "an empty question. When the next question has a small set of likely answers, also give 2-5 short options of 1-4 "
    "words; omit options for open-ended questions. Keep each criterion a single concrete outcome that can be verified "
    "from the code diff or the test output alone. Never include process steps outside the code (opening or merging a "
    "pull request, review approval, deploying, pushing a branch, passing CI): they are handled automatically after the "
    "build.";

constexpr auto interviewSchema =
    R"({"type":"object","additionalProperties":false,)"
    R"("required":["done","question","options","spec","criteria","testCmd","buildCmd"],"properties":{)"
    R"("done":{"type":"boolean"},"question":{"type":"string"},"options":{"type":"array","items":{"type":"string"}},)"
    R"("spec":{"type":"string"},"criteria":{"type":"array","items":{"type":"string"}},)"
    R"("testCmd":{"type":"string"},"buildCmd":{"type":"string"}}})";

constexpr auto preamble =
    "The user's requested task is already in the first answer. Do not ask what they want the agent to do, build or "
    "change, and do not ask them to restate it. A repository investigation, explanation, review or other read-only "
    "request is valid work and does not require inventing a code change. Ask only for information genuinely missing "
    "from the task.\n\n";

std::string interviewInput(const std::vector<InterviewTurn>& answers, const DetectedCommands& detected,
                           bool forceDone) {
  std::string input = answers.empty() ? "" : preamble;
  input += "Conversation so far:\n";
  for (const auto& turn : answers) {
    input += fmt::format("Q: {}\nA: {}\n", text::trim(turn.question), text::trim(turn.answer));
  }
  if (!detected.testCmd.empty() || !detected.buildCmd.empty()) {
    input += fmt::format("\nDetected commands - test: {} build: {} (suggest these unless the user said otherwise).\n",
                         text::quote(detected.testCmd), text::quote(detected.buildCmd));
  }
  if (forceDone) {
    input +=
        "\nYou have asked enough questions. You MUST set done=true now and produce the spec and acceptance criteria.\n";
  }
  return input;
}

// The next question, or the finished draft, which `forceDone` demands.
InterviewAnswer runInterviewTurn(Roles& roles, const Context& context, const RoleTask& task,
                                 const std::vector<InterviewTurn>& answers, const DetectedCommands& detected,
                                 bool forceDone) {
  auto input = [&](auto&) { return interviewInput(answers, detected, forceDone); };
  auto answer = roles.ask(context, task,
                          {.role = "plan",
                           .instructions = interviewInstructions,
                           .input = input,
                           .schema = interviewSchema,
                           .proseAs = "question"});
  if (answer.content) {
    auto reply = json::decode<InterviewReply>(*answer.content);
    if (reply) reply->done |= forceDone;
    return {std::move(reply), std::move(answer.evidence)};
  }
  auto error = answer.content.error();
  bool isOfSkills = answer.evidence.failure && answer.evidence.failure->code == "skill_resolution";
  if (isOfSkills) error = error.in("load plan profile skills");
  return {Failure(std::move(error)), std::move(answer.evidence)};
}

// Whether a question only asks again what is wanted.
bool isGenericTaskRestatement(std::string_view question) {
  auto asked = text::lower(text::onOneLine(question));
  return std::ranges::any_of(
      std::initializer_list<std::string_view>{"what do you want", "what would you like", "what should the agent",
                                              "what should the autonomous agent", "what should the coding agent",
                                              "what specific change", "what specific code change",
                                              "what specific feature", "what specific bug fix", "what specific task"},
      [&](auto opening) { return asked.starts_with(opening); });
}

// What a finished draft lacks is made of what was asked for.
void ensureCompletedInterviewReply(InterviewReply& reply, const std::string& requestedTask) {
  reply.question.clear();
  reply.options.clear();
  if (text::isBlank(reply.spec)) reply.spec = requestedTask;
  if (assignCriterionIDs(reply.criteria).empty()) {
    reply.criteria = {"The repository diff implements the requested task.",
                      "Relevant automated tests for the affected code pass."};
  }
}

}  // namespace

InterviewAnswer askOrFinish(Roles& roles, const Context& context, const RoleTask& task,
                            const std::vector<InterviewTurn>& answers, const DetectedCommands& detected) {
  auto turn = runInterviewTurn(roles, context, task, answers, detected, answers.size() >= mostAnswers);
  auto requested = answers.empty() ? "" : text::trimmed(answers.front().answer);
  auto isNone = [](std::string_view question) { return text::isBlank(question) || isGenericTaskRestatement(question); };
  bool isStuck = turn.reply && !turn.reply->done && !requested.empty() && isNone(turn.reply->question);
  if (isStuck) turn = runInterviewTurn(roles, context, task, answers, detected, true);
  if (turn.reply && turn.reply->done) {
    for (std::size_t i = 1; i < answers.size(); ++i) {
      requested += fmt::format("\n\n{}\n{}", text::trim(answers[i].question), text::trim(answers[i].answer));
    }
    // It may have asked once more, refused, or written the whole specification in plain words.
    if (!isNone(turn.reply->question)) requested += "\n\n" + text::trimmed(turn.reply->question);
    ensureCompletedInterviewReply(*turn.reply, requested);
  }
  return turn;
}

std::vector<AcceptanceCriterion> assignCriterionIDs(const std::vector<std::string>& criteria) {
  std::vector<AcceptanceCriterion> numbered;
  for (std::size_t i = 0; i < criteria.size(); ++i) {
    if (!text::isBlank(criteria[i])) numbered.push_back({fmt::format("c{}", i + 1), text::trimmed(criteria[i])});
  }
  return numbered;
}

}  // namespace pelora::agents
