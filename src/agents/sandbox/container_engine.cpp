/*
 * Asks container engines by running their command line programs, and judges by exit status and
 * output. detectEngine tries docker first, then podman, and takes the version from the server's
 * side, so an installed program without a running engine doesn't count. ensureImage pulls only
 * when hasImage says no. Questions have ten seconds, whereas pulling and trying an image may last
 * as long as the caller's context.
 */
#include "agents/sandbox/container_engine.h"

#include <re2/re2.h>

#include "base/output_tail.h"
#include "base/process.h"
#include "base/text.h"
#include "base/times.h"

namespace pelora::agents {

namespace {

constexpr Duration answerTime = 10s;  // an engine that starts may leave its program waiting for minutes

// Only for a run that failed: if that printed nothing, the error is read from its status, and a
// successful run has none.
std::string whyFailed(const Finished& finished) {
  auto words = text::trimmed(finished.output + finished.errorOutput);
  return words.empty() ? finished.succeeded().error().text() : words;
}

// Takes the first thing that looks like a version: "v5.2.0-rc1, linux" gives "5.2.0-rc1". Words
// without one are returned whole.
std::string versionIn(const std::string& words) {
  static const RE2 pattern(R"((\d+\.\d+[\w.-]*))");
  std::string version;
  return RE2::PartialMatch(words, pattern, &version) ? version : words;
}

// The version of the running engine, not of its command line program.
Result<std::string> askEngine(const Context& context, const std::string& program,
                              const std::vector<std::vector<std::string>>& questions) {
  std::string version;
  // Every question must succeed, but the version comes from the first answer that isn't empty.
  for (const auto& question : questions) {
    auto answer = run(context.within(answerTime), {.program = program, .arguments = question});
    if (!answer.status && answer.status.error().is(errors::timedOut)) {
      return fail("it hasn't answered within {}, and may still be starting", durationText(answerTime));
    }
    bool succeeded = answer.succeeded().has_value();
    // An earlier question was answered, so the program is there and works; what fails now is put
    // down to the daemon.
    if (!succeeded && !version.empty()) return fail("daemon not responding");
    if (!succeeded) return fail("{}", text::firstLine(whyFailed(answer)));
    if (version.empty()) version = versionIn(text::trimmed(answer.output));
  }
  return version;
}

}  // namespace

std::string installedEngine() {
  auto path = Environment::ofThisProcess().get("PATH");
  return findProgram("podman", path) && !findProgram("docker", path) ? "podman" : "docker";
}

EngineInfo detectEngine(const Context& context) {
  auto docker = askEngine(context, "docker",
                          {{"version", "--format", "{{.Server.Version}}"}, {"info", "--format", "{{.ServerVersion}}"}});
  if (docker) return {.available = true, .engine = "docker", .version = *docker};
  auto podman = askEngine(context, "podman", {{"--log-level=error", "info", "--format", "{{.Version.Version}}"}});
  if (podman) return {.available = true, .engine = "podman", .version = *podman};
  // Tells the error of the engine that the user has. Where only podman is installed, docker's
  // would merely say that docker is missing.
  return {.error = (installedEngine() == "podman" ? podman : docker).error().text()};
}

// False also when the engine fails or doesn't answer in time, so ensureImage then tries to pull.
bool ContainerEngine::hasImage(const Context& context) const {
  return run(context.within(answerTime),
             {.program = program, .arguments = {"image", "inspect", image, "--format", "{{.Id}}"}})
      .succeeded()
      .has_value();
}

Result<> ContainerEngine::ensureImage(const Context& context,
                                      const std::function<void(std::string_view line)>& progress) const {
  if (hasImage(context)) return {};
  OutputTail tail(2000);
  auto hear = byLine([&](std::string_view line) {
    tail.add(fmt::format("{}\n", line));
    if (progress) progress(line);
  });
  // Only the first output has a listener, so the engine's errors must come through it as well to
  // get into `tail`.
  auto pulled = run(context, {.program = program, .arguments = {"pull", image}, .oneOutput = true}, {}, {hear, {}});
  if (pulled.succeeded()) return {};
  auto why = text::trimmed(tail.text());
  return fail("could not pull the sandbox image {}: {}", image, why.empty() ? pulled.succeeded().error().text() : why);
}

Result<std::string> ContainerEngine::tryImage(const Context& context) const {
  // Because of the &&, the run fails when the image has no working git. With --rm the engine
  // removes the container afterwards.
  auto tried = run(
      context, {.program = program,
                .arguments = {"run", "--rm", image, "sh", "-c", "echo user=$(id -un) uid=$(id -u) && git --version"}});
  if (tried.succeeded()) return text::trimmed(tried.output);
  return fail("{}", whyFailed(tried));
}

}  // namespace pelora::agents
