#pragma once

#include "agents/builds/builds.h"
#include "agents/roles/scripted_roles.h"
#include "agents/workplace.h"
#include "models/models.h"
#include "runtime/protocol/adapter_registry.h"
#include "wiki/schema.h"

namespace pelora::agents {

// An agent whose turns are functions.
class PlayedAgent : public AgentDriver {
 public:
  using Work = std::function<Result<>(const Context& context, const TurnTask& task)>;

  bool takes(const RunRecord&) const override { return true; }
  Result<> run(const Context& context, const TurnTask& task) override {
    tasks.push_back(task.prompt);
    return work(context, task);
  }

  static Work writes(std::string content) {
    return [content](auto&, auto& task) { return files::replace(task.folder / "code", content, 0644); };
  }

  Work work = writes("done\n");
  std::vector<std::string> tasks;
};

// A machine that builds for a service. Judge and reviewer are content with everything.
struct BuildPlace : Workplace {
  BuildPlace() {
    fakes::need(bridge->database().prepare({wiki::schema(), runtime::schema()}));
    fakes::need(bridge->configuration().update([&](Config& config) { config.apiBase = cloud.apiBase(); }));
    program("path/claude", "");
    roles.answers = {{"judge", R"({"results":[{"id":"c1","status":"met","reason":"seen"}]})"},
                     {"review", "VERDICT: PASS"}};
  }
  ~BuildPlace() { bridge->tasks().stop(); }

  const Context context;
  fakes::Cloud cloud;
  Launcher launcher{*bridge, {.patience = 30s}};
  models::Models models{*bridge};
  runtime::Store store{*bridge, fakes::need(runtime::loadOrCreateKey(*bridge->config()))};
  runtime::AdapterRegistry adapters;
  chat::Skills skills{*bridge};
  chat::Answers answers{*bridge};
  Broker broker{*bridge};
  PlayedAgent agent;
  Runs runs{*bridge, launcher, broker, answers, store, {&agent}};
  Repositories repositories{*bridge, [](auto&) { return false; }};
  ScriptedRoles roles{*bridge, store, adapters, skills};
  Builds builds{*bridge, launcher, models, store, runs, repositories, roles, 1ms};
};

}  // namespace pelora::agents
