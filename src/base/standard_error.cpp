#include "base/standard_error.h"

#include <limits.h>
#include <unistd.h>

#include <atomic>

#include "base/queue.h"

namespace pelora {

void tell(std::string_view line) {
  static Turns turns;
  static std::atomic<int> lost = 0;  // lines, since one got through
  const auto patience = Context().within(lost == 0 ? 100ms : 1ms);
  auto turn = turns.take(patience);
  auto text = fmt::format("{}\n", line);
  if (int count = lost) text.insert(0, fmt::format("({} lines are missing here)\n", count));
  std::string_view left = text;
  // Other processes write there too, so it can't be told never to wait. But what can be written at all takes
  // a piece of this size at once.
  while (turn && !left.empty() && patience.waitWritable(STDERR_FILENO)) {
    auto size = ::write(STDERR_FILENO, left.data(), std::min<std::size_t>(left.size(), PIPE_BUF));
    if (size < 0 && errno != EINTR) break;
    left.remove_prefix(std::size_t(std::max<ssize_t>(size, 0)));
  }
  left.empty() ? void(lost = 0) : void(++lost);
}

}  // namespace pelora
