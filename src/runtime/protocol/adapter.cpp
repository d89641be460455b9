#include "runtime/protocol/adapter.h"

#include "base/text.h"

namespace pelora::runtime {

std::optional<bool> ApprovalResolution::allows() const {
  constexpr std::string_view yes[] = {"allow", "approve", "approved"}, no[] = {"deny", "reject", "rejected"};
  auto word = text::lower(text::trim(decision));
  if (text::isOneOf(word, yes)) return true;
  if (text::isOneOf(word, no)) return false;
  return {};
}

bool ApprovalResolution::isForSession() const {
  auto word = text::lower(text::trim(scope));
  return word == "session" || word == "always";
}

}  // namespace pelora::runtime
