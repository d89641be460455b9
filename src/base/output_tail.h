#pragma once

#include <mutex>
#include <string>
#include <string_view>

namespace pelora {

// The last bytes of what a program said, by which its failure is explained. Any thread may call.
class OutputTail {
 public:
  explicit OutputTail(std::size_t longest = 4000) : longest_(longest) {}

  void add(std::string_view said) {
    std::lock_guard lock(mutex_);
    text_ += said;
    if (text_.size() > longest_) text_.erase(0, text_.size() - longest_);
  }
  std::string text() const {
    std::lock_guard lock(mutex_);
    return text_;
  }

 private:
  const std::size_t longest_;
  mutable std::mutex mutex_;
  std::string text_;
};

}  // namespace pelora
