/*
 * Drives the HTTP client into states where the server has stopped moving, and checks that a
 * cancelled context or a time limit still gets it out. A table holds a URL and the server's script
 * for each state; fetchFor plays the script through a Peer and raises a flag once the server has
 * done its part. The tests then cancel from a second thread or let a limit run out, and compare
 * the error.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <thread>

#include "base/text.h"
#include "http/client.h"
#include "names.h"
#include "peer.h"

namespace pelora::http {
namespace {

// A state in which an exchange can stay for ever.
struct Wait {
  const char* name;
  const char* url = "http://H/";            // H stands for the server
  std::string_view read = {}, answer = {};  // the server's part, before it falls silent
  bool uploads = false;
};
// The tests pick entries by index, so the order matters. In the last one three of nine promised
// bytes arrive, which leaves the client waiting for six more.
constexpr Wait waits[] = {
    {.name = "for a name", .url = "http://slow.test/"},
    {.name = "for a secure connection", .url = "https://H/"},
    {.name = "while sending", .read = "\r\n\r\n", .uploads = true},
    {.name = "for the head", .read = "\r\n\r\n"},
    {.name = "for the rest of the body",
     .read = "\r\n\r\n",
     .answer = "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc"},
};

// Stays in that state until `context` ends, or a limit that `request` sets.
Result<ClientResponse> fetchFor(const Wait& wait, const Context& context, ClientRequest request,
                                std::atomic<bool>& reached) {
  Peer peer([&](const Context& context, SocketStream& line) {
    readUntil(context, line, wait.read);
    (void)line.write(context, wait.answer);
    // Set after the write, so that a canceller waiting on it can't fire before the server has done
    // its part.
    reached = true;
    reached.notify_all();
    (void)context.sleep(1h);
  });
  // Only a capital H is replaced, so slow.test stays as it is.
  request.url = text::replaceAll(wait.url, "H", fmt::format("127.0.0.1:{}", peer.port()));
  if (wait.uploads) {
    request.method = "POST";
    // Reports a full buffer on each call, so the upload has no end and stalls once the server
    // stops reading.
    request.upload = [](char* buffer, std::size_t size) { return std::fill_n(buffer, size, 'x'), size; };
  }
  return fetch(context, request);
}

TEST(Client, EndsWithItsContextInEveryState) {
  for (const auto& wait : waits) {
    Context context;
    std::atomic<bool> reached = false;
    Clock::time_point cancelled;
    // While the name is being looked up no connection reaches the peer and `reached` stays false,
    // so that case waits for another flag. The URLs are compared as pointers, which works because
    // `wait` is an element of the same table.
    std::thread canceller([&] {
      (wait.url == waits[0].url ? slowNameAsked : reached).wait(false);
      cancelled = Clock::now();
      context.cancel(Error("stopped"));
    });
    auto reply = fetchFor(wait, context, {}, reached);
    auto end = Clock::now();
    // Joined before `cancelled` is read and before an ASSERT can return, since destroying a
    // joinable thread ends the program.
    canceller.join();
    ASSERT_FALSE(reply) << wait.name;
    EXPECT_EQ(reply.error().text(), "stopped") << wait.name;
    EXPECT_LT(end - cancelled, 30s) << wait.name;
  }
}

TEST(Client, CanBeStoppedAfterAShortageOfDescriptors) {
  Peer peer([](const Context& context, SocketStream&) { (void)context.sleep(1h); });
  rlimit before{};
  ::getrlimit(RLIMIT_NOFILE, &before);
  // dup takes the lowest free number, say 7 when 0 to 6 are open. A limit of 7 then allows no
  // number above 6, so nothing more can be opened.
  const Descriptor next(::dup(0));
  // The hard limit stays, because an unprivileged process couldn't raise it again.
  const rlimit none{.rlim_cur = rlim_t(next.number()), .rlim_max = before.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_FALSE(fetch(Context(), {.url = peer.url()}));
  ::setrlimit(RLIMIT_NOFILE, &before);

  Context context;
  std::atomic<bool> over = false;
  // `over` lets this thread finish when the fetch ends without a connection; the join would hang
  // otherwise.
  std::thread canceller([&] {
    while (peer.connections() == 0 && !over) std::this_thread::yield();
    context.cancel(Error("stopped"));
  });
  auto reply = fetch(context, {.url = peer.url(), .time = 30s});
  over = true;
  canceller.join();
  ASSERT_FALSE(reply);
  EXPECT_EQ(reply.error().text(), "stopped");
}

TEST(Client, KeepsItsTimeLimits) {
  const struct {
    const Wait& wait;
    ClientRequest request;
    std::string_view error;
  } cases[] = {
      {waits[0], {.connectTime = 10ms}, "can't connect in time"},
      {waits[1], {.connectTime = 10ms}, "can't connect in time"},
      {waits[2], {.time = 10ms}, "took too long"},
      {waits[3], {.headTime = 10ms}, "no answer in time"},
      {waits[4], {.time = 30ms}, "took too long"},
      {waits[4], {.quietTime = 30ms}, "fell silent"},
  };
  for (const auto& [wait, request, expected] : cases) {
    std::atomic<bool> reached = false;
    // Nobody cancels this context, so the end has to come from the limit in the request.
    auto reply = fetchFor(wait, Context(), request, reached);
    ASSERT_FALSE(reply) << wait.name;
    EXPECT_TRUE(reply.error().text().ends_with(expected)) << wait.name << ": " << reply.error().text();
    EXPECT_TRUE(reply.error().is(errors::timedOut)) << wait.name;
  }
}

}  // namespace
}  // namespace pelora::http
