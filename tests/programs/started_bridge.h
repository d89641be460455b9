#pragma once

#include <mutex>
#include <optional>
#include <stdexcept>

#include "base/process.h"
#include "base/product_settings.h"
#include "base/queue.h"
#include "bridge/configuration.h"
#include "fakes/folder.h"
#include "fakes/patience.h"
#include "http/client.h"

namespace pelora {

// A user's home folder, in which the real program can be started.
class Home {
 public:
  const fs::path& path() const { return folder_.path(); }
  fs::path support() const { return path() / "Library/Application Support/Pelora"; }
  auto configuration() const { return Configuration::load(support() / "config.json").value(); }
  Config config() const { return json::decode<Config>(files::read(support() / "config.json").value()).value(); }

  Command command(std::vector<std::string> arguments) const {
    auto environment = Environment::ofThisProcess();
    environment.set("HOME", path());
    return {PELORA_BRIDGE, std::move(arguments), {}, environment};
  }

 private:
  fakes::Folder folder_;
};

// The running program. It has to answer within half a minute, whatever it is asked.
class StartedBridge {
 public:
  StartedBridge(const Home& home, std::vector<std::string> arguments)
      : StartedBridge(home, home.command(std::move(arguments))) {}

  StartedBridge(const Home& home, Command command) : home_(home) {
    auto keep = [this](std::string_view line) {
      std::lock_guard lock(mutex_);
      log_ += std::string(line) + "\n";
      lines_.offer(std::string(line));
    };
    command.oneOutput = true;
    child_ = Child::start(command, {byLine(keep), {}}).value();
  }

  // Waits until a line of its output or of its log has this text.
  bool wrote(std::string_view text) {
    auto patience = fakes::patience();
    while (auto line = lines_.pop(patience)) {
      if (line->find(text) != line->npos) return true;
    }
    return false;
  }

  Result<http::ClientResponse> call(std::string method, const std::string& path, std::string body = {},
                                    http::Headers headers = {}) const {
    return http::fetch(fakes::patience(), {.method = std::move(method),
                                           .url = fmt::format("http://127.0.0.1:{}{}", home_.config().bridgePort, path),
                                           .headers = std::move(headers),
                                           .body = std::move(body)});
  }

  Result<http::ClientResponse> askToEnd() const {
    return call("POST", "/internal/shutdown", "{}", {{"Authorization", "Bearer " + home_.config().shutdownToken}});
  }

  // How it ended, and all that it wrote.
  std::string end() {
    auto status = child_->wait(fakes::patience());
    child_->drain(Context().within(1s));
    return status ? status->text() : status.error().text();
  }
  std::string log() {
    std::lock_guard lock(mutex_);
    return log_;
  }
  Child& child() { return *child_; }

 private:
  const Home& home_;
  Queue<std::string> lines_{10'000};
  std::mutex mutex_;
  std::string log_;
  std::unique_ptr<Child> child_;
};

}  // namespace pelora
