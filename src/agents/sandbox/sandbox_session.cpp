#include "agents/sandbox/sandbox_session.h"

#include "agents/turns/agent_listener.h"
#include "agents/turns/run_events.h"
#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "bridge/cloud.h"
#include "http/origins.h"

namespace pelora::agents {

namespace {

constexpr std::string_view prefix = "pelora-sbx-";

// Bridges of other users, or with other data folders, also count their runs from 1.
std::string containerName(const TurnTask& task) {
  return fmt::format("{}{}-{}", prefix, task.run.id, toHex(sha256(task.run.folder())).substr(0, 8));
}

}  // namespace

std::string runOfContainer(std::string_view name) {
  if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
  return std::string(name.substr(0, name.rfind('-')));
}

bool reachesLoopback(const Context& context, const Container& container) {
  auto address = container.hostAddress(context);
  if (address.empty() || http::isLoopbackHost(address)) return true;
  return !http::Server([](auto&, auto&) {}).listen(address);
}

SandboxSession::SandboxSession(const SandboxParts& parts, SandboxAgent agent, WorktreeProjection mounts,
                               const TurnTask& task)
    : parts_(parts), agent_(std::move(agent)), mounts_(std::move(mounts)), task_(task) {}

SandboxSession::~SandboxSession() { (void)end(); }

Result<std::unique_ptr<SandboxSession>> SandboxSession::start(const Context& context, const SandboxParts& parts,
                                                              const TurnTask& task) {
  auto agent = TRY(SandboxAgent::of(context, parts.models, task));
  auto mounts = TRY_IN("could not resolve the worktree git mounts",
                       projectWorktree(*parts.bridge.config(), context, task.run.folder()));
  ContainerPlan plan{.name = containerName(task),
                     .owner = parts.bridge.device().installID(),
                     .folder = task.folder,
                     .mounts = mounts.mounts,
                     .variables = mounts.variables};
  std::unique_ptr<SandboxSession> session(new SandboxSession(parts, std::move(agent), std::move(mounts), task));
  session->container_ = TRY(Container::start(context, parts.engine, plan));
  session->gatewayAddress_ = TRY(session->openGateway(context));
  return session;
}

// The bridge listens at the loopback address only. Containers of some engines reach that. For others, the gateway alone
// listens at the address that they have for this machine.
Result<std::string> SandboxSession::openGateway(const Context& context) {
  int port = parts_.bridge.config()->bridgePort;
  auto address = container_->hostAddress(context);
  if (!address.empty() && !http::isLoopbackHost(address)) {
    for (auto& route : parts_.gateway.room().routes) TRY(routes_.add(std::move(route)));
    server_.emplace(http::guarded(routes_));
    if (server_->listen(address)) port = server_->port();
  }
  if (port == 0) return fail("model credential gateway is unavailable");
  return fmt::format("http://{}:{}/internal/model-gateway", container_->hostName(), port);
}

Result<> SandboxSession::runTask(const Context& context, const std::string& prompt, SandboxIteration* iteration) {
  auto invocation = TRY(agent_.invocation(parts_.gateway, gatewayAddress_, parts_.skills + prompt));
  Container::Task task{
      .words = {agent_.program()}, .variables = std::move(invocation.variables), .hasInput = !invocation.input.empty()};
  task.words.insert(task.words.end(), invocation.arguments.begin(), invocation.arguments.end());

  auto tell = [this](const std::string& text) {
    if (!text.empty()) task_.output(text);
  };
  AgentListener listener(
      context, agent_.program(),
      {.text = [&](std::string_view text) { tell(iteration ? iteration->withoutMarker(text) : std::string(text)); },
       .progress = [&](std::string_view what) { recordProgress(*task_.generation, std::string(what)); },
       .errorText = task_.output,
       .anyLine =
           [&] {
             if (iteration) iteration->noteOutput();
           }});
  auto onLine = [&](std::string_view line) {
    listener.onLine(line);
    listener.flush();
  };
  auto onErrorLine = [&](std::string_view line) { listener.onErrorLine(line); };
  auto called =
      run(listener.program(), container_->command(task), invocation.input, {byLine(onLine), byLine(onErrorLine)});
  if (iteration) tell(iteration->rest());
  bool wasKilled = called.status && called.status->code == 137;
  if (wasKilled && !container_->isRunning(context)) {
    return fail(errors::unavailable, "the container engine has ended the sandbox container");
  }
  auto ended = called.succeeded();
  if (ended && iteration) return {};  // the next one goes on with an answer that broke off
  return listener.outcome(ended);
}

Result<> SandboxSession::end() {
  parts_.gateway.revoke(task_.run.id);
  auto removed = container_ ? removeContainer() : Result<>();
  container_.reset();
  server_.reset();
  return removed;
}

Result<> SandboxSession::removeContainer() {
  auto removed = container_->stop(parts_.removalTime);
  if (removed) return {};
  task_.onContainerLeft(true);
  task_.output(
      "\n[sandbox] the container can't be removed yet; what the agent has done follows as soon as it is gone\n");
  while (!removed && parts_.bridge.context().sleep(1s)) removed = container_->stop(parts_.removalTime);
  if (removed) task_.onContainerLeft(false);
  return removed;
}

}  // namespace pelora::agents
