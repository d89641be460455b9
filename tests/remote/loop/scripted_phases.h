#pragma once

#include <deque>

#include "base/json_value.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "remote/loop/phases.h"

namespace pelora::remote {

// Phases that are functions. They get what there is to do and the context that ends it.
class ScriptedEngine : public LocalLoopEngine {
 public:
  using Run = CodeAgentLocalLoopRun;

  std::vector<std::string> localLoopEngines(const Context&) override { return {"codex"}; }
  Result<LocalLoopScopeOutcome> scope(const Context& context, const Run& run) override { return scoping(context, run); }
  Result<LocalLoopBuildOutcome> build(const Context& context, const Run&, const LocalLoopProgress& progress) override {
    return building(context, progress);
  }
  Result<LocalLoopBuildOutcome> review(const Context& context, const Run&, const LocalLoopProgress& progress) override {
    return building(context, progress);
  }
  Result<> push(const Context&, const Run&, const LocalLoopBuildOutcome& outcome) override {
    done.push_back("push " + outcome.headSHA);
    if (pushes.empty()) return {};
    auto result = pushes.front();
    pushes.pop_front();
    return result;
  }
  void noteDelivered(const LocalLoopBuildOutcome& outcome) override { done.push_back("told " + outcome.headSHA); }
  void notePaused(const Run&) override { done.push_back("paused"); }
  CodeAgentLocalLoopEventRequest inspect(const Context&, const CodeAgentLocalLoopInspection& asked) override {
    return {.inspectionCheckpointID = asked.checkpointID, .inspectionToken = asked.requestToken};
  }

  std::function<Result<LocalLoopScopeOutcome>(const Context& context, const Run& run)> scoping;
  std::function<Result<LocalLoopBuildOutcome>(const Context& context, const LocalLoopProgress& progress)> building;
  std::deque<Result<>> pushes;  // how the next ones end; then all go well
  std::vector<std::string> done;
};

// A machine and the service that hands out phases to it.
class LoopService {
  std::mutex mutex_;
  std::map<std::string, std::deque<http::Handler>> next_;

 public:
  LoopService() {
    cloud.replace("/code-agent/local-loop/", [this](auto& request, auto& reply) {
      auto call = request.path.substr(request.path.rfind('/') + 1);
      http::Handler answer = fakes::answers(200, "{}");
      {
        std::lock_guard lock(mutex_);
        auto& next = next_[call];
        if (!next.empty()) {
          answer = next.front();
          next.pop_front();
        }
      }
      answer(request, reply);
    });
  }
  ~LoopService() { bridge->tasks().stop(); }

  // What it answers to the next call of that name: "claim", "event", … Else "{}".
  void answer(const std::string& call, int status, std::string body = "{}") {
    std::lock_guard lock(mutex_);
    next_[call].push_back(fakes::answers(status, std::move(body)));
  }

  // What it was told of a run, but for this machine's name.
  std::vector<json::Value> told(const std::string& call, std::size_t atLeast = 0) const {
    std::vector<json::Value> bodies;
    for (const auto& each : cloud.calls("/code-agent/local-loop/" + call, atLeast)) {
      bodies.push_back(json::Value::parse(each.body));
      bodies.back().erase("InstallID");
    }
    return bodies;
  }

  fakes::Cloud cloud;
  fakes::TestBridge bridge{{}, [this](Config& config) { config.apiBase = cloud.apiBase(); }};
};

}  // namespace pelora::remote
