/*
 * Checks the order of version numbers pair by pair, and the texts that the parser refuses.
 */
#include "shell/updates/semantic_version.h"

#include <gtest/gtest.h>

namespace pelora::shell {
namespace {

TEST(SemanticVersion, OrdersByPrecedenceThenByBuild) {
  const char* ascending[] = {
      "0.9.10",           "1.0.0-1",      "1.0.0-9",       "1.0.0-10", "1.0.0-alpha", "1.0.0-alpha.1",
      "1.0.0-alpha.beta", "1.0.0-beta.2", "1.0.0-beta.11", "1.0.0",    "1.0.0+7",     "1.0.0+10",
      "1.0.0+a",          "1.0.0+a.1",    "1.0.80",        "1.2.0",    "10.0.0"};
  for (std::size_t i = 0; i < std::size(ascending); ++i) {
    // Every pair is compared in both directions, so the 17 entries make 289 comparisons, and an
    // entry compared with itself must come out equal.
    for (std::size_t j = 0; j < std::size(ascending); ++j) {
      auto order = *SemanticVersion::parse(ascending[i]) <=> *SemanticVersion::parse(ascending[j]);
      EXPECT_EQ(order, i <=> j) << ascending[i] << " " << ascending[j];
    }
  }
}

TEST(SemanticVersion, RefusesOtherForms) {
  // The last number is 2 to the power of 64, one more than 64 bits can hold.
  for (auto text : {"", "1", "1.0", "1.0.0.0", "v1.0.0", " 1.0.0", "1.0.0 ", "01.0.0", "1.-1.0", "1..0", "1.0.0-",
                    "1.0.0-01", "1.0.0-a..b", "1.0.0-ä", "1.0.0+", "1.0.0+a+b", "18446744073709551616.0.0"}) {
    EXPECT_FALSE(SemanticVersion::parse(text)) << text;
  }
}

}  // namespace
}  // namespace pelora::shell
