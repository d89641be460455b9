#pragma once

#include <future>

#include "base/queue.h"
#include "platform/platform.h"

namespace pelora::platform {

// The tests run on a thread of their own, while the main thread runs the program's loop.
Platform& running();

inline const Context limit = Context().within(60s);

template <class Work>
auto onMain(Work work) {
  std::packaged_task<decltype(work())()> task(std::move(work));
  auto result = task.get_future();
  running().loop.post([&] { task(); });
  return result.get();
}

}  // namespace pelora::platform
