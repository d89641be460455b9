#pragma once

#include <curl/curl.h>

#include <memory>
#include <string>

#include "base/times.h"

namespace pelora::http {

// curl's handles for one exchange. They come with the connection that an earlier exchange with the same
// server left open, if the server can still be reached by it, and go back for the next one unless something
// is wrong with them.
class ClientHandles {
 public:
  explicit ClientHandles(const std::string& origin, Time now = Time::now());
  ~ClientHandles();
  ClientHandles(const ClientHandles&) = delete;
  ClientHandles& operator=(const ClientHandles&) = delete;

  // False when memory or descriptors had run out: curl can't call then, or nobody could stop it.
  bool usable() const { return usable_; }
  void discard() { usable_ = false; }

  // Before the handles are parted, which makes curl forget the connection.
  void rememberConnection();

  CURLM* multi() const { return set_->multi.get(); }
  CURL* easy() const { return set_->easy.get(); }

  struct Set {
    std::string origin;
    curl_socket_t connection = CURL_SOCKET_BAD;  // that is kept
    Time unusedSince = {};
    std::unique_ptr<CURLM, decltype(&::curl_multi_cleanup)> multi{::curl_multi_init(), ::curl_multi_cleanup};
    std::unique_ptr<CURL, decltype(&::curl_easy_cleanup)> easy{::curl_easy_init(), ::curl_easy_cleanup};
  };

 private:
  std::unique_ptr<Set> set_;
  bool usable_;
};

}  // namespace pelora::http
