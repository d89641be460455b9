#include "shell/bridge/supervisor.h"

#include <signal.h>

#include "base/paths.h"
#include "base/product_settings.h"
#include "base/stray_processes.h"
#include "http/sockets.h"
#include "shell/bridge/client.h"
#include "shell/log.h"

namespace pelora::shell {

namespace {

constexpr std::string_view target = "x86_64-apple-darwin", universal = "universal-apple-darwin";

// A run that ends sooner was a failure; the next start waits longer.
constexpr auto properRun = 30s;

// How long a bridge that has closed its port may finish its answers.
constexpr auto finishTime = 10s;

// A bridge with this variable ends with its input, which the Child holds until this process ends. The value tells whose
// it is, so that the next run can end one that is still there.
constexpr auto ownerVariable = "PELORA_BRIDGE_ENDS_WITH_INPUT";
std::string ownerOf(const platform::Folders& folders) { return "of " + folders.appData; }

// Folders of what is shipped with the program, under the names by which the bridge finds them.
Environment bridgeEnvironment(const platform::Folders& folders, bool isShared) {
  auto below = [](const std::string& folder, std::string_view path) {
    return folder.empty() ? std::string() : (fs::path(folder) / path).string();
  };
  auto environment = Environment::ofThisProcess();
  environment.set("LLAMA_DIR", below(folders.resources, "llama"));
  environment.set("WHISPER_DIR", below(folders.resources, "whisper"));
  environment.set("PELORA_BUNDLED_MODELS_DIR", below(folders.resources, "bundled-models"));
  environment.set("OPENCODE_DIR", below(folders.resources, "opencode"));
  environment.set("PELORA_CLAUDE_HELPER_DIR", below(folders.resources, "claude-helper"));
  environment.set("PELORA_CLAUDE_CLI_CACHE_DIR", below(folders.appData, "claude-cli"));
  const auto tools = below(folders.resources, fmt::format("tools/host/{}", target));
  environment.set("PELORA_TOOLS_DIR", dirExists(tools) ? tools : "");  // else the bridge would miss them at each start
  environment.set("PELORA_WSL_TOOLS_DIR", "");
  if (!isShared) environment.set(ownerVariable, ownerOf(folders));
  return environment;
}

std::string bridgeProgram(const platform::Folders& folders) {
  return fs::path(folders.executableFolder) / product::bridgeName;
}

// True when the bridge has accepted to end and closed its port.
bool shutdownBridgeGracefully() {
  auto config = readBridgeConfig();
  auto port = config ? portOf(*config) : Result<std::uint16_t>(fail(config.error()));
  if (!port) return false;
  auto token = textMember(*config, "shutdown_token");
  if (token.empty() || !postBridgeJSON(Context(), *port, "/internal/shutdown", "{}", token)) return false;
  auto limit = Context().within(5s);
  while (http::connectTo(limit, "127.0.0.1", *port)) {
    if (!limit.sleep(100ms)) return false;
  }
  return true;
}

}  // namespace

Duration restartDelay(unsigned attempt) { return 500ms * (1 << std::min(attempt, 4u)); }

void BridgeSupervisor::start() {
  std::lock_guard lock(mutex_);
  run_ = std::make_unique<Tasks>();
  orLog("[bridge] can't be started", run_->start("bridge", [this](const Context& wanted) { keepRunning(wanted); }));
}

void BridgeSupervisor::stop() {
  std::lock_guard lock(mutex_);
  run_.reset();
}

void BridgeSupervisor::keepRunning(const Context& wanted) {
  bool isShared = false;  // somebody also reaches it while this program doesn't run
  for (unsigned attempt = 0; !wanted.ended(); (void)wanted.sleep(restartDelay(attempt))) {
    // A configuration has one daemon. Another window may have started it, or somebody who reaches it from elsewhere.
    bool isThere = false;
    while (auto port = findActiveBridgePort(wanted)) {
      bool isReplaced = isEarlierRelease(wanted, *port) && !hasWorkingAgents(wanted) && shutdownBridgeGracefully();
      if (isReplaced) log("[bridge] one of an earlier release was running, and is replaced");
      isShared |= isReplaced;
      if (isReplaced || !wanted.sleep(2s)) break;
      isThere = true;
    }
    if (wanted.ended()) return;
    if (isThere) events_.send("bridge-terminated", "null");  // what answers at its port now may be anybody's
    endProcessesWith(fmt::format("{}={}", ownerVariable, ownerOf(desktop_.folders())), 5s);  // its agents may commit
    auto startedAt = Clock::now();
    if (auto sidecar = spawnBridgeSidecar(isShared); !sidecar) {
      logf("[bridge] {}", sidecar.error().text());
      ++attempt;
    } else {
      auto code = awaitEnd(**sidecar, wanted, isShared);
      events_.send("bridge-terminated", json::encode(code));
      if (wanted.ended()) return;
      attempt = Clock::now() - startedAt < properRun ? attempt + 1 : 0;
      logf("[bridge] terminated code={}; restarting in {}ms", code ? fmt::format("Some({})", *code) : "None",
           restartDelay(attempt) / 1ms);
    }
  }
}

Result<std::unique_ptr<Child>> BridgeSupervisor::spawnBridgeSidecar(bool isShared) {
  auto folders = desktop_.folders();
  Command command{.program = bridgeProgram(folders),
                  .arguments = {"--mode", "daemon", "--port", "0"},
                  .environment = bridgeEnvironment(folders, isShared)};
  if (!findProgram(command.program, {})) return fail("sidecar binary missing: {}", command.program);
  auto forward = [this](std::string_view line) { forwardLine(line); };
  return TRY_IN("spawn failed", Child::start(command, {byLine(forward), byLine(forward)}));
}

// The exit code, if there is one.
std::optional<int> BridgeSupervisor::awaitEnd(Child& sidecar, const Context& wanted, bool isShared) {
  auto status = sidecar.wait(wanted);
  if (!status && isShared) return sidecar.leaveRunning(), std::nullopt;
  if (!status && shutdownBridgeGracefully()) status = sidecar.wait(Context().within(finishTime));
  if (!status) {
    log("[bridge] graceful shutdown timed out; forcing sidecar tree exit");
    sidecar.signal(SIGKILL);
    status = sidecar.wait(Context());
  }
  sidecar.drain(Context().within(1s));
  return status ? status->code : std::nullopt;
}

void BridgeSupervisor::forwardLine(std::string_view line) {
  auto shown = text::repair(line);
  logf("[bridge] {}", std::string_view(shown).substr(0, shown.find_last_not_of(" \t\r\n\f\v") + 1));
  events_.sendText("bridge-log", shown);
}

Result<std::string> resolveBridgeBinary(const platform::Folders& folders) {
  std::vector<std::string> candidates;
  auto add = [&](const std::string& folder, const std::string& name) {
    if (!folder.empty()) candidates.push_back(fs::path(folder) / name);
  };
  add(folders.executableFolder, fmt::format("{}-{}", product::bridgeName, target));
  add(folders.executableFolder, std::string(product::bridgeName));
  add(folders.executableFolder, fmt::format("{}-{}", product::bridgeName, universal));
  add(folders.resources, fmt::format("binaries/{}-{}", product::bridgeName, target));
  add(folders.resources, fmt::format("binaries/{}-{}", product::bridgeName, universal));
  for (const auto& candidate : candidates) {
    std::error_code missing;
    if (fs::exists(candidate, missing)) return candidate;
  }
  return fail(
      "pelora-bridge binary not found. Tried: {}. Reinstall the desktop app or report this with your install layout.",
      text::join(candidates, "; "));
}

}  // namespace pelora::shell
