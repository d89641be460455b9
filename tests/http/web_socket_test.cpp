/*
 * Tests WebSocket from single bytes up to a running server. Answering and Upgrade give accept()
 * one end of a socket pair, so a test can write frames to the other end and see exactly what comes
 * back. Pair runs a Server and connects to it, for what needs two real ends: many writers at once
 * and a close during a read. Peer plays a server that answers wrongly.
 */
#include "http/web_socket.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "fakes/recorder.h"
#include "http/server.h"
#include "peer.h"

namespace pelora::http {
namespace {

// An answer whose connection can be taken over.
class Upgrade : public fakes::Recorder {
 public:
  // Takes ownership of the descriptor and closes it unless takeOver() has given the stream away.
  explicit Upgrade(int descriptor) : line_(std::make_unique<SocketStream>(Descriptor(descriptor), 60s)) {}
  // Works once: the stream moves out, and a second call would hand over a null pointer.
  Result<std::shared_ptr<RawConnection>> takeOver() override { return std::move(line_); }

 private:
  std::unique_ptr<SocketStream> line_;
};

// A handshake that is accepted as it stands, so a test changes one header to see what that header
// does.
Request handshake() {
  Request request{.method = "GET", .path = "/", .query = {}, .headers = {}, .context = {}};
  request.headers = {{"Host", "127.0.0.1:80"},
                     {"Connection", "keep-alive, Upgrade"},
                     {"Upgrade", "websocket"},
                     {"Sec-WebSocket-Version", "13"},
                     {"Sec-WebSocket-Key", "dGhlIHNhbXBsZSBub25jZQ=="}};
  return request;
}

// The answering end of a WebSocket, and the bare line to it.
struct Answering {
  explicit Answering(std::size_t longestMessage) {
    int ends[2];
    // Assertions that return can't be used in a constructor, hence the abort.
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) std::abort();
    line = std::make_unique<SocketStream>(Descriptor(ends[0]), 60s);
    // Goes away at the end of the constructor, but by then accept() has taken the stream out of
    // it, so the connection stays open.
    Upgrade reply(ends[1]);
    auto request = handshake();
    socket = *WebSocket::accept(request, reply, longestMessage);
  }
  std::unique_ptr<SocketStream> line;
  std::unique_ptr<WebSocket> socket;
};

TEST(WebSocket, AnswersOnlyHandshakesFromAllowedPages) {
  // An empty Origin, one that matches the Host header and the app's own are let in; others get
  // 403. A handshake that is itself wrong gets 400.
  const struct {
    const char *header, *value;
    int status;
  } cases[] = {
      {"Origin", "", 101},
      {"Origin", "http://127.0.0.1:80", 101},
      {"Origin", "pelora-app://localhost", 101},
      {"Origin", "https://elsewhere.example", 403},
      {"Origin", "null", 403},
      {"Connection", "close", 400},
      {"Upgrade", "h2c", 400},
      {"Sec-WebSocket-Version", "8", 400},
      {"Sec-WebSocket-Key", "short", 400},
  };
  for (auto [header, value, status] : cases) {
    auto request = handshake();
    request.headers.set(header, value);
    // Unconnected, because only the recorded status and headers are looked at.
    Upgrade reply(::socket(AF_UNIX, SOCK_STREAM, 0));
    EXPECT_EQ(WebSocket::accept(request, reply).has_value(), status == 101) << header << ": " << value;
    EXPECT_EQ(reply.status, status) << header << ": " << value;
    // The key in handshake() and this value are the sample pair of RFC 6455.
    EXPECT_EQ(reply.headers().get("Sec-WebSocket-Accept"), status == 101 ? "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=" : "");
  }
}

// A frame as it crosses the line to the answering end: masked, here with a key that changes nothing.
std::string frame(int first, std::string_view payload) {
  std::string frame{char(first)};
  if (payload.size() < 126) {
    // Up to 125 bytes the length fits beside the mask bit 0x80.
    frame += char(0x80 | payload.size());
  } else {
    // 0xFE is the mask bit with 126, which says that two length bytes follow, the high one first:
    // 200 becomes 00 C8. This form reaches up to 65535 bytes.
    frame.append({char(0xFE), char(payload.size() >> 8), char(payload.size())});
  }
  return frame.append(4, '\0').append(payload);
}

TEST(WebSocket, ReadsFramesStrictly) {
  // The low bits are the opcode and last marks the final part, so last | text is 0x81.
  enum { more = 0, text = 1, binary = 2, close = 8, ping = 9, last = 0x80 };
  // The length bytes of huge are all ones, so the limit must be checked before memory is taken for
  // the payload.
  const std::string longest(200, 'x'), huge = "\x82" + std::string(9, '\xFF') + "mask";
  const struct {
    const char* name;
    // In messages each one that was read is followed by a bar. In the first case the two bytes of
    // one letter come in different parts, so UTF-8 can only be judged once the message is whole.
    std::string arrives, messages;
    // Compared with the end of what the socket sent back. Left out, it matches anything; with a
    // zero byte in it, it needs its length given.
    std::string_view end, answer = {};
  } cases[] = {
      {"parts, with a ping between",
       frame(text, "a\xC3") + frame(last | ping, "hi") + frame(last | more, "\xA9") + frame(last | binary, "\xFF"),
       "a\u00e9|\xFF|", "connection lost", "\x8A\x02hi"},
      {"a goodbye with a reason",
       frame(last | close,
             "\x0F\xA0"
             "bye"),
       "", R"(closed with 4000 "bye")", "\x88\x02\x0F\xA0"},
      {"a goodbye without a code", frame(last | close, ""), "", "closed", {"\x88\x00", 2}},
      {"a goodbye with a code that nobody may send", frame(last | close, "\x03\xEE"), "", "closed with 1002",
       "broken goodbye"},
      {"no mask",
       "\x81\x01"
       "a",
       "", "closed with 1002", "broken frame"},
      {"an unknown opcode", frame(last | 3, ""), "", "closed with 1002", "broken frame"},
      {"an extension that nobody asked for", frame(last | 0x40 | text, ""), "", "closed with 1002", "broken frame"},
      {"a ping in parts", frame(ping, ""), "", "closed with 1002", "broken frame"},
      {"the second part of nothing", frame(last | more, ""), "", "closed with 1002", "message out of order"},
      {"a message within a message", frame(text, "") + frame(last | text, ""), "", "closed with 1002",
       "message out of order"},
      {"text that is none", frame(last | text, "\xC3"), "", "closed with 1007", "text is no UTF-8"},
      {"the longest message", frame(last | text, longest), longest + "|", "connection lost"},
      {"a longer one", frame(last | text, longest + "x"), "", "closed with 1009", "message longer than 200 bytes"},
      {"a longer one in parts", frame(text, "x") + frame(last | more, longest), "", "closed with 1009",
       "message longer than 200 bytes"},
      {"one beyond all memory", huge, "", "closed with 1009", "message longer than 200 bytes"},
  };
  for (const auto& [name, arrives, expected, end, answer] : cases) {
    Answering ends(longest.size());
    ASSERT_TRUE(ends.line->write(Context(), arrives));
    ::shutdown(ends.line->descriptor(), SHUT_WR);
    std::string messages;
    while (auto message = ends.socket->read(Context())) messages += message->data + "|";
    EXPECT_EQ(messages, expected) << name;
    // Reading again after the end must give the same kind of error, not wait or start afresh.
    auto error = ends.socket->read(Context()).error();
    EXPECT_TRUE(error.is(errors::closed)) << name;
    EXPECT_THAT(error.text(), testing::StartsWith(end)) << name;
    // Closes the socket, so that the search for a word that never comes ends with the stream and
    // returns all that was sent.
    ends.socket.reset();
    EXPECT_THAT(readUntil(Context(), *ends.line, "never"), testing::EndsWith(answer)) << name;
  }
}

// A server that hands each WebSocket to the test, and an open end to it.
struct Pair {
  explicit Pair(std::function<void(WebSocket&, const Context&)> talk)
      : server([talk = std::move(talk)](Request& request, ResponseWriter& reply) {
          // The socket lives just as long as talk runs, so threads that talk starts must be joined
          // before it returns.
          if (auto socket = WebSocket::accept(request, reply)) talk(**socket, request.context);
        }) {
    EXPECT_TRUE(server.listen());
    auto opened = WebSocket::connect(Context(), fmt::format("ws://127.0.0.1:{}/a?b=c", server.port()));
    EXPECT_TRUE(opened) << opened.error().text();
    socket = std::move(*opened);
  }
  // Declared before the client's socket and so destroyed after it: the client is gone before the
  // server has to end.
  Server server;
  std::unique_ptr<WebSocket> socket;
};

TEST(WebSocket, CarriesMessagesBothWaysWhileManyThreadsWrite) {
  constexpr int writers = 4, messages = 50;
  // Runs at both ends. While its threads write, the calling thread reads; if both ends only wrote,
  // full buffers could block them for good.
  auto flood = [](WebSocket& socket) {
    std::vector<std::thread> threads;
    for (int writer = 0; writer < writers; ++writer) {
      threads.emplace_back([&socket, writer] {
        for (int i = 0; i < messages; ++i) {
          // Sizes go from 0 to 98000 bytes and so use all three forms of a frame's length: below
          // 126, up to 65535, and above.
          std::string message(std::size_t(i) * 2000, char('a' + writer));
          EXPECT_TRUE(i % 2 ? socket.writeText(Context(), message) : socket.writeBinary(Context(), message));
        }
      });
    }
    std::size_t received = 0;
    for (int i = 0; i < writers * messages; ++i) {
      auto message = socket.read(Context());
      if (!message) break;
      // Each writer has its own letter, so a second letter in a message would mean that frames got
      // mixed.
      EXPECT_EQ(message->data.find_first_not_of(message->data[0]), std::string::npos);
      received += message->data.size();
    }
    for (auto& thread : threads) thread.join();
    // 4 writers times 2000 bytes times the sum of 0 to 49, which is 1225, makes 9,800,000.
    EXPECT_EQ(received, std::size_t(writers * 2000 * messages * (messages - 1) / 2));
  };
  Pair ends([&](WebSocket& socket, const Context&) { flood(socket); });
  flood(*ends.socket);
}

TEST(WebSocket, ClosesWhileAnotherThreadReads) {
  Pair ends([](WebSocket& socket, const Context&) {
    // The handler's thread may already be blocked in read() when this comes, and must be woken by
    // it.
    std::thread closer([&] { socket.close(1000, "exited"); });
    EXPECT_TRUE(socket.read(Context()).error().is(errors::closed));
    closer.join();
  });
  EXPECT_EQ(ends.socket->read(Context()).error().text(), R"(closed with 1000 "exited")");
  EXPECT_TRUE(ends.socket->writeText(Context(), "late").error().is(errors::closed));
}

TEST(WebSocket, AnEndedContextLosesNothingThatArrives) {
  Answering ends(100);
  auto message = frame(0x81, "hello");
  // One read is cancelled before each of the 11 bytes, so the frame is interrupted at every place
  // in its head, mask and payload. What has arrived must be kept for the next call.
  for (char c : message) {
    Context context;
    // The cancel may come before the read or during it; both must end it with the same error.
    std::thread canceller([&] { context.cancel(Error("stopped")); });
    auto read = ends.socket->read(context);
    canceller.join();
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().text(), "stopped");
    ASSERT_TRUE(ends.line->write(Context(), {&c, 1}));
  }
  EXPECT_EQ(ends.socket->read(Context())->data, "hello");
}

TEST(WebSocket, TellsWhyItCannotConnect) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "connection closed without an answer"},
      {"SSH-2.0\r\n\r\n", "no HTTP answer"},
      {"HTTP/1.1 403 Forbidden\r\n\r\n", "refused with 403 Forbidden"},
      {"HTTP/1.1 101 Switching Protocols\r\nSec-WebSocket-Accept: x\r\n\r\n", "no WebSocket answer"},
  };
  for (auto [answer, expected] : cases) {
    // Answers only after the whole request head has arrived. An empty answer just closes the line.
    Peer peer([answer = answer](const Context& context, SocketStream& line) {
      readUntil(context, line, "\r\n\r\n");
      (void)line.write(context, answer);
    });
    // The exact comparison below also shows that the query of the URL gets into no error text.
    auto socket = WebSocket::connect(Context(), fmt::format("ws://127.0.0.1:{}/?secret", peer.port()));
    ASSERT_FALSE(socket);
    EXPECT_EQ(socket.error().text(), expected);
  }
  // Counts on nothing listening on port 1 of this machine.
  EXPECT_EQ(WebSocket::connect(Context(), "ws://127.0.0.1:1/").error().text(), "connection refused");
}

}  // namespace
}  // namespace pelora::http
