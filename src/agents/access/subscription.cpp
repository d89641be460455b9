/*
 * Turns the sealed credential of a request's subscription into environment variables for the
 * agent's program. The credential is opened first, then checked against the type that the chosen
 * CLI expects. OpenCode gets it within a variable, while other agents get a file in a private
 * folder, to which a variable points. That folder lives as long as the returned environment, or a
 * copy of it, holds it.
 */
#include "agents/access/subscription.h"

#include "agents/access/agent_facts.h"
#include "agents/access/model_service.h"
#include "agents/access/turn_folder.h"
#include "base/json_object.h"
#include "base/json_value.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

Result<SubscriptionEnvironment> writeSignIn(const Config& config, const SignInFile& file, const std::string& content) {
  // Checked before anything is made, so a malformed credential leaves no folder behind.
  if (!json::Value::accept(content)) return fail("the personal subscription credential is malformed");
  auto made = TRY_IN("create private subscription directory", makeToolFolder(config));
  auto folder = std::make_shared<const TemporaryFolder>(std::move(made));
  auto home = folder->path() / file.folder;
  TRY_IN("create private subscription config", files::makeFolders(home));
  TRY_IN("write private subscription config", files::create(home / file.name, content));
  SubscriptionEnvironment environment{{{file.variable, home}}, std::move(folder)};
  for (const auto& other : file.others) environment.variables[other] = "";
  return environment;
}

Result<SubscriptionEnvironment> environmentFor(const Config& config, const ModelAccess& access,
                                               const std::string& credential) {
  auto type = text::trim(access.subscriptionCredentialType);
  if (access.cli == "opencode") {
    if (type != "opencode_go_key") return fail("the personal subscription credential does not match OpenCode");
    auto logins = json::encode(json::object("opencode-go", json::object("key", credential, "type", "api")));
    return SubscriptionEnvironment{{{"OPENCODE_AUTH_CONTENT", std::move(logins)}}, {}};
  }
  const auto* agent = findAgent(access.cli);
  if (!agent || !agent->signIn) return fail("unsupported personal subscription CLI");
  if (type != agent->signIn->type) return fail("the personal subscription credential does not match {}", access.cli);
  return writeSignIn(config, *agent->signIn, credential);
}

}  // namespace

Result<SubscriptionEnvironment> prepareSubscriptionEnvironment(Bridge& bridge, const ModelAccess& access) {
  // A request without a subscription succeeds, with no variables and no folder.
  if (text::isBlank(access.subscriptionSealedCredential)) return {};
  auto credential =
      TRY(openCredential(bridge, access.subscriptionSealedCredential, "the personal subscription credential"));
  // Kept as a Result, without TRY, so that the credential is wiped below also when this fails.
  auto environment = environmentFor(*bridge.config(), access, credential);
  wipe(credential);
  return environment;
}

}  // namespace pelora::agents
