/*
 * Lets pages read and change the development environment over HTTP. A change is decoded, tidied
 * and stored by the device; only if the result differs from before do the callback and the log
 * hear of it. Successful replies have the same form, whether something was changed or not.
 */
#include "base/paths.h"
#include "bridge/core.h"
#include "http/replies.h"

namespace pelora {

namespace {

// The environment as pages know it.
struct DevEnvironmentReply : DevEnvironment {
  std::string os = "linux";
  std::vector<std::string> wslDistros;  // none: the bridge runs on the system that has the user's files

  // Serves both directions: the reply is written by this list, and a request may use the same
  // names.
  void members(auto&& json) {
    json("target", target);
    json("distro", distro);
    json("projectRoot", projectRoot);
    json("claudePath", claudePath);
    json("codexPath", codexPath);
    json("cursorPath", cursorPath);
    json("opencodePath", opencodePath);
    json("os", os);
    json("wslDistros", wslDistros);
  }
};

// Members may be named as in the reply or as in the device's file.
Result<DevEnvironment> readEnvironment(const http::Request& request) {
  auto body = TRY(request.body());
  DevEnvironmentReply environment;
  // The body is read twice into one object, first by the names of the device's file, then by those
  // in members().
  static_cast<DevEnvironment&>(environment) = TRY(json::decode<DevEnvironment>(body));
  json::Reader reader(body);
  reader.read(environment);
  TRY(reader.finish());
  // The target has to come first: " wsl " must be trimmed before it is compared for the other
  // fields.
  for (auto* field : {&environment.target, &environment.distro, &environment.projectRoot, &environment.claudePath,
                      &environment.codexPath, &environment.cursorPath, &environment.opencodePath}) {
    *field = text::trimmed(*field);
    if (environment.target != "wsl") *field = withHome(*field);  // which has another home
  }
  // Only the DevEnvironment part is returned, so an os or wslDistros in the request has no effect.
  return environment;
}

void writeEnvironment(http::ResponseWriter& reply, DevEnvironment environment) {
  http::writeJSON(reply, 200, DevEnvironmentReply{std::move(environment)});
}

}  // namespace

void Core::tellDevEnvironment(http::Request&, http::ResponseWriter& reply) {
  writeEnvironment(reply, bridge_.device().devEnvironment());
}

void Core::handleDevEnvironment(http::Request& request, http::ResponseWriter& reply) {
  auto environment = readEnvironment(request);
  if (!environment) return http::writeError(reply, 400, "bad JSON: " + environment.error().text());

  // Has to be fetched before storing, or there would be nothing to compare with.
  auto before = bridge_.device().devEnvironment();
  auto stored = bridge_.device().storeDevEnvironment(std::move(*environment));
  if (!stored) return http::writeError(reply, 500, "save: " + stored.error().text());
  if (*stored == before) return writeEnvironment(reply, std::move(*stored));
  if (callbacks_.devEnvironment) callbacks_.devEnvironment(*stored);
  bridge_.logf("dev environment set to target={} distro={}", text::quote(stored->target), text::quote(stored->distro));
  // Moved only here, as the callback and the log line still need it.
  writeEnvironment(reply, std::move(*stored));
}

}  // namespace pelora
