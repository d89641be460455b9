#include "http/client_handles.h"

#include <netdb.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>

#include <mutex>
#include <vector>

#include "base/files.h"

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
bool hasEnded(int connection) {
  pollfd end{.fd = connection, .events = POLLIN, .revents = 0};
  return ::poll(&end, 1, 0) > 0;
}

std::string ownAddress(int socket) {
  sockaddr_storage own{};
  socklen_t size = sizeof own;
  char text[NI_MAXHOST] = "";
  ::getsockname(socket, reinterpret_cast<sockaddr*>(&own), &size);
  ::getnameinfo(reinterpret_cast<sockaddr*>(&own), size, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
  return text;
}

// Whether a new connection would start from another address, as after a change of networks. What is sent on the old
// one is lost then, without an error.
bool hasMoved(int connection) {
  sockaddr_storage server{};
  socklen_t size = sizeof server;
  ::getpeername(connection, reinterpret_cast<sockaddr*>(&server), &size);
  Descriptor way(::socket(server.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));  // connecting this one sends nothing
  ::connect(way.number(), reinterpret_cast<sockaddr*>(&server), size);
  return ownAddress(way.number()) != ownAddress(connection);
}

bool isUsable(const Set& set, Time now) {
  // Servers and routers forget a connection after a minute or more, and a machine that sleeps doesn't hear of it.
  constexpr Duration longestRest = 30s;
  if (set.connection == CURL_SOCKET_BAD) return true;  // a new one will be made
  return now - set.unusedSince < longestRest && !hasEnded(set.connection) && !hasMoved(set.connection);
}

std::unique_ptr<Set> takeUsable(const std::string& origin, Time now) {
  auto set = idleHandles().take(origin);
  while (!isUsable(*set, now)) set = idleHandles().take(origin);
  return set;
}

}  // namespace

ClientHandles::ClientHandles(const std::string& origin, Time now)
    : set_(takeUsable(origin, now)), usable_(easy() && ::curl_multi_wakeup(multi()) == CURLM_OK) {}

void ClientHandles::rememberConnection() { ::curl_easy_getinfo(easy(), CURLINFO_ACTIVESOCKET, &set_->connection); }

ClientHandles::~ClientHandles() {
  if (!usable_) return;
  ::curl_easy_reset(easy());
  set_->unusedSince = Time::now();
  idleHandles().give(std::move(set_));
}

}  // namespace pelora::http
