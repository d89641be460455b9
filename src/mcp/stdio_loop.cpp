#include "mcp/stdio_loop.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "base/tasks.h"
#include "mcp/methods.h"

namespace pelora::mcp {

namespace {

constexpr std::size_t longestLine = 64 << 20;

// The client's end of the conversation: replies go out whole, one at a time.
class Client {
 public:
  Client(Descriptor output, Context calls) : output_(std::move(output)), calls_(std::move(calls)) {}

  void send(const RPCResponse& response) {
    auto line = json::encode(response) + '\n';
    std::lock_guard lock(mutex_);
    // Nobody is left to answer: what still runs for him may stop.
    if (!files::writeAll(output_.number(), line)) calls_.cancel(Error("client closed its input", errors::closed));
  }

 private:
  const Descriptor output_;
  const Context calls_;
  std::mutex mutex_;
};

// Lines from a descriptor. None at its end.
class LineReader {
 public:
  explicit LineReader(int input) : input_(input) {}

  Result<std::optional<std::string>> next(const Context& context) {
    while (true) {
      if (auto end = buffer_.find('\n', searched_); end != buffer_.npos) return take(end);
      searched_ = buffer_.size();
      if (buffer_.size() > longestLine) return fail(errors::tooLarge, "message longer than {} bytes", longestLine);
      TRY(context.waitReadable(input_));
      char piece[64 << 10];
      auto size = ::read(input_, piece, sizeof piece);
      if (size < 0 && (errno == EINTR || errno == EAGAIN)) continue;
      if (size < 0) return fail(Error::ofSystem(errno));
      if (size == 0) return buffer_.empty() ? std::nullopt : take(buffer_.size());
      buffer_.append(piece, std::size_t(size));
    }
  }

 private:
  std::optional<std::string> take(std::size_t end) {
    auto line = buffer_.substr(0, end);
    buffer_.erase(0, end + 1);
    searched_ = 0;
    return line;
  }

  const int input_;
  std::string buffer_;
  std::size_t searched_ = 0;
};

}  // namespace

void serveLines(Bridge& bridge, const Toolbox& toolbox, int input, Descriptor output) {
  auto calls = bridge.context().child();
  Client client(std::move(output), calls);
  Tasks tasks(calls);
  LineReader lines(input);

  while (true) {
    auto line = lines.next(calls);
    if (!line && !calls.ended()) bridge.logf("stdin: {}", line.error().text());
    if (!line || !*line) break;
    if (text::isBlank(**line)) continue;
    auto request = json::decode<RPCRequest>(**line);
    if (!request) {
      client.send(unreadable(request.error()));
      continue;
    }
    bool mayTakeLong = request->method == "tools/call";
    auto reply = [&toolbox, &client, request = std::move(*request)](const Context& context) {
      if (auto response = dispatch(context, toolbox, request)) client.send(*response);
    };
    if (mayTakeLong) {
      tasks.start("tool call", std::move(reply));
    } else {
      reply(calls);
    }
  }
  tasks.finish(calls);
  bridge.tasks().stop();
}

Descriptor claimStandardOutput() {
  Descriptor output(::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3));
  ::dup2(STDERR_FILENO, STDOUT_FILENO);
  return output;
}

}  // namespace pelora::mcp
