#include "remote/loop/work_loop.h"

#include "http/replies.h"

namespace pelora::remote {

namespace {

constexpr Duration claimTime = 30s;
constexpr std::int64_t longestWait = 7 * 24 * 3600;  // in seconds

struct Switch {
  bool enabled = false;
  void members(auto&& json) { json("enabled", enabled); }
};

// For whom the switch is on; empty when it's off, or nobody has signed in yet.
std::string accountOfSwitch(const Config& config) {
  auto account = accountOf(config);
  if (!config.localLoopEnabled) return "";
  return config.localLoopAccount.empty() && !account.isNobody() ? nameOf(account) : config.localLoopAccount;
}

}  // namespace

Room WorkLoop::room() {
  noteAccount();  // somebody else may sign in as soon as the bridge answers
  Room room;
  room.answer("GET", "/local-loop/enabled", http::with(&WorkLoop::tellEnabled, *this));
  room.answer("PUT", "/local-loop/enabled", http::with(&WorkLoop::handleLocalLoopEnabled, *this));
  room.run("local loop", [this](const Context& context) { runLocalLoop(context); });
  return room;
}

void WorkLoop::runLocalLoop(const Context& context) {
  while (!context.ended()) {
    auto next = Clock::now() + times_.claim;
    (void)wake_.pop(context.until(next));
    try {
      if (!context.ended()) tick(context);
    } catch (...) {
      reportException("local loop");
    }
  }
}

void WorkLoop::noteAccount() {
  auto config = bridge_.config();
  if (accountOfSwitch(*config) == config->localLoopAccount) return;
  auto note = [](Config& config) { config.localLoopAccount = accountOfSwitch(config); };
  orLog("save config", bridge_.configuration().update(note));
}

void WorkLoop::tick(const Context& context) {
  noteAccount();
  const auto account = accountOf(*bridge_.config());
  auto isOn = [&] { return localLoopEnabled(*bridge_.config(), account); };
  bool isToWait = account == waiting_ && Clock::now() < notBefore_;
  if (!isOn() || !localLoopReady() || isToWait) return;
  const LocalLoopClient service(bridge_, account);
  const auto claiming = context.within(claimTime);
  auto claimed = service.claim(claiming, engine_.localLoopEngines(claiming));
  if (!context.ended()) claimLog_.note(claimed ? Result<>() : fail(claimed.error()));
  if (!claimed) return;
  if (claimed->retryAfterSeconds > 0) {
    notBefore_ = Clock::now() + std::chrono::seconds(std::min(claimed->retryAfterSeconds, longestWait));
    waiting_ = account;
  }
  if (!isOn()) {  // any more
    if (claimed->phase) giveBack(claiming, service, claimed->phase->runID);
  } else if (claimed->inspection) {
    const auto& asked = *claimed->inspection;
    if (!accept(*claimed->inspection, account)) return;
    auto told = service.event(claiming, asked.runID, engine_.inspect(claiming, asked));
    orLog("[local-loop] saved-state inspection report", told ? Result<>() : fail(told.error()));
  } else if (claimed->phase && accept(*claimed->phase, account)) {
    const auto& phase = *claimed->phase;
    bridge_.logf("[local-loop] claimed run {} phase {} engine {}", phase.runID, phase.kind, phase.engine);
    executePhase(context, service, engine_, phase, times_.phase);
  }
}

void WorkLoop::giveBack(const Context& context, const LocalLoopClient& service, std::uint64_t run) {
  auto told = service.event(
      context, run,
      {.state = "blocked", .detail = "this device was switched off for such work before it began", .transient = true});
  orLog("[local-loop] give back", told ? Result<>() : fail(told.error()));
}

// Phases run what a project's settings name, without a signature: at least they are those of the user's own workspace.
template <class Work>
bool WorkLoop::accept(Work& work, const Account& account) {
  work.account = account;
  if (work.tenantID == account.tenantID) return true;
  bridge_.logf("[local-loop] run {} of another workspace is left alone", work.runID);
  return false;
}

void WorkLoop::tellEnabled(http::Request&, http::ResponseWriter& reply) {
  auto config = bridge_.config();
  http::writeJSON(reply, 200, Switch{localLoopEnabled(*config, accountOf(*config))});
}

// Off, it lets a phase go on that has begun.
void WorkLoop::handleLocalLoopEnabled(http::Request& request, http::ResponseWriter& reply) {
  auto wanted = http::readJSON<Switch>(request);
  if (!wanted) return http::writeError(reply, 400, "invalid JSON: " + wanted.error().text());
  auto saved = bridge_.configuration().update([&](Config& config) {
    config.localLoopEnabled = wanted->enabled;
    config.localLoopAccount.clear();
    config.localLoopAccount = accountOfSwitch(config);
  });
  if (!saved) return http::writeError(reply, 500, "save config: " + saved.error().text());
  bridge_.logf("local loop enabled set to {}", wanted->enabled);
  if (wanted->enabled) wakeUp();
  tellEnabled(request, reply);
}

}  // namespace pelora::remote
