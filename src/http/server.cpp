#include "http/server.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdio>
#include <deque>
#include <mutex>
#include <unordered_map>

#include "base/tasks.h"
#include "http/connection.h"

namespace pelora::http {

namespace {

// Handlers run on it. Only what they touch takes memory, unless there is room for one of the huge pages
// (2 MiB) that some systems hand out.
constexpr std::size_t stackSize = (2 << 20) - (64 << 10);

// How long a client that sends nothing more may take to get its answer before anybody asks whether it is
// still there.
constexpr Duration probeDelay = 200ms;

constexpr std::uint64_t listenerID = 0;

void warn(std::string_view what, int number) {
  auto line = fmt::format("http: {}: {}\n", what, Error::ofSystem(number).text());
  (void)std::fputs(line.c_str(), stderr);
}

// Many systems allow a program 1,024 descriptors until it asks for more.
void raiseDescriptorLimit() {
  constexpr rlim_t enough = 16'384;
  rlimit limit;
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= enough) return;
  limit.rlim_cur = std::min(limit.rlim_max, enough);
  if (::setrlimit(RLIMIT_NOFILE, &limit) != 0) warn("raise the number of open files", errno);
}

timeval toTimeval(Duration time) {
  auto seconds = std::chrono::floor<std::chrono::seconds>(time);
  return {.tv_sec = seconds.count(),
          .tv_usec = std::chrono::duration_cast<std::chrono::microseconds>(time - seconds).count()};
}

Result<int> openPort(const std::string& address, std::uint16_t port, Duration idleTime) {
  sockaddr_storage storage{};
  auto* v4 = reinterpret_cast<sockaddr_in*>(&storage);
  auto* v6 = reinterpret_cast<sockaddr_in6*>(&storage);
  socklen_t size = 0;
  if (::inet_pton(AF_INET, address.c_str(), &v4->sin_addr) == 1) {
    v4->sin_family = AF_INET, v4->sin_port = htons(port), size = sizeof *v4;
  } else if (::inet_pton(AF_INET6, address.c_str(), &v6->sin6_addr) == 1) {
    v6->sin6_family = AF_INET6, v6->sin6_port = htons(port), size = sizeof *v6;
  } else {
    return fail("{} is no address", address);
  }
  int listener = ::socket(storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (listener < 0) return fail(Error::ofSystem(errno));
  int on = 1;
  ::setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // Accepted sockets take over these two.
  ::setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  auto idle = toTimeval(idleTime);
  ::setsockopt(listener, SOL_SOCKET, SO_RCVTIMEO, &idle, sizeof idle);
  if (::bind(listener, reinterpret_cast<sockaddr*>(&storage), size) != 0 || ::listen(listener, SOMAXCONN) != 0) {
    auto error = Error::ofSystem(errno);
    ::close(listener);
    return fail(std::move(error));
  }
  return listener;
}

}  // namespace

struct Server::State {
  State(Handler handler, ServerLimits limits) : handler(std::move(handler)), limits(limits) {}

  const Handler handler;
  const ServerLimits limits;
  const Context context;  // of all requests
  int events = -1;        // epoll: new connections, and clients that have finished
  std::uint16_t port = 0;

  std::mutex listening;
  int listener = -1;

  std::mutex mutex;
  std::condition_variable ended;
  bool stopping = false;
  std::uint64_t lastID = listenerID;
  std::unordered_map<std::uint64_t, Connection*> connections;
  std::optional<pthread_t> lastEnded;  // each thread waits for the one that ended before it

  Tasks tasks;

  void acceptOne();
  void start(int socket);
  void run(std::uint64_t id, std::unique_ptr<Connection> connection);
  void watch(const Context& stop);
  void probe(std::uint64_t id);
  void hungUp(std::uint64_t id);
};

Server::Server(Handler handler, ServerLimits limits) : state_(std::make_unique<State>(std::move(handler), limits)) {}

Server::~Server() {
  shutdown();
  if (state_->events >= 0) ::close(state_->events);
}

Result<> Server::listen(const std::string& address, std::uint16_t port) {
  raiseDescriptorLimit();
  state_->listener = TRY_IN("listen", openPort(address, port, state_->limits.idleTime));
  sockaddr_storage own{};
  socklen_t size = sizeof own;
  ::getsockname(state_->listener, reinterpret_cast<sockaddr*>(&own), &size);
  state_->port = ntohs(reinterpret_cast<sockaddr_in*>(&own)->sin_port);  // at the same place in sockaddr_in6

  state_->events = ::epoll_create1(EPOLL_CLOEXEC);
  epoll_event event{.events = EPOLLIN, .data = {.u64 = listenerID}};
  if (::epoll_ctl(state_->events, EPOLL_CTL_ADD, state_->listener, &event) != 0) {
    return fail(Error::ofSystem(errno).in("listen"));
  }
  state_->tasks.start("http", [this](const Context& stop) { state_->watch(stop); });
  return {};
}

std::uint16_t Server::port() const { return state_->port; }

void Server::closePort() {
  std::lock_guard lock(state_->listening);
  if (state_->listener >= 0) ::close(std::exchange(state_->listener, -1));
}

void Server::finish(Duration grace) {
  closePort();
  std::unique_lock lock(state_->mutex);
  state_->stopping = true;
  for (auto& [id, connection] : state_->connections) connection->finish();
  state_->ended.wait_for(lock, grace, [this] { return state_->connections.empty(); });
}

void Server::shutdown() {
  finish(0s);
  state_->context.cancel();
  std::unique_lock lock(state_->mutex);
  state_->ended.wait(lock, [this] { return state_->connections.empty(); });
  auto last = std::exchange(state_->lastEnded, {});
  lock.unlock();
  if (last) ::pthread_join(*last, nullptr);
  state_->tasks.stop();
}

void Server::State::acceptOne() {
  int socket, error;
  {
    std::lock_guard lock(listening);
    if (listener < 0) return;
    socket = ::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    error = errno;
  }
  if (socket >= 0) return start(socket);
  if (error == EAGAIN || error == EINTR || error == ECONNABORTED) return;
  warn("accept a connection", error);
  (void)context.sleep(500ms);  // until others have given back what is missing
}

// Gives the connection a thread of its own.
void Server::State::start(int socket) {
  auto connection = std::make_unique<Connection>(socket, handler, limits, context);
  std::uint64_t id;
  {
    std::lock_guard lock(mutex);
    if (stopping) return;
    id = ++lastID;
    connections.emplace(id, connection.get());
  }
  epoll_event event{.events = EPOLLRDHUP | EPOLLET, .data = {.u64 = id}};
  ::epoll_ctl(events, EPOLL_CTL_ADD, socket, &event);

  struct Work {
    State& state;
    std::uint64_t id;
    std::unique_ptr<Connection> connection;
  };
  auto work = std::make_unique<Work>(Work{*this, id, std::move(connection)});
  pthread_attr_t attributes;
  ::pthread_attr_init(&attributes);
  ::pthread_attr_setstacksize(&attributes, stackSize);
  pthread_t thread;
  auto run = [](void* argument) -> void* {
    std::unique_ptr<Work> work(static_cast<Work*>(argument));
    work->state.run(work->id, std::move(work->connection));
    return nullptr;
  };
  int error = ::pthread_create(&thread, &attributes, run, work.get());
  ::pthread_attr_destroy(&attributes);
  if (error == 0) {
    (void)work.release();
    return;
  }
  warn("start a thread", error);
  std::lock_guard lock(mutex);
  connections.erase(id);
  ended.notify_all();
}

void Server::State::run(std::uint64_t id, std::unique_ptr<Connection> connection) {
  ::pthread_setname_np(::pthread_self(), "http client");
  connection->serve();
  std::optional<pthread_t> before;
  {
    std::lock_guard lock(mutex);
    connections.erase(id);
    before = std::exchange(lastEnded, ::pthread_self());
    ended.notify_all();
  }
  connection.reset();
  if (before) ::pthread_join(*before, nullptr);
}

void Server::State::watch(const Context& stop) {
  std::deque<std::pair<Clock::time_point, std::uint64_t>> silent;  // clients to probe, and when
  while (!stop.ended()) {
    (void)(silent.empty() ? stop : stop.until(silent.front().first)).waitReadable(events);
    epoll_event ready[64];
    int count = ::epoll_wait(events, ready, std::size(ready), 0);
    for (int i = 0; i < count; ++i) {
      auto id = ready[i].data.u64;
      if (id == listenerID) {
        acceptOne();
      } else if (ready[i].events & (EPOLLHUP | EPOLLERR)) {
        hungUp(id);
      } else {
        silent.emplace_back(Clock::now() + probeDelay, id);
      }
    }
    for (; !silent.empty() && silent.front().first <= Clock::now(); silent.pop_front()) probe(silent.front().second);
  }
}

void Server::State::probe(std::uint64_t id) {
  std::lock_guard lock(mutex);
  if (auto found = connections.find(id); found != connections.end()) found->second->probe();
}

void Server::State::hungUp(std::uint64_t id) {
  std::optional<Context> context;
  {
    std::lock_guard lock(mutex);
    if (auto found = connections.find(id); found != connections.end()) context = found->second->contextOfClient();
  }
  if (context) context->cancel();
}

}  // namespace pelora::http
