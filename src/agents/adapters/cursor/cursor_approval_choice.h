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

// The id of the option that says what the user has decided, and no more than that; empty when none is offered. A scope
// of "session" or "always" lets an approval hold from now on.
std::string chooseCursorOption(const std::vector<CursorOption>& options, std::string_view decision,
                               std::string_view scope);

}  // namespace pelora::agents
