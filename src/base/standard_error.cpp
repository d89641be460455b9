#include "base/standard_error.h"

#include <limits.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>

#include "base/queue.h"

namespace pelora {

namespace {

constexpr auto patience = 100ms;

bool hasRoom(Duration limit) {
  pollfd error{STDERR_FILENO, POLLOUT, 0};
  int ready;
  do {
    ready = ::poll(&error, 1, int(limit / 1ms));
  } while (ready < 0 && errno == EINTR);
  return ready == 1;
}

}  // namespace

void writeToStandardError(std::string_view line) {
  static auto& lock = *new TaskLock;  // never destroyed: a thread may write while the process ends
  static std::atomic<int> lost = 0;  // lines, since one got through
  auto held = lock.take(Context().within(patience));
  auto text = fmt::format("{}\n", line);
  if (int count = lost) text.insert(0, fmt::format("({} lines are missing here)\n", count));
  std::string_view left = text;
  // Other processes write there too, so it can't be told never to wait. But what can be written at all takes
  // a piece of this size at once.
  while (held && !left.empty() && hasRoom(lost == 0 ? patience : 0ms)) {
    auto size = ::write(STDERR_FILENO, left.data(), std::min<std::size_t>(left.size(), PIPE_BUF));
    if (size < 0 && errno != EINTR) break;
    left.remove_prefix(std::size_t(std::max<ssize_t>(size, 0)));
  }
  left.empty() ? void(lost = 0) : void(++lost);
}

}  // namespace pelora
