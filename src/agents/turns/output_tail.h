#pragma once

#include <mutex>
#include <string>
#include <string_view>

namespace pelora::agents {

// The last 4,000 bytes of what a program said, by which its failure is explained. Any thread may call.
class OutputTail {
 public:
  void add(std::string_view said) {
    constexpr std::size_t longest = 4000;
    std::lock_guard lock(mutex_);
    text_ += said;
    if (text_.size() > longest) text_.erase(0, text_.size() - longest);
  }
  std::string text() const {
    std::lock_guard lock(mutex_);
    return text_;
  }

 private:
  mutable std::mutex mutex_;
  std::string text_;
};

}  // namespace pelora::agents
