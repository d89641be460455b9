#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "agents/access/model_service.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora::agents {

// A model service as an agent's program sees it: behind the gateway, with a grant in the key's place. Whatever the
// program knows, the commands of its agent can print, for the model to read.
struct LentService {
  ModelService service;
  std::shared_ptr<const void> grant;  // ends with this
};

// Lets agents use the user's model services without their keys. Each run gets a grant, which the agent sends as its key
// to `/internal/model-gateway/<service>/…`; what follows goes to the service, with the real key in the grant's place.
// Grants end with the process. Any thread may call.
class ModelGateway {
 public:
  static constexpr ErrorKind usedUp{"used up"};

  using Services = std::map<std::string, std::string, std::less<>>;  // addresses without a path, by name

  explicit ModelGateway(Bridge& bridge) : ModelGateway(bridge, publicServices()) {}
  ModelGateway(Bridge& bridge, Services services) : bridge_(bridge), services_(std::move(services)) {}

  Room room();

  // A new grant for one service: "anthropic", "openai", "openrouter", or another one that is at `address`. It lasts up
  // to 12 hours and 4096 requests.
  Result<std::string> issue(std::string_view runID, std::string_view service, std::string_view credential,
                            Duration lifetime, int requests, std::string address = {});

  // Ends all grants of a run, with the requests that still use them. Whoever had them issued must call this at its end.
  void revoke(std::string_view runID);

  // An inactive service stays as it is. `agent` is named in lower case.
  Result<LentService> lend(std::string_view agent, const ModelService& service);

  struct Access {
    std::string address, credential;
    Context life = {};  // ends when the grant is revoked
  };
  // What is behind a grant, which is one request poorer afterwards. Fails with `usedUp` when it allows no more.
  Result<Access> redeem(std::string_view grant, std::string_view service);

 private:
  struct Grant {
    std::string runID, service;
    Access access;
    Clock::time_point end;
    int requests;  // that are left
  };

  static Services publicServices();
  void handle(http::Request& request, http::ResponseWriter& reply);

  Bridge& bridge_;
  const Services services_;
  std::mutex mutex_;
  std::map<std::string, Grant> grants_;  // by the digest of their text
};

}  // namespace pelora::agents
