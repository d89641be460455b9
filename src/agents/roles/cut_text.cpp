#include "agents/roles/cut_text.h"

#include "agents/worktrees/project_commands.h"
#include "base/text.h"

namespace pelora::agents {

std::string clampRunes(std::string_view text, std::size_t count) {
  constexpr std::string_view marker = "[... earlier review context truncated to fit the size budget ...]\n";
  std::size_t length = 0;
  for (auto rest = text; !rest.empty(); ++length) text::takeCharacter(rest);
  if (length <= count) return std::string(text);
  bool isMarked = count > marker.size();
  for (auto left = length - count + (isMarked ? marker.size() : 0); left > 0; --left) text::takeCharacter(text);
  return (isMarked ? std::string(marker) : std::string()) + text::repair(text);
}

std::string tailOr(std::string_view text, std::size_t lines, std::string_view otherwise) {
  auto tail = tailLines(text::trim(text), lines);
  return tail.empty() ? std::string(otherwise) : tail;
}

}  // namespace pelora::agents
