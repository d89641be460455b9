/*
 * Takes in OpenCode's events one after another, puts out what is worth showing and has requests
 * answered through the broker. The transcript gets each event first, because the speaker, the
 * text, the busy state and hopelessness are then read from it. Requests are answered on tasks of
 * their own, so a person who takes long doesn't hold up the events that follow. Both sides meet in
 * the map of questions: an event saying that a request was answered ends the wait of its task.
 */
#include "agents/turns/opencode_narrator.h"

#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/opencode/opencode_asked.h"
#include "agents/cli/cli_errors.h"
#include "agents/turns/run_events.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using opencode::Part;
using Speaker = OpencodeTranscript::Speaker;

// A turn that only has other events, such as heartbeats, counts as stalled.
bool isProgress(std::string_view type) {
  // Looked for anywhere in the type, so "message.part.delta" and "session.idle" both count.
  constexpr std::string_view words[] = {"part", "message", "permission", "tool", "question", "session"};
  return std::any_of(std::begin(words), std::end(words), [&](auto word) { return type.find(word) != type.npos; });
}

// Empty for none.
std::string reasonFor(const PermissionDecision& decision) {
  // Changed arguments go back as a refusal that names them, for OpenCode to try again with.
  if (!decision.updatedInput.empty()) {
    return "Not this way. The user wants it with these arguments instead: " + json::encode(decision.updatedInput);
  }
  return text::isBlank(decision.reason) ? "" : decision.reason + " Go on without it.";
}

}  // namespace

Result<> OpencodeNarrator::tell(const OpencodeEvent& event) {
  const auto& [type, properties] = event;
  auto speaker = transcript_.add(event);
  ++events_;
  last_ = type;
  // Such an event still counts in the summary's events, but doesn't keep the turn from stalling.
  if (speaker == Speaker::other) return {};
  if (isProgress(type)) {
    ++meaningful_;
    turn_.watch.progress();
  }
  if (type == "message.part.delta" || type == "message.part.updated") {
    // A subagent's text is left out, while its tool calls are still told by the next line.
    if (speaker != Speaker::subagent) say(transcript_.textIn(properties));
    if (auto progress = progressOf(properties.part); !progress.empty()) turn_.task.output(progress);
  } else if (type == "permission.asked" || type == "permission.updated") {
    attend(properties, &OpencodeNarrator::answerPermission);
  } else if (type == "question.asked") {
    attend(properties, &OpencodeNarrator::answerQuestion);
  } else if (type == "permission.replied" || type == "question.replied" || type == "question.rejected") {
    auto question = questions_.find(properties.requestID);
    // Ends the context that the broker is asked under, so the task returns without a second reply.
    if (question != questions_.end()) question->second.set();
  } else if (type == "session.error" && !properties.error.isAbort()) {
    turn_.task.output("\nopencode reported an error\n");
  }
  if (transcript_.hopeless()) return fail(*transcript_.hopeless());
  const auto& [state, attempt, next, why] = properties.status;
  bool isUsedUp = state == "retry" && rateLimitSignal(why) == "quota";  // OpenCode would go on asking
  return isUsedUp ? fail(opencodeRefused, "{}", why) : Result<>();
}

std::string OpencodeNarrator::summary() const {
  return fmt::format("events={} meaningful={} deltaBytes={} last={}", events_, meaningful_, said_, last_);
}

void OpencodeNarrator::say(std::string_view text) {
  if (text.empty()) return;
  said_ += text.size();
  turn_.task.output(text);
}

// Each line that a command prints comes as one more update of its part.
std::string OpencodeNarrator::progressOf(const Part& part) {
  const auto& status = part.state.status;
  if (part.type != "tool" || part.id.empty() || status.empty() || status == "pending") return {};
  // Stands before the check for repeats, so further updates of a tool already told still bring the
  // watch up to date.
  turn_.watch.setBusy(transcript_.isBusy());
  // For a part "p1", "p1:running" and "p1:completed" are each told once; a second "p1:running"
  // gives nothing.
  if (!told_.insert(part.id + ":" + status).second) return {};
  auto label = toolProgressLabel(part);
  if (status == "running") return fmt::format("\n> {}\n", label);
  if (status == "completed") return fmt::format("  (done: {})\n", label);
  return status == "error" ? fmt::format("  (failed: {})\n", label) : "";
}

void OpencodeNarrator::attend(const Properties& asked, Answer answer) {
  if (asked.id.empty()) return;
  auto [question, isNew] = questions_.try_emplace(asked.id, Event::atLatestWith(answering_.context()));
  if (!isNew) return;  // it is told again after a connection has broken off
  // Copies the request, since the task can outlast the event that was passed in.
  auto started = answering_.start("opencode asks", [=, this, question = question->second](const Context&) {
    // The time a person takes to answer must not count as a stall.
    StallWatch::Pause pause(turn_.watch);
    (this->*answer)(question, asked);
  });
  if (!started) question->second.set();  // OpenCode waits in vain then, and the turn is seen to stall
}

void OpencodeNarrator::answerPermission(const Context& question, const Properties& asked) {
  auto call = askedCall(asked);
  auto decision = turn_.broker.ask(question, asker_, call.tool, call.input);
  // Answered elsewhere, or the turn is over: a reply would come too late.
  if (question.ended()) return;
  // The reply carries yes or no and a reason, but no new arguments. A yes to changed arguments
  // would let the old ones run, so it is sent as a no.
  bool allowed = decision.allowed() && decision.updatedInput.empty();
  (void)turn_.client.replyPermission(answering_.context(), firstNonBlank({asked.sessionID, turn_.sessionID}), asked.id,
                                     allowed, reasonFor(decision));
}

// Asks one question after another and sends the answers together, in the same order. If the wait
// ends midway, none are sent.
void OpencodeNarrator::answerQuestion(const Context& question, const Properties& asked) {
  std::vector<std::string> answers;
  for (const auto& one : askedQuestions(asked)) {
    std::vector<std::string> options;
    for (const auto& option : one.options) options.push_back(option.label);
    auto prompt = firstNonBlank({one.question, one.prompt});
    auto decision = turn_.broker.askUser(question, asker_, prompt, options);
    if (question.ended()) return;
    if (decision.allowed() && !prompt.empty()) {  // for whoever goes on with the run's AI session
      runtime::QuestionEvent told{.requestID = asked.id, .prompt = prompt, .answer = decision.answer};
      recordEvent(*turn_.task.generation, "question.resolved", {.question = std::move(told)});
    }
    // A question without an answer still gets an entry, so that later answers keep their places.
    answers.push_back(firstNonBlank({decision.answer, "The user gives no answer. Decide for yourself."}));
  }
  (void)turn_.client.replyQuestion(answering_.context(), asked.id, answers);
}

}  // namespace pelora::agents
