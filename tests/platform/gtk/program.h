#pragma once

#include <future>

#include "base/queue.h"
#include "fakes/patience.h"
#include "platform/platform.h"

namespace pelora::platform {

// The program under test. It runs on the main thread, and the tests on one of their own.
struct Program {
  explicit Program(Platform& started) : platform(started) {}

  Platform& platform;
  Queue<PageCall> calls{100};  // answered with their own text; "fail" with an error
  Queue<std::vector<std::string>> launches{10}, openedURLs{10};
  Queue<std::string> actions{10}, links{10};
  Queue<Result<std::string>> downloads{10};
  Context slowPage;  // "/slow" is answered when this ends
};
Program& program();

inline Context limit;  // of the test that runs

template <class Work>
auto onMain(Work work) {
  std::packaged_task<decltype(work())()> task(std::move(work));
  auto result = task.get_future();
  program().platform.loop.post([&] { task(); });
  return result.get();
}

// The first thing that a page says from now on and that begins so.
inline std::string heard(std::string_view beginning) {
  while (auto call = program().calls.pop(limit)) {
    if (call->message.starts_with(beginning)) return call->message;
  }
  return "nothing";
}

void openWindow(const std::string& label, const std::string& path, bool menuBar = false);

}  // namespace pelora::platform
