#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/components.h"
#include "base/context.h"
#include "base/crypto.h"
#include "base/secrets.h"
#include "base/tasks.h"
#include "bridge/configuration.h"
#include "bridge/database.h"
#include "bridge/device.h"
#include "bridge/execution_protocol.h"
#include "bridge/generations.h"
#include "bridge/logs.h"

namespace pelora {

// What every room of the daemon stands on. It knows none of them: a room keeps its state in an
// object of its own, made on first use:
//
//   PermissionBroker& permissions(Bridge& bridge) {
//     return bridge.component<PermissionBroker>([&] { return std::make_unique<PermissionBroker>(bridge); });
//   }
class Bridge {
 public:
  struct Parts {
    std::unique_ptr<Configuration> configuration;
    std::unique_ptr<DeviceState> device;
    std::unique_ptr<Database> database;
    std::unique_ptr<DiagnosticLog> diagnostics;  // may be missing
    std::optional<SealingKey> sealingKey;        // may be missing
    RuntimeProfile profile = RuntimeProfile::desktop;
    Context context;  // ends when the process is told to stop
  };
  explicit Bridge(Parts parts);
  ~Bridge();

  std::shared_ptr<const Config> config() const { return parts_.configuration->snapshot(); }
  Configuration& configuration() { return *parts_.configuration; }
  DeviceState& device() { return *parts_.device; }
  Database& database() { return *parts_.database; }
  const SealingKey* sealingKey() const { return parts_.sealingKey ? &*parts_.sealingKey : nullptr; }
  RuntimeProfile profile() const { return parts_.profile; }
  const Context& context() const { return parts_.context; }
  GenerationRegistry& generations() { return generations_; }

  // Work of the whole process: background loops and what follows an answer. Ends with the context.
  Tasks& tasks() { return tasks_; }

  // The one T of this process, made by `make` when it is first asked for; making one may ask for
  // others. existing() makes none: for whoever stops or only looks.
  template <class T, class Make>
  T& component(Make make) {
    return components_.get<T>(std::move(make));
  }
  template <class T>
  T* existing() {
    return components_.existing<T>();
  }

  template <class... Values>
  void logf(fmt::format_string<Values...> text, Values&&... values) {
    logLine(fmt::format(text, std::forward<Values>(values)...));
  }
  template <class... Values>
  void diagf(fmt::format_string<Values...> text, Values&&... values) {
    if (parts_.diagnostics) parts_.diagnostics->write(fmt::format(text, std::forward<Values>(values)...));
  }
  template <class... Values>
  void managedRuntimeLogf(fmt::format_string<Values...> text, Values&&... values) {
    auto line = fmt::format(text, std::forward<Values>(values)...);
    logLine(line);
    if (parts_.diagnostics) parts_.diagnostics->write(line);
  }

  // What a room has to stop when the process ends, called in the order of registration; at once when
  // that has happened already.
  void onShutdown(std::function<void()> stop);

  // Asks the process to end and returns. The program waits for shutdownRequested(), which also ends
  // with the context, and then calls shutdown().
  void requestShutdown() { shutdownRequested_.cancel(); }
  const Context& shutdownRequested() const { return shutdownRequested_; }

  // Stops the rooms. Only the first call does anything; others wait for it.
  void shutdown();

 private:
  Parts parts_;
  GenerationRegistry generations_;
  Context shutdownRequested_;
  std::once_flag shutdownOnce_;

  std::mutex mutex_;
  std::vector<std::function<void()>> stops_;
  bool stopped_ = false;

  Components components_;
  Tasks tasks_;  // last: they end before what they use
};

// Forgets finished jobs, once a minute, until the context ends.
void sweepGenerations(Bridge& bridge, const Context& context);

}  // namespace pelora
