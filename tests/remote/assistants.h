#pragma once

#include "fakes/scripted_adapter.h"
#include "models/models.h"
#include "remote/host/assistant_answers.h"
#include "remote/paired_machine.h"
#include "runtime/protocol/adapter_registry.h"

namespace pelora::remote {

// A paired machine with those who answer requests from elsewhere.
struct Assistants : PairedMachine {
  Assistants() { adapters.complete(); }
  ~Assistants() { bridge.tasks().stop(); }

  // A model server of the user's, as "mine" with "harness:ollama".
  void addServer(const std::string& address) {
    fakes::need(bridge.configuration().update([&](Config& config) {
      config.remoteLocalAdapters = {
          {fmt::format(R"({{"id":"mine","kind":"ollama","base_url":"{}","model":"qwen"}})", address)}};
    }));
  }

  agents::Launcher launcher{bridge, {.patience = 30s}};
  agents::CodexModels codexModels{launcher};
  agents::ModelGateway gateway{bridge};
  runtime::AdapterRegistry adapters;
  models::Models models{bridge};
  chat::BuilderTools builder{bridge};
  Capabilities capabilities{launcher, adapters, codexModels};
  AssistantAnswers answers{launcher, gateway, adapters, models, builder, capabilities};
};

}  // namespace pelora::remote
