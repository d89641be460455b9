#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "http/message.h"

namespace pelora::http {

// A WebSocket, at either end. One thread reads; any thread may write or close. Pings are answered
// while somebody reads. Dropping it hangs up; a server does so once the handler has returned.
class WebSocket {
 public:
  struct Message {
    bool binary = false;
    std::string data;
  };

  // Answers the handshake of `request`. A page that isn't among the bridge's own is refused with 403;
  // a request that is no handshake with 400. Then there is nothing more to answer.
  static Result<std::unique_ptr<WebSocket>> accept(Request& request, ResponseWriter& reply,
                                                   std::size_t longestMessage = 1 << 20);

  // Opens one to "ws://127.0.0.1:port/path?query", or another address. Gives up after 5 s, as does every
  // write later on when the other end takes nothing for that long.
  static Result<std::unique_ptr<WebSocket>> connect(const Context& context, const std::string& url,
                                                    const Headers& headers = {});

  ~WebSocket();

  // The next message. Fails with errors::closed when the other end has closed, with its code and reason
  // in the text, or hung up. Too long messages and broken frames close the connection from this end. When the
  // context ends, nothing is lost: the next call goes on.
  Result<Message> read(const Context& context);

  // Text must be UTF-8. A context that ends within a message ends all writing.
  Result<> writeText(const Context& context, std::string_view text);
  Result<> writeBinary(const Context& context, std::string_view bytes);

  // Says goodbye, once, and waits a moment for the answer. With 1005 the goodbye has no code.
  void close(int code = 1000, std::string_view reason = {});

 private:
  struct State;
  // `opener`: this end asked for the connection.
  WebSocket(std::shared_ptr<RawConnection> connection, bool opener, std::size_t longestMessage);
  std::unique_ptr<State> state_;
};

}  // namespace pelora::http
