#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "fakes/cloud_documents.h"
#include "http/routes.h"
#include "http/server.h"

namespace pelora::fakes {

// The service's API as far as the bridge uses it, on a free port of this machine and for one or several
// signed-in users. Any thread may call anything at any time.
class Cloud {
 public:
  static constexpr const char* usualToken = "access-token";

  Cloud();

  std::string apiBase() const;

  // Takes a token for that of a user. The usual one is user 7's; any other is refused.
  void signIn(const std::string& token, std::int64_t userID);

  // What the user of a token sees.
  void setDocuments(std::vector<CloudDocument> documents, const std::string& token = usualToken);
  void setSpaces(std::vector<CloudSpace> spaces, const std::string& token = usualToken);
  std::vector<CloudDocument> documents(const std::string& token = usualToken) const;

  // Lists so many generated documents before the others. They are made while they are sent.
  void generateDocuments(std::size_t count);

  // What a path of "…/cli/config" answers. Nothing is there at first.
  void setConfiguration(std::string_view path, int version, std::string body);

  // Answers a path, and all below it when it ends in "/", in another way; without a handler in the
  // cloud's own way again. Still only for signed-in users.
  void replace(const std::string& path, http::Handler handler = {});

  struct Call {
    std::string method, path, query;  // the path without that of the API
    http::Headers headers;
    std::string body;
  };

  // What it was asked, in order; of one path, or all. Waits until there are `atLeast` so many.
  std::vector<Call> calls(std::string_view path = {}, std::size_t atLeast = 0) const;

 private:
  struct Account {
    std::int64_t userID = 0;
    std::map<std::int64_t, CloudDocument> documents;
    std::vector<CloudSpace> spaces;
    std::map<std::string, std::string> written;  // the answers to writes by their Idempotency-Key
  };

  void answer(http::Request& request, http::ResponseWriter& reply);
  void answerDocuments(http::Request& request, http::ResponseWriter& reply);
  void listDocuments(const std::string& token, http::ResponseWriter& reply) const;
  void writeDocument(http::Request& request, http::ResponseWriter& reply);
  Result<std::string> change(const std::string& token, const std::string& key, std::string_view path,
                             std::string_view members);
  void answerConfiguration(http::Request& request, http::ResponseWriter& reply) const;

  mutable std::mutex mutex_;
  mutable std::condition_variable called_;
  std::map<std::string, Account, std::less<>> accounts_ = {{usualToken, {.userID = 7}}};
  std::map<std::string, std::string, std::less<>> configurations_;
  std::size_t generated_ = 0;
  std::vector<Call> calls_;
  http::RouteTable own_, replaced_;
  std::map<std::string, http::Handler> replacements_;  // what replaced_ is made of
  http::Server server_;                                // last: it calls the rest
};

// Ways in which a service fails.
http::Handler hangs();                                         // answers nothing until the caller gives up
http::Handler cutsOff(std::string body);                       // ends in the middle of it
http::Handler answers(int status, std::string body = "oops");  // a refusal or nonsense

}  // namespace pelora::fakes
