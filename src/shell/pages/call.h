#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/json.h"

namespace pelora::shell {

// One call of a page: a command, and its arguments to be taken one by one. The first that is missing or
// of another type ends the call; what isn't asked for is ignored:
//   auto title = TRY(call.maybeText("title"));
class Call {
 public:
  // `arguments` is the argument object as the page sent it.
  Call(Context context, std::string command, std::string arguments, std::string window);

  Result<std::string> text(std::string_view key) const { return value<std::string>(key); }
  Result<std::optional<std::string>> maybeText(std::string_view key) const { return maybe<std::string>(key); }
  Result<bool> flag(std::string_view key) const { return value<bool>(key); }
  Result<std::optional<bool>> maybeFlag(std::string_view key) const { return maybe<bool>(key); }
  Result<std::uint32_t> number(std::string_view key) const { return value<std::uint32_t>(key); }
  Result<std::string> bytes(std::string_view key) const;  // a list of integers, or packed by the page client

  // Any other type that JSON can be read into. Null is refused.
  template <class T>
  Result<T> value(std::string_view key) const {
    auto text = TRY(textOf(key));
    if (text == "null") return wrong(key, "a value expected, not null");
    auto value = json::decode<T>(text);
    if (!value) return wrong(key, value.error().text());
    return value;
  }

  // None when the argument is missing or null.
  template <class T>
  Result<std::optional<T>> maybe(std::string_view key) const {
    if (!isGiven(key)) return std::nullopt;
    return TRY(value<T>(key));
  }

  const Context& context() const { return context_; }  // ends with the program
  const std::string& command() const { return command_; }
  const std::string& window() const { return window_; }  // the label of the page's window

 private:
  struct Place {
    std::size_t start, size;
  };

  bool isGiven(std::string_view key) const;
  Result<std::string_view> textOf(std::string_view key) const;  // the argument's JSON text
  Failure wrong(std::string_view key, std::string_view reason) const;

  const Context context_;
  const std::string command_, object_, window_;
  std::map<std::string, Place, std::less<>> members_;  // where their values stand in object_
};

// Where a command runs: at once on the main thread, or on a thread of its own that may wait for as
// long as a dialog stays open.
enum class Runs { inlined, asTask };

// One function that pages may call by name. The body gives the answer as JSON text; an error's text
// is what the page gets.
struct PageCommand {
  std::string name;
  Runs runs = Runs::inlined;
  std::function<Result<std::string>(const Call& call)> body;
};

using Commands = std::vector<PageCommand>;

inline std::string nothing() { return "null"; }

}  // namespace pelora::shell
