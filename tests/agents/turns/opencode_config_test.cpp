/*
 * Checks how a choice of model becomes what opencode runs with. chosenModel resolves the access
 * that a request brings, opencodeModel makes provider, model, address and environment variables of
 * it, and opencodeRunConfig writes the JSON that opencode reads. OpencodeConfigFile, tested last,
 * keeps such a text in a repository for as long as its object lives.
 */
#include "agents/adapters/opencode/opencode_config.h"

#include "agents/repositories/git_command.h"
#include "agents/turns/chosen_model.h"
#include "base/text.h"
#include "fakes/bridge.h"
#include "fakes/patience.h"
#include "fakes/sealed.h"
#include "fakes/variable.h"

namespace pelora::agents {
namespace {

class OpencodeConfig : public testing::Test {
 protected:
  // What a run of this engine works with, or why it can't.
  std::string told(ModelAccess access) {
    auto engine = chosenModel(*bridge, access);
    if (!engine) return engine.error().text();
    auto backend = opencodeModel(patience, models, *engine, "");
    if (!backend) return backend.error().text();
    std::vector<std::string> variables;
    for (const auto& [name, value] : backend->variables) variables.push_back(name + "=" + value);
    // Six fields with bars between them, so "||own|||true" is a slug without provider, model ID,
    // address or variables, and configured.
    return fmt::format("{}|{}|{}|{}|{}|{}", backend->providerID, backend->modelID, backend->modelSlug, backend->baseURL,
                       text::join(variables, ","), backend->configured);
  }

  const Context patience = fakes::patience();
  fakes::Folder folder;
  // The order of these members matters: the bridge needs the folder for its device key, and the
  // key below is sealed for this very bridge, which has to open it again.
  fakes::TestBridge bridge{{}, {}, fakes::withDeviceKey(folder)};
  models::Models models{*bridge};
  const std::string key = fakes::sealFor(*bridge, "sk-1");
};

TEST_F(OpencodeConfig, FindsTheWayToTheModel) {
  const std::string url = "https://models.test/v1";
  struct Case {
    ModelAccess access;
    std::string told;
  };
  // Spaces around a model go, and the first slash parts provider from model: " maker/a/b " gives
  // "maker" and "a/b". A name without a slash is left as a bare slug. The same address and key
  // lead to openrouter or, with the engine provider "opencode", to opencode-go, which also keeps
  // the address.
  const Case cases[] = {
      {{.model = " maker/a/b ", .engineProvider = "native"}, "maker|a/b|maker/a/b|||true"},
      {{.model = "own", .engineProvider = "subscription"}, "||own|||true"},
      {{.openRouterBaseURL = url, .openRouterModel = " z/glm ", .openRouterSealedKey = key},
       "openrouter|z/glm|openrouter/z/glm||OPENROUTER_API_KEY=sk-1|false"},
      {{.openRouterBaseURL = url, .openRouterModel = "glm", .openRouterSealedKey = key, .engineProvider = "opencode"},
       "opencode-go|glm|opencode-go/glm|https://models.test/v1|OPENCODE_GO_API_KEY=sk-1|false"},
      {{.openRouterModel = "glm"}, "the selected opencode backend requires a sealed credential"},
      {{.openRouterBaseURL = url, .openRouterSealedKey = "?"}, "could not open the selected opencode credential"},
      {{.engineProvider = "local"}, "no local model installed; visit Setup -> Local Models"},
  };
  for (auto [access, expected] : cases) {
    access.cli = "opencode";
    EXPECT_EQ(told(access), expected);
  }
  // Other agents have models of their own.
  EXPECT_FALSE(fakes::need(chosenModel(*bridge, {.cli = "codex", .model = "gpt-5"})).service.active());
  auto other = chosenModel(*bridge, {.cli = "codex", .openRouterBaseURL = url, .openRouterSealedKey = key});
  EXPECT_EQ(fakes::need(other).service.apiKey, "sk-1");
}

TEST_F(OpencodeConfig, NamesTheModelAndWhatIsAskedButNoKey) {
  OpencodeModel backend{.providerID = "openrouter",
                        .modelID = "z/glm",
                        .modelSlug = "openrouter/z/glm",
                        .reasoningEffort = " High",
                        .variables = {{"OPENROUTER_API_KEY", "sk-1"}}};
  // The text names the variable that holds the key, so that the config can be shown or stored
  // without it. The effort " High" arrives trimmed and in lower case, and the small model and both
  // agents are tied to the chosen model.
  EXPECT_EQ(opencodeRunConfig(backend, {.edit = "ask"}), R"({
  "$schema": "https://opencode.ai/config.json",
  "agent": {
    "general": {
      "model": "openrouter/z/glm"
    },
    "task": {
      "model": "openrouter/z/glm"
    }
  },
  "model": "openrouter/z/glm",
  "permission": {
    "*": "allow",
    "bash": "ask",
    "edit": "ask",
    "webfetch": "ask"
  },
  "provider": {
    "openrouter": {
      "models": {
        "z/glm": {
          "options": {
            "reasoningEffort": "high"
          }
        }
      },
      "options": {
        "apiKey": "{env:OPENROUTER_API_KEY}"
      }
    }
  },
  "small_model": "openrouter/z/glm"
})");
  auto local = opencodeRunConfig({.providerID = "local", .modelID = "m", .contextSize = 8192}, {});
  // For a local model the output may take a quarter of the context here: 8192 / 4 = 2048.
  auto limit = json::decode<json::Value>(local).value()["provider"]["local"]["models"]["m"]["limit"];
  EXPECT_EQ(limit, (json::Value{{"context", 8192}, {"output", 2048}}));

  fakes::Variable usual("OPENCODE_REASONING_EFFORT", "medium");
  // No effort of its own means the one from the environment, while "none" and "Disabled" switch it
  // off in spite of that variable. An empty expectation stands for a config that doesn't mention
  // the setting at all.
  for (auto [effort, expected] : {std::pair("", "medium"), {"none", ""}, {"Disabled", ""}}) {
    backend.reasoningEffort = effort;
    auto config = opencodeRunConfig(backend, {});
    EXPECT_EQ(config.find("reasoningEffort") == std::string::npos, *expected == 0) << effort;
    EXPECT_NE(config.find(expected), std::string::npos) << effort;
  }
}

TEST_F(OpencodeConfig, LeavesTheFileOfTheRepositoryAlone) {
  fakes::Folder repository;
  const auto& folder = repository.path();
  // It has to be a real repository, as git itself is asked below whether it sees the file.
  fakes::need(gitAnswer(patience, folder, {"init"}));
  auto place = folder / "opencode.json";
  {
    auto file = fakes::need(OpencodeConfigFile::write(patience, folder, "ours"));
    EXPECT_EQ(files::read(place).value(), "ours");
    EXPECT_EQ(fakes::modeOf(place), 0600u);
    EXPECT_EQ(fakes::need(gitAnswer(patience, folder, {"status", "--porcelain"})), "") << "agents commit what they see";
  }
  EXPECT_FALSE(fs::exists(place));
  fakes::need(files::create(place, "ours"));  // as a bridge leaves it that is killed
  (void)OpencodeConfigFile::write(patience, folder, "ours");
  EXPECT_FALSE(fs::exists(place));
  // When its object goes, a file is removed only if it still holds what was written. Here somebody
  // has changed it meanwhile, so it stays, and the second round shows that write also copes with a
  // foreign file that is already there.
  for (const auto* theirs : {"by the agent", "by the user"}) {
    auto file = fakes::need(OpencodeConfigFile::write(patience, folder, "ours"));
    fakes::need(files::replace(place, theirs));
  }
  EXPECT_EQ(files::read(place).value(), "by the user");
}

}  // namespace
}  // namespace pelora::agents
