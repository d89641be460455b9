#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace pelora::shell {

// A version by the rules of Semantic Versioning 2.0.0: "1.0.80", "1.1.0-beta.2+build.7". Versions
// that rank equal by these rules are ordered by their build part, so that no two different ones are
// the same.
class SemanticVersion {
 public:
  // Strict: three numbers, no "v" in front, no white space.
  static Result<SemanticVersion> parse(std::string_view text);

  std::strong_ordering operator<=>(const SemanticVersion& other) const;

 private:
  std::array<std::uint64_t, 3> numbers_{};  // major, minor, patch
  std::string preRelease_, build_;          // without "-" and "+"; empty when there is none
};

}  // namespace pelora::shell
