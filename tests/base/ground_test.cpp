#include <gtest/gtest.h>

#include "base/text.h"
#include "base/times.h"

namespace pelora {
namespace {

TEST(Text, HandlesBrokenAndForeignText) {
  EXPECT_EQ(text::trim("\u00a0 a b\u3000\n"), "a b");
  EXPECT_EQ(text::trim(" \xE2\x80"), "\xE2\x80");
  EXPECT_EQ(text::quote("a\"\n\xff\u200b\u00e9\x01"), "\"a\\\"\\n\\xff\\u200bé\\x01\"");
  EXPECT_EQ(text::cutBytes("aé😀", 6), "aé");
  EXPECT_EQ(text::cutCharacters("aé😀b", 3), "aé😀");
  EXPECT_EQ(text::repair("a\xC0\x80z\xED\xA0\x80"), "a\uFFFD\uFFFDz\uFFFD\uFFFD\uFFFD");
  EXPECT_EQ(text::toNumber<int>("12x"), std::nullopt);
}

TEST(Times, ReadsAndWritesRFC3339) {
  const std::pair<const char*, const char*> cases[] = {
      {"2026-03-04T05:06:07Z", "2026-03-04T05:06:07Z"},
      {"2026-03-04T05:06:07.1200+02:30", "2026-03-04T02:36:07.12Z"},
      {"1969-12-31T23:59:59.5-00:00", "1969-12-31T23:59:59.5Z"},
  };
  for (auto [text, expected] : cases) {
    auto time = toTime(text);
    ASSERT_TRUE(time) << text;
    EXPECT_EQ(toText(*time), expected);
  }
  for (auto text : {"", "2026-02-30T00:00:00Z", "2026-03-04", "2026-03-04T05:06:07", "2026-03-04T05:06:07.Z",
                    "2026-03-04T05:06:07Zx"}) {
    EXPECT_FALSE(toTime(text)) << text;
  }
}

}  // namespace
}  // namespace pelora
