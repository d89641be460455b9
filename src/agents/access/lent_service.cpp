#include "agents/access/lent_service.h"

#include "base/secrets.h"
#include "http/url.h"

namespace pelora::agents {

Result<LentService> lendService(Bridge& bridge, ModelGateway& gateway, std::string_view agent,
                                const ModelService& service) {
  constexpr std::string_view name = "lent";
  constexpr int requests = 4096;
  if (!service.active()) return LentService{service, {}};
  auto url = TRY_IN("model service", http::parseURL(openRouterAddress(agent, service.baseURL)));
  auto borrower = newUUID();
  auto grant = TRY(gateway.issue(borrower, name, service.apiKey, 12h, requests, url.origin()));
  auto path = url.target == "/" ? "" : url.target;
  return LentService{
      .service = {.baseURL = fmt::format("http://127.0.0.1:{}/internal/model-gateway/{}{}", bridge.config()->bridgePort,
                                         name, path),
                  .model = service.model,
                  .apiKey = std::move(grant)},
      .grant = std::shared_ptr<const void>(&gateway, [&gateway, borrower](const void*) { gateway.revoke(borrower); })};
}

}  // namespace pelora::agents
