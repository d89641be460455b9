#include "agents/providers/agent_provider.h"

#include "base/crypto.h"
#include "bridge/diagnostic_text.h"

namespace pelora::agents {

namespace {

constexpr Duration refreshTime = 1min;   // so long a program may take to start on a busy computer
constexpr Duration firstPatience = 10s;  // of whoever needs its models before they were ever listed
constexpr std::string_view notReady = "provider_not_ready";
constexpr ErrorKind notStarted{"not started"};

// A turn needs its adapter and its provider, and others may take their places meanwhile.
struct KeptTurn {
  std::shared_ptr<runtime::Adapter> provider, agent;
  std::shared_ptr<runtime::RunningTurn> turn;  // last: it uses the others
};

std::shared_ptr<runtime::RunningTurn> keeping(KeptTurn kept) {
  auto* alone = kept.turn.get();
  return {std::make_shared<KeptTurn>(std::move(kept)), alone};
}

bool olderThan(Time time, Duration age) { return !time || Time::now() - time >= age; }

}  // namespace

AgentProvider::AgentProvider(Options options)
    : options_(std::move(options)), refreshed_(Context(), "agent models", [this](const Context& context) {
        return refresh(context.within(refreshTime));
      }) {}

runtime::ProviderInstance AgentProvider::known(runtime::AdapterHealth health) const {
  bool refreshing = refreshed_.isAsked();
  auto instance = refreshed_.last().value_or(options_.base);
  auto& status = instance.catalogue ? *instance.catalogue : instance.catalogue.emplace();
  // A program that is there and signed in may still not work: then its failure is what to tell. On a busy computer it
  // may fail for a while.
  bool isThere = health.state == "ready";
  bool isBroken = !status.error.empty() && olderThan(status.lastSuccessfulAt, 2 * options_.staleAfter);
  if (!isThere) status.error = notReady;
  if (!isThere || !isBroken) instance.health = std::move(health);
  status.refreshing = refreshing;
  status.stale = !status.error.empty() || olderThan(status.lastSuccessfulAt, options_.staleAfter);
  std::lock_guard lock(mutex_);
  status.lastAttemptAt = lastAttemptAt_;
  return instance;
}

Result<runtime::ProviderInstance> AgentProvider::describe(const Context& context) {
  auto health = managedHealth(options_.setup(context), options_.compatibility);
  auto instance = known(health);
  auto& catalogue = *instance.catalogue;
  if (health.state != "ready" || catalogue.refreshing) return instance;
  if (!catalogue.lastAttemptAt) return refreshCatalogue(context.within(firstPatience));
  if (instance.ready()) {
    catalogue.refreshing = catalogue.stale && !refreshed_.renew(options_.retryAfter).isSet();
    return instance;
  }
  auto refreshed = refreshed_.renew().await(context.within(options_.patience));
  return refreshed ? known(std::move(health)) : instance;
}

Result<runtime::ProviderInstance> AgentProvider::refreshCatalogue(const Context& context) {
  auto health = managedHealth(options_.setup(context), options_.compatibility);
  if (health.state == "ready" && !refreshed_.isAsked() && refreshed_.renew().await(context)) {
    if (auto instance = refreshed_.last()) return *instance;
  }
  return known(std::move(health));
}

runtime::ProviderInstance AgentProvider::refresh(const Context& context) {
  auto now = Time::now();
  {
    std::lock_guard lock(mutex_);
    lastAttemptAt_ = now;
  }
  auto before = known({});
  auto instance = discover(context);
  auto& status = *instance.catalogue;
  status.stale = !status.error.empty();
  status.lastAttemptAt = now;
  if (status.stale) {
    instance.models = std::move(before.models);
    instance.capabilities = before.capabilities;
    status.known = before.catalogue->known;
    status.lastSuccessfulAt = before.catalogue->lastSuccessfulAt;
  } else {
    status.known |= before.catalogue->known || !instance.models.empty();
    status.lastSuccessfulAt = Time::now();
  }
  return instance;
}

// Its catalogue tells why it can't be used.
runtime::ProviderInstance AgentProvider::discover(const Context& context) {
  auto instance = options_.base;
  auto& health = instance.health;
  auto& status = instance.catalogue.emplace();
  health = managedHealth(options_.setup(context), options_.compatibility);
  auto described = askProgram(context);
  if (!described) {
    bool started = !described.error().is(notStarted);
    health.state = "unavailable";
    health.message = started ? "Managed provider connection failed"
                             : "Managed provider process could not start: " +
                                   sanitizeManagedDiagnostic(described.error().text());
    status.error = started ? "discovery_failed" : "provider_start_failed";
    return instance;
  }

  auto probed = std::exchange(health, std::move(described->health));
  health.version = probed.version.empty() ? text::trimmed(health.version) : probed.version;
  health.testedMinimum = probed.testedMinimum;
  health.testedMaximum = probed.testedMaximum;
  health.checkedAt = Time::now();
  instance.capabilities = described->capabilities;
  instance.models = std::move(described->models);
  status.known = described->catalogue && described->catalogue->known;
  if (!instance.ready()) status.error = notReady;
  return instance;
}

Result<runtime::ProviderInstance> AgentProvider::askProgram(const Context& context) try {
  auto agent = inner(context);
  if (!agent) return fail(notStarted, "{}", agent.error().text());
  return (*agent)->describe(context);
} catch (...) {
  reportException(options_.base.label);
  return fail("it can't be understood");
}

Result<AgentProvider::Inner> AgentProvider::inner(const Context& context) {
  auto held = TRY(building_.take(context));
  bool isOutdated = options_.isOutdated();
  if (inner_ && inner_->usable() && !inner_->refused() && !isOutdated) return inner_;
  inner_.reset();  // it ends with the last of its turns, also when there can't be another one now
  return inner_ = TRY(options_.build());
}

Result<AgentProvider::Inner> AgentProvider::ready(const Context& context) {
  auto health = managedHealth(options_.setup(context), options_.compatibility);
  if (health.state != "ready") return fail("managed desktop provider is not ready");
  return inner(context);
}

Result<runtime::SessionHandle> AgentProvider::start(const Context& context, const runtime::ExecutionRequest& request) {
  return begin(context, request, &runtime::Adapter::start);
}

Result<runtime::SessionHandle> AgentProvider::resume(const Context& context, const runtime::ExecutionRequest& request) {
  return begin(context, request, &runtime::Adapter::resume);
}

Result<runtime::SessionHandle> AgentProvider::begin(const Context& context, const runtime::ExecutionRequest& request,
                                                    Begin how) {
  auto resolved = TRY(runtime::resolveModelControls(request, known({})));
  if (options_.place) TRY(options_.place(resolved));
  // The agent's own name for its session, and on a second line what it was told there: skills, then instructions.
  auto& session = resolved.resumeCursor;
  auto end = std::min(session.find('\n'), session.size());
  auto known = session.substr(std::min(end + 1, session.size()));
  session.resize(end);
  if (resolved.earlierConversation > 0) known.clear();  // it may have missed more than what it is told again
  auto skills = known.substr(0, known.find(' '));
  auto& instructions = resolved.instructions;
  auto told = instructions.empty() ? "" : ' ' + toHex(sha256(instructions)).substr(0, 16);
  if (known.ends_with(told)) resolved.knownInstructions = std::exchange(instructions, {});
  options_.tellSkills(context, resolved, skills);
  auto agent = TRY(ready(context));
  auto begun = (agent.get()->*how)(context, resolved);
  if (!begun && begun.error().is(programEnded)) {
    agent = TRY(ready(context));
    begun = (agent.get()->*how)(context, resolved);
  }
  known = skills + told;
  if (begun && !known.empty()) begun->nativeSessionRef += '\n' + known;
  if (begun) begun->turn = keeping({weak_from_this().lock(), std::move(agent), std::move(begun->turn)});
  return begun;
}

}  // namespace pelora::agents
