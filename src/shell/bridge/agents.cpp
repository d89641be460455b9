#include "shell/bridge/agents.h"

#include "base/process.h"
#include "shell/shell.h"

namespace pelora::shell {

namespace {

struct Agent {
  const char *program, *name, *missing;
};

constexpr Agent codex = {"codex", "Codex",
                         "Pelora could not find the standalone Codex CLI. Install or update the Codex CLI, then choose "
                         "Check again."};
constexpr Agent claude = {
    "claude", "Claude",
    "Pelora could not find the Claude command. Install or update Claude Code, then choose Check again."};

Finished runCLI(const std::string& program, std::vector<std::string> arguments) {
  return run(Context(), {.program = program, .arguments = std::move(arguments), .folder = {}, .environment = {}});
}

bool answersItsVersion(const Agent& agent) { return runCLI(agent.program, {"--version"}).succeeded().has_value(); }

// The last look for one program. Starting it takes a while, so the answer holds for half a minute.
template <const Agent& agent>
class Detection {
 public:
  bool isOnPath(bool afresh) {
    {
      std::lock_guard lock(mutex_);
      if (!afresh && lookedAt_ && Clock::now() - *lookedAt_ < 30s) return onPath_;
    }
    bool found = answersItsVersion(agent);
    std::lock_guard lock(mutex_);
    lookedAt_ = Clock::now();
    return onPath_ = found;
  }

 private:
  std::mutex mutex_;
  std::optional<Clock::time_point> lookedAt_;
  bool onPath_ = false;
};

template <const Agent& agent>
Result<std::string> detect(Shell& shell, const Arguments& arguments) {
  bool afresh = TRY(arguments.maybeFlag("forceRefresh")).value_or(false);
  auto& detection = shell.component<Detection<agent>>([] { return std::make_unique<Detection<agent>>(); });
  return fmt::format(R"({{"{0}_on_path":{1},"wsl_available":false,"wsl_{0}_on_path":false}})", agent.program,
                     detection.isOnPath(afresh));
}

// What the agent says of the new server.
Result<std::string> summarizeMCPAddOutput(const Agent& agent, const Finished& added) {
  auto output = text::repair(added.output), errorOutput = text::repair(added.errorOutput);
  if (added.succeeded()) return json::encode(text::trim(output + errorOutput));
  for (const auto& said : {errorOutput, output}) {
    if (!text::isBlank(said)) return fail("{}", text::trim(said));
  }
  auto code = added.status->code ? fmt::format("Some({})", *added.status->code) : "None";
  return fail("{} mcp add failed (exit code {})", agent.program, code);
}

// Runs the agent's own commands behind `prefix`; a former registration goes first, if there is one.
Finished replaceServer(const std::vector<std::string>& prefix, const std::string& bridgePath) {
  auto runWith = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), prefix.begin() + 1, prefix.end());
    return runCLI(prefix.front(), std::move(arguments));
  };
  (void)runWith({"mcp", "remove", "pelora"});
  return runWith({"mcp", "add", "pelora", "--", bridgePath, "--mode", "stdio"});
}

template <const Agent& agent>
Result<std::string> wireUp(Shell&, const Arguments& arguments) {
  auto target = TRY(arguments.text("target")), bridgePath = TRY(arguments.text("bridgePath"));
  if (text::isBlank(bridgePath)) return fail("bridge_path is empty");
  if (target == "wsl") {
    auto path = TRY(windowsPathToWSL(bridgePath));
    auto added = replaceServer({"wsl.exe", "--", agent.program}, path);
    TRY_IN("failed to spawn wsl.exe", added.status);
    return summarizeMCPAddOutput(agent, added);
  }
  if (target != "host") return fail("unknown target: {}", target);
  if (!answersItsVersion(agent)) return fail("{}", agent.missing);
  auto added = replaceServer({agent.program}, bridgePath);
  TRY_IN(fmt::format("Pelora could not start {}", agent.name), added.status);
  return summarizeMCPAddOutput(agent, added);
}

}  // namespace

Result<std::string> windowsPathToWSL(const std::string& path) {
  bool hasDrive =
      path.size() >= 3 && std::isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':' && path[2] == '\\';
  if (!hasDrive) return fail("path must start with a drive letter and backslash (e.g. C:\\): {}", path);
  return fmt::format("/mnt/{}/{}", text::lower(path.substr(0, 1)), text::replaceAll(path.substr(3), "\\", "/"));
}

// As tasks: an agent that hangs must not stop the windows.
Commands agentCommands() {
  return {
      {"codex_detect", Runs::asTask, detect<codex>},
      {"claude_detect", Runs::asTask, detect<claude>},
      {"codex_wire_up", Runs::asTask, wireUp<codex>},
      {"claude_wire_up", Runs::asTask, wireUp<claude>},
  };
}

}  // namespace pelora::shell
