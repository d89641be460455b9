#include "agents/sandbox/sandbox_driver.h"

#include "agents/access/tool_call.h"
#include "agents/sandbox/container.h"
#include "agents/sandbox/iteration_loop.h"
#include "agents/sandbox/sandbox_agent.h"
#include "agents/sandbox/worktree_projection.h"
#include "agents/turns/agent_listener.h"
#include "agents/turns/run_events.h"
#include "base/crypto.h"
#include "base/product_settings.h"
#include "base/text.h"
#include "bridge/cloud.h"
#include "http/origins.h"
#include "http/routes.h"
#include "http/server.h"

namespace pelora::agents {

namespace {

constexpr Duration engineStaysKnown = 8s;
constexpr Duration patience = 4s;        // with an engine that has answered in that time before
constexpr Duration firstPatience = 10s;  // a program may need so long after the start of the system

constexpr std::string_view prefix = "pelora-sbx-";

// Bridges of other users, or with other data folders, also count their runs from 1.
std::string containerName(const TurnTask& task) {
  return fmt::format("{}{}-{}", prefix, task.run.id, toHex(sha256(task.run.folder())).substr(0, 8));
}

std::string runOfContainer(std::string_view name) {
  if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
  return std::string(name.substr(0, name.rfind('-')));
}

std::string imageOf(const Config& config) {
  auto image = text::trim(config.sandboxImage);
  return std::string(image.empty() ? product::sandboxImage : image);
}

}  // namespace

// A run's agent in a container of its own, which sees the run's worktree and nothing else of this machine.
class SandboxDriver::SandboxSession {
 public:
  SandboxSession(const SandboxDriver& driver, const TurnTask& task) : driver_(driver), task_(task) {}
  ~SandboxSession() { (void)end(); }

  Result<> start(const Context& context) {
    task_.output("Starting the sandbox container...\n");
    const auto engine = TRY(driver_.findEngine(context));
    TRY(engine.ensureImage(context, [&](std::string_view line) { task_.output(fmt::format("[image] {}\n", line)); }));
    std::string known;  // nothing
    // There, nobody asks the broker.
    skills_ = fmt::format("{}\n\n{}", howToKeepLetters, driver_.launcher_.skillsFor(context, known));
    agent_ = TRY(sandboxAgentFor(context, driver_.models_, task_));
    shown_.emplace(TRY_IN("could not resolve the worktree git mounts",
                          projectWorktree(*driver_.bridge_.config(), context, task_.run.folder())));
    container_ = TRY(Container::start(context, engine,
                                      {.name = containerName(task_),
                                       .owner = driver_.bridge_.device().installID(),
                                       .folder = task_.folder,
                                       .mounts = shown_->mounts,
                                       .variables = shown_->variables}));
    return openGateway(context);
  }

  // Calls the agent's program once. It remembers nothing of earlier calls. `iteration` is given for calls by runLoop().
  Result<> runTask(const Context& context, const std::string& prompt, SandboxIteration* iteration = nullptr) {
    auto invocation = TRY(agent_.invocation(driver_.gateway_, gatewayAddress_, skills_ + prompt));
    Container::Task task{.words = {agent_.turn.agent},
                         .variables = std::move(invocation.variables),
                         .hasInput = !invocation.input.empty()};
    task.words.insert(task.words.end(), invocation.arguments.begin(), invocation.arguments.end());

    auto tell = [this](const std::string& text) {
      if (!text.empty()) task_.output(text);
    };
    AgentListener listener(
        context, agent_.turn.agent,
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
    auto called = pelora::run(listener.program(), container_->command(task), invocation.input,
                              {byLine(onLine), byLine(onErrorLine)});
    if (iteration) tell(iteration->rest());
    bool wasKilled = called.status && called.status->code == 137;
    if (wasKilled && !container_->isRunning(context)) {
      return fail(errors::unavailable, "the container engine has ended the sandbox container");
    }
    auto ended = called.succeeded();
    if (ended && iteration) return {};  // the next one goes on with an answer that broke off
    return listener.outcome(ended);
  }

  // Returns when the container is gone, however long the engine takes. Fails only when the bridge ends meanwhile: then
  // the next one removes it.
  Result<> end() {
    driver_.gateway_.revoke(task_.run.id);
    auto removed = container_ ? removeContainer() : Result<>();
    container_.reset();
    server_.reset();
    return removed;
  }

 private:
  // The bridge listens at the loopback address only. Containers of some engines reach that. For others, the gateway
  // alone listens at the address that they have for this machine.
  Result<> openGateway(const Context& context) {
    int port = driver_.bridge_.config()->bridgePort;
    auto address = container_->hostAddress(context);
    if (!address.empty() && !http::isLoopbackHost(address)) {
      for (auto& route : driver_.gateway_.room().routes) TRY(routes_.add(std::move(route)));
      server_.emplace(http::guarded(routes_));
      if (server_->listen(address)) port = server_->port();
    }
    if (port == 0) return fail("model credential gateway is unavailable");
    gatewayAddress_ = fmt::format("http://{}:{}/internal/model-gateway", container_->hostName(), port);
    return {};
  }

  Result<> removeContainer() {
    auto removed = container_->stop(driver_.removalTime_);
    if (removed) return {};
    task_.onContainerLeft(true);
    task_.output(
        "\n[sandbox] the container can't be removed yet; what the agent has done follows as soon as it is gone\n");
    while (!removed && driver_.bridge_.context().sleep(1s)) removed = container_->stop(driver_.removalTime_);
    if (removed) task_.onContainerLeft(false);
    return removed;
  }

  const SandboxDriver& driver_;
  const TurnTask& task_;
  std::string skills_;  // for the agent, each time that its program is called
  SandboxAgent agent_;
  std::optional<WorktreeProjection> shown_;
  std::unique_ptr<Container> container_;
  std::string gatewayAddress_;
  http::RouteTable routes_;
  std::optional<http::Server> server_;  // of the gateway, where the container can't reach the bridge's own
};

SandboxDriver::SandboxDriver(Launcher& launcher, ModelGateway& gateway, models::Models& models, Duration removalTime)
    : launcher_(launcher),
      bridge_(launcher.bridge()),
      gateway_(gateway),
      models_(models),
      image_(imageOf(*bridge_.config())),
      removalTime_(removalTime),
      state_(bridge_.context(), "container engine", [this](const Context& context) { return askEngine(context); }) {}

Result<> SandboxDriver::run(const Context& context, const TurnTask& task) {
  SandboxSession session(*this, task);
  if (auto begun = session.start(context); !begun) return fail(notBegun, "{}", begun.error().text());
  task.output(fmt::format("Running {} in the sandbox...\n\n", task.run.cli));
  auto callUntilDone = [&]() -> Result<> {
    auto work = [&](const Context& working, SandboxIteration& iteration) {
      return session.runTask(working, iterationPrompt(task.prompt, iteration.number), &iteration);
    };
    const auto config = bridge_.config();
    const std::chrono::seconds idle(config->sandboxIdleTimeoutSecs);
    auto iterations = TRY(runLoop(context, {config->sandboxMaxIterations, idle}, work, task.output));
    task.lastWords(fmt::format("\n[sandbox] completed in {} iteration(s)\n", iterations));
    return {};
  };
  auto worked = task.once ? session.runTask(context, task.prompt) : callUntilDone();
  auto ended = session.end();
  if (ended) return worked;
  if (worked || context.ended()) return ended;
  return fail(stillWorks, "{}\n{}", worked.error().text(), ended.error().text());
}

// Containers may be left in an engine that isn't the preferred one any more. Many users have both programs but one
// engine: one that only fails is taken for unused when the other answers, or when it hasn't started in good time.
Result<std::vector<std::string>> SandboxDriver::endLeftTurns(const Context& context) {
  std::vector<std::string> runs;
  std::optional<Error> silent;
  bool answers = false;
  for (const auto* program : {"docker", "podman"}) {
    auto removed = removeLeftContainers(context, program, bridge_.device().installID());
    if (removed) {
      answers = true;
      for (const auto& container : *removed) runs.push_back(runOfContainer(container));
      continue;
    }
    if (removed.error().is(errors::timedOut)) return removed;
    if (!removed.error().is(errors::notFound)) silent = removed.error().in(program);
  }
  bool mayBegin = !answers && Clock::now() < begun_ + 2 * removalTime_;
  if (silent && mayBegin) return fail(*silent);
  return runs;
}

SandboxDriver::State SandboxDriver::state(const Context& context) {
  auto answer = state_.renew(engineStaysKnown);
  auto longest = state_.last() ? patience : firstPatience;
  if (state_.takes() < longest) (void)answer.await(context.within(longest));
  return state_.last().value_or(State{{.error = "the container engine hasn't answered yet"}});
}

SandboxDriver::State SandboxDriver::askEngine(const Context& context) const {
  State state{detectEngine(context)};
  state.hasImage = state.engine.available && ContainerEngine{state.engine.engine, image_}.hasImage(context);
  return state;
}

Result<ContainerEngine> SandboxDriver::findEngine(const Context& context) const {
  auto found = detectEngine(context);
  if (!found.available) return fail("{} is not available: {}", found.engine, found.error);
  return ContainerEngine{found.engine, image_};
}

}  // namespace pelora::agents
