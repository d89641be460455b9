/*
 * Looks up the embedded site by key: its own keys give files of the recorded size, while near
 * misses and damaged data give nothing.
 */
#include "shell/web/built_in_content.h"

#include <gtest/gtest.h>

namespace pelora::shell {
namespace {

TEST(BuiltInContent, HoldsTheSiteUnderExactNames) {
  const auto& content = builtInContent();
  for (const auto& entry : content.entries) {
    auto file = content.lookup(entry.key);
    ASSERT_TRUE(file) << entry.key;
    EXPECT_EQ(file->size(), entry.size);
  }
  EXPECT_TRUE(content.lookup("/index.html")->starts_with("<!doctype html>"));
  for (auto key : {"", "/", "index.html", "/capture", "/capture/", "/Index.html", "/index.html\n"}) {
    EXPECT_FALSE(content.lookup(key)) << key;
  }
  EXPECT_FALSE(BuiltInContent().lookup("/index.html"));
}

TEST(BuiltInContent, ADamagedFileCountsAsMissing) {
  // This is a copy, so the real content stays whole. Its entries are kept, but they now point into
  // zeros.
  auto content = builtInContent();
  std::string zeros(1 << 20, '\0');
  content.bodies = zeros.data();
  EXPECT_FALSE(content.lookup("/index.html"));
}

}  // namespace
}  // namespace pelora::shell
