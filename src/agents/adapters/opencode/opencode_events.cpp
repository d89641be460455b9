/*
 * Turns the events of an OpenCode server into the event stream of one run. Each event passes
 * through translate to hear, where hearing_ decides who speaks and a table picks the handler,
 * which emits what it means. Permissions and questions that wait for the user are kept in
 * requests_ until a reply is heard, and keep the stall watch busy meanwhile. When the prompt
 * returns, finish emits the final message, the usage and the outcome. status_ links the two paths:
 * it remembers an error that was already told as an event, so that fail doesn't tell it again.
 */
#include "agents/adapters/opencode/opencode_events.h"

#include <algorithm>

#include "agents/adapters/opencode/opencode_rules.h"
#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

using namespace opencode;

constexpr TextLimit longestText{.characters = 8000};

// OpenCode goes on for ever, with pauses that double each time.
constexpr Duration longestFailure = 5min;

// Empty when the text is of another form.
template <class T>
T read(std::string_view text) {
  return json::decode<T>(text).value_or(T());
}

// None for the end, which is told behind the answer.
std::string_view statusOf(std::string_view word) {
  // Their words on the left, ours on the right. A word that isn't listed gives an empty status,
  // which tellStatus ignores.
  constexpr std::pair<std::string_view, std::string_view> words[] = {{"busy", "running"},
                                                                     {"retry", "running"},
                                                                     {"running", "running"},
                                                                     {"pending", "waiting"},
                                                                     {"waiting", "waiting"}};
  auto name = text::lower(text::trim(word));
  for (const auto& [theirs, ours] : words) {
    if (name == theirs) return ours;
  }
  return {};
}

// OpenCode puts its server's name in front of a tool's: "pelora-SEGMENT_search", perhaps with other characters for some
// of the segment's.
std::string ownNameOf(const std::string& tool, const runtime::ExecutionRequest& request) {
  // The prefix is cut by its length and not compared as a whole, because characters of the segment
  // may have been replaced. With "pelora-ab" as the server, 10 characters go and
  // "pelora-ab_search" becomes "search". A name no longer than the prefix stays whole, so the
  // result isn't empty for it.
  auto server = opencodeToolServer(request.segmentID) + "_";
  bool isOurs = tool.starts_with(opencodeToolServer("")) && tool.size() > server.size();
  return isOurs ? tool.substr(server.size()) : tool;
}

Error errorOf(const Trouble& trouble) {
  // A sign-in error is given the status 401, so that it gets the same words as a refusal by HTTP.
  // For others the status comes from the error's data, and the provider's own text isn't passed
  // on.
  auto status = trouble.name == "ProviderAuthError" ? 401 : read<TroubleData>(trouble.data.text).statusCode;
  return Error(tellOpencodeRefusal(status, "OpenCode provider reported an error"));
}

// Options are numbered by their place in OpenCode's list, also when one is left out: of three
// labels with an empty second, "option-1" and "option-3" remain. The label is stored as OpenCode
// wrote it; tellQuestion cleans a copy for the stream.
runtime::QuestionEvent shown(const Question& question, std::string id) {
  runtime::QuestionEvent event{.requestID = std::move(id)};
  event.prompt = sanitizeText(firstNonBlank({question.question, question.prompt}), longestText);
  if (event.prompt.empty()) event.prompt = "OpenCode needs more information";
  for (std::size_t i = 0; i < question.options.size(); ++i) {
    auto label = sanitizeText(question.options[i].label, longestText);
    if (!label.empty()) event.options.push_back({fmt::format("option-{}", i + 1), question.options[i].label});
  }
  return event;
}

}  // namespace

OpencodeEvents::OpencodeEvents(AgentEventStream& stream, const runtime::ExecutionRequest& request,
                               std::string sessionID, StallWatch& watch, Settle settle)
    : stream_(stream), request_(request), watch_(watch), settle_(std::move(settle)), hearing_(std::move(sessionID)) {}

void OpencodeEvents::translate(const OpencodeEvent& event) {
  hear(event);
  // Has to follow hear, which changes both sides. A request that is still open counts as busy, as
  // the run then waits for the user and not for the agent.
  watch_.setBusy(hearing_.isBusy() || !requests_.empty());
}

void OpencodeEvents::hear(const OpencodeEvent& event) {
  // Ties an event's type to its handler. Old and new names of a type, or a part and its delta, may
  // share one.
  struct Kind {
    std::string_view type;
    void (OpencodeEvents::*hear)(const Properties& told);
    bool ofSubagents = false;  // they work by themselves, but only the user can answer them
  };
  static constexpr Kind kinds[] = {
      {"session.error", &OpencodeEvents::hearError},
      {"session.status", &OpencodeEvents::hearStatus},
      {"message.updated", &OpencodeEvents::hearMessage},
      {"message.part.delta", &OpencodeEvents::hearPart},
      {"message.part.updated", &OpencodeEvents::hearPart},
      {"permission.asked", &OpencodeEvents::hearPermission, true},
      {"permission.updated", &OpencodeEvents::hearPermission, true},
      {"permission.replied", &OpencodeEvents::hearReplied, true},
      {"question.asked", &OpencodeEvents::hearQuestion, true},
      {"question.replied", &OpencodeEvents::hearReplied, true},
      {"question.rejected", &OpencodeEvents::hearReplied, true},
  };
  auto told = read<Properties>(event.properties.text);
  auto speaker = hearing_.speakerOf(event, told);
  // Events of other speakers don't count as progress, or activity elsewhere on the server could
  // hide that this run has stalled.
  if (speaker == OpencodeHearing::Speaker::agent || speaker == OpencodeHearing::Speaker::subagent) watch_.progress();
  // Looked at before the table, so the event that made the run hopeless isn't translated any more.
  if (auto why = hearing_.hopeless(); !why.empty()) {
    hopeless_ = Error(why, opencodeRefused);
    return;
  }
  bool isSubagent = speaker == OpencodeHearing::Speaker::subagent;
  // Goes straight to hearRetry, past hearStatus, so that a subagent's state isn't emitted as the
  // status of the run.
  if (isSubagent && told.status.type == "retry") return hearRetry(told.status);  // the agent waits for it
  auto* kind = std::find_if(std::begin(kinds), std::end(kinds), [&](auto& one) { return one.type == event.type; });
  if (kind == std::end(kinds)) return;
  // From a subagent just the kinds marked in the table get through; its messages and tools stay
  // out of the stream.
  bool isOurs = speaker == OpencodeHearing::Speaker::agent || (kind->ofSubagents && isSubagent);
  if (isOurs) (this->*kind->hear)(told);
}

// Takes the server's answer to the prompt. An abort is checked before other errors, because it is
// an error too but ends the run as cancelled. An answer that can't be read counts as an empty one.
void OpencodeEvents::finish(std::string_view reply) {
  auto last = read<Reply>(reply);
  const auto& error = last.info.error;
  if (error && error->isAbort()) return stream_.emitOutcome("cancelled");
  if (error && !error->name.empty()) return fail(errorOf(*error));

  // Structured output has to be the last message alone; otherwise the answer is put together with
  // what was heard during the turn.
  auto answer = request_.isStructured() ? textOf(last) : hearing_.wholeAnswer(last);
  stream_.emit("message.completed", {.text = sanitizeTextForWorkspace(answer, request_)});
  tellUsage(last.info);
  // A message can have text and still have been cut short. The text is then emitted all the same,
  // and the run fails after it.
  auto why = whyBrokenOff(last.info.finish);
  why.empty() ? stream_.emitOutcome("completed") : fail(Error(std::string(why)));
}

// Emits the message and then the outcome. If hearError has already set status_ to "failed", just
// the outcome is left to tell. A hopeless run tells its reason in any case, since that is not what
// the server reported.
void OpencodeEvents::fail(const Error& error) {
  // The server tells of it twice: as an event, and in its answer to the prompt.
  if (status_ != "failed" || hopeless_) {
    stream_.emit("error", {.message = sanitizeText(error.text(), longestText), .code = "opencode"});
  }
  stream_.emitOutcome("failed");
}

// Puts the next open question of a request: with one answer given, questions[1]. There must be
// fewer answers than questions. The question is copied first, because asked is moved into
// requests_; when add returns true, nothing is emitted.
void OpencodeEvents::ask(OpencodeAsked asked) {
  auto question = asked.questions[asked.answers.size()];
  if (requests_.add(question.requestID, Interaction::question, std::move(asked))) return;
  tellQuestion("question.requested", std::move(question));
}

void OpencodeEvents::tellQuestion(std::string_view kind, runtime::QuestionEvent question) {
  for (auto& option : question.options) option.label = sanitizeText(option.label, longestText);
  question.answer = sanitizeText(question.answer, longestText);
  stream_.emit(std::string(kind), {.question = std::move(question)});
}

void OpencodeEvents::hearError(const Properties& told) {
  if (told.error.isAbort()) {
    // Set without an event, unlike in tellStatus.
    status_ = "cancelled";  // the answer to the prompt tells it
    return;
  }
  // Error first, then status: tellStatus sets status_ to "failed", by which fail knows later that
  // the message is out.
  stream_.emit("error", {.message = errorOf(told.error).text(), .code = "opencode"});
  tellStatus("failed");
}

// A retry is handled twice: hearRetry looks at how long it has lasted, and the status stays
// "running".
void OpencodeEvents::hearStatus(const Properties& told) {
  if (told.status.type == "retry") hearRetry(told.status);
  tellStatus(statusOf(told.status.type));
}

void OpencodeEvents::hearRetry(const Status& status) {
  auto now = Time::now();
  // The first attempt starts the clock anew, so an earlier trouble that has passed doesn't count.
  // Without a known start, a later attempt starts it.
  if (status.attempt == 1 || !firstFailed_) firstFailed_ = now;
  // Measured up to the next attempt, not just to now: if the trouble began 4 minutes ago and the
  // next try is 2 minutes away, 6 exceeds 5 and the run is given up without that wait. A next time
  // that is past or missing counts as now.
  if (std::max(now, Time::at(status.next / 1000)) - firstFailed_ > longestFailure) {
    hopeless_ = Error("The model provider doesn't answer: " + status.message, errors::timedOut);
  } else {
    tellProgress("The model provider can't answer now; OpenCode tries again");
  }
}

void OpencodeEvents::hearMessage(const Properties& told) { tellUsage(told.info); }

void OpencodeEvents::hearPart(const Properties& told) {
  const auto& part = told.part;
  // hearing_ decides which text is new and belongs to the answer; the rest comes back empty and
  // isn't emitted.
  auto added = hearing_.answerIn(told);
  if (!added.empty()) stream_.emitDelta(added);
  if (part.type == "step-start") tellProgress("OpenCode started a new step");
  if (part.type == "step-finish") tellProgress("OpenCode completed a step");
  if (part.type == "tool" && !part.id.empty() && !part.tool.empty()) tellTool(part);
}

void OpencodeEvents::hearPermission(const Properties& told) {
  // Without an id no reply could be sent, nor matched with this request.
  if (told.id.empty()) return;
  runtime::ApprovalEvent approval{
      .requestID = told.id,
      .action = sanitizeText(firstNonBlank({told.permission, told.type, "unknown"}), longestText),
      .reason = "OpenCode requested permission to continue",
      .command = runtime::sanitizeApprovalCommand(askedCommand(told)),
      .workingDirectory = runtime::approvalWorkingDirectory(request_.workingDirectory),
      .call = askedCall(told)};
  // Filled before approval is moved into the stream below, as it copies the action and the call
  // from it.
  OpencodeAsked asked{told.id, told.sessionID, approval.action, approval.call};
  auto command = read<ToolInput>(told.metadata.text).command;
  // The tool call and its command together, set only when both are known; otherwise it stays
  // empty.
  if (!command.empty() && !told.tool.text.empty()) asked.command = told.tool.text + command;
  // The order matters: a request that settle_ has dealt with is not added to requests_, and so
  // doesn't keep the watch busy.
  if (settle_(asked, approval) || requests_.add(told.id, Interaction::approval, std::move(asked))) return;
  stream_.emit("approval.requested", {.approval = std::move(approval)});
}

void OpencodeEvents::hearQuestion(const Properties& told) {
  if (told.id.empty()) return;
  OpencodeAsked asked{told.id, told.sessionID};
  for (const auto& question : askedQuestions(told)) {
    // The first question keeps the id of the request and the others get a number: "q", "q-2",
    // "q-3". askedQuestions returns at least one, on which ask relies.
    auto number = asked.questions.size() + 1;
    asked.questions.push_back(shown(question, number == 1 ? told.id : fmt::format("{}-{}", told.id, number)));
  }
  ask(std::move(asked));
}

// Somebody else has answered, or the answer to another request was meant for this one, too.
void OpencodeEvents::hearReplied(const Properties& told) {
  // Taking the request out makes a repeated report silent, and an id that isn't open emits
  // nothing. The kind keeps approvals and questions apart, as both arrive here.
  if (auto asked = requests_.take(told.requestID, Interaction::approval)) {
    runtime::ApprovalEvent approval{.requestID = told.requestID, .action = asked->action};
    // Whatever isn't a rejection is an allowance; "always" differs from "once" just in its scope.
    approval.decision = told.reply == "reject" ? "deny" : "allow";
    approval.scope = told.reply == "always" ? "session" : "once";
    stream_.emit("approval.resolved", {.approval = std::move(approval)});
  }
  if (auto asked = requests_.take(told.requestID, Interaction::question)) {
    tellQuestion("question.resolved", std::move(asked->questions.front()));
  }
}

void OpencodeEvents::tellTool(const Part& part) {
  const auto& state = part.state;
  // The part's id links the start of a call with its end. States that aren't handled below, such
  // as a pending one, emit nothing.
  runtime::ToolEvent tool{.callID = part.id, .name = sanitizeText(ownNameOf(part.tool, request_), longestText)};
  if (part.tool == "bash" || part.tool == "shell" || part.tool == "command") {
    tool.command = runtime::sanitizeToolDetail(read<ToolInput>(state.input.text).command);
    tool.workingDirectory = runtime::approvalWorkingDirectory(request_.workingDirectory);
  }
  if (state.status == "running") {
    // Each line that a command prints comes as one more update.
    if (!started_.insert(part.id).second) return;
    tool.summary = "Tool started";
    stream_.emit("tool.started", {.tool = std::move(tool)});
  } else if (state.status == "completed") {
    // A tool may succeed without printing anything, so a blank output is replaced by a word.
    tool.result = runtime::sanitizeToolDetail(text::isBlank(state.output) ? "completed" : state.output);
    stream_.emit("tool.completed", {.tool = std::move(tool)});
  } else if (state.status == "error" || state.status == "failed") {
    tool.result = "failed";
    stream_.emit("tool.failed", {.tool = std::move(tool)});
  }
}

// Each message counts for itself, and the turn is all of them.
void OpencodeEvents::tellUsage(const Info& message) {
  const auto& [input, output, cache] = message.tokens;
  // A message that has just begun has no numbers yet, and would emit a sum that tells nothing new.
  if (input == 0 && output == 0 && cache.read == 0 && message.cost == 0) return;
  // Cost is kept in millionths of a dollar: 0.25 becomes 250000. The clamp holds it between 0 and
  // 1e12, which fits the integer.
  Usage usage{input, output, cache.read, std::int64_t(std::clamp(message.cost, 0.0, 1e6) * 1e6)};
  // Stores the new numbers and compares them with the old, so an update that changes nothing is
  // silent.
  if (std::exchange(usage_[message.id], usage) == usage) return;
  runtime::UsageEvent sum{.currency = "USD"};
  // Summed anew each time, since updates of a message replace its numbers: 100 input tokens that
  // grow to 150, and 50 of a second message, make 200 and not 300.
  for (const auto& [id, part] : usage_) {
    sum.inputTokens += part.input;
    sum.outputTokens += part.output;
    sum.cachedTokens += part.cached;
    sum.costMicros += part.costMicros;
  }
  stream_.emit("usage.updated", {.usage = std::move(sum)});
}

void OpencodeEvents::tellStatus(std::string_view status) {
  if (status.empty() || status == status_) return;
  status_ = status;
  stream_.emit("status.changed", {.status = status_});
}

void OpencodeEvents::tellProgress(std::string_view summary) {
  stream_.emit("progress.updated", {.summary = std::string(summary)});
}

// Fixed words for the statuses a user can act on; for others the caller's text is used.
std::string tellOpencodeRefusal(int status, std::string_view otherwise) {
  if (status == 401 || status == 403) return "OpenCode authentication is required";
  if (status == 429) return "OpenCode is temporarily rate limited";
  return std::string(otherwise);
}

}  // namespace pelora::agents
