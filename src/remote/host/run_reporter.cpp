#include "remote/host/run_reporter.h"

#include "remote/host/outgoing_text.h"

namespace pelora::remote {

namespace {

constexpr std::size_t mostEvents = 10, longestEvent = 3000, mostWaiting = mostEvents * longestEvent;

}  // namespace

void RunReporter::output(std::string_view text) {
  std::lock_guard lock(mutex_);
  waiting_ += text;
  lastSaid_ = Clock::now();
  if (waiting_.size() <= mostWaiting) return;
  auto line = waiting_.find('\n', waiting_.size() - mostWaiting);
  waiting_.erase(0, line == waiting_.npos ? waiting_.size() - mostWaiting : line + 1);
}

void RunReporter::finish() { finished_.set(); }

std::vector<CommandEvent> RunReporter::work(const Context& context) {
  std::vector<CommandEvent> untold;
  for (int tries = 0;;) {
    bool isLast = finished_.isSet() || context.ended();
    auto text = isLast || untold.size() < mostEvents ? takeLines(isLast) : "";
    if (text.empty() && isLast) return untold;
    CommandEvent event{.eventID = newRemoteHostRelayID(),
                       .kind = "output",
                       .content = sanitiseRemoteRunOutput(text),
                       .state = "running",
                       .occurredAt = Time::now()};
    if (!event.content.empty()) untold.push_back(std::move(event));
    if (isLast) continue;
    host_.tellCommandEvents(context, command_, untold);
    tries = untold.empty() ? 0 : tries + 1;
    (void)finished_.await(context.within(std::max(pause_, host_.pauseAfter(tries))));
  }
}

// As many as one event may have. A longer line is cut there.
std::string RunReporter::takeLines(bool isLast) {
  std::lock_guard lock(mutex_);
  isLast |= Clock::now() - lastSaid_ > 5 * pause_;
  auto end = waiting_.size() <= longestEvent ? waiting_.npos : longestEvent;
  auto line = waiting_.rfind('\n', end);
  if (line == waiting_.npos) line = waiting_.find('\n', longestEvent);
  if (line == waiting_.npos && !isLast) return {};
  auto text = waiting_.substr(0, line);
  waiting_.erase(0, line == waiting_.npos ? line : line + 1);
  return text.empty() && !waiting_.empty() ? "\n" : text;
}

CommandResult resultOf(const agents::RunRecord* finished, const std::string& runID, Time since) {
  CommandResult result{
      .bridgeRunID = runID, .state = "failed_recoverable", .summary = "The paired desktop run needs recovery."};
  if (!finished) return result;
  result.branch = finished->branch;
  result.changedFileCount = std::int64_t(finished->files.size());
  if (finished->state == agents::RunState::done) {
    result.state = "ready_to_review";
    result.summary = "The paired desktop run is ready to review.";
  } else if (finished->state == agents::RunState::stopped && finished->startedAt >= since) {
    result.state = "cancelled";
    result.summary = "The paired desktop run was cancelled.";
  }
  return result;
}

bool tellRunEnd(const Context& context, const Host& host, const AcceptedCommand& accepted,
                const CommandResult& result) {
  auto events = accepted.untold;
  auto add = [&](std::string id, std::string kind, std::string content) {
    events.push_back({.eventID = std::move(id),
                      .kind = std::move(kind),
                      .content = std::move(content),
                      .state = result.state,
                      .occurredAt = Time::now(),
                      .result = result});
  };
  add(accepted.eventID, "state", result.summary);
  if (result.state != "cancelled") {
    // A name of its own, and the same one each time that this is told.
    std::string next(accepted.eventID.rbegin(), accepted.eventID.rend());
    add(std::move(next), "checkpoint", "A bounded review checkpoint is available on the isolated branch.");
  }
  for (int tries = 1;; ++tries) {
    bool isKnown = std::ranges::find(events, accepted.eventID, &CommandEvent::eventID) == events.end();
    host.tellCommandEvents(context, accepted.command, events);
    if (context.ended()) return false;
    if (events.empty() || (isKnown && tries > 10)) return true;     // the rest it would refuse for ever
    (void)context.sleep(host.pauseAfter(1) * std::min(tries, 30));  // the user may have switched this off for good
  }
}

}  // namespace pelora::remote
