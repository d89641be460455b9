#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "http/message.h"

namespace pelora::http {

struct ServerLimits {
  std::size_t headerBytes = 64 << 10;
  Duration headerTime = 30s;  // for a request's head to arrive once it has begun
  Duration bodyTime = 60s;    // for the next piece of a request's body
  Duration idleTime = 120s;   // for a kept connection without a request
  Duration sendTime = 60s;    // for a client that reads nothing more
};

// An HTTP/1.1 server. Each connection has a thread of its own, so a handler may stay for hours and
// holds up nobody; a silent client costs some twenty kilobytes.
class Server {
 public:
  explicit Server(Handler handler, ServerLimits limits = {});
  ~Server();  // as shutdown()

  // Before listen(): hangs up on all but programs of this user and of root. Every user of a machine reaches the ports
  // at its loopback address. Fails, and leaves the server open to them, where the system can't tell who connects.
  Result<> refuseOtherUsers();

  // Opens the port; 0 takes a free one. Requests are answered from here on.
  Result<> listen(const std::string& address = "127.0.0.1", std::uint16_t port = 0);
  std::uint16_t port() const;

  // The end has three steps, each of which includes those before it.
  // Refuses new connections at once; those that are open go on.
  void closePort();
  // Takes no new requests. What is being answered gets that much time; returns earlier when all is done.
  void finish(Duration time);
  // Ends the contexts of the requests that are left, and returns when their handlers have.
  void shutdown();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace pelora::http
