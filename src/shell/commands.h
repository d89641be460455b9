#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace pelora::shell {

class Shell;

// The arguments of one command call, taken one by one. The first that is missing or of another type
// ends the call:
//   auto title = TRY(arguments.maybeText("title"));
class Arguments {
 public:
  // `object` is the call's argument object as the page sent it.
  Arguments(std::string command, std::string object);

  Result<std::string> text(std::string_view key) const;
  Result<std::optional<std::string>> maybeText(std::string_view key) const;
  Result<bool> flag(std::string_view key) const;
  Result<std::optional<bool>> maybeFlag(std::string_view key) const;
  Result<std::uint32_t> number(std::string_view key) const;  // 0 to 4294967295
  Result<std::string> bytes(std::string_view key) const;     // a list of integers, or packed by the page client
  Result<json::Raw> object(std::string_view key) const;

  // The page and window that called.
  std::string window, pageURL;

 private:
  std::string command_, object_;
};

// Where a command runs: at once on the main thread, or on a thread of its own that may wait for as
// long as a dialog stays open.
enum class Runs { inlined, asTask };

// One function that pages may call by name. The body gives the answer as JSON text; an error's text
// is what the page gets.
struct PageCommand {
  std::string name;
  Runs runs = Runs::inlined;
  std::function<Result<std::string>(Shell& shell, const Arguments& arguments)> body;
};

// Every module of the shell offers its own list; the shell joins them.
using Commands = std::vector<PageCommand>;

inline std::string nothing() { return "null"; }

}  // namespace pelora::shell
