#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/process.h"
#include "base/tasks.h"
#include "models/inference_engine.h"

namespace pelora::models {

// The address of a model's server. It isn't stopped as idle while somebody keeps a copy of this.
struct Endpoint {
  std::string baseURL;  // "http://127.0.0.1:4711", and a path that nobody can guess where there is no key
  std::shared_ptr<const void> use;
  int contextSize = 0;  // how many tokens a language model keeps in mind: question and answer together
  std::string key;      // for a bearer's authorization
};

// Somebody ended the server before it was ready, as when a setting changes. Another may be started.
inline constexpr ErrorKind startStopped{"start stopped"};

// One sort of servers: how to start them, and what they answer once they are ready.
struct ServerKind {
  ServerProgram (*program)();
  std::string modelOption;
  std::string probePath;
  bool needs200 = false;         // else any answer will do
  std::string keyVariable = {};  // in which it gets the key that its callers must have
  std::string pathOption = {};   // of one that takes no key: below which path it answers
  std::vector<std::pair<std::string, std::string>> environment = {};  // settings of its own
  // What its lines have that may be logged once it answers: others may repeat what people ask and models say.
  std::string plainLines = {};
  std::string logPrefix, notFound, notReady;
  int niceness = 0;  // 19 gives way to all else that the machine does
};

struct ServerPlan {
  std::string modelID, modelPath, engine;
  std::vector<std::string> options;
  int contextSize = 0;                    // for the endpoint
  std::array<std::int64_t, 5> file = {};  // which one it is that lies at modelPath: filled in by ModelServers

  bool operator==(const ServerPlan&) const = default;
};

// The servers of one sort, a process for each model. They are started when somebody asks for one, serve all
// who ask for the same, and end when nobody has used them for a while, when they hang, or with this object. Any
// thread may call, and only who asks for a server waits for its start.
class ModelServers {
 public:
  struct Limits {
    Duration idle = 300s;
    Duration silent = 30s;  // while a server doesn't even say that it lives; one that computes does so at once
  };

  // Once `mayStart` has ended, running servers go on, but none is started any more.
  ModelServers(ServerKind kind, const Context& mayStart, Limits limits)
      : kind_(std::move(kind)), mayStart_(mayStart), limits_(limits) {}
  ModelServers(ServerKind kind, const Context& mayStart) : ModelServers(std::move(kind), mayStart, Limits()) {}

  // Starts the model's server unless it runs, and waits until it is ready. One that runs with other options is ended
  // first, but not while somebody uses it: then it serves this caller, too. A start is given up when nobody waits for
  // it any more. Fails with startStopped when the server is stopped before it is ready.
  Result<Endpoint> ensureRunning(const Context& context, ServerPlan plan);

  bool isWarm(const std::string& modelID);  // whether it would answer at once

  bool keepWarm(Duration time);                  // lets all that run now go on for so long at least; false: none does
  void stopAll();                                // also those in use
  void stopUnused(std::string_view butOf = {});  // a model; those in use end when their last user leaves

 private:
  class Server;
  struct Joined {
    std::shared_ptr<Server> server;
    std::shared_ptr<const void> use;  // null: it has other options, and must end before a new one starts
  };
  std::shared_ptr<Server> find(const std::string& modelID);
  std::vector<std::shared_ptr<Server>> all();
  Result<Joined> join(const ServerPlan& plan);
  void run(Server& server);
  void remove(Server& server);
  Result<std::unique_ptr<Child>> start(Server& server);
  Result<> awaitAnswer(const Context& context, const Child& process, const std::string& baseURL, bool only200) const;
  void watch(Server& server, const Child& process) const;

  const ServerKind kind_;
  const Context mayStart_;
  const Limits limits_;

  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Server>> servers_;  // by model

  Tasks tasks_;  // one for each server; last, since they end before the rest
};

}  // namespace pelora::models
