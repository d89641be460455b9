/*
 * Collects a handler's answer in memory and sends it as HTTP/1.1, settling how the body is framed
 * when the head is built. write() only adds to `body_`; flush(), takeOver() and finish() go
 * through send(), which puts the head before the first bytes. An answer that is complete by then
 * gets its exact length; one sent in pieces is counted against the handler's own length, chunked,
 * or ended by hanging up. The first error stays in `broken_` and fails what follows, and `keep_`
 * can only turn false.
 */
#include "http/socket_reply.h"

#include "base/text.h"

namespace pelora::http {

SocketReply::SocketReply(const std::shared_ptr<SocketStream>& stream, std::atomic<Phase>& phase, const Context& context,
                         const RequestHead& head, const RequestBody& body)
    : stream_(stream),
      phase_(phase),
      context_(context),
      requestBody_(body),
      http10_(head.http10),
      headOnly_(head.method == "HEAD"),
      keep_(head.keepAlive) {}

void SocketReply::start(int status) {
  // The first status wins, so the start(200) in write() and send() is merely the default.
  if (status_ == 0) status_ = status;
}

Result<> SocketReply::write(std::string_view bytes) {
  start(200);
  if (phase_ == Phase::takenOver) return fail("the connection has been taken over");
  if (broken_) return fail(*broken_);
  if (headSent_ && bodyless_) return {};
  body_ += bytes;
  return {};
}

Result<std::shared_ptr<RawConnection>> SocketReply::takeOver() {
  if (phase_ == Phase::takenOver) return fail("the connection has been taken over");
  start(101);
  TRY(send(false));
  phase_ = Phase::takenOver;
  return stream_;
}

bool SocketReply::finish() {
  if (phase_ == Phase::takenOver) return false;
  return send(true) && keep_;
}

void SocketReply::breakOff() {
  keep_ = false;
  if (!broken_) broken_ = Error("the answer was broken off");
}

void SocketReply::abandon() {
  // A status that is out can't be taken back; the body then stays without its proper end, which
  // shows the client that it is incomplete.
  if (headSent_) return breakOff();
  keep_ = false;
  Headers kept;
  for (const auto& [name, value] : headers_) {
    // Without these a browser would hide the answer from a page of another origin. The other
    // headers described the body that is dropped here.
    if (name.starts_with("Access-Control-")) kept.add(name, value);
  }
  kept.add("Content-Type", "text/plain; charset=utf-8");
  headers_ = std::move(kept);
  status_ = 500;
  body_ = "internal server error\n";
}

// The head goes out with the first piece of the body, so that a short answer is one write.
Result<> SocketReply::send(bool last) {
  start(200);
  if (broken_) return fail(*broken_);
  std::string head;
  if (!std::exchange(headSent_, true)) head = headText(last);
  if (bodyless_) body_.clear();
  if (left_) {
    // Surplus bytes would be read as the next answer: with 2 of 10 left and 5 waiting, 3 are cut.
    // A body that ends too short costs the connection, as the client still waits for the rest.
    if (body_.size() > *left_) body_.resize(*left_);
    *left_ -= body_.size();
    if (last && *left_ > 0) keep_ = false;
  }
  std::string size, end;
  if (chunked_) {
    // 26 bytes are announced as "1a". An empty piece gets no chunk, because a chunk of size 0 ends
    // the body.
    if (!body_.empty()) size = fmt::format("{:x}\r\n", body_.size()), end = "\r\n";
    if (last) end += "0\r\n\r\n";
  }
  if (head.empty() && body_.empty() && end.empty()) return {};
  auto sent = stream_->write(context_, {head, size, body_, end});
  body_.clear();
  if (!sent) broken_ = sent.error();
  return sent;
}

std::string SocketReply::headText(bool last) {
  headers_.remove("Transfer-Encoding");
  if (status_ < 200 || status_ == 204) {
    headers_.remove("Content-Length");
    bodyless_ = true;
  } else if (status_ == 304) {
    bodyless_ = true;
  } else {
    frameBody(last);
  }

  // Comes after frameBody(), which may have given up the connection already.
  keep_ = keep_ && requestBody_.endIsNear() && phase_ != Phase::last &&
          !text::sameIgnoringCase(headers_.get("Connection"), "close");
  if (status_ == 101) {
    // what "Connection" says belongs to the new protocol
  } else if (!keep_) {
    headers_.set("Connection", "close");
  } else if (http10_) {
    headers_.set("Connection", "keep-alive");
  }

  std::string head;
  head.reserve(512);
  head.append("HTTP/1.1 ").append(std::to_string(status_)).append(" ").append(reasonPhrase(status_)).append("\r\n");
  for (const auto& [name, value] : headers_) {
    // A line break that came from outside would begin a header, or an answer, of its own.
    head.append(text::firstLine(name)).append(": ").append(text::firstLine(value)).append("\r\n");
  }
  if (!headers_.has("Date")) head.append("Date: ").append(dateText(Time::now())).append("\r\n");
  return head += "\r\n";
}

// How the client will know where the body ends.
void SocketReply::frameBody(bool last) {
  if (last && !(headOnly_ && headers_.has("Content-Length"))) {
    headers_.set("Content-Length", std::to_string(body_.size()));
  } else if (auto size = text::toNumber<std::uint64_t>(headers_.get("Content-Length"))) {
    left_ = headOnly_ ? std::nullopt : size;
  } else if (http10_) {
    keep_ = false;
  } else {
    headers_.set("Transfer-Encoding", "chunked");
    // After HEAD even the closing chunk would be taken for the next answer.
    chunked_ = !headOnly_;
  }
  bodyless_ = headOnly_;
}

}  // namespace pelora::http
