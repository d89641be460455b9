#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include "base/queue.h"
#include "fakes/patience.h"
#include "fakes/threads.h"
#include "http/client.h"
#include "http/replies.h"
#include "http/web_socket.h"
#include "peer.h"
#include "serving.h"

namespace pelora::http {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

TEST(Server, ClosesThePortAtOnceAndTheRestInPeace) {
  Queue<bool> started(1), mayEnd(1);
  auto server = serve([&](Request& request, ResponseWriter& reply) {
    started.offer(true);
    if (request.path == "/patient") mayEnd.pop(Context());
    writeText(reply, 200, "done");
  });
  PlainClient idle(server->port()), patient(server->port());
  patient.send(get("/patient"));
  started.pop(Context());
  server->closePort();
  EXPECT_FALSE(PlainClient(server->port()).connected());
  idle.send(get("/"));
  EXPECT_EQ(idle.readAnswer().body, "done\n");

  std::thread finishing([&] { server->finish(1h); });
  EXPECT_EQ(idle.readAll(), "");
  mayEnd.offer(true);
  auto last = patient.readAnswer();
  EXPECT_EQ(last.body, "done\n");
  EXPECT_THAT(last.head, HasSubstr("Connection: close\r\n"));
  finishing.join();
}

TEST(Server, EndsInTimeWhateverRuns) {
  Peer silent([](const Context& context, SocketStream&) { (void)context.sleep(1h); });
  const struct {
    const char* name;
    Handler handler;
    bool drips = false;  // the client sends a body without end
  } cases[] = {
      {"call", [&](Request& request, auto&) { (void)fetch(request.context, {.url = silent.url()}); }},
      {"event stream",
       [](Request& request, ResponseWriter& reply) {
         startEventStream(reply);
         (void)request.context.sleep(1h);
       }},
      {"request body", [](Request& request, auto&) { (void)request.body(); }, true},
      {"rest of a request body", [](auto&, ResponseWriter& reply) { reply.start(204); }, true},
      {"WebSocket",
       [](Request& request, ResponseWriter& reply) {
         auto socket = WebSocket::accept(request, reply);
         while ((*socket)->read(request.context)) {
         }
       }},
      {"client that reads nothing",
       [](auto&, ResponseWriter& reply) {
         const std::string piece(1 << 20, 'x');
         while (reply.write(piece) && reply.flush()) {
         }
       }},
  };
  for (const auto& [name, handler, drips] : cases) {
    Queue<bool> started(1);
    auto server = serve([&](Request& request, ResponseWriter& reply) {
      started.offer(true);
      handler(request, reply);
    });
    PlainClient client(server->port());
    client.send(
        "GET / HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
        "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n");
    client.send(drips ? "Content-Length: 100000\r\n\r\n" : "\r\n");
    started.pop(Context());
    std::thread dripping([&] {
      while (drips && client.send("x")) (void)Context().sleep(1ms);
    });
    auto start = Clock::now();
    server->finish(50ms);
    EXPECT_GE(Clock::now() - start, 50ms) << name;
    server->shutdown();
    EXPECT_LT(Clock::now() - start, 30s) << name;
    dripping.join();
  }
}

// Lets the program have so many descriptors, for a while.
class DescriptorLimit {
 public:
  explicit DescriptorLimit(rlim_t most) {
    ::getrlimit(RLIMIT_NOFILE, &usual_);
    rlimit limit{.rlim_cur = most, .rlim_max = usual_.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &limit);
  }
  ~DescriptorLimit() { ::setrlimit(RLIMIT_NOFILE, &usual_); }

 private:
  rlimit usual_;
};

void takeDescriptors(std::vector<Descriptor>& taken) {
  while (taken.emplace_back(::open("/dev/null", O_RDONLY | O_CLOEXEC))) {
  }
  taken.pop_back();
}

TEST(Server, RecoversWhenTheSystemHasNothingLeft) {
  Queue<bool> mayRead(1);
  auto server = serve([&](Request& request, ResponseWriter& reply) {
    if (request.method == "GET") return reply.start(204);
    startEventStream(reply);
    mayRead.pop(request.context);
    (void)request.body();
  });
  testing::internal::CaptureStderr();
  fakes::outOfThreads = true;
  EXPECT_EQ(PlainClient(server->port()).readAll(), "");
  fakes::outOfThreads = false;
  PlainClient idle(server->port());
  idle.send(get("/"));
  EXPECT_EQ(idle.readAnswer().status(), "204");

  DescriptorLimit limit(200);
  std::vector<Descriptor> taken;
  takeDescriptors(taken);
  taken.pop_back();
  PlainClient late(server->port());
  late.send("POST / HTTP/1.1\r\nHost: localhost\r\nContent-Length: 5\r\n\r\n");
  EXPECT_EQ(idle.readAll(), "");  // gives way
  EXPECT_THAT(late.readUntil("\r\n\r\n"), StartsWith("HTTP/1.1 200"));

  server->closePort();
  takeDescriptors(taken);
  mayRead.offer(true);
  server->finish(50ms);
  auto start = Clock::now();
  server->shutdown();
  EXPECT_LT(Clock::now() - start, 30s);
  taken.clear();
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("http: accept a connection: no thread left"));
}

TEST(Server, AcceptsClientsWhileAHandlerMindsTheEndOfAnother) {
  Queue<bool> ending(1), mayEnd(1), ended(1);
  auto server = serve([&](Request& request, ResponseWriter& reply) {
    if (request.path == "/info") return writeText(reply, 200, "here");
    auto watch = request.context.onCancel([&] {
      ending.offer(true);
      mayEnd.pop(fakes::patience());
      ended.offer(true);
    });
    startEventStream(reply);
    ended.pop(Context());  // the context's end could wake it before the watch, and would find that gone
  });
  PlainClient leaving(server->port());
  leaving.send(get("/"));
  leaving.readUntil("\r\n\r\n");
  leaving.hangUp();
  ending.pop(Context());
  PlainClient next(server->port());
  next.send(get("/info"));
  EXPECT_EQ(next.readAnswer().body, "here\n");
  mayEnd.offer(true);
}

}  // namespace
}  // namespace pelora::http
