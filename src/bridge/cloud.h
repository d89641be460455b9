#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "bridge/account.h"
#include "bridge/bridge.h"
#include "http/client.h"

// The service's API.
namespace pelora {

namespace errors {
inline constexpr ErrorKind signInExpired{"sign-in expired"};  // the service doesn't take the token any more
inline constexpr ErrorKind unavailable{"unavailable"};        // the service can't be reached, or can't answer now
inline constexpr ErrorKind pageMissing{"page missing"};       // a web page with status 404: of a service that lacks the
                                                              // call, or of a proxy while the service is away
}  // namespace errors

// The account and the token for calls. An operation takes it once, at its beginning, for all that it calls, reads and
// stores: somebody else may sign in meanwhile.
struct CloudSession {
  Account account;
  std::string token;  // empty: signed out

  bool operator==(const CloudSession&) const = default;

  // A call to a path of the API, "/document/5".
  http::ClientRequest request(std::string_view method, std::string_view path) const;
  http::ClientRequest post(std::string_view path, std::string body, Duration quietTime) const;  // `body` is JSON

  // Fails when the sign-in has expired; for all other answers see checkReply(). The text of a refusal may be
  // logged and shown. After too many calls it waits as long as the service says, if that is less than a minute.
  Result<http::ClientResponse> fetch(const Context& context, const http::ClientRequest& request) const;

  // For what the service says in other ways: it may repeat the request, with its token.
  std::string withoutToken(std::string text) const;
};

// Signed in or not.
CloudSession sessionOf(const Config& config);

// Fails when nobody is.
Result<CloudSession> signedIn(const Bridge& bridge);

// While it lives, signedIn() gives this account on this thread, also once another workspace is open: a request is
// carried out for the account that made it.
class SignedInAs {
 public:
  explicit SignedInAs(CloudSession session);
  ~SignedInAs();
  SignedInAs(const SignedInAs&) = delete;
  SignedInAs& operator=(const SignedInAs&) = delete;

  static std::optional<CloudSession> now();  // for another thread that goes on with the request

 private:
  const CloudSession asker_;
  const CloudSession* const former_;
};

// For work that goes on for long: the sign-in of the account that it began under, as it is now. Fails with
// errors::signInExpired while that one isn't signed in.
Result<CloudSession> signedIn(const Bridge& bridge, const Account& account);

// Whether the service has done what it was asked. A redirect or a web page, whatever its status, comes from a proxy
// that wants a sign-in.
Result<> checkReply(const http::ClientResponse& response);

// What the service, or a model's server, says in JSON about a call that it refused; empty when it gives no reason.
std::string reasonOf(const http::ClientResponse& refusal);

// The same for an error that people read, with the status: "HTTP 409: reason". A plain text counts as well.
std::string refusalText(const http::ClientResponse& refusal);

// These give the JSON that the service answers; an empty answer is an error. A refusal of what was posted reads
// "HTTP 409: reason" and has the kinds of remoteHostRequest(); errors::unavailable when a proxy has answered, and
// errors::other with 429, as nothing was done.
Result<std::string> cloudGet(const Context& context, const CloudSession& session, std::string_view path,
                             Duration quietTime = 15s);
// With one `key` the service does once what it is asked, however often; empty: a new one.
Result<std::string> cloudPost(const Context& context, const CloudSession& session, std::string_view path,
                              std::string body, const std::string& key = {});

// A call that the service has for this machine rather than for its user: JSON there, where there is a body, and back.
// Only the context limits its time. A refusal reads "HTTP 409: reason", and its kind tells what to do: signInExpired
// (401), errors::denied (403), notFound (404), pageMissing (a page with 404), unavailable (408, 429, from 500 on, or no
// answer from the service at all), other.
Result<std::string> remoteHostRequest(const Context& context, const CloudSession& session, std::string_view method,
                                      std::string_view path, std::string body = {});

// Whether such a call may succeed later as it is: the service wasn't there in time, or wants a new sign-in.
inline bool mayPass(const Error& refusal) {
  return refusal.is(errors::unavailable) || refusal.is(errors::signInExpired) || refusal.is(errors::timedOut) ||
         refusal.is(errors::pageMissing);
}

}  // namespace pelora
