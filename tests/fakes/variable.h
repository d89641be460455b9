#pragma once

#include <cstdlib>
#include <optional>
#include <string>

namespace pelora::fakes {

// A variable of this process's environment, which gets its former value back.
class Variable {
 public:
  explicit Variable(const char* name) : name_(name) {
    if (const char* value = std::getenv(name)) before_ = value;
  }
  Variable(const char* name, const std::string& value) : Variable(name) { set(value); }
  Variable(const Variable&) = delete;
  ~Variable() { before_ ? set(*before_) : void(::unsetenv(name_)); }

  void set(const std::string& value) { ::setenv(name_, value.c_str(), 1); }

 private:
  const char* name_;
  std::optional<std::string> before_;
};

}  // namespace pelora::fakes
