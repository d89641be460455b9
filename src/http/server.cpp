#include "http/server.h"

#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <deque>
#include <mutex>
#include <unordered_map>

#include "base/standard_error.h"
#include "base/tasks.h"
#include "http/connection.h"
#include "http/peer_owners.h"
#include "http/sockets.h"

namespace pelora::http {

namespace {

// How long after a client's last byte the server probes whether it still waits for its answer; and how long no new
// clients are accepted when descriptors or memory have run out.
constexpr Duration delay = 200ms;

constexpr std::uint64_t listenerID = 0;

void warn(std::string_view what, const Error& error) {
  writeToStandardError(fmt::format("http: {}", error.in(what).text()));
}

// Many systems allow a program 1,024 descriptors until it asks for more.
void raiseDescriptorLimit() {
  constexpr rlim_t enough = 16'384;
  rlimit limit;
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= enough) return;
  limit.rlim_cur = std::min(limit.rlim_max, enough);
  if (::setrlimit(RLIMIT_NOFILE, &limit) != 0) warn("raise the number of open files", Error::ofSystem(errno));
}

timeval toTimeval(Duration time) {
  auto seconds = std::chrono::floor<std::chrono::seconds>(time);
  return {.tv_sec = seconds.count(),
          .tv_usec = std::chrono::duration_cast<std::chrono::microseconds>(time - seconds).count()};
}

}  // namespace

struct Server::State {
  State(Handler handler, ServerLimits limits) : handler(std::move(handler)), limits(limits) {}

  const Handler handler;
  const ServerLimits limits;
  std::uint16_t port = 0;
  std::optional<PeerOwners> owners;  // none: whoever connects is served

  std::mutex listening;
  Descriptor listener;
  Descriptor events;  // epoll: new clients, and clients that have finished
  Clock::time_point nextWarning;

  std::mutex mutex;
  std::uint64_t lastID = listenerID;
  std::uint64_t lastAtShortage = listenerID;
  std::unordered_map<std::uint64_t, Connection*> connections;
  bool finishing = false;

  Tasks clients;  // one for each connection; their context is above those of all requests
  Tasks own;

  struct Client;

  void watch(const Context& stop);
  bool watchListener(int operation, bool newClients);
  Result<> acceptOne();
  bool isAllowed(const Descriptor& client);
  void endIdleConnections(const Error& shortage);
  void finishConnections(std::uint64_t last);
  void recheck(std::uint64_t id);
  void endRequestOf(std::uint64_t id);
};

// A connection, in the table as long as it lives.
struct Server::State::Client {
  Client(State& state, Descriptor socket)
      : state(state), connection(std::move(socket), state.handler, state.limits, state.clients.context()) {
    std::lock_guard lock(state.mutex);
    id = ++state.lastID;
    state.connections.emplace(id, &connection);
    if (state.finishing) connection.finish();
  }
  ~Client() {
    std::lock_guard lock(state.mutex);
    state.connections.erase(id);
  }

  State& state;
  std::uint64_t id;
  Connection connection;
};

Server::Server(Handler handler, ServerLimits limits) : state_(std::make_unique<State>(std::move(handler), limits)) {}

Server::~Server() { shutdown(); }

Result<> Server::refuseOtherUsers() {
  state_->owners = TRY(PeerOwners::open());
  return {};
}

Result<> Server::listen(const std::string& address, std::uint16_t port) {
  raiseDescriptorLimit();
  state_->listener = TRY_IN(fmt::format("listen on {}:{}", address, port), openPort(address, port));
  state_->port = portOf(state_->listener);
  auto idleTime = toTimeval(state_->limits.idleTime);  // accepted sockets take it over
  ::setsockopt(state_->listener.number(), SOL_SOCKET, SO_RCVTIMEO, &idleTime, sizeof idleTime);

  state_->events = Descriptor(::epoll_create1(EPOLL_CLOEXEC));
  if (!state_->watchListener(EPOLL_CTL_ADD, true)) return fail(Error::ofSystem(errno).in("listen"));
  return state_->own.start("http", [this](const Context& stop) { state_->watch(stop); });
}

std::uint16_t Server::port() const { return state_->port; }

void Server::closePort() {
  std::lock_guard lock(state_->listening);
  state_->listener.close();
}

void Server::finish(Duration time) {
  closePort();
  {
    std::lock_guard lock(state_->mutex);
    state_->finishing = true;
    state_->finishConnections(state_->lastID);
  }
  state_->clients.finish(Context().within(time));
}

void Server::shutdown() {
  finish(0s);
  state_->clients.stop();
  state_->own.stop();
}

void Server::State::watch(const Context& stop) {
  std::deque<std::pair<Clock::time_point, std::uint64_t>> later;  // what to look at again, and when
  while (!stop.ended()) {
    (void)(later.empty() ? stop : stop.until(later.front().first)).waitReadable(events.number());
    epoll_event ready[64];
    int count = ::epoll_wait(events.number(), ready, std::size(ready), 0);
    for (int i = 0; i < count; ++i) {
      auto id = ready[i].data.u64;
      if (id == listenerID) {
        auto accepted = acceptOne();
        if (accepted) continue;
        endIdleConnections(accepted.error());
      } else if (ready[i].events & (EPOLLHUP | EPOLLERR)) {
        endRequestOf(id);
        continue;
      }
      later.emplace_back(Clock::now() + delay, id);
    }
    for (; !later.empty() && later.front().first <= Clock::now(); later.pop_front()) recheck(later.front().second);
  }
}

// Whether epoll reports new clients.
bool Server::State::watchListener(int operation, bool newClients) {
  std::lock_guard lock(listening);
  epoll_event event{.events = newClients ? EPOLLIN : 0u, .data = {.u64 = listenerID}};
  return ::epoll_ctl(events.number(), operation, listener.number(), &event) == 0;
}

// Fails when there is no descriptor, thread or memory for one more client.
Result<> Server::State::acceptOne() try {
  Descriptor socket;
  int error;
  {
    std::lock_guard lock(listening);
    if (!listener) return {};
    socket = Descriptor(::accept4(listener.number(), nullptr, nullptr, SOCK_CLOEXEC));
    error = errno;
  }
  if (!socket && (error == EAGAIN || error == EINTR || error == ECONNABORTED)) return {};
  if (!socket) return fail(Error::ofSystem(error));
  if (!isAllowed(socket)) return {};

  int number = socket.number();
  auto client = std::make_shared<Client>(*this, std::move(socket));
  epoll_event event{.events = EPOLLRDHUP | EPOLLET, .data = {.u64 = client->id}};
  ::epoll_ctl(events.number(), EPOLL_CTL_ADD, number, &event);
  auto serve = [client = std::move(client)](const Context&) { client->connection.serve(); };
  auto started = clients.start("http client", std::move(serve));
  if (!started && !started.error().is(errors::closed)) return started;
  return {};
} catch (const std::bad_alloc&) {
  return fail(Error::ofSystem(ENOMEM));
}

bool Server::State::isAllowed(const Descriptor& client) {
  if (!owners) return true;
  auto owner = owners->ownerOf(client);
  return owner && isOurs(*owner);
}

// Gives back the descriptors and threads of idle clients, but for those that have come since the last shortage: they
// may be about to send a request.
void Server::State::endIdleConnections(const Error& shortage) {
  watchListener(EPOLL_CTL_MOD, false);
  if (Clock::now() >= nextWarning) {
    warn("accept a connection", shortage);
    nextWarning = Clock::now() + 1min;
  }
  std::lock_guard lock(mutex);
  finishConnections(std::exchange(lastAtShortage, lastID));
}

// The mutex is held.
void Server::State::finishConnections(std::uint64_t last) {
  for (auto& [id, connection] : connections) {
    if (id <= last) connection->finish();
  }
}

void Server::State::recheck(std::uint64_t id) {
  if (id == listenerID) {
    watchListener(EPOLL_CTL_MOD, true);
    return;
  }
  std::lock_guard lock(mutex);
  if (auto found = connections.find(id); found != connections.end()) found->second->probe();
}

// Whatever handlers do at the end of their context may take time, so it gets a thread.
void Server::State::endRequestOf(std::uint64_t id) {
  std::optional<Context> context;
  {
    std::lock_guard lock(mutex);
    if (auto found = connections.find(id); found != connections.end()) context = found->second->contextOfClient();
  }
  if (!context || context->ended()) return;
  auto started = own.start("http hang-up", [client = *context](const Context&) { client.cancel(); });
  if (!started) context->cancel();  // there would be none for new clients either
}

}  // namespace pelora::http
