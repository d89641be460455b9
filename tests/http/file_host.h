#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "http/peer.h"

namespace pelora::http {

inline std::string fileAnswer(std::string_view head, std::string_view body, std::size_t told) {
  return fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n\r\n{}", head, told, body);
}
inline std::string fileAnswer(std::string_view head, std::string_view body = {}) {
  return fileAnswer(head, body, body.size());
}

constexpr std::string_view forever = "and so on";  // how an answer ends that never does

// A server of one large file. Gives its answers one after the other, a connection each, and keeps which ranges were
// asked for.
class FileHost {
 public:
  std::vector<std::string> answers;

  std::string url() const { return peer_.url("/file"); }
  std::vector<std::string> ranges() {
    std::lock_guard lock(mutex_);
    return std::exchange(ranges_, {});
  }

 private:
  void serve(const Context& context, SocketStream& line) {
    auto request = readUntil(context, line, "\r\n\r\n");
    std::string answer;
    {
      std::lock_guard lock(mutex_);
      auto at = request.find("Range: ");
      ranges_.push_back(at == request.npos ? "" : request.substr(at + 7, request.find('\r', at) - at - 7));
      if (answers.empty()) return;
      answer = answers.front();
      answers.erase(answers.begin());
    }
    auto written = line.write(context, answer);
    while (written && answer.ends_with(forever)) written = line.write(context, std::string(1 << 20, 'x'));
  }

  std::mutex mutex_;
  std::vector<std::string> ranges_;
  Peer peer_{[this](const Context& context, SocketStream& line) { serve(context, line); }};
};

}  // namespace pelora::http
