#include "agents/worktrees/project_commands.h"

#include <re2/re2.h>

#include <map>

#include "agents/access/project_python.h"
#include "agents/adapters/stall_watch.h"
#include "agents/cli/terminal_text.h"
#include "base/paths.h"
#include "base/shell_command.h"
#include "base/stray_processes.h"
#include "base/tasks.h"
#include "base/text.h"
#include "base/times.h"
#include "http/sockets.h"
#include "markup/charset.h"

namespace pelora::agents {

namespace {

struct PackageManifest {
  std::map<std::string, json::Raw> scripts;

  void members(auto&& json) { json("scripts", scripts); }
};

// "npm test", but "npm run build".
std::string nodeScript(std::string_view manager, const std::string& script) {
  bool isPlain = manager != "npm" || script == "test";
  return fmt::format("{} {}{}", manager, isPlain ? "" : "run ", script);
}

DetectedCommands nodeCommands(const fs::path& workspace) {
  auto text = files::read(workspace / "package.json");
  auto manifest = text ? json::decode<PackageManifest>(*text) : fail(text.error());
  if (!manifest) return {};
  auto find = [&](const std::string& name) -> std::string {
    for (const auto& script : {name, name + ":go"}) {
      if (manifest->scripts.contains(script)) return nodeScript(detectNodePM(workspace), script);
    }
    return {};
  };
  return {find("test"), find("build")};
}

// Only a target at the beginning of a line, with its colon directly behind it.
bool makeHasTarget(std::string_view makefile, std::string_view target) {
  return fmt::format("\n{}", makefile).find(fmt::format("\n{}:", target)) != std::string::npos;
}

// The first configuration that the project offers for this system, if any.
std::string cmakePresetOf(const fs::path& workspace) {
  if (!fileExists(workspace / "CMakePresets.json")) return {};
  const Command list{.program = "cmake", .arguments = {"--list-presets"}, .folder = workspace};
  std::string name;
  RE2::PartialMatch(run(Context().within(10s), list).output, R"re((?m)^  "([^"]+)")re", &name);
  return name;
}

// They build in a folder of their own, so that no other configuration is lost.
DetectedCommands compiledProjectCommands(const fs::path& workspace) {
  auto has = [&](const char* file) { return fileExists(workspace / file); };
  if (has("CMakeLists.txt")) {
    const auto preset = cmakePresetOf(workspace);
    // Some presets build several configurations, of which this is the usual one.
    return {fmt::format("ctest --test-dir build/checked --output-on-failure{}", preset.empty() ? "" : " -C Debug"),
            fmt::format("cmake {} -B build/checked && cmake --build build/checked -j 2",
                        preset.empty() ? "-S ." : "--preset " + shellQuoted(preset))};
  }
  if (has("meson.build")) {
    return {"meson test -C build/checked", "meson setup build/checked && meson compile -C build/checked"};
  }
  if (has("pom.xml")) return {has("mvnw") ? "./mvnw -B test" : "mvn -B test", ""};
  if (has("build.gradle") || has("build.gradle.kts")) return {has("gradlew") ? "./gradlew test" : "gradle test", ""};
  std::error_code unreadable;
  for (const auto& file : fs::directory_iterator(workspace, unreadable)) {
    constexpr std::string_view projects[] = {".sln", ".slnx", ".csproj", ".fsproj"};
    if (text::isOneOf(file.path().extension().native(), projects)) return {"dotnet test", "dotnet build"};
  }
  return {};
}

// The project's Python environment is active, as by its script "activate".
Environment gateEnvironment(const fs::path& folder) {
  auto environment = Environment::ofThisProcess();
  if (auto python = pythonEnvironmentOf(folder); !python.empty()) {
    environment.set("PATH", fmt::format("{}/bin:{}", python.string(), environment.get("PATH")));
    environment.set("VIRTUAL_ENV", python);
  }
  return environment;
}

// Without CI, test runners watch files, or show a report, until somebody ends them, and browser tests take the server
// that is there already, which is the user's.
void prepareForTests(Environment& environment, std::string_view line) {
  environment.set("CI", "1");
  if (text::lower(line).find("playwright") == std::string::npos) return;
  if (auto port = http::portForServer()) environment.set("TEST_BASE_URL", fmt::format("http://localhost:{}", *port));
}

// Of a line that isn't. Old projects are in Latin-1 or Japanese; git and others cut lines within a character.
std::string inUTF8(std::string_view line) {
  std::string latin;
  std::size_t others = 0;
  bool hasWide = false;
  for (auto rest = line; !rest.empty();) {
    const auto left = rest;
    auto character = text::takeCharacter(rest);
    const unsigned char byte = left.front(), first = 0xA0;  // lower ones are no letters
    const bool isByte = character == text::replacement && left.size() - rest.size() == 1;
    isByte ? void(++others) : void(hasWide |= character >= 0x800);
    text::append(latin, isByte && byte >= first ? byte : character);
  }
  if (hasWide && others < 4) return text::repair(line);
  static const RE2 japanese(R"([^\x{FFFD}]*[\p{Han}ぁ-ヶー。、]{2}[^\x{FFFD}]*\x{FFFD}?)");
  const bool mayBeLatin = latin.find("\uFFFD") == latin.npos;  // so may EUC-JP
  auto read = markup::toUTF8(line, mayBeLatin ? "charset=euc-jp" : "charset=cp932");
  return RE2::FullMatch(read, japanese) ? read : latin;
}

// In an environment, as agents are told to call it: else a project that isn't installed doesn't find its own modules.
// The environment may have borrowed pytest, or have none. It isn't asked: a repository may bring its own "python3".
std::string pytestFor(const fs::path& workspace) {
  const auto python = pythonEnvironmentOf(workspace);
  if (python.empty()) return "pytest";
  const auto settings = files::read(python / "pyvenv.cfg").value_or("");
  const bool borrows = settings.find("include-system-site-packages = true") != std::string::npos;
  const auto places = borrows ? gateEnvironment(workspace).get("PATH") : (python / "bin").string();
  return findProgram("pytest", places) ? "python3 -m pytest" : "";
}

}  // namespace

DetectedCommands detectBuildTestCommands(const fs::path& workspace) {
  auto node = nodeCommands(workspace);
  if (!node.testCmd.empty() || !node.buildCmd.empty()) return node;
  if (fileExists(workspace / "go.mod")) return {"go test -p 1 ./...", "go build -p 2 ./..."};
  if (fileExists(workspace / "Cargo.toml")) return {"cargo test", "cargo build"};
  auto makefile = files::read(workspace / "Makefile").value_or("");
  DetectedCommands make{makeHasTarget(makefile, "test") ? "make test" : "",
                        makeHasTarget(makefile, "build") ? "make build" : ""};
  if (!make.testCmd.empty() || !make.buildCmd.empty()) return make;
  bool isPython = fileExists(workspace / "pyproject.toml") || fileExists(workspace / "setup.py");
  auto usual = isPython ? DetectedCommands{pytestFor(workspace), ""} : compiledProjectCommands(workspace);
  // Without its tool, each iteration would fail, and no agent could mend that.
  const std::string_view program = text::split(usual.testCmd, " ").front();
  bool isThere = program.starts_with("./") || findProgram(program, gateEnvironment(workspace).get("PATH"));
  if (!isThere) return {};
  usual.isGuess = true;
  return usual;
}

void pinVerificationCommands(BuildRecord& build, const DetectedCommands& detected) {
  build.buildCmd = text::trimmed(build.buildCmd);
  build.testCmd = text::trimmed(build.testCmd);
  const bool isNoneNamed = build.buildCmd.empty() && build.testCmd.empty();
  if (detected.isGuess && !detected.buildCmd.empty() && !isNoneNamed) return;
  if (build.buildCmd.empty()) build.buildCmd = detected.buildCmd;
  if (build.testCmd.empty()) build.testCmd = detected.testCmd;
}

std::string_view detectNodePM(const fs::path& workspace) {
  if (fileExists(workspace / "pnpm-lock.yaml")) return "pnpm";
  return fileExists(workspace / "yarn.lock") ? "yarn" : "npm";
}

ShellOutcome runShellCommand(const Context& context, const fs::path& folder, std::string_view line, bool isTest,
                             Duration longestSilence) {
  line = text::trim(line);
  if (line.empty()) return {};
  const auto variables = shellVariablesOf(folder);
  auto first = variables.empty() ? "" : fmt::format(". {}\n", shellQuoted(variables.string()));
  // People and agents type for Bash: "source .venv/bin/activate", or "module load" on a cluster.
  Command command{.program = fileExists("/bin/bash") ? "/bin/bash" : "/bin/sh",
                  .arguments = {"-c", first.append(line)},
                  .folder = folder,
                  .environment = gateEnvironment(folder),
                  .oneOutput = true};
  if (isTest) prepareForTests(*command.environment, line);
  ProcessMark mark;  // test runners put the servers that they start into sessions of their own
  mark.putOn(command);
  constexpr std::size_t mostKept = 4 << 20;  // of its end, where the summary stands
  std::string output;
  StallWatch watch({.idle = longestSilence, .whole = 24h});
  auto keepEnd = [&](const Context&, std::string_view bytes) {
    watch.progress();
    output += bytes;
    if (output.size() > 2 * mostKept) output.erase(0, output.size() - mostKept);
  };
  const auto working = context.child();
  Tasks watching(context);
  (void)watching.start("silence", [&](const Context& own) {
    if (!watch.await(own)) return;
    working.cancel(Error("Ended, as it had printed nothing for " + durationText(longestSilence)));
  });
  const auto done = run(working, command, {}, {.output = keepEnd}).succeeded();
  watching.stop();
  mark.endAll();
  if (working.ended() && !context.ended()) output += fmt::format("\n{}\n", working.cause().text());
  return {legible(shownInTerminal(output)), done.has_value()};
}

// One that hangs may cost an hour, but not the night: the agent can mend it, and other builds wait for their turn. Only
// in a cluster's queue may it wait longer without a word. Near the end of the time, that ends it: many tests are silent
// for minutes, and haven't failed.
Duration longestSilenceOf(std::string_view command, Duration left) {
  static const RE2 queue(R"(\b(srun|salloc|sbatch|qsub|bsub)\b)");
  const std::chrono::minutes longest = RE2::PartialMatch(command, queue) ? 24h : 1h;
  return std::clamp(std::chrono::ceil<std::chrono::minutes>(left / 2), 10min, longest);
}

std::string tailLines(std::string_view text, std::size_t most) {
  while (text.ends_with('\n')) text.remove_suffix(1);
  const auto lines = text::split(text, "\n");
  return fmt::format("{}", fmt::join(lines.end() - std::ptrdiff_t(std::min(most, lines.size())), lines.end(), "\n"));
}

std::string summaryOf(const ShellOutcome& outcome) {
  constexpr std::size_t most = 1000, shown = 12, shownBefore = 4;  // some tell why before they tell what
  auto summary = tailLines(outcome.output, most);
  if (outcome.ok) return summary;
  static const RE2 failure(R"(^\W*(not ok \d|FAIL(ED|URES)?\b|[✖✗✕×] )|\*\*\*[A-Z])");
  static const RE2 error(R"(\berror\b[^:]{0,9}: )");  // tests that pass may log some
  const auto lines = text::split(outcome.output, "\n");
  auto find = [&](const RE2& sign) {
    return std::ranges::find_if(lines, [&](auto line) { return RE2::PartialMatch(line, sign); });
  };
  auto first = find(failure);
  if (first == lines.end()) first = find(error);
  if (std::size_t(lines.end() - first) <= 2 * shown) return summary;
  const auto before = first - std::min<std::ptrdiff_t>(shownBefore, first - lines.begin());
  return fmt::format("{}\n\nThe first failure:\n{}", summary, fmt::join(before, first + shown, "\n"));
}

std::string legible(std::string_view text) {
  constexpr std::size_t longestLine = 1000;  // characters
  std::string shown;
  for (auto line : text::split(text, "\n")) {
    auto cut = text::cutCharacters(line, longestLine);
    shown.append(text::isValid(cut) ? cut : inUTF8(cut)).append(cut.size() < line.size() ? " [...]\n" : "\n");
  }
  shown.pop_back();
  return shown;
}

}  // namespace pelora::agents
