#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "bridge/bridge.h"
#include "http/client.h"
#include "wiki/document_cache.h"

// The service's API.
namespace pelora::wiki {

// Who calls, and where. Taken once for all calls that belong together: somebody else may sign in
// meanwhile.
struct CloudSession {
  std::string base, token;
  Account account;

  explicit CloudSession(const Config& config);
  http::ClientRequest request(std::string_view method, std::string_view path) const;
};

// The whole body of an answer below 400; else "HTTP 500: " and the body.
Result<std::string> cloudGet(Bridge& bridge, const Context& context, std::string_view path);
Result<std::string> cloudPostText(Bridge& bridge, const Context& context, std::string_view path, std::string body);

template <class T>
Result<std::string> cloudPost(Bridge& bridge, const Context& context, std::string_view path, const T& value) {
  return cloudPostText(bridge, context, path, json::encode(value));
}

Result<> checkStatus(const http::ClientResponse& response);

}  // namespace pelora::wiki
