#include "agents/repositories/branch_names.h"

#include <fmt/format.h>

#include <array>

#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

std::string slugOf(std::string_view name, std::size_t longest, std::string_view otherwise) {
  std::string slug;
  for (char c : text::lower(name)) {
    bool plain = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
    if (plain) slug += c;
    if (!plain && !slug.empty() && slug.back() != '-') slug += '-';
  }
  slug.resize(std::min(slug.size(), longest));
  if (slug.ends_with('-')) slug.pop_back();
  return slug.empty() ? std::string(otherwise) : slug;
}

std::string deriveBranchName(std::string_view task, std::uint64_t runNumber) {
  return fmt::format("pelora-agent/{}-{}-{}", slugOf(task, 32, "task"), runNumber, newUUID());
}

bool isProtectedBranch(std::string_view branch) {
  constexpr std::array known = {"main", "master", "trunk", "develop", "prod", "production"};
  return text::isOneOf(text::lower(text::trim(branch)), known);
}

bool isRevisionName(std::string_view name) {
  return !name.starts_with('-') && name.find_first_of(std::string_view("\n\r\0", 3)) == name.npos;
}

}  // namespace pelora::agents
