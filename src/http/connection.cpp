#include "http/connection.h"

#include <sys/socket.h>

#include "base/tasks.h"
#include "base/text.h"

namespace pelora::http {

namespace {

constexpr Duration lingerTime = 5s;

}  // namespace

Connection::Connection(Descriptor socket, const Handler& handler, const ServerLimits& limits, const Context& context)
    : stream_(std::make_shared<SocketStream>(std::move(socket), limits.sendTime)),
      handler_(handler),
      limits_(limits),
      context_(context.child()) {}

void Connection::serve() {
  while (awaitRequest() && serveOne()) {
  }
}

void Connection::finish() {
  auto before = phase_.load();
  while (before != Phase::takenOver && !phase_.compare_exchange_weak(before, Phase::last)) {
  }
  if (before == Phase::idle) ::shutdown(stream_->descriptor(), SHUT_RD);
}

// A client that has hung up and one that only has nothing more to send look alike. A byte of urgent data
// tells them apart: the former's system answers with a reset, the latter's program never sees it.
void Connection::probe() {
  auto phase = phase_.load();
  if (phase == Phase::idle || phase == Phase::takenOver) return;
  ::send(stream_->descriptor(), "\n", 1, MSG_OOB | MSG_DONTWAIT | MSG_NOSIGNAL);
}

std::optional<Context> Connection::contextOfClient() const {
  if (phase_ == Phase::takenOver) return {};
  return context_;
}

// False when finish() came first.
bool Connection::enter(Phase next) {
  auto before = phase_.load();
  while (before != Phase::last && !phase_.compare_exchange_weak(before, next)) {
  }
  return before != Phase::last;
}

bool Connection::awaitRequest() {
  if (!stream_->buffered().empty()) return phase_ != Phase::last;
  if (!enter(Phase::idle) || stream_->readAheadIdly() == 0) return false;
  (void)enter(Phase::busy);
  return true;
}

bool Connection::serveOne() {
  RequestHead head{{.context = context_, .stream = nullptr}};
  auto refusal = readHead(head);
  if (!refusal) return answer(head);
  refuse(*refusal);
  return false;
}

std::optional<Refusal> Connection::readHead(RequestHead& head) {
  std::optional<Context> limit;
  std::size_t searched = 0;
  while (true) {
    while (stream_->buffered().starts_with("\r\n")) stream_->consume(2), searched = 0;
    auto bytes = stream_->buffered();
    auto size = headSize(bytes, searched);
    if ((size > 0 ? size : bytes.size()) > limits_.headerBytes) return Refusal{431, "request header too large"};
    if (size > 0) {
      auto refusal = parseHead(bytes.substr(0, size), head);
      stream_->consume(size);
      return refusal;
    }
    searched = bytes.size();
    if (!limit) limit = context_.within(limits_.headerTime);
    auto more = stream_->readAhead(*limit);
    if (!more) return Refusal{408, "the request did not arrive in time"};
    if (*more == 0) return Refusal{400, "the request is incomplete"};
  }
}

void Connection::refuse(const Refusal& refusal) {
  constexpr auto form =
      "HTTP/1.1 {} {}\r\n"
      "Content-Type: text/plain; charset=utf-8\r\n"
      "Content-Length: {}\r\n"
      "Connection: close\r\n\r\n"
      "{}\n";
  auto text = fmt::format(form, refusal.status, reasonPhrase(refusal.status), refusal.text.size() + 1, refusal.text);
  if (stream_->write(context_, text)) linger();
}

// Whether the connection can go on.
bool Connection::answer(RequestHead& request) {
  auto body = std::make_shared<RequestBody>(*stream_, context_, request, limits_.bodyTime);
  SocketReply reply(stream_, phase_, context_, request, *body);
  request.stream = body;
  try {
    handler_(request, reply);
  } catch (...) {
    reportException(fmt::format("http: {} {}", request.method, text::quote(request.path)));
    reply.abandon();
  }
  bool goesOn = reply.finish();
  if (goesOn && !body->finished()) goesOn = body->skipRest(context_.within(limits_.headerTime)).has_value();
  bool unread = !body->finished() || !stream_->buffered().empty();
  body->detach();
  if (!goesOn && unread && phase_ != Phase::takenOver) linger();
  return goesOn;
}

// Closing a connection with unread bytes resets it, and the client may lose the answer. So it is read to
// its end, or for a while.
void Connection::linger() {
  ::shutdown(stream_->descriptor(), SHUT_WR);
  auto limit = context_.within(lingerTime);
  char waste[4 << 10];
  while (stream_->read(limit, waste, sizeof waste).value_or(0) > 0) {
  }
}

}  // namespace pelora::http
