#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

namespace pelora::http {

// The client's end of a connection, byte by byte, to say what no proper client would. It gives up
// after 20 seconds.
class PlainClient {
 public:
  explicit PlainClient(int port) : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    timeval limit{.tv_sec = 20, .tv_usec = 0};
    ::setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    connected_ = ::connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  }
  ~PlainClient() { hangUp(); }
  PlainClient(const PlainClient&) = delete;

  bool connected() const { return connected_; }

  bool send(std::string_view bytes) {
    while (!bytes.empty()) {
      auto sent = ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (sent <= 0) return false;
      bytes.remove_prefix(sent);
    }
    return true;
  }

  // Whether an urgent byte arrives, which no read will show.
  bool waitUrgent() {
    pollfd urgent{socket_, POLLPRI, 0};
    return ::poll(&urgent, 1, 20'000) == 1;
  }

  void finishSending() { ::shutdown(socket_, SHUT_WR); }
  void hangUp() {
    if (socket_ >= 0) ::close(std::exchange(socket_, -1));
  }

  // What a single read gives; nothing at the end.
  std::size_t readInto(char* buffer, std::size_t capacity) {
    ssize_t size = 0;
    do size = ::recv(socket_, buffer, capacity, 0);
    while (size < 0 && errno == EINTR);  // a machine that stood still for a moment
    if (size < 0 && errno == EAGAIN) throw std::runtime_error("no answer");
    return std::max<ssize_t>(size, 0);
  }
  std::string readOnce() {
    std::string piece(64 << 10, 0);
    piece.resize(readInto(piece.data(), piece.size()));
    return piece;
  }

  // Up to and with `end`, or to the end of the connection.
  std::string readUntil(std::string_view end) {
    while (bytes_.find(end) == bytes_.npos) {
      auto piece = readOnce();
      if (piece.empty()) return std::exchange(bytes_, {});
      bytes_ += piece;
    }
    return takeBytes(bytes_.find(end) + end.size());
  }
  std::string readBytes(std::size_t size) {
    while (bytes_.size() < size) {
      auto piece = readOnce();
      if (piece.empty()) break;
      bytes_ += piece;
    }
    return takeBytes(std::min(size, bytes_.size()));
  }
  std::string readAll() {
    for (auto piece = readOnce(); !piece.empty(); piece = readOnce()) bytes_ += piece;
    return std::exchange(bytes_, {});
  }

  // An answer with a Content-Length.
  struct Answer {
    std::string head, body;
    std::string status() const { return head.substr(head.find(' ') + 1, 3); }
  };
  Answer readAnswer() {
    Answer answer{readUntil("\r\n\r\n"), {}};
    constexpr std::string_view name = "Content-Length: ";
    if (auto at = answer.head.find(name); at != answer.head.npos) {
      answer.body = readBytes(std::stoul(answer.head.substr(at + name.size())));
    }
    return answer;
  }

 private:
  std::string takeBytes(std::size_t size) {
    auto taken = bytes_.substr(0, size);
    bytes_.erase(0, size);
    return taken;
  }

  int socket_;
  bool connected_;
  std::string bytes_;
};

}  // namespace pelora::http
