/*
 * Answers requests with models that run in the cloud, in one of two ways. A request with a
 * cloudExecution goes through completeRole, which posts to the delegated URL with the delegation's
 * own token and checks which model has answered. Any other request goes through cloudComplete with
 * the session of whoever is signed in. Both ways hand the text to the say callback in one piece,
 * after the whole answer has arrived; only the first can report usage.
 */
#include "base/json_object.h"
#include "base/text.h"
#include "runtime/built_in_adapters.h"
#include "runtime/completion_adapter.h"
#include "runtime/plain_completion.h"
#include "runtime/protocol/lifecycle_execution.h"

namespace pelora::runtime {

namespace {

using Say = CompletionAdapter::Say;

// A role's answer comes as one JSON document, so this limit of 15 minutes has to cover all of the
// model's work.
constexpr auto longestRole = 900s;

struct RoleAnswer {
  std::string content;
  std::optional<UsageEvent> usage;
  LifecycleCompletionProvenance provenance;

  void members(auto&& json) {
    json("Content", content);
    json("Usage", usage);
    json("Provenance", provenance);
  }
};

Result<http::ClientRequest> askRole(const ExecutionRequest& request, const LifecycleCloudExecution& execution) {
  constexpr std::string_view profilePath = "/lifecycle-profile", completionPath = "/lifecycle-complete";
  // The names bind to the members in the order of their declaration, so a change to the members of
  // LifecycleCloudExecution has to be followed here.
  const auto& [delegation, role, executor, provenance] = execution;
  auto model = text::trim(executor.model);
  auto instance = executor.providerInstanceID.value_or(0);
  // The executor and the request must name the same model: " m1 " and "m1" match after trimming,
  // "m1" and "M1" don't. A missing provider instance counts as 0 and is refused.
  bool chosen = instance != 0 && !model.empty() && model == text::trim(request.modelID);
  if (!delegation.complete() || !chosen || text::isBlank(role)) {
    return fail("task-scoped cloud lifecycle execution is incomplete");
  }
  std::string_view url = delegation.url;
  if (!url.ends_with(profilePath)) return fail("task-scoped cloud lifecycle URL is invalid");
  // Swaps the last part of the path: ".../a/lifecycle-profile" becomes ".../a/lifecycle-complete".
  // The suffix must have been checked before, as removing more characters than there are is
  // undefined.
  url.remove_suffix(profilePath.size());
  auto question = json::encode(json::object("Role", role, "ProviderInstanceID", instance, "Model", model,
                                            "ReasoningEffort", text::trim(executor.reasoningEffort), "System",
                                            request.instructions, "User", request.input));
  return http::ClientRequest{.method = "POST",
                             .url = fmt::format("{}{}", url, completionPath),
                             .headers = {{"Content-Type", "application/json"},
                                         {"X-Code-Agent-Lifecycle-Profile-Token", delegation.token},
                                         {"X-Code-Agent-Tenant", lifecycleDelegationTenant(delegation)}},
                             .body = std::move(question),
                             .time = longestRole};
}

// The service has to name the model. Other details may be missing, but not contradict.
bool isExpected(const LifecycleCompletionProvenance& actual, const LifecycleProfileExecutor& expected) {
  // A blank on either side agrees with anything. With "cloud" wanted, " Cloud " and "" pass and
  // "local" doesn't.
  auto agrees = [](std::string_view told, std::string_view wanted) {
    return text::isBlank(told) || text::isBlank(wanted) || text::sameIgnoringCase(text::trim(told), text::trim(wanted));
  };
  return text::trim(actual.modelID) == text::trim(expected.model) && agrees(actual.provider, expected.provider) &&
         agrees(actual.adapterID, expected.adapter) && agrees(actual.transport, expected.transport) &&
         agrees(actual.runnerID, expected.runnerRef) && agrees(actual.location, expected.location);
}

Result<std::optional<UsageEvent>> completeRole(const Context& context, const ExecutionRequest& request,
                                               LifecycleCloudExecution& execution, const Say& say) {
  auto question = TRY(askRole(request, execution));
  auto answer = TRY_IN("cloud lifecycle completion", http::fetch(context, question));
  if (answer.status != 200) {
    // The refusal text is made from this answer, so a token that the service echoes is blotted out
    // first.
    answer.body = text::replaceAll(std::move(answer.body), execution.delegation.token, "…");
    return fail("cloud lifecycle completion {}", refusalText(answer));
  }
  auto completion = json::decode<RoleAnswer>(answer.body);
  if (!completion) return fail("malformed cloud lifecycle completion response");
  // Stored before the check, so whoever holds the execution can see which model answered even when
  // that makes the role fail.
  execution.actualProvenance = std::move(completion->provenance);
  if (!isExpected(execution.actualProvenance, execution.expectedExecutor)) {
    return fail("the service had another model carry out the role than the one that was chosen");
  }
  // Reached only after the check; text from an unexpected model is never said.
  say(std::move(completion->content));
  return std::move(completion->usage);
}

Result<std::optional<UsageEvent>> complete(const Context& context, const ExecutionRequest& request, Bridge& bridge,
                                           const Say& say) {
  // Needs nobody to be signed in, as the delegation brings its own token and tenant.
  if (request.cloudExecution) return completeRole(context, request, *request.cloudExecution, say);
  auto session = TRY(signedIn(bridge));
  bool own = session.account == Account{request.service, request.tenantID, request.userID};
  // A role of a build may be for a colleague's task; whoever runs the build asks the service.
  if (!own && !request.isStructured()) return fail("somebody else has signed in");
  auto answer = TRY(cloudComplete(context, session, request.instructions, request.input));
  say(std::move(answer));
  return std::nullopt;
}

ProviderInstance describe(Bridge& bridge) {
  // Without a sign-in the instance is still described, with a health state and message that tell
  // the user what to do.
  bool ready = cloudAuthReady(*bridge.config());
  return {.id = "cloud-desktop",
          .provider = "cloud",
          .adapterID = "cloud",
          .transport = "cloud-api",
          .label = "Pelora",
          .runnerID = runnerIDOf(bridge),
          .location = "cloud",
          .capabilities = CompletionAdapter::capabilities,
          .health = {.state = ready ? "ready" : "authentication-required",
                     .message = ready ? "" : "sign in to use the models of the service",
                     .checkedAt = Time::now()}};
}

}  // namespace

// Both callbacks hold the bridge by reference, so it has to outlive the adapter. The description
// is made anew at each call and so follows a later sign-in.
std::shared_ptr<Adapter> newCloudCompletionAdapter(Bridge& bridge) {
  return std::make_shared<CompletionAdapter>(
      [&bridge] { return describe(bridge); },
      [&bridge](const Context& context, const ExecutionRequest& request, const Say& say, const Say&) {
        return complete(context, request, bridge, say);
      });
}

}  // namespace pelora::runtime
