#include "agents/sandbox/sandbox_driver.h"

#include "agents/access/tool_call.h"
#include "base/product_settings.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr Duration engineStaysKnown = 8s;
constexpr Duration patience = 4s;        // with an engine that has answered in that time before
constexpr Duration firstPatience = 10s;  // a program may need so long after the start of the system

std::string imageOf(const Config& config) {
  auto image = text::trim(config.sandboxImage);
  return std::string(image.empty() ? product::sandboxImage : image);
}

LoopLimits limitsOf(const Config& config) {
  return {.iterations = config.sandboxMaxIterations, .idle = std::chrono::seconds(config.sandboxIdleTimeoutSecs)};
}

}  // namespace

SandboxDriver::SandboxDriver(Launcher& launcher, ModelGateway& gateway, models::Models& models, Duration removalTime)
    : launcher_(launcher),
      bridge_(launcher.bridge()),
      gateway_(gateway),
      models_(models),
      image_(imageOf(*bridge_.config())),
      removalTime_(removalTime),
      state_(bridge_.context(), "container engine", [this](const Context& context) { return askEngine(context); }) {}

Result<> SandboxDriver::run(const Context& context, const TurnTask& task) {
  auto opened = startSandboxSession(context, task);
  if (!opened) return fail(notBegun, "{}", opened.error().text());
  auto& session = **opened;
  task.output(fmt::format("Running {} in the sandbox...\n\n", task.run.cli));
  auto worked = task.once ? session.runTask(context, task.prompt) : callUntilDone(context, task, session);
  auto ended = session.end();
  if (ended) return worked;
  if (worked || context.ended()) return ended;
  return fail(stillWorks, "{}\n{}", worked.error().text(), ended.error().text());
}

Result<> SandboxDriver::callUntilDone(const Context& context, const TurnTask& task, SandboxSession& session) const {
  auto work = [&](const Context& working, SandboxIteration& iteration) {
    return session.runTask(working, iterationPrompt(task.prompt, iteration.number), &iteration);
  };
  auto iterations = TRY(runLoop(context, limitsOf(*bridge_.config()), work, task.output));
  task.lastWords(fmt::format("\n[sandbox] completed in {} iteration(s)\n", iterations));
  return {};
}

Result<std::unique_ptr<SandboxSession>> SandboxDriver::startSandboxSession(const Context& context,
                                                                           const TurnTask& task) {
  task.output("Starting the sandbox container...\n");
  auto engine = TRY(findEngine(context));
  auto progress = [&](std::string_view line) { task.output(fmt::format("[image] {}\n", line)); };
  TRY(engine.ensureImage(context, progress));
  std::string known;  // nothing
  // There, nobody asks the broker.
  auto skills = fmt::format("{}\n\n{}", howToKeepLetters, launcher_.skillsFor(context, known));
  return SandboxSession::start(context, {bridge_, gateway_, models_, engine, removalTime_, skills}, task);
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
