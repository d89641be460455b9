// How fast the HTTP server answers and what its open connections cost, each beside a loop that only sends
// the same bytes.

#include <netinet/tcp.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <fstream>
#include <latch>
#include <thread>

#include "http/plain_client.h"
#include "http/replies.h"
#include "http/server.h"
#include "measure.h"

namespace pelora::http {
namespace {

// Measures the HTTP server beside Loop, which sends one fixed reply for whatever bytes arrive. For
// the silent streams, each of the two runs in a forked process, where a thousand open streams show
// as growth of its resident memory and as delay of the /info answers beside them. For the kept
// connections, both run in this process, and 32 clients that each wait for their answer count how
// many they get.
constexpr std::string_view request = "GET /info HTTP/1.1\r\nHost: 127.0.0.1:4000\r\nAccept: */*\r\n\r\n";

// A path other than /info becomes an event stream that sends no events and keeps its handler
// asleep for up to 24 hours, which is what makes it a silent stream.
void answer(Request& request, ResponseWriter& reply) {
  if (request.path == "/info") return writeJSONText(reply, 200, R"({"name":"pelora-bridge","version":"1.0.80"})");
  startEventStream(reply);
  (void)request.context.sleep(24h);
}

// The least that a server can do: it sends the same bytes for whatever arrives, from a thread for each
// connection.
class Loop {
 public:
  explicit Loop(std::string reply) : reply_(std::move(reply)), listener_(::socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    // The port stays 0, so the kernel picks a free one, and getsockname() writes it back into the
    // address.
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    ::bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
    ::listen(listener_, SOMAXCONN);
    ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    // The socket listens by now, so clients can connect before this thread reaches accept().
    std::thread([this] { acceptAll(); }).detach();
  }
  int port() const { return port_; }

 private:
  // Goes to a new thread through a void pointer: acceptAll() allocates it and serve() frees it.
  // The reply is only referred to, so all connections share one string.
  struct Client {
    const std::string& reply;
    int socket;
  };

  void acceptAll() {
    // Small stacks of 64 KiB keep a thousand threads cheap, and detached threads give back their
    // resources without a join.
    pthread_attr_t attributes;
    ::pthread_attr_init(&attributes);
    ::pthread_attr_setstacksize(&attributes, 64 << 10);
    ::pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    while (true) {
      // TCP_NODELAY sends a small reply at once instead of holding it back to join later bytes.
      int socket = ::accept(listener_, nullptr, nullptr), on = 1;
      ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      pthread_t thread;
      ::pthread_create(&thread, &attributes, serve, new Client{reply_, socket});
    }
  }

  static void* serve(void* argument) {
    std::unique_ptr<Client> client(static_cast<Client*>(argument));
    char buffer[1 << 10];
    // What one recv() yields is answered once, which fits clients that send a short request and
    // wait. 0 means that the client has closed, a negative size an error; both end the loop.
    while (::recv(client->socket, buffer, sizeof buffer, 0) > 0) {
      ::send(client->socket, client->reply.data(), client->reply.size(), MSG_NOSIGNAL);
    }
    ::close(client->socket);
    return nullptr;
  }

  const std::string reply_;
  const int listener_;
  int port_;
};

// Answers a second to clients that each wait for one before they ask for the next.
double answersPerSecond(int port) {
  constexpr int clients = 32;
  constexpr Duration time = 200ms;
  std::latch connected(clients);
  std::atomic<long> answers = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < clients; ++i) {
    threads.emplace_back([&] {
      PlainClient client(port);
      char buffer[1 << 10];
      auto ask = [&] {
        client.send(request);
        client.readInto(buffer, sizeof buffer);
      };
      // One uncounted answer keeps the setup of the connection out of the rate; the latch then
      // lets all the clients start together.
      ask();
      connected.arrive_and_wait();
      long count = 0;
      for (auto end = Clock::now() + time; Clock::now() < end; ++count) ask();
      // Each thread counts on its own and adds once, so the threads do not contend for the atomic
      // while they are timed.
      answers += count;
    });
  }
  for (auto& thread : threads) thread.join();
  // The 200 ms are 0.2 s, so 10,000 answers make 50,000 a second.
  return double(answers) / std::chrono::duration<double>(time).count();
}

void measureKeptConnections() {
  Server server(answer);
  if (!server.listen()) std::abort();
  PlainClient first(server.port());
  first.send(request);
  // The Loop repeats what the server has just answered, headers included.
  Loop loop(first.readOnce());

  auto rate =
      bench::alternate([&] { return answersPerSecond(loop.port()); }, [&] { return answersPerSecond(server.port()); });
  bench::report("GET /info on 32 kept connections", fmt::format("{:.0f}/s", rate.floor),
                fmt::format("{:.0f}/s", rate.reached), fmt::format("85 %: {:.0f} %", 100 * rate.ratio),
                rate.ratio >= 0.85);
}

// statm counts in pages, and its second number is the resident ones: 2,560 pages of 4 KiB are 10
// MiB.
double residentMiB(pid_t process) {
  std::ifstream file(fmt::format("/proc/{}/statm", process));
  double total = 0, resident = 0;
  file >> total >> resident;
  return resident * double(::sysconf(_SC_PAGESIZE)) / (1 << 20);
}

struct Streams {
  double memory;         // MiB that they take
  Duration slowestInfo;  // of answers while they are open
};

// Opens a thousand streams of a server in a process of its own.
template <class Serve>
Streams openStreams(Serve serve) {
  int ports[2];
  if (::pipe(ports) != 0) std::abort();
  pid_t process = ::fork();
  // The child holds the server in this block and stays in pause() while the server's threads work,
  // until SIGKILL ends it.
  if (process == 0) {
    auto server = serve();
    int port = server->port();
    (void)!::write(ports[1], &port, sizeof port);
    ::pause();
  }
  // The read blocks until the child has sent its port, which it does only once its server listens.
  int port = 0;
  (void)!::read(ports[0], &port, sizeof port);

  auto info = [&] {
    auto start = Clock::now();
    PlainClient client(port);
    client.send(request);
    client.readOnce();
    return Clock::now() - start;
  };
  // What the first answer allocates should not be charged to the streams, so one is fetched before
  // the memory is read.
  info();
  // Starts at minus the memory before the streams; adding the memory after them leaves the growth:
  // -12 + 45 = 33 MiB.
  Streams result{-residentMiB(process), 0s};
  std::vector<std::unique_ptr<PlainClient>> clients;
  for (int i = 0; i < 1000; ++i) {
    clients.push_back(std::make_unique<PlainClient>(port));
    clients.back()->send("GET /stream HTTP/1.1\r\nHost: 127.0.0.1:4000\r\nAccept: text/event-stream\r\n\r\n");
    // Waits for the start of the reply, so that the stream is open on the server's side before its
    // memory is read.
    clients.back()->readOnce();
  }
  result.memory += residentMiB(process);
  for (int i = 0; i < 100; ++i) result.slowestInfo = std::max<Duration>(result.slowestInfo, info());
  ::kill(process, SIGKILL);
  ::waitpid(process, nullptr, 0);
  return result;
}

void measureSilentStreams() {
  rlimit files{.rlim_cur = 4096, .rlim_max = 0};
  ::getrlimit(RLIMIT_NOFILE, &files);
  // Raising the soft limit up to the hard one needs no privilege. This process holds a thousand
  // client sockets at once, and each forked server, which inherits the limit, holds as many.
  files.rlim_cur = files.rlim_max;
  ::setrlimit(RLIMIT_NOFILE, &files);

  auto floor = openStreams([] { return std::make_unique<Loop>("HTTP/1.1 200 OK\r\n\r\n"); });
  auto reached = openStreams([] {
    auto server = std::make_unique<Server>(answer);
    if (!server->listen()) std::abort();
    return server;
  });
  auto milliseconds = [](Duration time) { return std::chrono::duration<double, std::milli>(time).count(); };
  bench::report("memory of 1,000 silent event streams", fmt::format("{:.1f} MiB", floor.memory),
                fmt::format("{:.1f} MiB", reached.memory), "under 40 MiB", reached.memory < 40);
  bench::report("slowest of 100 GET /info beside them", fmt::format("{:.1f} ms", milliseconds(floor.slowestInfo)),
                fmt::format("{:.1f} ms", milliseconds(reached.slowestInfo)), "under 50 ms", reached.slowestInfo < 50ms);
}

}  // namespace
}  // namespace pelora::http

int main() {
  pelora::http::measureSilentStreams();  // first: it starts processes, which threads would disturb
  pelora::http::measureKeptConnections();
}
