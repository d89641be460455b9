#include "http/client_handles.h"

#include <poll.h>
#include <signal.h>

#include <mutex>
#include <vector>

namespace pelora::http {

namespace {

using Set = ClientHandles::Set;

// The handles that nobody uses, latest last.
class IdleHandles {
 public:
  IdleHandles() {
    ::signal(SIGPIPE, SIG_IGN);  // a server that hangs up must not end the program
    ::curl_global_init(CURL_GLOBAL_DEFAULT);
  }

  std::unique_ptr<Set> take(const std::string& origin) {
    std::lock_guard lock(mutex_);
    for (auto set = sets_.end(); set != sets_.begin();) {
      if ((*--set)->origin != origin) continue;
      auto taken = std::move(*set);
      sets_.erase(set);
      return taken;
    }
    return std::unique_ptr<Set>(new Set{.origin = origin});
  }

  void give(std::unique_ptr<Set> set) {
    std::unique_ptr<Set> oldest;  // closes its connection after the lock is gone
    std::lock_guard lock(mutex_);
    sets_.push_back(std::move(set));
    if (sets_.size() <= most) return;
    oldest = std::move(sets_.front());
    sets_.erase(sets_.begin());
  }

 private:
  static constexpr std::size_t most = 8;
  std::mutex mutex_;
  std::vector<std::unique_ptr<Set>> sets_;
};

IdleHandles& idleHandles() {
  static auto& handles = *new IdleHandles;  // never destroyed: threads may still call while the program ends
  return handles;
}

// Whether the server has closed the connection meanwhile. curl finds out by itself, but not where the connection is
// secure: there a farewell comes before the end.
bool hasEnded(const Set& set) {
  pollfd connection{.fd = set.connection, .events = POLLIN, .revents = 0};
  return ::poll(&connection, 1, 0) > 0;
}

std::unique_ptr<Set> takeOpen(const std::string& origin) {
  auto set = idleHandles().take(origin);
  while (hasEnded(*set)) set = idleHandles().take(origin);
  return set;
}

}  // namespace

ClientHandles::ClientHandles(const std::string& origin)
    : set_(takeOpen(origin)), usable_(easy() && ::curl_multi_wakeup(multi()) == CURLM_OK) {}

void ClientHandles::rememberConnection() { ::curl_easy_getinfo(easy(), CURLINFO_ACTIVESOCKET, &set_->connection); }

ClientHandles::~ClientHandles() {
  if (!usable_) return;
  ::curl_easy_reset(easy());
  idleHandles().give(std::move(set_));
}

}  // namespace pelora::http
