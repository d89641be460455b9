/*
 * Checks the handling of text, the choice of the user's shell, and times that are read, written,
 * counted and kept in JSON records. Times reach from the year 1 to 9999 in steps of a nanosecond.
 * A default Time is the first moment of the year 1 and also stands for no time, so it is false in
 * a condition.
 */
#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

#include "base/context.h"
#include "base/json.h"
#include "base/text.h"
#include "base/times.h"
#include "base/user_shell.h"
#include "fakes/variable.h"

namespace pelora {
namespace {

TEST(Text, HandlesBrokenAndForeignText) {
  EXPECT_EQ(text::trim("\u00a0 a b\u3000\n"), "a b");
  // The two bytes begin a character that never ends. They are not space, so they stay.
  EXPECT_EQ(text::trim(" \xE2\x80"), "\xE2\x80");
  EXPECT_EQ(text::firstLine("\n one\r\ntwo"), "one");
  EXPECT_EQ(text::onOneLine("\n a\u00a0\t b\xff \r\n"), "a b\uFFFD");
  EXPECT_EQ(text::quote("a\"\n\xff\u200b\u00e9\x01"), "\"a\\\"\\n\\xff\\u200bé\\x01\"");
  // The text has 1 + 2 + 4 bytes. Six would cut into the last character, so the whole of it goes.
  EXPECT_EQ(text::cutBytes("aé😀", 6), "aé");
  EXPECT_EQ(text::cutCharacters("aé😀b", 3), "aé😀");
  // Each byte that fits nowhere becomes a mark of its own: two for the overlong form, three for
  // the encoded surrogate.
  EXPECT_EQ(text::repair("a\xC0\x80z\xED\xA0\x80"), "a\uFFFD\uFFFDz\uFFFD\uFFFD\uFFFD");
  EXPECT_EQ(text::replaceAll("a.b.", ".", "::"), "a::b::");
  // An empty search text matches nothing, so the text comes back unchanged.
  EXPECT_EQ(text::replaceAll("ab", "", "::"), "ab");
  EXPECT_EQ(text::toNumber<int>("12x"), std::nullopt);
}

TEST(UserShell, IsTheAccountsOwnWhereCronTellsAnother) {
  fakes::Variable told{"SHELL", "/bin/sh"};
  EXPECT_EQ(userShell(), ::getpwuid(::getuid())->pw_shell);
}

TEST(Times, ReadsAndWritesRFC3339) {
  // Output is in UTC and without closing zeros: 05:06:07.1200 at +02:30 becomes 02:36:07.12Z.
  const std::pair<const char*, const char*> cases[] = {
      {"2026-03-04T05:06:07Z", "2026-03-04T05:06:07Z"},
      {"2026-03-04T05:06:07.1200+02:30", "2026-03-04T02:36:07.12Z"},
      {"1969-12-31T23:59:59.5-00:00", "1969-12-31T23:59:59.5Z"},
      {"1066-10-14T09:00:00.000000001Z", "1066-10-14T09:00:00.000000001Z"},
      {"9999-12-31T23:59:59.999999999Z", "9999-12-31T23:59:59.999999999Z"},
      {"0001-01-01T00:00:00Z", "0001-01-01T00:00:00Z"},
  };
  for (auto [text, expected] : cases) {
    auto time = Time::parse(text);
    ASSERT_TRUE(time) << text;
    EXPECT_EQ(time->text(), expected);
  }
  // The one with +01:00 looks valid, but in UTC it lies an hour before the year 1.
  for (auto text : {"", "2026-02-30T00:00:00Z", "2026-03-04", "2026-03-04T05:06:07", "2026-03-04T05:06:07.Z",
                    "2026-03-04T05:06:07Zx", "0001-01-01T00:00:00+01:00", "0000-12-31T00:00:00Z"}) {
    EXPECT_FALSE(Time::parse(text)) << text;
  }
}

struct Trip {
  Time left, back, next;

  void members(auto&& json) {
    json("leftAt", left);
    json("backAt", back);
    json("nextAt", next, json::OmitEmpty);
  }
};

TEST(Times, ARecordKeepsThemWhole) {
  // backAt is empty but is written all the same, while nextAt has OmitEmpty and stays out.
  const std::string text = R"({"leftAt":"1600-02-29T00:00:00.123456789Z","backAt":"0001-01-01T00:00:00Z"})";
  auto trip = json::decode<Trip>(text);
  ASSERT_TRUE(trip) << trip.error().text();
  EXPECT_TRUE(trip->left);
  EXPECT_FALSE(trip->back);
  EXPECT_EQ(json::encode(*trip), text);
  EXPECT_FALSE(json::decode<Trip>(R"({"leftAt":"yesterday"})"));
}

TEST(Times, CountNanosecondsAndStopAtTheEndsOfTheCalendar) {
  const auto time = *Time::parse("2026-03-04T05:06:07.000000001+02:00");
  // 05:06:07 at +02:00 is 03:06:07 in UTC, which is second 1'772'593'567, and one nanosecond more.
  EXPECT_EQ(time.nanoseconds(), 1'772'593'567'000'000'001);
  EXPECT_EQ(time.wholeSecond(), Time::at(1'772'593'567));
  EXPECT_EQ((time - 1ns).text(), "2026-03-04T03:06:07Z");
  EXPECT_EQ(time + 1h - time, 1h);
  EXPECT_EQ(Time() - 1s, Time());
  // The span of some 2000 years does not fit into 64 bits of nanoseconds, which end near 292
  // years, so the largest value is returned.
  EXPECT_EQ(time - Time(), std::chrono::nanoseconds::max());
}

}  // namespace
}  // namespace pelora
