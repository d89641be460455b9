#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::agents {

// One of the answers that Cursor offers for an approval.
struct CursorOption {
  std::string id, name;
  std::string kind;  // "allow_once", "reject_always", …

  void members(auto&& json) {
    json("optionId", id);
    json("name", name);
    json("kind", kind);
  }
};

// The id of the option that says what has been decided, for this once if Cursor offers that; empty when none does.
std::string chooseCursorOption(const std::vector<CursorOption>& options, std::string_view decision);

}  // namespace pelora::agents
