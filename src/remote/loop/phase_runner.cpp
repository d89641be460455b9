#include "remote/loop/phase_runner.h"

#include <atomic>

#include "agents/roles/cut_text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::remote {

namespace {

constexpr Duration callTime = 30s, renewalTime = 20s;
constexpr int mostTries = 40;  // with pauses of 20 minutes in all
constexpr Duration longestPause = 30s;

// At the length that the service takes. The end of a text tells more than its beginning.
CodeAgentLocalLoopEventRequest shortened(CodeAgentLocalLoopEventRequest event) {
  event.status = agents::clampRunes(event.status, 500);
  event.detail = agents::clampRunes(runtime::withoutSecrets(event.detail), 20000);
  return event;
}

// One phase. Its lease is renewed by a thread of its own.
class LocalLoopRunner {
 public:
  LocalLoopRunner(const Context& life, const LocalLoopClient& service, LocalLoopEngine& engine,
                  const CodeAgentLocalLoopRun& phase, PhaseTimes times)
      : life_(life), service_(service), engine_(engine), phase_(phase), times_(times) {}

  const Context& context() const { return context_; }
  void execute();
  void renewLoop(const Context& context);
  void acknowledgeStop();

 private:
  void runScope();
  void runBuild();
  void promote(const LocalLoopBuildOutcome& outcome);
  void reportUnpushed(const agents::BuildReport& report);
  void reportFailure(const Error& error);

  void tellIteration(std::int64_t number, const std::string& status);
  void checkBudget();
  bool post(CodeAgentLocalLoopEventRequest event);
  void tellEnd(CodeAgentLocalLoopEventRequest event);

  template <class Call>
  auto repeat(const Context& pausing, std::optional<int> most, const Call& call) -> decltype(call());
  template <class Call>
  auto deliver(const Call& call) -> decltype(call(Context()));
  Result<> keepLease();
  Result<> renew(const Context& context);

  void heed(const LocalLoopOrders& orders);
  void cancelledByServer();
  void log(std::string_view what, const Error& error) const {
    logLine(fmt::format("[local-loop] {} run {}: {}", what, phase_.runID, error.text()));
  }

  const Context life_, context_ = life_.child();
  const LocalLoopClient& service_;
  LocalLoopEngine& engine_;
  const CodeAgentLocalLoopRun& phase_;
  const PhaseTimes times_;

  // What the service has said meanwhile.
  std::atomic<bool> serverCancelled_ = false;  // nothing more may be told of the phase
  std::atomic<std::uint64_t> stopCheckpointID_ = 0;
};

void LocalLoopRunner::execute() {
  if (phase_.kind == "scope") return runScope();
  if (phase_.kind == "build" || phase_.kind == "review") return runBuild();
  tellEnd({.state = "failed", .detail = "this device does not know the phase " + phase_.kind});
}

void LocalLoopRunner::runScope() {
  if (!post({.status = "Scoping on " + bridgeHostName()})) return;
  auto outcome = engine_.scope(context_, phase_);
  if (!outcome) return reportFailure(outcome.error());
  auto saved = deliver([&](const Context& context) { return service_.scope(context, phase_.runID, *outcome); });
  if (saved || serverCancelled_) return;
  log("scope", saved.error());
  tellEnd(
      {.state = "blocked", .detail = "scope result could not be saved: " + saved.error().text(), .transient = true});
}

void LocalLoopRunner::runBuild() {
  const bool isReview = phase_.kind == "review";
  const auto host = bridgeHostName();
  bool goesOn =
      isReview
          ? post({.state = "in-review", .status = fmt::format("AI review round {} on {}", phase_.reviewRound, host)})
          : post({.state = "building", .status = "Preparing the repository on " + host});
  if (!goesOn) return;
  auto progress = [this](std::int64_t number, const std::string& status) { tellIteration(number, status); };
  auto outcome = isReview ? engine_.review(context_, phase_, progress) : engine_.build(context_, phase_, progress);
  if (!outcome) return reportFailure(outcome.error());
  outcome->headSHA.empty() ? reportUnpushed(outcome->report) : promote(*outcome);
}

// A result that can't be delivered now is kept, and delivered when the service hands out the phase again.
void LocalLoopRunner::promote(const LocalLoopBuildOutcome& outcome) {
  auto pushed = deliver([&](const Context&) { return engine_.push(context_, phase_, outcome); });
  if (!pushed) return reportFailure(pushed.error());
  auto promoted = deliver([&](const Context& context) { return service_.promote(context, phase_, outcome); });
  if (promoted) {
    engine_.noteDelivered(outcome);
    if (promoted->state != "blocked") return;
    return logLine(
        fmt::format("[local-loop] run {} was blocked by the stage gate: {}", phase_.runID, promoted->reason));
  }
  if (serverCancelled_) return;
  if (!mayPass(promoted.error())) engine_.noteDelivered(outcome);  // the same would be refused again
  log("promote", promoted.error());
  tellEnd({.state = "blocked",
           .detail = fmt::format("pushed {} at {} but the promote call failed: {}", text::trim(phase_.workBranch),
                                 outcome.headSHA, promoted.error().text()),
           .iteration = outcome.report.iterations,
           .transient = true});
}

void LocalLoopRunner::reportUnpushed(const agents::BuildReport& report) {
  CodeAgentLocalLoopEventRequest event{.state = "blocked", .iteration = report.iterations};
  if (report.stopReason == agents::StopReason::cancelled || context_.ended()) {
    event.detail = "this device stopped the run before it finished";
    event.transient = true;
  } else if (report.stopReason == agents::StopReason::timeLimit) {
    event.detail =
        fmt::format("the wall-clock budget ran out after {} iteration(s) with nothing to push", report.iterations);
  } else {
    event.state = "failed";
    event.detail = "the agent finished without committing any changes";
  }
  // Of an agent that was stopped, it may say that all is done.
  if (!event.transient && !report.trouble().empty()) event.detail += ". " + report.trouble();
  tellEnd(std::move(event));
}

void LocalLoopRunner::reportFailure(const Error& error) {
  if (context_.ended()) {
    return tellEnd({.state = "blocked",
                    .detail = "this device stopped before the step finished: " + error.text(),
                    .transient = true});
  }
  bool isTransient = mayPass(error);
  tellEnd({.state = isTransient ? "blocked" : "failed", .detail = error.text(), .transient = isTransient});
}

void LocalLoopRunner::tellIteration(std::int64_t number, const std::string& status) {
  bool goesOn = post({.status = status, .iteration = number});
  if (goesOn && number > 0 && number % 2 == 0) checkBudget();
}

void LocalLoopRunner::checkBudget() {
  auto budget = service_.budget(context_.within(callTime), phase_.runID);
  if (budget) return heed(*budget);
  if (!context_.ended()) log("budget", budget.error());
}

// Reports progress, once: if the event is lost, the next one says as much. False when the service has ended the phase.
bool LocalLoopRunner::post(CodeAgentLocalLoopEventRequest event) {
  auto told = service_.event(context_.within(callTime), phase_.runID, shortened(std::move(event)));
  if (told) heed(*told);
  if (!told && !context_.ended()) log("event", told.error());
  return !serverCancelled_;
}

// Reports the end.
void LocalLoopRunner::tellEnd(CodeAgentLocalLoopEventRequest event) {
  event = shortened(std::move(event));
  auto told = deliver([&](const Context& context) { return service_.event(context, phase_.runID, event); });
  if (told) heed(*told);
  if (!told && !serverCancelled_) log("event", told.error());
}

// Tries again, with growing pauses, as long as that may help. Somebody else who has signed in needn't wait for it.
template <class Call>
auto LocalLoopRunner::repeat(const Context& pausing, std::optional<int> most, const Call& call) -> decltype(call()) {
  auto pause = times_.pause;
  for (int tries = 1;; ++tries, pause = std::min(2 * pause, longestPause)) {
    auto done = call();
    if (done || tries == most || !service_.isForUser() || !mayPass(done.error()) || !pausing.sleep(pause)) return done;
  }
}

// For calls that only the holder of the lease may make: while this machine slept, another one may have got the phase.
// They are also made when the phase was ended here, but not when the service has ended it.
template <class Call>
auto LocalLoopRunner::deliver(const Call& call) -> decltype(call(Context())) {
  return repeat(context_, mostTries, [&]() -> decltype(call(Context())) {
    // Without a limit: the work is done, and while the service is away there is no other.
    TRY(repeat(context_, {}, [&] { return keepLease(); }));
    return call(Context().within(callTime));
  });
}

Result<> LocalLoopRunner::keepLease() {
  if (serverCancelled_) return fail(errors::cancelled, "the service has ended the phase");
  auto renewed = renew(Context());
  if (!renewed && !serverCancelled_ && !mayPass(renewed.error())) {
    log("this device has lost", renewed.error());
    cancelledByServer();
  }
  return renewed;
}

Result<> LocalLoopRunner::renew(const Context& context) {
  heed(TRY(service_.renew(context.within(renewalTime), phase_.runID)));
  return serverCancelled_ ? fail(errors::cancelled, "the service has ended the phase") : Result<>();
}

void LocalLoopRunner::renewLoop(const Context& context) {
  while (context.sleep(times_.renew)) {
    auto renewed = renew(context);
    if (!renewed && !context.ended()) log("renew", renewed.error());
  }
}

void LocalLoopRunner::heed(const LocalLoopOrders& orders) {
  const auto& [stopCheckpointID, cancelled] = orders;
  if (stopCheckpointID != 0) stopCheckpointID_ = stopCheckpointID;
  if (stopCheckpointID == 0 && !cancelled) return;
  logLine(fmt::format("[local-loop] run {} {} by the server", phase_.runID, cancelled ? "cancelled" : "stopped"));
  cancelledByServer();
}

void LocalLoopRunner::cancelledByServer() {
  serverCancelled_ = true;
  context_.cancel();
}

// Only when nothing works on the phase any more.
void LocalLoopRunner::acknowledgeStop() {
  if (stopCheckpointID_ == 0) return;
  engine_.notePaused(phase_);
  const CodeAgentLocalLoopEventRequest event{
      .stopCheckpointID = stopCheckpointID_,
      .stopAcknowledged = true,
      .detail =
          "The local phase exited. Partial repository changes are retained and require inspection before resuming."};
  auto told = repeat(life_, mostTries, [&] { return service_.event(Context().within(callTime), phase_.runID, event); });
  if (!told) log("stop acknowledgment", told.error());
}

}  // namespace

void executePhase(const Context& life, const LocalLoopClient& service, LocalLoopEngine& engine,
                  const CodeAgentLocalLoopRun& phase, PhaseTimes times) {
  LocalLoopRunner runner(life, service, engine, phase, times);
  {
    Tasks renewing(runner.context());
    orLog("[local-loop] renewals", renewing.start("renew phase", [&](auto& context) { runner.renewLoop(context); }));
    runner.execute();
  }
  runner.acknowledgeStop();
}

}  // namespace pelora::remote
