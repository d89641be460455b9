/*
 * Keeps the program's calls as lines under one mutex, so that any thread can add them while a test
 * takes them all or waits for one. Failures that a test has set are matched by the beginning of a
 * line.
 */
#include "platform/scripted/record.h"

namespace pelora::platform {

void Record::add(std::string line) {
  std::lock_guard lock(mutex_);
  lines_.push_back(std::move(line));
  added_.notify_all();
}

Result<> Record::addCall(std::string line) {
  // Before the lock below, since add() locks the same mutex, which can't be locked twice.
  add(line);
  std::lock_guard lock(mutex_);
  for (const auto& [start, reason] : failures_) {
    // The first failure that fits wins. The namespace is needed because Record::fail hides the
    // function.
    if (line.starts_with(start)) return pelora::fail("{}", reason);
  }
  return {};
}

void Record::fail(std::string start, std::string reason) {
  std::lock_guard lock(mutex_);
  failures_.emplace_back(std::move(start), std::move(reason));
}

std::vector<std::string> Record::take() {
  std::lock_guard lock(mutex_);
  return std::exchange(lines_, {});
}

std::string Record::await(std::string_view start) {
  std::unique_lock lock(mutex_);
  std::string line;
  added_.wait_for(lock, std::chrono::seconds(30), [&] {
    auto found = std::find_if(lines_.begin(), lines_.end(), [&](const auto& line) { return line.starts_with(start); });
    if (found == lines_.end()) return false;
    line = std::move(*found);
    lines_.erase(found);
    return true;
  });
  return line;
}

}  // namespace pelora::platform
