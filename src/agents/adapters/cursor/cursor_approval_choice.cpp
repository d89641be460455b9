#include "agents/adapters/cursor/cursor_approval_choice.h"

#include "base/text.h"

namespace pelora::agents {

std::string chooseCursorOption(const std::vector<CursorOption>& options, std::string_view decision) {
  constexpr std::string_view allowing[] = {"allow", "accept", "approve", "approved"};
  constexpr std::string_view denying[] = {"deny", "reject", "decline"};
  bool allows = text::isOneOf(decision, allowing);
  if (!allows && !text::isOneOf(decision, denying)) return {};

  std::string second;
  for (const auto& [id, name, kind] : options) {
    auto label = text::lower(kind + " " + name);
    auto says = [&](auto... words) { return ((label.find(words) != label.npos) || ...); };
    if (says("reject", "deny") == allows) continue;
    if (says("once")) return id;
    // An answer for longer than this once is better than none.
    if (second.empty() && (!allows || says("allow"))) second = id;
  }
  return second;
}

}  // namespace pelora::agents
