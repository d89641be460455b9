/*
 * Reads arguments of different types from JSON objects through Call and compares the outcomes as
 * text. shown() turns a value into JSON and a failure into its message, so that one column of
 * strings can hold either; refusal() builds the part of the message that is fixed.
 */
#include "shell/pages/call.h"

#include <gtest/gtest.h>

namespace pelora::shell {
namespace {

// Strings come out in quotes and messages don't, so a value can't be taken for an error. An
// optional argument that is absent shows as null.
template <class T>
std::string shown(const Result<T>& result) {
  if (!result) return result.error().text();
  return json::encode(*result);
}

// What is before the colon is fixed; what follows it for a wrong type is the reader's own.
std::string refusal(std::string_view key) { return fmt::format("invalid args `{}` for command `work`: ", key); }

TEST(Call, ReadsArgumentsByTypeAndRefusesThemByName) {
  const std::string missing = "command work missing required key ";
  using Read = std::function<std::string(const Call&)>;
  // The common function type lets readers with different results stand in one table. The table
  // refers to them, so they have to live as long as it does.
  Read text = [](auto& a) { return shown(a.text("title")); };
  Read maybeText = [](auto& a) { return shown(a.maybeText("title")); };
  Read flag = [](auto& a) { return shown(a.flag("enabled")); };
  Read maybeFlag = [](auto& a) { return shown(a.maybeFlag("enabled")); };
  Read number = [](auto& a) { return shown(a.number("hostId")); };
  Read bytes = [](auto& a) { return shown(a.bytes("bytes")); };

  // Keys count exactly, and of two equal ones the last wins. Numbers end at 4294967295, the
  // largest of 32 bits. Bytes come as a list of values up to 255 or as base64 under $bytes: [72,
  // 105] and "SGk=" both mean "Hi".
  const struct {
    std::string_view object;
    const Read& read;
    std::string result;
  } cases[] = {
      {R"({"other":[1,{"title":2}],"title":"a\u00e9"})", text, R"("aé")"},
      {R"({"title":"first","title":"last"})", text, R"("last")"},
      {R"({})", text, refusal("title") + missing + "title"},
      {R"({"Title":"x"})", text, refusal("title") + missing + "title"},
      {R"({"title":null})", text, refusal("title")},
      {R"({"title":5})", text, refusal("title")},
      {R"({})", maybeText, "null"},
      {R"({"title":null})", maybeText, "null"},
      {R"({"title":""})", maybeText, R"("")"},
      {R"({"title":5})", maybeText, refusal("title")},
      {R"({"enabled":false})", flag, "false"},
      {R"({"enabled":0})", flag, refusal("enabled")},
      {R"({"enabled":null})", maybeFlag, "null"},
      {R"({"enabled":"yes"})", maybeFlag, refusal("enabled")},
      {R"({"hostId":4294967295})", number, "4294967295"},
      {R"({"hostId":4294967296})", number, refusal("hostId")},
      {R"({"hostId":-1})", number, refusal("hostId")},
      {R"({"hostId":1.5})", number, refusal("hostId")},
      {R"({"bytes":[72, 105]})", bytes, R"("Hi")"},
      {R"({"bytes":[]})", bytes, R"("")"},
      {R"({"bytes":{"$bytes":"SGk="}})", bytes, R"("Hi")"},
      {R"({"bytes":{"$bytes":"S*k="}})", bytes, refusal("bytes")},
      {R"({"bytes":[72,256]})", bytes, refusal("bytes")},
      {R"({"bytes":[72,"1"]})", bytes, refusal("bytes")},
      {R"({"bytes":"SGk="})", bytes, refusal("bytes")},
      {R"([1])", text, refusal("title") + missing + "title"},
      {R"({"$bytes":"SGk="})", maybeText,
       refusal("title") + "command work expected a value for key title but the IPC call used a bytes payload"},
  };
  for (const auto& [object, read, result] : cases) {
    auto got = read(Call({}, "work", std::string(object), "main"));
    // An expected text that ends after the colon is only a beginning: the message must go on from
    // there, however it is worded. Other results have to match exactly.
    bool matches = result.ends_with("`work`: ") ? got.starts_with(result) && got != result : got == result;
    EXPECT_TRUE(matches) << object << " gives " << got << ", not " << result;
  }
}

}  // namespace
}  // namespace pelora::shell
