#include "agents/access/subscription.h"

#include <algorithm>

#include "agents/access/sealed_credential.h"
#include "base/json_value.h"
#include "base/stray_processes.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::string_view folderPrefix = "pelora-personal-subscription-";

// A program that reads its sign-in from a file in a folder that a variable names.
struct Program {
  std::string_view cli, credentialType, folder, file, variable;
  std::vector<std::string> others;  // variables with another sign-in, which the program would rather take
};
const Program programs[] = {
    {"codex", "codex_auth_json", ".codex", "auth.json", "CODEX_HOME", {"CODEX_API_KEY"}},
    {"claude",
     "claude_credentials",
     ".claude",
     ".credentials.json",
     "CLAUDE_CONFIG_DIR",
     {"ANTHROPIC_API_KEY", "ANTHROPIC_AUTH_TOKEN", "CLAUDE_CODE_OAUTH_TOKEN"}},
};

Result<SubscriptionEnvironment> writeSignIn(const Program& program, const std::string& content) {
  if (!json::Value::accept(content)) return fail("the personal subscription credential is malformed");
  auto made = TRY_IN("create private subscription directory", TemporaryFolder::make(folderPrefix));
  auto folder = std::make_shared<const TemporaryFolder>(std::move(made));
  auto home = folder->path() / program.folder;
  TRY_IN("create private subscription config", files::makeFolders(home));
  TRY_IN("write private subscription config", files::create(home / program.file, content));
  SubscriptionEnvironment environment{{{std::string(program.variable), home}}, std::move(folder)};
  for (const auto& other : program.others) environment.variables[other] = "";
  return environment;
}

struct OpenCodeLogin {
  std::string key, type = "api";

  void members(auto&& json) {
    json("key", key);
    json("type", type);
  }
};

Result<SubscriptionEnvironment> environmentFor(const ModelAccess& access, const std::string& credential) {
  auto type = text::trim(access.subscriptionCredentialType);
  if (access.cli == "opencode") {
    if (type != "opencode_go_key") return fail("the personal subscription credential does not match OpenCode");
    std::map<std::string, OpenCodeLogin> logins = {{"opencode-go", {.key = credential}}};
    return SubscriptionEnvironment{{{"OPENCODE_AUTH_CONTENT", json::encode(logins)}}, {}};
  }
  auto program = std::find_if(std::begin(programs), std::end(programs),
                              [&](const Program& program) { return program.cli == access.cli; });
  if (program == std::end(programs)) return fail("unsupported personal subscription CLI");
  if (type != program->credentialType) {
    return fail("the personal subscription credential does not match {}", access.cli);
  }
  return writeSignIn(*program, credential);
}

}  // namespace

Result<SubscriptionEnvironment> prepareSubscriptionEnvironment(Bridge& bridge, const ModelAccess& access) {
  if (text::isBlank(access.subscriptionSealedCredential)) return {};
  auto credential =
      TRY(openCredential(bridge, access.subscriptionSealedCredential, "the personal subscription credential"));
  auto environment = environmentFor(access, credential);
  wipe(credential);
  return environment;
}

void removeLeftSubscriptions() {
  // A program that has outlived its bridge would write its sign-in anew.
  auto endUsers = [](const fs::path& left) {
    for (const auto& program : programs) {
      endProcessesWith(fmt::format("{}={}", program.variable, (left / program.folder).native()));
    }
  };
  std::error_code none;
  auto folder = fs::temp_directory_path(none);
  if (!none) files::removeLeftovers(folder, folderPrefix, {}, endUsers);
}

}  // namespace pelora::agents
