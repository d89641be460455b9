#pragma once

#include "agents/roles/roles.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "runtime/store.h"

namespace pelora::agents {

// Roles whose answers a test gives, and whose questions it reads.
class ScriptedRoles : public Roles {
 public:
  struct Question {
    std::string role, instructions, input, schema;
  };

  ScriptedRoles(Bridge& bridge, runtime::Store& store, runtime::Adapters& adapters, chat::Skills& skills)
      : Roles(bridge, store, adapters, skills) {}

  RoleAnswer askOnce(const Context&, const RoleTask&, const RoleQuestion& question) override {
    auto input = question.input(question.skills).append(question.diff.value_or(""));
    questions.push_back({question.role, question.instructions, input, question.schema});
    auto own = answers.find(question.role);
    auto answer = own == answers.end() ? this->answer : own->second;
    if (!troubles.empty()) {
      answer = fail(troubles.back());
      troubles.pop_back();
    }
    LifecycleStageEvidence evidence{.role = question.role, .selectedProvider = "openai"};
    if (!answer) evidence.failure = LifecycleCompletionFailure{failedStage, answer.error().text()};
    return {answer, evidence};
  }

  Result<std::string> answer = "";
  std::map<std::string, Result<std::string>> answers;  // of roles that have one of their own
  std::vector<Error> troubles;                         // come first, the last one at once
  std::string failedStage = "completion";
  std::vector<Question> questions;
};

// What roles stand on, for tests that give their answers.
class RolesTest : public testing::Test {
 protected:
  class NoAdapters : public runtime::Adapters {
    Result<runtime::Provider> resolve(const Context&, std::string_view) override { return runtime::resourceNotFound(); }
    Result<std::vector<runtime::ProviderInstance>> instances(const Context&) override { return {}; }
    void refreshCatalogues(const Context&) override {}
  };

  const Context context;
  fakes::Cloud cloud;
  fakes::TestBridge bridge{{runtime::schema()}, [this](Config& config) { config.apiBase = cloud.apiBase(); }};
  runtime::Store store{*bridge, fakes::need(runtime::loadOrCreateKey(*bridge->config()))};
  NoAdapters adapters;
  chat::Skills skills{*bridge};
  ScriptedRoles roles{*bridge, store, adapters, skills};
  const RoleTask task{.account = accountOf(*bridge->config()), .conversationID = 5, .folder = bridge.folder()};
};

}  // namespace pelora::agents
