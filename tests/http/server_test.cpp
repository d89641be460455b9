/*
 * Runs a real Server over TCP and checks the bytes that PlainClient gets back, so these tests pin
 * down the wire format and the life of a connection. A test starts its own server with serve() and
 * a handler, sends requests written out by hand or built with get(), and reads the answers in
 * order. The handlers run outside the test's own thread, so where the order of events matters the
 * two sides signal each other through a Queue. What a handler captures by reference is declared
 * before the server and so outlives it.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "base/queue.h"
#include "fakes/patience.h"
#include "http/replies.h"
#include "serving.h"

namespace pelora::http {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Tells what it was asked.
void echo(Request& request, ResponseWriter& reply) {
  // A body that can't be read comes back as an error here, while nothing has been written yet, so
  // a 400 can still be sent.
  auto body = request.body();
  if (!body) return writeText(reply, 400, body.error().text());
  reply.headers().set("Content-Type", "text/plain");
  // For "/a%2Fb?x=%20" rawPath keeps "/a%2Fb", path is decoded to "/a/b", and query stays encoded
  // as "x=%20".
  reply.headers().set("X-Raw-Path", request.rawPath);
  (void)reply.write(fmt::format("{} {} {} [{}]", request.method, request.path, request.query, *body));
}

TEST(Server, AnswersOnKeptAndPipelinedConnections) {
  auto server = serve(echo);
  PlainClient client(server->port());
  // Four requests leave in one call, so the server must find the end of each by itself. The extra
  // line break after "hello" has to be skipped before the next request line. In the chunked body
  // the size A is hexadecimal for 10, and neither the extension after the semicolon nor the
  // trailer may show up in the body.
  client.send(get("/a%2Fb?x=%20") + "POST /c HTTP/1.1\r\nHost: localhost\r\nContent-Length: 5\r\n\r\nhello" +
              "\r\nPOST /d HTTP/1.1\r\nHost: localhost\r\nTransfer-Encoding: chunked\r\n\r\n" +
              "3;name=x\r\nabc\r\nA\r\n0123456789\r\n0\r\nTrailer: x\r\n\r\n" + get("/e", "Connection: close\r\n"));
  auto first = client.readAnswer();
  EXPECT_EQ(first.body, "GET /a/b x=%20 []");
  EXPECT_THAT(first.head, HasSubstr("X-Raw-Path: /a%2Fb\r\n"));
  // An empty query leaves two spaces before the bracket.
  EXPECT_EQ(client.readAnswer().body, "POST /c  [hello]");
  EXPECT_EQ(client.readAnswer().body, "POST /d  [abc0123456789]");
  auto last = client.readAnswer();
  EXPECT_EQ(last.body, "GET /e  []");
  EXPECT_THAT(last.head, HasSubstr("Connection: close\r\n"));
  // The last request asked for the close, so the end of the stream must follow its answer
  // directly.
  EXPECT_EQ(client.readAll(), "");
}

// A client that can't put pieces together gets a short answer whole.
TEST(Server, SendsAnUnflushedAnswerAsOneWrite) {
  auto server = serve([](Request&, ResponseWriter& reply) {
    for (int i = 0; i < 3; ++i) (void)reply.write("{}");
  });
  PlainClient client(server->port());
  client.send(get("/"));
  // Reads a single time on purpose: head and body must both be in it, or the checks below fail.
  auto answer = client.readOnce();
  EXPECT_THAT(answer, StartsWith("HTTP/1.1 200 OK\r\n"));
  // Three writes of 2 bytes make 6. The length can be stated because nothing has left before the
  // handler returns.
  EXPECT_THAT(answer, HasSubstr("Content-Length: 6\r\n"));
  EXPECT_THAT(answer, EndsWith("\r\n\r\n{}{}{}"));
}

TEST(Server, StreamsWhatIsFlushed) {
  auto server = serve([](Request& request, ResponseWriter& reply) {
    // Both pieces are 4 bytes long, so 8 is the true length of the whole answer.
    if (request.path == "/sized") reply.headers().set("Content-Length", "8");
    (void)reply.write("one\n");
    (void)reply.flush();
    (void)reply.write("two\n");
  });
  PlainClient client(server->port());
  client.send(get("/") + get("/sized"));
  auto head = client.readUntil("\r\n\r\n");
  EXPECT_THAT(head, HasSubstr("Transfer-Encoding: chunked\r\n"));
  EXPECT_THAT(head, Not(HasSubstr("Content-Length")));
  // The flushed piece and the one left at the handler's end each become a chunk: the size 4, the 4
  // bytes and a line break. The chunk of size 0 ends the body.
  EXPECT_EQ(client.readUntil("0\r\n\r\n"), "4\r\none\n\r\n4\r\ntwo\n\r\n0\r\n\r\n");
  EXPECT_EQ(client.readAnswer().body, "one\ntwo\n");

  // HTTP/1.0 has no chunks, so only the end of the connection can mark the end of a body of
  // unknown length. That is why the wish for keep-alive isn't granted.
  PlainClient old(server->port());
  old.send("GET / HTTP/1.0\r\nConnection: keep-alive\r\n\r\n");
  EXPECT_THAT(old.readUntil("\r\n\r\n"), HasSubstr("Connection: close\r\n"));
  EXPECT_EQ(old.readAll(), "one\ntwo\n");
}

TEST(Server, AnswersWithoutBodyWhereNoneBelongs) {
  auto server = serve([](Request& request, ResponseWriter& reply) {
    if (request.path == "/none") return reply.start(204);
    (void)reply.write("12345");
    // With the flush the head must leave before the length is known; without it the length is 5 +
    // 5 = 10.
    if (request.path == "/flushed") (void)reply.flush();
    (void)reply.write("67890");
  });
  PlainClient client(server->port());
  // A HEAD request gets the head that a GET would get, so the length is 10 although no body
  // follows.
  client.send("HEAD / HTTP/1.1\r\nHost: localhost\r\n\r\n");
  EXPECT_THAT(client.readUntil("\r\n\r\n"), HasSubstr("Content-Length: 10\r\n"));
  client.send("HEAD /flushed HTTP/1.1\r\nHost: localhost\r\n\r\n" + get("/none"));
  EXPECT_THAT(client.readUntil("\r\n\r\n"), StartsWith("HTTP/1.1 200 OK\r\n"));
  // Had any body of the flushed HEAD answer been sent, it would stand in front of this status
  // line.
  auto none = client.readUntil("\r\n\r\n");
  EXPECT_THAT(none, StartsWith("HTTP/1.1 204 No Content\r\n"));
  EXPECT_THAT(none, Not(HasSubstr("Content-Length")));
  client.send(get("/", "Connection: close\r\n"));
  // The same handler does send its body for a GET, and the connection is still in step after the
  // answers without one.
  EXPECT_THAT(client.readAll(), EndsWith("\r\n\r\n1234567890"));
}

TEST(Server, RefusesWhatCouldBeReadInTwoWays) {
  auto server = serve(echo);
  const std::string host = "Host: localhost\r\n";
  // Each pair is a request as it crosses the line and the status it must get. The first four are
  // valid: a plain path, an absolute URL, the asterisk of OPTIONS, and HTTP/1.0, which needs no
  // Host. The others are refused, among them those whose end two readers could place differently,
  // such as two different lengths, a length beside chunks, or a bare line feed.
  const std::pair<std::string, const char*> cases[] = {
      {"GET / HTTP/1.1\r\n" + host + "\r\n", "200"},
      {"GET http://localhost/x HTTP/1.1\r\n" + host + "\r\n", "200"},
      {"OPTIONS * HTTP/1.1\r\n" + host + "\r\n", "200"},
      {"GET / HTTP/1.0\r\n\r\n", "200"},
      {"GET / HTTP/1.1\r\n\r\n", "400"},
      {"GET / HTTP/1.1\r\n" + host + host + "\r\n", "400"},
      {"GET / HTTP/1.1\n" + host + "\r\n", "400"},
      {"GET / HTTP/1.1\r\nHost: localhost\nX: y\r\n\r\n", "400"},
      {"GET  / HTTP/1.1\r\n" + host + "\r\n", "400"},
      {"GET / HTTP/1.1 \r\n" + host + "\r\n", "400"},
      {"GET / HTTP/1.x\r\n" + host + "\r\n", "400"},
      {"GET /\r\n\r\n", "400"},
      {"GET x HTTP/1.1\r\n" + host + "\r\n", "400"},
      {"GET /%00 HTTP/1.1\r\n" + host + "\r\n", "400"},
      {"GET / HTTP/2.0\r\n" + host + "\r\n", "505"},
      {"GET / HTTP/1.1\r\n" + host + "X : y\r\n\r\n", "400"},
      {"GET / HTTP/1.1\r\n" + host + " folded\r\n\r\n", "400"},
      {"GET / HTTP/1.1\r\n" + host + "X: a\rb\r\n\r\n", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Content-Length: 1\r\nContent-Length: 2\r\n\r\nab", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Content-Length: +1\r\n\r\na", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Content-Length: 99999999999999999999\r\n\r\na", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Content-Length: 5\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Transfer-Encoding: chunked, identity\r\n\r\n0\r\n\r\n", "501"},
      {"POST / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Transfer-Encoding: chunked\r\n\r\n0x1\r\na\r\n0\r\n\r\n", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Transfer-Encoding: chunked\r\n\r\n1\r\nab\r\n0\r\n\r\n", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Transfer-Encoding: chunked\r\n\r\n1\na\r\n0\r\n\r\n", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Content-Length: 5\r\n\r\nabc", "400"},
      {"POST / HTTP/1.1\r\n" + host + "Expect: magic\r\n\r\n", "417"},
      {"GET / HTTP/1.1\r\n" + host + "X: " + std::string(70 << 10, 'x') + "\r\n\r\n", "431"},
  };
  for (const auto& [request, status] : cases) {
    PlainClient client(server->port());
    client.send(request);
    // Half-closing lets the server see that nothing more comes. Without it, the body that promises
    // 5 bytes and brings 3 would be waited for until a time limit.
    client.finishSending();
    auto answer = client.readAnswer();
    // The cut keeps the header of 70 KiB out of the failure message.
    EXPECT_EQ(answer.status(), status) << request.substr(0, 200);
    // What is left over from a refused request must not be taken for the next one, so there is no
    // second answer.
    EXPECT_EQ(client.readAll(), "") << request.substr(0, 200);
  }
}

TEST(Server, KeepsNoClientThatIsTooSlow) {
  // A connection that never sends a byte is closed without any answer, as there is no request to
  // answer.
  auto forIdle = serve(echo, {.idleTime = 10ms});
  EXPECT_EQ(PlainClient(forIdle->port()).readAll(), "");

  Queue<bool> written(1);
  auto server = serve(
      [&](Request& request, ResponseWriter& reply) {
        // Only 2 of the 5 promised bytes arrive, so reading the body fails in echo() once bodyTime
        // is over.
        if (request.path == "/body") return echo(request, reply);
        // The client never reads, so pieces of 1 MiB soon fill the buffers between the two ends.
        // Then sendTime must make write() or flush() fail, which is the only way out of this loop.
        const std::string piece(1 << 20, 'x');
        while (reply.write(piece) && reply.flush()) {
        }
        written.offer(true);
      },
      {.headerTime = 10ms, .bodyTime = 10ms, .sendTime = 10ms});
  PlainClient slow(server->port()), half(server->port()), deaf(server->port());
  slow.send("GET / HTTP/1.1\r\n");
  half.send("POST /body HTTP/1.1\r\nHost: localhost\r\nContent-Length: 5\r\n\r\nab");
  deaf.send(get("/"));
  // Its head lacks the final blank line, so the handler is never called and the server itself
  // answers.
  EXPECT_EQ(slow.readAnswer().status(), "408");
  // The rest of the body could still arrive and be taken for a request, so this connection can't
  // be used again.
  EXPECT_THAT(half.readAnswer().head, HasSubstr("Connection: close\r\n"));
  EXPECT_TRUE(written.pop(fakes::patience()));
}

TEST(Server, EndsTheContextWhenTheClientHangsUp) {
  Queue<bool> waiting(1), ended(1);
  auto server = serve([&](Request& request, ResponseWriter& reply) {
    // Sends the head at once, which the client waits for before it hangs up.
    startEventStream(reply);
    waiting.offer(true);
    (void)request.context.sleep(1h);
    // The sleep must be cut short by the end of the context, and this tells the test whether that
    // was the reason.
    ended.offer(request.context.ended());
  });
  // In the second round unread bytes lie in front of the hang-up, and the server has to notice it
  // all the same.
  for (std::string body : {"", "not read by anybody"}) {
    PlainClient client(server->port());
    client.send(fmt::format("POST / HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n{}", body.size(), body));
    client.readUntil("\r\n\r\n");
    // Holds the hang-up back until the handler has got as far as its sleep.
    waiting.pop(Context());
    client.hangUp();
    // Fails both when no signal comes in time and when the handler woke up with a context that had
    // not ended.
    EXPECT_TRUE(ended.pop(fakes::patience()).value_or(false)) << body;
  }
}

TEST(Server, AnswersAClientThatHasOnlyFinishedSending) {
  Queue<bool> probed(1);
  auto server = serve([&](Request& request, ResponseWriter& reply) {
    // Waits with the request's own context: if the half-closed line were taken for a hang-up, this
    // would return early and the answer would be "ended".
    probed.pop(request.context);
    writeText(reply, 200, request.context.ended() ? "ended" : "still there");
  });
  PlainClient client(server->port());
  client.send(get("/"));
  client.finishSending();
  // The handler is released only after this wait, so it answers when the server has already had to
  // judge the half-closed line.
  EXPECT_TRUE(client.waitUrgent());
  probed.offer(true);
  EXPECT_THAT(client.readAll(), EndsWith("\r\n\r\nstill there\n"));
}

TEST(Server, DealsWithABodyThatNobodyReads) {
  auto server = serve([](Request&, ResponseWriter& reply) { writeText(reply, 403, "no"); });
  PlainClient client(server->port());
  // Small enough for the server to read past it and keep the connection.
  const std::string little(200 << 10, 'x');
  for (int i = 0; i < 2; ++i) {
    client.send(fmt::format("POST / HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n", little.size()) +
                little);
    // The second round works only if the first body was skipped to its last byte; otherwise its
    // x's would be read as a request line.
    EXPECT_EQ(client.readAnswer().body, "no\n");
  }
  // Too much to skip for the sake of a connection, so here the server closes instead.
  const std::string much(8 << 20, 'x');
  client.send(fmt::format("POST / HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n", much.size()));
  // The client must be able to send all of it before it reads. A connection that is reset while
  // data still arrives can cost the client the answer that was already under way.
  EXPECT_TRUE(client.send(much));
  auto answer = client.readAnswer();
  EXPECT_EQ(answer.body, "no\n");
  EXPECT_THAT(answer.head, HasSubstr("Connection: close\r\n"));
  EXPECT_EQ(client.readAll(), "");
}

TEST(Server, AsksForABodyOnlyWhenItIsRead) {
  auto server = serve([](Request& request, ResponseWriter& reply) {
    if (request.path != "/refused") return echo(request, reply);
    writeText(reply, 403, "no");
  });
  // Begins with a space so that the target can be put directly in front of it.
  constexpr std::string_view head = " HTTP/1.1\r\nHost: localhost\r\nContent-Length: 5\r\nExpect: 100-continue\r\n\r\n";
  PlainClient client(server->port());
  client.send(fmt::format("POST /{}", head));
  // The client has sent no body yet, so this line can only be caused by the handler's call of
  // body().
  EXPECT_EQ(client.readUntil("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  client.send("hello");
  EXPECT_EQ(client.readAnswer().body, "POST /  [hello]");
  client.send(fmt::format("POST /refused{}", head));
  // The handler never reads the body, so the first thing to arrive is the 403 and not a 100. The
  // server can't know whether the 5 bytes will still come, hence the close.
  auto answer = client.readAnswer();
  EXPECT_EQ(answer.status(), "403");
  EXPECT_THAT(answer.head, HasSubstr("Connection: close\r\n"));
}

TEST(Server, HandsOverTheConnectionWithWhatCameEarly) {
  auto server = serve([](Request& request, ResponseWriter& reply) {
    reply.headers().set("Connection", "Upgrade");
    reply.start(101);
    // Bytes that were read along with the request head must come out of this connection first, or
    // "early" would be lost.
    auto connection = reply.takeOver();
    ASSERT_TRUE(connection);
    char buffer[100];
    // An error and the end of the stream both become 0 here, which ends the loop and with it the
    // handler.
    while (auto size = (*connection)->read(request.context, buffer, sizeof buffer).value_or(0)) {
      (void)(*connection)->write(request.context, fmt::format("<{}>", std::string_view(buffer, size)));
    }
  });
  PlainClient client(server->port());
  // One send carries both, so "early" can already be in the server's hands before the handler
  // runs.
  client.send(get("/", "Upgrade: x\r\n") + "early");
  EXPECT_THAT(client.readUntil("\r\n\r\n"), HasSubstr("Connection: Upgrade\r\n"));
  EXPECT_EQ(client.readUntil(">"), "<early>");
  client.send("late");
  EXPECT_EQ(client.readUntil(">"), "<late>");
  // Makes the handler's read() return 0; the handler then returns and the connection must close.
  client.finishSending();
  EXPECT_EQ(client.readAll(), "");
}

TEST(Server, SurvivesAHandlerThatThrows) {
  auto server = serve([](Request& request, ResponseWriter& reply) {
    reply.headers().set("Access-Control-Allow-Origin", "*");
    // Describes the body that was never finished, so it must not be on the 500. The header above
    // has to stay, or a page from another origin couldn't read the error.
    reply.headers().set("Content-Type", "image/png");
    (void)reply.write("half an ans");
    // Without the flush nothing has left, so the whole answer can still be replaced by a 500. With
    // it the status is already out, and only a missing last chunk can tell the client that
    // something went wrong.
    if (request.path == "/stream") (void)reply.flush();
    throw std::runtime_error("unexpected: 'a secret'");
  });
  testing::internal::CaptureStderr();
  PlainClient client(server->port()), stream(server->port());
  client.send(get("/x"));
  auto answer = client.readAnswer();
  EXPECT_EQ(answer.status(), "500");
  EXPECT_EQ(answer.body, "internal server error\n");
  EXPECT_THAT(answer.head, HasSubstr("Access-Control-Allow-Origin: *\r\n"));
  EXPECT_THAT(answer.head, Not(HasSubstr("image/png")));
  stream.send(get("/stream"));
  EXPECT_THAT(stream.readAll(), EndsWith("half an ans\r\n"));  // without the end that a whole one has
  // The server ends before the capture does, so that what it logs about both requests is in the
  // text.
  server.reset();
  auto log = testing::internal::GetCapturedStderr();
  // The log keeps the message up to its first quote, because quoted parts may hold data of users.
  EXPECT_THAT(log, HasSubstr("GET \"/x\" failed: unexpected: \n"));
  EXPECT_THAT(log, Not(HasSubstr("secret")));
}

TEST(Server, ValuesFromOutsideBeginNoHeader) {
  auto server = serve([](Request&, ResponseWriter& reply) {
    // Written out as it is, this value would end its own line and begin a second header.
    reply.headers().set("X-Name", "a\r\nSet-Cookie: b");
    reply.start(204);
  });
  PlainClient client(server->port());
  client.send(get("/"));
  // Even the words must be gone, not just the line break in front of them.
  EXPECT_THAT(client.readUntil("\r\n\r\n"), Not(HasSubstr("Set-Cookie")));
}

// What a child process inherits would keep the port open after the server's end.
TEST(Server, LeavesNoSocketToChildProcesses) {
  // Declared before it is assigned because the handler asks it for its port. The handler can't run
  // before a client connects, and by then the assignment is done.
  std::unique_ptr<Server> server;
  server = serve([&](Request&, ResponseWriter& reply) {
    int found = 0;
    // Server and client share this process, so its descriptors are tried one by one. Numbers that
    // are closed or no socket make getsockname() fail and are skipped.
    for (int descriptor = 0; descriptor < 1000; ++descriptor) {
      sockaddr_in own{};
      socklen_t size = sizeof own;
      if (::getsockname(descriptor, reinterpret_cast<sockaddr*>(&own), &size) != 0) continue;
      // The client's end has a port of its own, so only the server's sockets pass.
      if (own.sin_family != AF_INET || ntohs(own.sin_port) != server->port()) continue;
      EXPECT_TRUE(::fcntl(descriptor, F_GETFD) & FD_CLOEXEC) << descriptor;
      ++found;
    }
    EXPECT_EQ(found, 2);  // the port and this connection
    reply.start(204);
  });
  PlainClient client(server->port());
  client.send(get("/"));
  EXPECT_EQ(client.readAnswer().status(), "204");
}

// For the sanitizers: clients that leave at any moment, and a shutdown in the middle of it.
TEST(Server, StandsClientsThatLeaveAtAnyMoment) {
  // Has room for far more than the 50 answers that are awaited below.
  Queue<bool> answers(1000);
  auto server = serve([&](Request& request, ResponseWriter& reply) {
    if (request.path == "/stream") {
      startEventStream(reply);
      while (!request.context.ended() && writeSSE(reply, "tick", "{}")) (void)request.context.sleep(100us);
    } else {
      echo(request, reply);
    }
  });
  auto client = [&](int seed) {
    // A fixed seed for each thread makes its choices the same in every run, though not their
    // timing.
    std::mt19937 random(seed);
    const std::string requests[] = {
        get("/stream"), get("/x") + get("/y") + get("/z"),
        "POST /p HTTP/1.1\r\nHost: localhost\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n0\r\n\r\n"};
    while (true) {
      PlainClient connection(server->port());
      // Connecting fails once the server is shut down, and this is how the thread ends.
      if (!connection.connected()) return;
      const auto& request = requests[random() % std::size(requests)];
      // True in two of three cases. Otherwise the request is cut at a random place, possibly
      // before its first byte.
      bool whole = random() % 3;
      connection.send(request.substr(0, whole ? request.size() : random() % request.size()));
      // A cut request is always half-closed, a whole one in one of four cases.
      if (!whole || random() % 4 == 0) connection.finishSending();
      // In about half of the rounds the client leaves without reading. Only a read that brought
      // something counts as an answer.
      if (random() % 2 == 0 && !connection.readOnce().empty()) answers.offer(true);
    }
  };
  std::vector<std::thread> clients;
  for (int seed = 0; seed < 8; ++seed) clients.emplace_back(client, seed);
  // Fifty answers show that the server is really at work when the shutdown comes.
  for (int i = 0; i < 50; ++i) answers.pop(Context());
  server->shutdown();
  // The threads still ask the server for its port after the shutdown, so the object must live
  // until they are joined.
  for (auto& each : clients) each.join();
}

}  // namespace
}  // namespace pelora::http
