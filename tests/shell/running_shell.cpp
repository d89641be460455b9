#include "shell/running_shell.h"

#include "base/json.h"

namespace pelora::shell {

ShellSettings offlineSettings() {
  auto settings = builtInSettings();
  settings.bundleManifestURL = {};
  settings.updateEndpoint = {};
  settings.startsBridge = false;
  return settings;
}

RunningShell::RunningShell(std::function<void(platform::ScriptedPlatform&)> prepare, ShellSettings settings,
                           std::vector<std::string> arguments)
    : settings_(std::move(settings)) {
  if (prepare) prepare(desktop);
  main_ = std::thread(
      [this, arguments = std::move(arguments)] { status_ = runDesktop(desktop.platform, settings_, arguments); });
  desktop.loop.play([] {});  // until it has set itself up
}

std::string RunningShell::invokeKey() const {
  const auto& script = desktop.pages.startScript();
  auto arguments = std::string_view(script).substr(script.find(")(\"") + 2);
  return json::decode<std::string>(arguments).value();
}

std::string RunningShell::invoke(std::string_view command, std::string_view arguments, const std::string& window) {
  std::map<std::string, std::string> head = {{"key", invokeKey()}, {"command", std::string(command)}};
  return call({window, "pelora-app://localhost/", fmt::format("{}\n{}", json::encode(head), arguments)});
}

std::string RunningShell::call(platform::PageCall call) {
  auto reply = desktop.pages.call(std::move(call));
  return reply ? *reply : "error: " + reply.error().text();
}

void RunningShell::listen(std::string_view event) {
  invoke("plugin:event|listen", json::encode(std::map<std::string, std::string_view>{{"event", event}}));
}

std::string RunningShell::awaitEvent(std::string_view event) {
  listen(event);
  while (true) {
    auto found = std::find_if(heard_.begin(), heard_.end(), [&](const auto& one) { return one.first == event; });
    if (found != heard_.end()) {
      auto payload = std::move(found->second);
      heard_.erase(found);
      return payload;
    }
    auto line = desktop.record.await("run main: if (");
    if (line.empty()) return "no such event";
    constexpr std::string_view start = "pelora.receive(";
    auto received = std::string_view(line).substr(line.find(start) + start.size());
    auto events = json::decode<std::vector<std::vector<std::string>>>(received).value();
    for (auto& one : events) {
      heard_.emplace_back(one.at(0), one.at(1));
    }
  }
}

int RunningShell::stop() {
  desktop.loop.requestExit(0);
  if (main_.joinable()) main_.join();
  return status_;
}

}  // namespace pelora::shell
