#include "shell/bridge/supervisor.h"

#include <signal.h>

#include "base/product_settings.h"
#include "platform/leftovers.h"
#include "shell/bridge/client.h"

namespace pelora::shell {

namespace {

constexpr std::string_view target = "x86_64-apple-darwin", universal = "universal-apple-darwin";

// A run that ends sooner was a failure; the next start waits longer.
constexpr auto properRun = 30s;

// Folders of what is shipped with the program, under the names by which the bridge finds them.
Environment bridgeEnvironment(const platform::Folders& folders) {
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
  environment.set("PELORA_TOOLS_DIR", below(folders.resources, fmt::format("tools/host/{}", target)));
  environment.set("PELORA_WSL_TOOLS_DIR", "");
  return environment;
}

std::string bridgeProgram(const platform::Folders& folders) {
  return fs::path(folders.executableFolder) / product::bridgeName;
}

// What an earlier run of this installation has left behind, having been killed itself.
void endFormerBridges(const platform::Folders& folders) {
  std::vector<platform::Leftover> leftovers = {
      {.path = bridgeProgram(folders), .name = "", .arguments = {"--mode", "daemon"}}};
  if (!folders.resources.empty()) {
    leftovers.push_back({.path = fs::path(folders.resources) / "llama", .name = "llama-server", .arguments = {}});
  }
  platform::endLeftovers(leftovers);
}

}  // namespace

Duration restartDelay(unsigned attempt) { return 500ms * (1 << std::min(attempt, 4u)); }

void BridgeSupervisor::start() {
  Context wanted;
  {
    std::lock_guard lock(mutex_);
    wanted_ = wanted;
  }
  shell_.startTask("bridge", [this, wanted] { keepRunning(wanted); });
}

void BridgeSupervisor::keepRunning(const Context& wanted) {
  endFormerBridges(shell_.platform().desktop.folders());
  for (unsigned attempt = 0; !wanted.ended();) {
    auto startedAt = Clock::now();
    auto sidecar = spawnBridgeSidecar(wanted);
    if (!sidecar) {
      if (wanted.ended()) return;
      logLine(fmt::format("[bridge] {}", sidecar.error().text()));
      ++attempt;
    } else {
      auto status = (*sidecar)->wait(Context());
      (*sidecar)->drain(Context().within(1s));
      {
        std::lock_guard lock(mutex_);
        if (sidecar_ == *sidecar) sidecar_ = nullptr;
      }
      auto code = status ? status->code : std::nullopt;
      shell_.emit("bridge-terminated", json::encode(code));
      if (wanted.ended()) return;
      attempt = Clock::now() - startedAt < properRun ? attempt + 1 : 0;
      logLine(fmt::format("[bridge] terminated code={}; restarting in {}ms",
                          code ? fmt::format("Some({})", *code) : "None", restartDelay(attempt) / 1ms));
    }
    (void)wanted.sleep(restartDelay(attempt));
  }
}

Result<std::shared_ptr<Child>> BridgeSupervisor::spawnBridgeSidecar(const Context& wanted) {
  auto folders = shell_.platform().desktop.folders();
  Command command{.program = bridgeProgram(folders),
                  .arguments = {"--mode", "daemon", "--port", "0"},
                  .folder = {},
                  .environment = bridgeEnvironment(folders)};
  if (!findProgram(command.program, {})) return fail("sidecar binary missing: {}", command.program);
  auto tell = [this](std::string_view line) { tellLine(line); };

  std::lock_guard lock(mutex_);
  if (wanted.ended()) return fail(wanted.cause());
  sidecar_ = TRY_IN("spawn failed", Child::start(command, {byLine(tell), byLine(tell)}));
  return sidecar_;
}

void BridgeSupervisor::tellLine(std::string_view line) {
  auto shown = text::repair(line);
  logLine(fmt::format("[bridge] {}", std::string_view(shown).substr(0, shown.find_last_not_of(" \t\r\n\f\v") + 1)));
  shell_.emitStringEvent("bridge-log", shown);
}

void BridgeSupervisor::stop(const std::function<void()>& willStop) {
  std::lock_guard lock(mutex_);
  wanted_.cancel();
  auto sidecar = std::exchange(sidecar_, nullptr);
  if (!sidecar) return;
  if (willStop) willStop();
  if (shutdownBridgeGracefully()) return;
  logLine("[bridge] graceful shutdown timed out; forcing sidecar tree exit");
  sidecar->signal(SIGKILL);
}

bool shutdownBridgeGracefully() {
  auto config = readBridgeConfig();
  auto port = config ? portOf(*config) : Result<std::uint16_t>(fail(config.error()));
  if (!port) return false;
  auto token = textMember(*config, "shutdown_token");
  if (token.empty() || !postBridgeJSON(*port, "/internal/shutdown", "{}", token)) return false;
  auto limit = Context().within(5s);
  while (acceptsConnections(*port)) {
    if (!limit.sleep(100ms)) return false;
  }
  return true;
}

Result<std::string> resolveBridgeBinary(Shell& shell) {
  auto folders = shell.platform().desktop.folders();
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

BridgeSupervisor& bridgeSupervisor(Shell& shell) {
  return shell.component<BridgeSupervisor>([&] { return std::make_unique<BridgeSupervisor>(shell); });
}

}  // namespace pelora::shell
