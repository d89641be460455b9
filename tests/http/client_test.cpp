/*
 * Runs fetch() against servers on this machine and checks the bytes sent, the answer read and the
 * error that a broken exchange gives. Many tests use a Site, which gives out each prepared answer
 * once and records the requests, so that a repeated request or a further connection shows in its
 * counts. Where the exact bytes or the moment of closing matter, a test drives a Peer or a
 * listening socket itself. Ports differ from run to run, so they are replaced before texts are
 * compared.
 */
#include "http/client.h"

#include <gmock/gmock.h>

#include "base/process.h"
#include "base/queue.h"
#include "base/text.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/variable.h"
#include "http/event_stream.h"
#include "names.h"
#include "peer.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace pelora::http {
namespace {

// The head may bring header lines after the status, as in "200 OK\r\nContent-Encoding: gzip"; the
// length follows them. With the body "text" it is 4.
std::string answer(std::string_view head, std::string_view body = {}) {
  return fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n\r\n{}", head, body.size(), body);
}

// Answers by the target of a request, each answer once, and hangs up on all others. Keeps what was
// asked, with "H" for its own address.
class Site {
 public:
  explicit Site(std::multimap<std::string, std::string> answers) : answers_(std::move(answers)) {}

  std::string url(std::string_view target = "/") const { return peer_.url(target); }
  std::string address() const { return fmt::format("127.0.0.1:{}", peer_.port()); }
  int connections() const { return peer_.connections(); }
  std::vector<std::string> requests() {
    std::lock_guard lock(mutex_);
    // Hands the list over and leaves it empty, so that the next call tells only what came since.
    return std::exchange(requests_, {});
  }

 private:
  void serve(const Context& context, SocketStream& line) {
    while (true) {
      auto request = readUntil(context, line, "\r\n\r\n");
      if (request.empty()) return;
      // The first read ends with the head. A chunked body ends with its chunk of size 0; the other
      // bodies in these tests are "hi", which the length 2 announces.
      if (request.find("chunked") != request.npos) request += readUntil(context, line, "\r\n0\r\n\r\n");
      if (request.find("Content-Length: 2") != request.npos) request += readUntil(context, line, "hi");
      std::lock_guard lock(mutex_);
      // Recorded before the answer goes out, so a client that has its answer finds its request in
      // the list.
      requests_.push_back(text::replaceAll(request, address(), "H"));
      // Takes one answer out, so a target that is asked for twice needs two entries. With none
      // left, the return below ends the connection.
      auto answer = answers_.extract(std::string(text::split(request, " ").at(1)));
      if (!answer || !line.write(context, answer.mapped())) return;
    }
  }

  std::mutex mutex_;
  std::multimap<std::string, std::string> answers_;
  std::vector<std::string> requests_;
  // Last, so that the other members exist before it serves and outlive it.
  Peer peer_{[this](const Context& context, SocketStream& line) { serve(context, line); }};
};

TEST(Client, SendsRequestsAsTheyAreMeant) {
  // The stream is opened at the first read. Each case copies the lambda while its pointer is still
  // empty, and so sends "hi" from the start.
  auto upload = [stream = std::shared_ptr<BodyStream>()](char* buffer, std::size_t size) mutable {
    if (!stream) stream = bodyOf("hi");
    return stream->read(buffer, size);
  };
  const std::pair<ClientRequest, std::string_view> cases[] = {
      {{.url = "/a?b=c#d", .headers = {{"X-Empty", ""}}},
       "GET /a?b=c HTTP/1.1\r\nHost: H\r\nAccept: */*\r\nX-Empty:\r\n\r\n"},
      {{.method = "DELETE"}, "DELETE / HTTP/1.1\r\nHost: H\r\nAccept: */*\r\n\r\n"},
      {{.method = "POST"}, "POST / HTTP/1.1\r\nHost: H\r\nAccept: */*\r\nContent-Length: 0\r\n\r\n"},
      {{.method = "POST", .headers = {{"Content-Type", "text/plain"}}, .body = "hi"},
       "POST / HTTP/1.1\r\nHost: H\r\nAccept: */*\r\nContent-Type: text/plain\r\nContent-Length: 2\r\n\r\nhi"},
      {{.method = "PUT", .upload = upload, .uploadSize = 2},
       "PUT / HTTP/1.1\r\nHost: H\r\nAccept: */*\r\nContent-Length: 2\r\n\r\nhi"},
      {{.method = "POST", .upload = upload},
       "POST / HTTP/1.1\r\nHost: H\r\nAccept: */*\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nhi\r\n0\r\n\r\n"},
  };
  for (auto [request, expected] : cases) {
    // The fragment of "/a?b=c#d" isn't sent, so the answer is kept under "/a?b=c".
    Site site({{"/", answer("200 OK")}, {"/a?b=c", answer("200 OK")}});
    request.url = site.url(request.url.empty() ? "/" : request.url);
    // With callbacks given, even empty ones, no Accept-Encoding is expected. The form without them
    // does send one, as the test of redirects to another server shows.
    auto reply = fetch(Context(), request, {}, {});
    ASSERT_TRUE(reply) << reply.error().text();
    EXPECT_THAT(site.requests(), ElementsAre(expected));
  }
}

TEST(Client, ReadsAnswers) {
  // The length is given since the bytes contain zeros, at the first of which a view made from the
  // literal alone would end.
  constexpr std::string_view packed(
      "\x1f\x8b\x08\x00\x00\x00\x00\x00\x02\x03\xcb\x48\xcd\xc9\xc9\x57\xc8\x40\x90\x00\x80\x88\xf9\xe5\x11\x00\x00"
      "\x00",
      28);
  // Neither the X-A of the interim answer 100 nor the X-Late after the last chunk may show among
  // the headers.
  Site site({{"/",
              "HTTP/1.1 100 Continue\r\nX-A: 0\r\n\r\nHTTP/1.1 404 Not: Found\r\nX-A:  1 \r\nx-a: 2\r\n"
              "Transfer-Encoding: chunked\r\n\r\n2\r\nab\r\n1\r\nc\r\n0\r\nX-Late: 1\r\n\r\n"},
             {"/packed", answer("200 OK\r\nContent-Encoding: gzip", packed)},
             {"/packed", answer("200 OK\r\nContent-Encoding: gzip", packed)},
             {"/packed", answer("206 Partial Content\r\nContent-Encoding: gzip", packed)}});
  auto reply = fetch(Context(), {.url = site.url()});
  ASSERT_TRUE(reply) << reply.error().text();
  EXPECT_EQ(reply->status, 404);
  EXPECT_EQ(reply->body, "abc");
  std::vector<Headers::Line> headers(reply->headers.begin(), reply->headers.end());
  EXPECT_THAT(headers, ElementsAre(Headers::Line("X-A", "1"), Headers::Line("x-a", "2"),
                                   Headers::Line("Transfer-Encoding", "chunked")));

  reply = fetch(Context(), {.url = site.url("/packed")});
  ASSERT_TRUE(reply) << reply.error().text();
  EXPECT_EQ(reply->body, "hello hello hello");
  // It counted the 28 packed bytes, whereas the body now has 17.
  EXPECT_FALSE(reply->headers.has("Content-Length"));
  std::string pieces;
  auto add = [&](std::string_view piece) { return pieces += piece, Result<>(); };
  EXPECT_TRUE(fetch(Context(), {.url = site.url("/packed"), .packed = true}, {}, add));
  EXPECT_EQ(pieces, "hello hello hello");
  // A range counts packed bytes, and a part of them can't be relied on to unpack, so the body is
  // expected as it was sent.
  EXPECT_EQ(fetch(Context(), {.url = site.url("/packed"), .headers = {{"Range", "bytes=0-"}}})->body, packed);
}

TEST(Client, TellsWhatWentWrongButNoSecret) {
  const auto endless = "HTTP/1.1 200 OK\r\nX: " + std::string(200'000, 'x') + "\r\n\r\n";
  const struct {
    std::string_view answer, error;
    // A case that names no kind expects errors::other.
    const ErrorKind& kind = errors::other;
  } cases[] = {
      {"", "H: connection closed without an answer", errors::closed},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc", "H: connection closed in the middle of the answer",
       errors::closed},
      {"SSH-2.0-OpenSSH\r\n", "H: no HTTP answer"},
      {endless, "H: head of the answer too long", errors::tooLarge},
      {"HTTP/1.1 200 OK\r\n\r\nfive!", "answer longer than 4 bytes", errors::tooLarge},
  };
  for (const auto& [answer, expected, kind] : cases) {
    Peer peer([answer = answer](const Context& context, SocketStream& line) {
      // The request is read first, so that the connection ends after it has arrived and not while
      // it is being sent.
      readUntil(context, line, "\r\n\r\n");
      (void)line.write(context, answer);
    });
    // "five!" has one byte more than longestBody allows. The answer that announces 9 bytes sends
    // only 3, so it counts as cut off and not as too large.
    auto reply =
        fetch(Context(), {.url = peer.url("/?secret"), .headers = {{"Authorization", "secret"}}, .longestBody = 4});
    ASSERT_FALSE(reply) << expected;
    EXPECT_EQ(text::replaceAll(reply.error().text(), fmt::format("127.0.0.1:{}", peer.port()), "H"), expected);
    EXPECT_TRUE(reply.error().is(kind)) << expected;
  }
  EXPECT_EQ(fetch(Context(), {.url = "http://127.0.0.1:1/?secret"}).error().text(), "127.0.0.1:1: connection refused");
  // None of these can be fetched, and the error must not repeat the part of the URL that may be
  // confidential.
  for (auto url : {"ftp://host/?secret", "file:///etc/secret", "secret", "http://secret host/", ""}) {
    auto reply = fetch(Context(), {.url = url});
    ASSERT_FALSE(reply) << url;
    EXPECT_THAT(reply.error().text(), Not(HasSubstr("secret")));
  }
  // The line break would make "Y: 2" a header of its own.
  EXPECT_FALSE(fetch(Context(), {.url = "http://127.0.0.1/", .headers = {{"X", "1\r\nY: 2"}}}));
}

TEST(Client, AnErrorOfTheCallerEndsTheExchange) {
  auto refuse = [](auto&&...) { return fail("not this one"); };
  // Ends the upload after 0 bytes although uploadSize promises 2.
  auto endEarly = [](char*, std::size_t) { return std::size_t(0); };
  // An exception from a callback has to come back as an error of fetch(), not leave it as an
  // exception.
  auto throwUp = [](auto&&...) -> Result<> { throw std::bad_alloc(); };
  const struct {
    ClientRequest request;
    std::function<Result<>(const ClientResponse&)> head;
    std::function<Result<>(std::string_view)> piece;
    std::string_view error = "not this one";
  } cases[] = {
      {{}, refuse, {}},
      {{}, {}, refuse},
      {{}, {}, throwUp, ": out of memory"},
      {{.method = "PUT", .upload = refuse}, {}, {}},
      {{.method = "PUT", .upload = endEarly, .uploadSize = 2}, {}, {}, "the upload ended too early"},
  };
  for (auto [request, head, piece, expected] : cases) {
    // The second answer is for the plain request at the end of the loop, which shows that a broken
    // exchange doesn't spoil the next one.
    Site site({{"/", answer("200 OK", "body")}, {"/", answer("200 OK", "body")}});
    request.url = site.url();
    auto reply = fetch(Context(), request, head, piece);
    ASSERT_FALSE(reply) << expected;
    // Only the end is compared, as some errors have more in front, such as the one for memory.
    EXPECT_TRUE(reply.error().text().ends_with(expected)) << reply.error().text();
    EXPECT_TRUE(fetch(Context(), {.url = site.url()})) << "after " << expected;
  }
}

TEST(Client, ReadsAnEventStreamForAsLongAsItsReaderWants) {
  // The answer has no length and the connection stays open for an hour, so only the reader can end
  // the exchange in time.
  Peer peer([](const Context& context, SocketStream& line) {
    readUntil(context, line, "\r\n\r\n");
    (void)line.write(context, "HTTP/1.1 200 OK\r\n\r\ndata: a\n\ndata: [DONE]\n\n");
    (void)context.sleep(1h);
  });
  std::vector<std::string> seen;
  auto untilDone = eachEvent([&](const ServerEvent& event) -> Result<> {
    // Ends the exchange early, yet fetch() reports success. This event isn't added, which leaves
    // only "a".
    if (event.data == "[DONE]") return enough();
    seen.push_back(event.data);
    return {};
  });
  auto reply = fetch(Context(), {.url = peer.url()}, {}, untilDone);
  ASSERT_TRUE(reply) << reply.error().text();
  EXPECT_THAT(seen, ElementsAre("a"));
}

TEST(Client, FollowsRedirectsWhenAsked) {
  // 301 turns a POST into a GET, and 303 does so with a PUT; 307 and 308 keep the method.
  const struct {
    std::string_view status, method, followed;
  } cases[] = {
      {"301 Moved", "POST", "GET"},
      {"303 See", "PUT", "GET"},
      {"307 Temporary", "POST", "POST"},
      {"308 Permanent", "PUT", "PUT"},
  };
  for (auto [status, method, followed] : cases) {
    Site site(
        {{"/a/b", answer(fmt::format("{}\r\nLocation: c?d", status), "there")}, {"/a/c?d", answer("200 OK", "here")}});
    // Gets only the body of the final answer: "there", which comes with the redirect, must not
    // reach it.
    std::string seen;
    auto collect = [&](std::string_view bytes) { return seen += bytes, Result<>(); };
    ClientRequest request{
        .method = std::string(method), .url = site.url("/a/b"), .headers = {{"Authorization", "me"}}, .body = "hi"};
    request.redirects = 1;
    auto reply = fetch(Context(), request, {}, collect);
    ASSERT_TRUE(reply) << reply.error().text();
    // The relative "c?d" takes the place of the last segment of "/a/b", which gives "/a/c?d".
    EXPECT_EQ(reply->url, site.url("/a/c?d"));
    EXPECT_EQ(seen, "here");
    auto last = site.requests().back();
    EXPECT_THAT(last, testing::StartsWith(followed));
    // The credential stays because the redirect leads to the same host and port.
    EXPECT_THAT(last, HasSubstr("Authorization: me"));
    // The body goes out again only where the method is kept; a GET made from a POST has none.
    EXPECT_EQ(last.ends_with("hi"), followed == method);
    EXPECT_EQ(site.connections(), 1);
  }
}

TEST(Client, RedirectsEndAndCarryNoCredentialElsewhere) {
  Site other({{"/", answer("200 OK")}});
  Site site({{"/", answer("302 Found\r\nLocation: " + other.url())},
             {"/1", answer("302 Found\r\nLocation: /2")},
             {"/2", answer("302 Found\r\nLocation: /3")},
             {"/answer", answer("302 Found\r\nLocation: /3", "text")}});
  ClientRequest request{
      .url = site.url(), .headers = {{"authorization", "me"}, {"Cookie", "me"}, {"X-Other", "1"}}, .redirects = 1};
  ASSERT_TRUE(fetch(Context(), request));
  // The other site differs only in its port, and that is enough to drop both credentials, even
  // with "authorization" in lower case. The remaining header goes along.
  EXPECT_THAT(other.requests(), ElementsAre("GET / HTTP/1.1\r\nHost: H\r\nAccept: */*\r\nAccept-Encoding: deflate, "
                                            "gzip, br, zstd\r\nX-Other: 1\r\n\r\n"));

  request.url = site.url("/1");
  // One redirect is allowed: the step to "/2" uses it up, and the one to "/3" is the second.
  EXPECT_EQ(fetch(Context(), request).error().text(), "too many redirects (2)");
  // By default no redirect is followed, so the 302 itself is the answer, with its body.
  EXPECT_EQ(fetch(Context(), {.url = site.url("/answer")})->body, "text");
}

TEST(Client, KeepsConnectionsAndRepeatsOnlyWhatMayBeRepeated) {
  // The number is how often the site sees the request. A connection that closes without an answer
  // doesn't tell if the request was carried out, so a POST goes out again only with an
  // Idempotency-Key.
  const struct {
    ClientRequest request;
    std::size_t requests;
  } cases[] = {
      {{.method = "GET"}, 2},
      {{.method = "POST"}, 1},
      {{.method = "POST", .headers = {{"Idempotency-Key", "1"}}}, 2},
  };
  for (auto [request, expected] : cases) {
    Site site({{"/", answer("200 OK")}, {"/", answer("200 OK")}});
    // Uses up both answers and leaves a kept connection, on which the request under test is sent
    // first.
    for (int i = 0; i < 2; ++i) ASSERT_TRUE(fetch(Context(), {.url = site.url()}));
    EXPECT_EQ(site.connections(), 1);
    // Forgets these two, so that only the attempts of the next request are counted.
    site.requests();
    request.url = site.url("/hang-up");
    EXPECT_TRUE(fetch(Context(), request).error().is(errors::closed));
    EXPECT_EQ(site.requests().size(), expected) << request.method;
  }
}

// As over TLS, where a server says that it closes before it does.
TEST(Client, SendsNothingOnAConnectionThatHasBeenTakenLeaveOf) {
  Queue<bool> answered(1), left(1);
  Peer peer([&](const Context& context, SocketStream& line) {
    readUntil(context, line, "\r\n\r\n");
    (void)line.write(context, answer("200 OK"));
    // Waits until the client has its answer, so that "bye" arrives on an idle connection, where no
    // answer is due.
    if (!answered.pop(context)) return;
    (void)line.write(context, "bye");
    left.offer(true);
  });
  for (int i = 1; i <= 2; ++i) {
    auto reply = fetch(Context(), {.method = "POST", .url = peer.url()});
    EXPECT_TRUE(reply) << reply.error().text();
    // The second request must come over a new connection. As a POST without a key it couldn't be
    // repeated if it were lost on the old one.
    EXPECT_EQ(peer.connections(), i);
    answered.offer(true);
    // The next request may only start once "bye" is written, or it could still find the old
    // connection unspoilt.
    EXPECT_TRUE(left.pop(fakes::patience()));
  }
}

TEST(Client, ACallMayHaveArrivedAlthoughTheServerIsGoneNow) {
  auto listener = *openPort("127.0.0.1", 0);
  const auto url = fmt::format("http://127.0.0.1:{}/", portOf(listener));
  Tasks tasks;
  (void)tasks.start("server", [&](const Context& context) {
    (void)context.waitReadable(listener.number());
    Descriptor accepted(::accept4(listener.number(), nullptr, nullptr, SOCK_CLOEXEC));
    SocketStream line(std::move(accepted), 60s);
    readUntil(context, line, "\r\n\r\n");
    // Closed before the answer goes out, so that once the client has it, the kept connection works
    // but no new one can be made.
    listener.close();
    (void)line.write(context, answer("200 OK"));
    readUntil(context, line, "\r\n\r\n");
  });
  ASSERT_TRUE(fetch(Context(), {.url = url}));
  // The server reads this request and hangs up. A new attempt finds no listener, but its refusal
  // must not hide that the first may have arrived.
  EXPECT_TRUE(fetch(Context(), {.url = url}).error().is(errors::closed));
  // No connection is left to reuse, so nothing was sent and the error must be of another kind.
  EXPECT_FALSE(fetch(Context(), {.url = url}).error().is(errors::closed));
}

TEST(Client, FindsAServerWhoseNameHasLedElsewhere) {
  Site site({{"/", answer("200 OK")}});
  const ClientRequest request{.url = text::replaceAll(site.url(), "127.0.0.1", "hotel.test")};
  signedInAtHotel = false;
  EXPECT_FALSE(fetch(Context(), request));
  // From now on the name leads to the site. The failure before must not keep the client from
  // finding it.
  signedInAtHotel = true;
  auto reply = fetch(Context(), request);
  EXPECT_TRUE(reply) << reply.error().text();
}

TEST(Client, UsesTheProxyButNotForThisMachine) {
  // A proxy is asked with the whole URL as the target, hence these keys.
  Site proxy({{"http://1.1.1.1/", answer("200 OK")}, {"http://1.1.1.1/", answer("200 OK")}}),
      site({{"/", answer("200 OK")}});
  fakes::Variable variable("http_proxy", proxy.url());
  EXPECT_TRUE(fetch(Context(), {.url = "http://1.1.1.1/"}));
  EXPECT_TRUE(fetch(Context(), {.url = site.url()}));
  // Only the public address went through the proxy. Reading the list also empties it for the count
  // at the end.
  EXPECT_EQ(proxy.requests().size(), 1u);

  // What is asked for must be public, not the proxy.
  EXPECT_TRUE(fetch(Context(), {.url = "http://1.1.1.1/", .publicOnly = true}));
  auto inside = fetch(Context(), {.url = "http://inside.test/", .publicOnly = true});
  EXPECT_EQ(fakes::reasonOf(inside), "refusing to connect to blocked address 127.0.0.1");
  EXPECT_EQ(proxy.requests().size(), 1u);
}

TEST(Client, TrustsOnlyCheckedCertificates) {
  fakes::Folder folder;
  auto openssl = [&](std::string_view arguments) {
    // Split at every space, so no single argument may contain one.
    auto words = text::split(arguments, " ");
    return Command{"openssl", {words.begin(), words.end()}, folder.path(), {}};
  };
  auto made = run(Context(), openssl("req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -keyout key "
                                     "-out certificate -subj /CN=test -addext subjectAltName=IP:127.0.0.1"));
  ASSERT_TRUE(made.succeeded());
  Queue<std::string> lines(10);
  auto server = Child::start(openssl("s_server -accept 127.0.0.1:0 -cert certificate -key key -www"),
                             {byLine([&](std::string_view line) { lines.offer(std::string(line)); }), {}});
  ASSERT_TRUE(server);
  std::string line;
  while (!line.starts_with("ACCEPT ")) line = *lines.pop(Context());
  // Leaves out the 7 characters of "ACCEPT " and keeps address and port.
  ClientRequest request{.url = "https://" + line.substr(7)};

  auto refused = fetch(Context(), request);
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().text(), HasSubstr("self-signed certificate"));
  // The certificate is signed by itself, so naming it as an authority is enough for the same
  // server to be accepted.
  request.authorities = folder.path() / "certificate";
  auto reply = fetch(Context(), request);
  EXPECT_TRUE(reply) << reply.error().text();
}

}  // namespace
}  // namespace pelora::http
