#pragma once

#include <functional>
#include <optional>
#include <string>

#include "http/message.h"

// Calls to other HTTP servers, from any thread; the functions that a call is given run on that thread.
// A connection stays open for the next call to the same host. Other machines are called by way of
// proxyFor().
namespace pelora::http {

struct ClientRequest {
  std::string method = "GET";
  std::string url = {};  // http or https
  Headers headers = {};
  std::string body = {};
  std::function<Result<std::size_t>(char* buffer, std::size_t size)> upload = {};  // instead of `body`; 0 at its end
  std::optional<std::uint64_t> uploadSize = {};                                    // chunked when unknown
  std::function<void()> caughtUp = {};  // called when all that has arrived has been handed out

  Duration connectTime = 30s;
  std::optional<Duration> time = {};                 // for the whole exchange; none: as long as the context lives
  std::optional<Duration> headTime = {};             // until the answer's head is there
  std::optional<Duration> quietTime = {};            // in which nothing may arrive or leave
  std::size_t longestBody = std::size_t(512) << 20;  // when it is collected
  int redirects = 0;             // how many are followed, one more is an error; 0: they are answers like any other
  bool publicOnly = false;       // refuses addresses of this machine and its network, at every redirect too
  bool packed = false;           // may travel compressed, for slow lines; what is collected does anyway
  std::string authorities = {};  // a file of trusted certificates instead of the system's
};

struct ClientResponse {
  int status = 0;
  Headers headers;
  std::string body;
  std::string url;  // where it came from, after redirects

  // A status from 200 to 299. A redirect that wasn't followed is no success.
  bool succeeded() const { return status >= 200 && status < 300; }
};

// Any answer is a success, whatever its status; an error is a failure to get one. The error never
// tells the request's headers or query.
Result<ClientResponse> fetch(const Context& context, const ClientRequest& request);

// The same, piece by piece: `head` sees the answer without its body and may refuse it; `piece` gets
// the body as it arrives, and no more arrives until it returns. An error of either ends the exchange
// and is returned. Redirects that are followed reach neither.
Result<ClientResponse> fetch(const Context& context, const ClientRequest& request,
                             const std::function<Result<>(const ClientResponse& head)>& head,
                             const std::function<Result<>(std::string_view bytes)>& piece);

// What `head` and `piece` return when they need no more: the exchange ends there, and is a success.
Failure enough();

}  // namespace pelora::http
