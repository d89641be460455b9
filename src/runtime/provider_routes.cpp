/*
 * Answers requests about the AI providers: their list, a diagnosis, and their health alone. The
 * list and the health wait for the adapters and answer 503 when these give no instances, whereas
 * the diagnosis reports that as a failed check. It turns the Result of each check into a line of
 * its reply, and answers 200 even when some have failed. The handlers hold the bridge, the store
 * and the adapters by reference, so these must live as long as the room may call them.
 */
#include "runtime/provider_routes.h"

#include "base/json_object.h"
#include "bridge/diagnostic_text.h"
#include "data_model/value_lists.h"
#include "http/origins.h"
#include "http/replies.h"
#include "runtime/execution_authorization.h"
#include "runtime/protocol/version_range.h"

namespace pelora::runtime {

namespace {

using http::Request;
using http::ResponseWriter;

// What somebody has trouble with. All may be empty.
struct DiagnosisRequest {
  std::string feature, surface, provider;

  void members(auto&& json) {
    json("feature", feature);
    json("surface", surface);
    json("provider", provider);
  }
};

struct Check {
  // Only a view, so it has to point to text that outlives the check, such as a literal.
  std::string_view name;
  bool ok = false;
  std::string message;

  void members(auto&& json) {
    json("name", name);
    json("ok", ok);
    json("message", message);
  }
};

// The text of a success is told as it is; that of an error goes through sanitizeManagedDiagnostic
// first.
Check check(std::string_view name, const Result<std::string>& outcome) {
  return {name, outcome.has_value(), outcome ? *outcome : sanitizeManagedDiagnostic(outcome.error().text())};
}

struct ProviderDiagnosis {
  // Not a copy: the vector that holds the instance must stay alive and unchanged until the reply
  // is written.
  const ProviderInstance& provider;

  void members(auto&& json) {
    json("id", provider.id);
    json("provider", provider.provider);
    json("label", provider.label);
    json("health", provider.health);
    json("catalogue", provider.catalogue, json::OmitEmpty);
    // Worked out while the reply is written, from the same health that is told above.
    json("beyondTestedMaximum", managedBeyondTestedMaximum(provider.health));
  }
};

void writeUnavailable(ResponseWriter& reply) { http::writeError(reply, 503, "the local AI runtime is not available"); }

Result<DiagnosisRequest> readDiagnosisRequest(const Request& request) {
  // The query gives the values first, and a body that isn't blank is read over them. So a GET can
  // do without a body.
  DiagnosisRequest diagnosis{request.parameter("feature"), request.parameter("surface"), request.parameter("provider")};
  auto body = TRY(request.body());
  if (!text::isBlank(body)) {
    json::Reader reader(body);
    reader.read(diagnosis);
    // Trouble that the reader had with the body comes out here, before any value is compared with
    // the lists.
    TRY_IN("bad JSON", reader.finish());
  }
  // An empty value passes, as it names nothing that could be unknown.
  auto known = [](const std::string& value, const auto& list) { return value.empty() || text::isOneOf(value, list); };
  if (!known(diagnosis.feature, data_model::aiFeatures)) return fail("feature is not supported");
  if (!known(diagnosis.surface, data_model::aiPreferenceSurfaces)) return fail("surface is not supported");
  if (!known(diagnosis.provider, data_model::aiProviders)) return fail("provider is not supported");
  return diagnosis;
}

Result<std::string> checkSignIn(const Bridge& bridge) {
  auto session = TRY(signedIn(bridge));
  return "signed in to " + session.account.service;
}

Result<std::string> checkStore(const Context& context, const Account& account, Store& store) {
  auto found = store.findSession(context, account, {});  // there is none without a name
  // The lookup is only a probe. That nothing was found means that the store has answered, so only
  // other errors fail the check.
  if (!found && !found.error().is(errors::notFound)) return fail(found.error());
  return "conversations can be read";
}

Result<std::string> checkOfflineGrant(Bridge& bridge, const Account& account) {
  auto until = authorizedOfflineUntil(bridge, account, {});
  if (!until) return fail("AI turns can't run while the service can't be reached");
  // There are three outcomes: an error has failed the check above, an empty time passes because no
  // grant is asked for, and any other time is told as the end of the grant.
  return *until ? "valid until " + until->text() : "the service asks for none";
}

Result<std::string> checkReady(const std::vector<ProviderInstance>& instances) {
  std::vector<std::string> ready;
  for (const auto& instance : instances) {
    if (instance.ready()) ready.push_back(instance.label);
  }
  // One ready provider is enough. The message then names all that are ready, such as "A, B".
  if (ready.empty()) return fail("no AI provider is ready");
  return text::join(ready, ", ");
}

void writeDiagnosis(ResponseWriter& reply, const Context& context, Bridge& bridge, Store& store, Adapters& adapters,
                    const std::string& provider) {
  auto account = accountOf(*bridge.config());
  auto instances = adapters.instances(context);
  std::vector<ProviderDiagnosis> providers;
  if (instances) {
    // Done before the references are taken, because erasing moves the elements that they would
    // point to. If no instance of the provider is left, checkReady fails with "no AI provider is
    // ready".
    if (!provider.empty())
      std::erase_if(*instances, [&](const auto& instance) { return instance.provider != provider; });
    for (const auto& instance : *instances) providers.push_back({instance});
  }

  // The store gets five seconds of its own, since the wait for the instances may have used up
  // `context`.
  std::vector<Check> checks = {
      check("signed in", checkSignIn(bridge)),
      check("store", checkStore(Context().within(5s), account, store)),
      check("provider", instances ? checkReady(*instances) : fail("the AI providers are still being looked for")),
  };
  // Has to stay ahead of the last push_back, or a missing grant would make `ok` false.
  bool ok = std::all_of(checks.begin(), checks.end(), [](const Check& each) { return each.ok; });
  // It doesn't count: turns run without one as long as there is a network.
  checks.push_back(check("offline grant", checkOfflineGrant(bridge, account)));
  http::writeJSON(reply, 200, json::object("ok", ok, "checks", checks, "providers", providers));
}

}  // namespace

void addProviderRoutes(Room& room, Bridge& bridge, Store& store, Adapters& adapters, Duration patience) {
  auto listInstances = [&adapters, patience](Request& request, ResponseWriter& reply) {
    // Only the exact word "true" asks for new catalogues. That call gets the context of the
    // request without the limit of `patience`, which holds for the listing after it.
    if (request.parameter("refresh") == "true") adapters.refreshCatalogues(request.context);
    auto instances = adapters.instances(request.context.within(patience));
    if (!instances) return writeUnavailable(reply);
    http::writeJSON(reply, 200, json::object("instances", *instances));
  };
  auto answerDoctor = [&bridge, &store, &adapters, patience](Request& request, ResponseWriter& reply) {
    auto about = readDiagnosisRequest(request);
    // A request that can't be read, or names something unknown, ends with 400 before any check
    // runs.
    if (!about) return http::writeError(reply, 400, about.error().text());
    writeDiagnosis(reply, request.context.within(patience), bridge, store, adapters, about->provider);
  };
  // One rule on who may ask, shared by the list and by both methods of the diagnosis.
  const http::Askers pages{http::permissionOriginAllowed};
  room.answer("GET", "/ai-runtime/provider-instance", listInstances, pages);
  // Both methods have the same handler, as readDiagnosisRequest takes the query and the body
  // alike.
  for (auto method : {"GET", "POST"}) room.answer(method, "/ai-runtime/doctor", answerDoctor, pages);
}

void addProviderHealth(Room& room, Adapters& adapters, Duration patience) {
  auto tellHealth = [&adapters, patience](Request& request, ResponseWriter& reply) {
    auto instances = adapters.instances(request.context.within(patience));
    if (!instances) return writeUnavailable(reply);
    std::vector<ProviderDiagnosis> providers;
    // These refer into `instances`, which therefore has to last until writeJSON is done.
    for (const auto& instance : *instances) providers.push_back({instance});
    http::writeJSON(reply, 200, json::object("providers", providers));
  };
  room.answer("GET", "/health/providers", tellHealth);
}

}  // namespace pelora::runtime
