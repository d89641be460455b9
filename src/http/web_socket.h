#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "http/message.h"

namespace pelora::http {

// A WebSocket, at either end. One thread reads; any thread may write. Pings are answered while
// somebody reads.
class WebSocket {
 public:
  struct Message {
    bool binary = false;
    std::string data;
  };
  struct Close {
    int code = 1005;
    std::string reason;
  };

  // Answers the handshake of `request`. A page that isn't among the bridge's own is refused with 403;
  // a request that is no handshake with 400. Then there is nothing more to answer.
  static Result<std::unique_ptr<WebSocket>> accept(Request& request, ResponseWriter& reply,
                                                   std::size_t longestMessage = 1 << 20);

  // Opens one to "ws://host:port/path?query".
  static Result<std::unique_ptr<WebSocket>> connect(const Context& context, const std::string& url,
                                                    const Headers& headers = {});

  ~WebSocket();

  // The next message. Fails with errors::closed when the other end has closed or hung up; closed()
  // then tells how.
  Result<Message> read(const Context& context);
  Close closed() const;

  Result<> writeText(const Context& context, std::string_view text);
  Result<> writeBinary(const Context& context, std::string_view bytes);

  // Says goodbye, once, and waits a moment for the answer.
  void close(int code = 1000, std::string_view reason = {});

 private:
  struct State;
  explicit WebSocket(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace pelora::http
