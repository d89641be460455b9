#include "agents/providers/agent_provider.h"

namespace pelora::agents {

namespace {

constexpr Duration refreshTime = 10s;
constexpr std::string_view notReady = "provider_not_ready";

// Without this an impatient caller would end a program that others wait for, and a closed provider keep one busy.
Context endingWith(const Context& life, const Context& context, Context::Watch& watch) {
  auto both = context.child();
  watch = life.onCancel([both] { both.cancel(); });
  return both;
}

bool olderThan(Time time, Duration age) { return !time || Time::now() - time >= age; }

// A turn needs its adapter, and another one may take that one's place meanwhile.
std::shared_ptr<runtime::RunningTurn> keeping(std::shared_ptr<AgentAdapter> agent,
                                              std::shared_ptr<runtime::RunningTurn> turn) {
  auto* alone = turn.get();
  return {std::make_shared<std::pair<decltype(agent), decltype(turn)>>(std::move(agent), std::move(turn)), alone};
}

}  // namespace

runtime::ProviderInstance AgentProvider::known(runtime::AdapterHealth health) const {
  auto instance = options_.base;
  instance.health = std::move(health);
  std::lock_guard lock(mutex_);
  if (catalogue_) {
    instance.models = catalogue_->models;
    instance.capabilities = catalogue_->capabilities;
  }
  if (failure_ && instance.ready()) instance.health = *failure_;
  instance.catalogue = status_;
  instance.catalogue->stale = !status_.error.empty() || olderThan(status_.lastSuccessfulAt, options_.staleAfter);
  return instance;
}

Result<runtime::ProviderInstance> AgentProvider::describe(const Context& context) {
  auto health = managedHealth(options_.setup(context), options_.compatibility);
  auto instance = known(health);
  auto& catalogue = *instance.catalogue;
  if (health.state != "ready") {
    catalogue.stale = true;
    catalogue.error = notReady;
    return instance;
  }
  if (catalogue.refreshing) return instance;
  if (!catalogue.lastAttemptAt) return refreshCatalogue(context.within(refreshTime));
  if (catalogue.lastSuccessfulAt) {
    bool isTime = catalogue.stale && olderThan(catalogue.lastAttemptAt, options_.retryAfter);
    catalogue.refreshing = isTime && !refreshInBackground().ended();
    return instance;
  }
  auto refreshed = refreshInBackground().awaitEnd(context.within(options_.patience));
  return refreshed ? known(std::move(health)) : instance;
}

Context AgentProvider::refreshInBackground() {
  Context done;
  auto refresh = [this, done](const Context& own) {
    (void)refreshCatalogue(own.within(refreshTime));  // it keeps both
    done.cancel();
  };
  if (!tasks_.start("agent models", refresh)) done.cancel();
  return done;
}

Result<runtime::ProviderInstance> AgentProvider::refreshCatalogue(const Context& context) {
  if (life_.ended()) return fail(errors::closed, "managed provider is closed");
  {
    std::unique_lock lock(mutex_);
    if (status_.refreshing) {
      lock.unlock();
      return known(managedHealth(options_.setup(context), options_.compatibility));
    }
    status_.refreshing = true;
    status_.lastAttemptAt = Time::now();
  }
  Context::Watch watch;
  return finishCatalogueRefresh(discover(endingWith(life_, context, watch)));
}

AgentProvider::Discovery AgentProvider::discover(const Context& context) {
  auto setup = options_.setup(context);
  Discovery found{options_.base, std::string(notReady)};
  auto& health = found.instance.health;
  health = managedHealth(setup, options_.compatibility);
  if (!found.instance.ready()) return found;

  auto without = [&](std::string_view failure, std::string_view message) {
    health.state = "unavailable";
    health.message = message;
    found.failure = failure;
    return found;
  };
  auto agent = inner(context);
  if (!agent) return without("provider_start_failed", "Managed provider process could not start");
  auto described = (*agent)->describe(context);
  if (!described) return without("discovery_failed", "Managed provider connection failed");

  auto probed = std::exchange(health, std::move(described->health));
  health.version = probed.version.empty() ? std::string(text::trim(health.version)) : probed.version;
  health.testedMinimum = probed.testedMinimum;
  health.testedMaximum = probed.testedMaximum;
  health.updateAvailable = probed.updateAvailable;
  health.checkedAt = Time::now();
  found.instance.capabilities = described->capabilities;
  found.instance.models = std::move(described->models);
  found.instance.catalogue = std::move(described->catalogue);
  if (found.instance.ready()) found.failure.clear();
  return found;
}

runtime::ProviderInstance AgentProvider::finishCatalogueRefresh(Discovery found) {
  auto& instance = found.instance;
  std::lock_guard lock(mutex_);
  status_.refreshing = false;
  status_.error = found.failure;
  status_.stale = !found.failure.empty();
  if (found.failure.empty()) {
    status_.known |= !instance.models.empty() || (instance.catalogue && instance.catalogue->known);
    status_.lastSuccessfulAt = Time::now();
    catalogue_ = instance;
  } else if (catalogue_) {
    instance.models = catalogue_->models;
    instance.capabilities = catalogue_->capabilities;
  }
  instance.catalogue = status_;
  failure_.reset();
  if (!catalogue_ && !found.failure.empty() && found.failure != notReady) failure_ = instance.health;
  return instance;
}

Time AgentProvider::lastRefreshed() const {
  std::lock_guard lock(mutex_);
  return status_.lastSuccessfulAt;
}

AgentProvider::Inner AgentProvider::usableInner() const {
  std::lock_guard lock(mutex_);
  return inner_ && inner_->usable() ? inner_ : nullptr;
}

Result<AgentProvider::Inner> AgentProvider::inner(const Context& context) {
  auto turn = TRY(building_.take(context));
  if (life_.ended()) return fail(errors::closed, "managed provider is closed");
  if (auto agent = usableInner()) return agent;
  auto built = TRY(options_.build());
  std::unique_lock lock(mutex_);
  auto earlier = std::exchange(inner_, built);  // its program has ended; turns of it may still be read to their end
  lock.unlock();
  if (earlier) (void)earlier->close();  // it has nothing left to end
  return built;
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
  auto agent = TRY(ready(context));
  auto begun = (agent.get()->*how)(context, resolved);
  if (!begun && begun.error().is(programEnded)) {
    agent = TRY(ready(context));
    begun = (agent.get()->*how)(context, resolved);
  }
  if (begun) begun->turn = keeping(std::move(agent), std::move(begun->turn));
  return begun;
}

Result<> AgentProvider::close() {
  life_.cancel();  // first: who builds or refreshes stops waiting
  auto turn = building_.take(Context());
  std::unique_lock lock(mutex_);
  auto agent = std::exchange(inner_, nullptr);
  lock.unlock();
  Result<> closed = agent ? agent->close() : Result<>();
  if (options_.closeExtra) options_.closeExtra();
  return closed;
}

}  // namespace pelora::agents
