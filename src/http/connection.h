#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "http/request_head.h"
#include "http/server.h"
#include "http/socket_reply.h"
#include "http/socket_stream.h"

namespace pelora::http {

// One client of the server: its requests, answered one after the other.
class Connection {
 public:
  // `context` ends with the connection's requests; it ends them too.
  Connection(Descriptor socket, const Handler& handler, const ServerLimits& limits, const Context& context);

  // Returns when the connection has come to its end.
  void serve();

  // What follows may be called from other threads, while serve() runs.

  // No further request: an idle connection closes at once, another one after its answer. A request that
  // has arrived unnoticed is still answered.
  void finish();

  // For a client that has sent its last byte: finds out whether it still waits for an answer. One that
  // doesn't hangs up in consequence.
  void probe();

  // Ends with the client, unless a handler has taken over the connection: it will read the end itself.
  std::optional<Context> contextOfClient() const;

 private:
  bool awaitRequest();
  bool enter(Phase next);
  bool serveOne();
  std::optional<Refusal> readHead(RequestHead& head);
  void refuse(const Refusal& refusal);
  bool answer(RequestHead& request);
  void linger();

  const std::shared_ptr<SocketStream> stream_;
  const Handler& handler_;
  const ServerLimits& limits_;
  const Context context_;
  std::atomic<Phase> phase_ = Phase::idle;
};

}  // namespace pelora::http
