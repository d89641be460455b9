#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace pelora::platform {

// What the program asked of its desktop, a line for each call ("show main"), in their order. Any
// thread.
class Record {
 public:
  void add(std::string line);

  // Adds a line and gives the failure that a test has set for it.
  Result<> addCall(std::string line);

  // From now on every call whose line begins with `start` fails.
  void fail(std::string start, std::string reason);

  // All lines since the last take.
  std::vector<std::string> take();

  // Waits up to 30 s for a line that begins with `start`, and takes it alone; empty when none comes.
  std::string await(std::string_view start);

 private:
  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<std::string> lines_;
  std::vector<std::pair<std::string, std::string>> failures_;
};

}  // namespace pelora::platform
