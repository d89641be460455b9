#pragma once

#include <memory>
#include <optional>

#include "base/context.h"
#include "base/crypto.h"
#include "base/secrets.h"
#include "base/tasks.h"
#include "bridge/account.h"
#include "bridge/configuration.h"
#include "bridge/database.h"
#include "bridge/device.h"
#include "bridge/logs.h"
#include "bridge/runtime_profile.h"

namespace pelora {

class GenerationRegistry;

// What every room stands on. It knows none of them: the program makes them, each from what it needs, and
// they go before the bridge does.
class Bridge {
 public:
  struct Parts {
    std::unique_ptr<Configuration> configuration;
    std::unique_ptr<DeviceState> device;
    std::unique_ptr<Database> database;
    std::unique_ptr<DiagnosticLog> diagnostics;  // may be missing
    std::optional<SealingKey> sealingKey;        // may be missing
    RuntimeProfile profile = RuntimeProfile::desktop;
    Account onlyFor = {};  // the one account that the process works for; nobody's: for whoever is signed in
    Context context;       // ends when the process is told to stop
  };
  explicit Bridge(Parts parts);
  ~Bridge();

  // A process that works for one account only never sees another: while somebody else is signed in, it sees nobody.
  std::shared_ptr<const Config> config() const {
    auto config = parts_.configuration->snapshot();
    if (!isForOther(*config)) return config;
    auto own = std::make_shared<Config>(*config);
    own->accessToken.clear();
    own->apiBase = parts_.onlyFor.service;
    own->tenantID = parts_.onlyFor.tenantID;
    own->userID = parts_.onlyFor.userID;
    return own;
  }
  const Account& onlyFor() const { return parts_.onlyFor; }
  bool isOtherSignedIn() const { return isForOther(*parts_.configuration->snapshot()); }

  Configuration& configuration() { return *parts_.configuration; }
  DeviceState& device() { return *parts_.device; }
  Database& database() { return *parts_.database; }
  const SealingKey* sealingKey() const { return parts_.sealingKey ? &*parts_.sealingKey : nullptr; }
  RuntimeProfile profile() const { return parts_.profile; }
  const Context& context() const { return parts_.context; }
  GenerationRegistry& generations() { return *generations_; }

  // All that runs in the background: loops, and what follows an answer. Ends with the context. Whoever
  // runs the bridge stops them before the rooms go, since they work on these; so no constructor starts one.
  Tasks& tasks() { return tasks_; }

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

  // Asks the process to end and returns. serve() waits for shutdownRequested(), which is also set by the end
  // of the context.
  void requestShutdown() { shutdownRequested_.set(); }
  const Event& shutdownRequested() const { return shutdownRequested_; }

 private:
  bool isForOther(const Config& config) const {
    return !parts_.onlyFor.isNobody() && accountOf(config) != parts_.onlyFor;
  }

  Parts parts_;
  const std::unique_ptr<GenerationRegistry> generations_;
  const Event shutdownRequested_;
  Tasks tasks_;  // last: they end before what they use
};

}  // namespace pelora
