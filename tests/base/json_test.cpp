/*
 * Tests reading JSON into records and free values, writing it in a fixed form, and splitting a
 * list or a stream of values that arrives in pieces. A record names its fields once in members(),
 * and the same calls serve for reading and writing. Reading is lenient about names and unknown
 * fields but strict about types, and its errors tell the place without the content. Writing is
 * fixed to the byte, so the tests compare whole texts.
 */
#include "base/json.h"

#include <gtest/gtest.h>

#include "base/json_items.h"
#include "base/json_value.h"

namespace pelora {
namespace {

struct Model {
  std::string id;
  int size = 0;

  void members(auto&& json) {
    json("id", id);
    json("size", size, json::OmitEmpty);
  }
};

struct Sample {
  // The default shows whether a null in the input leaves the field as it was.
  std::string name, note = "kept";
  std::int64_t count = 0;
  double share = 0;
  bool on = false;
  std::optional<int> limit;
  std::vector<Model> models;
  std::map<std::string, int> totals;
  // `raw` holds the text of a value as it was sent, `free` the value after parsing.
  json::Raw raw;
  json::Value free;
  std::unique_ptr<Model> base;

  void members(auto&& json) {
    json("Name", name);
    json("note", note, json::OmitEmpty);
    json("count", count, json::OmitEmpty);
    json("share", share, json::OmitEmpty);
    json("on", on, json::OmitEmpty);
    json("limit", limit, json::OmitEmpty);
    json("models", models, json::OmitEmpty);
    json("totals", totals, json::OmitEmpty);
    json("raw", raw, json::OmitEmpty);
    json("free", free, json::OmitEmpty);
    json("base", base, json::OmitEmpty);
  }
};

TEST(JSON, ReadsWhatPeersSend) {
  // "NAME" finds the field Name despite its case, the nested unknown value is skipped, and what
  // follows the closing brace is ignored. The count is one beyond 2^53, so going through a double
  // would change its last digit.
  auto sample = json::decode<Sample>(R"( {"NAME":"a\u00e9\ud83d\ude00\n", "unknown":{"x":[1,{"y":null}]}, "note":null,
    "count":-9007199254740993, "share":2.5e3, "on":true, "limit":7, "models":[{"id":"m","size":3},{}],
    "totals":{"b":2,"a":1}, "raw": {"z": [1, 2]} , "free":[1,"two"], "base":{"id":"x"}} trailing)");
  ASSERT_TRUE(sample) << sample.error().text();
  EXPECT_EQ(sample->name, "aé😀\n");
  EXPECT_EQ(sample->note, "kept");
  EXPECT_EQ(sample->count, -9007199254740993);
  EXPECT_EQ(sample->share, 2500);
  EXPECT_TRUE(sample->on);
  EXPECT_EQ(sample->limit, 7);
  ASSERT_EQ(sample->models.size(), 2u);
  EXPECT_EQ(sample->models[0].size, 3);
  EXPECT_EQ(sample->totals.at("b"), 2);
  EXPECT_EQ(sample->raw.text, R"({"z": [1, 2]})");
  EXPECT_EQ(sample->free[1], "two");
  EXPECT_EQ(sample->base->id, "x");
}

TEST(JSON, MendsBrokenCharacters) {
  // Half of a surrogate pair as an escape and a stray byte end up as the same mark, in names as
  // well as in values.
  for (std::string_view text : {R"({"a\ud83d":["b\ud83d"]})", "{\"a\xff\":[\"b\xff\"]}"}) {
    auto value = json::decode<json::Value>(text);
    ASSERT_TRUE(value) << value.error().text();
    EXPECT_EQ(value->dump(), "{\"a\uFFFD\":[\"b\uFFFD\"]}");
  }
}

struct Pair {
  int lower = 0, upper = 0;

  void members(auto&& json) {
    json("id", lower);
    json("ID", upper);
  }
};

TEST(JSON, PrefersTheExactNameToOneInAnotherCase) {
  // "ID" comes first on purpose: taking the first field that matches without regard to case would
  // put 2 into `lower`.
  auto pair = json::decode<Pair>(R"({"ID":2,"id":1})");
  ASSERT_TRUE(pair);
  EXPECT_EQ(pair->lower, 1);
  EXPECT_EQ(pair->upper, 2);
}

TEST(JSON, TellsWhatIsWrongWithoutQuotingIt) {
  // Positions count from 0. A wrong type is reported where the value starts, as with the 5 at
  // position 8, but a bad number where it stops: 1.5 starts at 9 and the error says 12. A text of
  // several lines gets a line number instead, and an early end names the last line with content.
  const std::pair<const char*, const char*> cases[] = {
      {"", "unexpected end at position 0"},
      {R"({"Name":"secr)", "Name: unexpected end at position 13"},
      {R"({"Name":5})", "Name: a text expected at position 8"},
      {R"({"count":"5"})", "count: a whole number expected at position 9"},
      {R"({"count":1.5})", "count: a whole number expected at position 12"},
      {R"({"models":[{"size":99999999999}]})", "models.size: number out of range at position 30"},
      {R"({"Name":"a" "b"})", R"("," or "}" expected at position 12)"},
      {R"({"unknown":[1,}]})", "a value expected at position 14"},
      {R"({"unknown":tru})", "a value expected at position 14"},
      {R"([1])", "an object expected at position 0"},
      {"{\n  \"Name\": \"a\"\n  \"count\": 1\n}\n", R"("," or "}" expected at line 3)"},
      {"{\n  \"Name\": \"a\"\n\n", "unexpected end at line 2"},
  };
  for (auto [text, error] : cases) {
    auto sample = json::decode<Sample>(text);
    ASSERT_FALSE(sample) << text;
    EXPECT_EQ(sample.error().text(), error) << text;
  }
}

TEST(JSON, RefusesNestingThatWouldExhaustTheStack) {
  std::string deep(100'000, '[');
  EXPECT_FALSE(json::decode<json::Value>(deep));
  EXPECT_FALSE(json::decode<Sample>(R"({"unknown":)" + deep));
  // The same depth passes under an unknown name once its brackets are closed, so skipping a value
  // must not go one call deeper for each level.
  EXPECT_TRUE(json::decode<Sample>(R"({"unknown":)" + deep + std::string(deep.size(), ']') + "}"));
}

TEST(JSON, WritesInOneFixedForm) {
  Sample sample;
  sample.name = "<a & b>\xff\u2028\"\x01";
  // Empty on writing means an empty text, not the default, so the note is left out.
  sample.note = "";
  sample.share = 5;
  sample.totals = {{"z", 1}, {"a", 2}};
  // Raw text loses the spaces and line breaks between its parts, but keeps 1.50 as it stands and
  // the spaces inside quotes.
  sample.raw.text = "[ 1.50,\n \"a \\\" b\" ]";
  // A parsed value keeps no such form: its names are sorted and 1.0 becomes 1.
  sample.free = json::Value::parse(R"({"y":1.0,"x":[]})");
  EXPECT_EQ(json::encode(sample),
            R"({"Name":"\u003ca \u0026 b\u003e)"
            "\uFFFD"
            R"(\u2028\"\u0001","share":5,"totals":{"a":2,"z":1},"raw":[1.50,"a \" b"],"free":{"x":[],"y":1}})");
  EXPECT_EQ(json::encode(std::vector<Model>{{"m", 1}, {"n", 0}}, "  "),
            "[\n  {\n    \"id\": \"m\",\n    \"size\": 1\n  },\n  {\n    \"id\": \"n\"\n  }\n]");
  EXPECT_EQ(json::encode(std::vector<int>{}, "  "), "[]");
  EXPECT_EQ(json::encode(std::vector<std::vector<int>>{{1}}, "\t"), "[\n\t[\n\t\t1\n\t]\n]");
  // Numbers from 1e-6 to below 1e21 are written without an exponent. Only as many digits appear as
  // are needed to read the same double again, so 2^60 ends in zeros: 1152921504606847000 instead
  // of 1152921504606846976.
  EXPECT_EQ(json::encode(std::vector<double>{0, -0.5, 1e-6, 1.5e-7, 0.1, -0x1p60, 1e20, 1e21, -2.5e-300}),
            "[0,-0.5,0.000001,1.5e-7,0.1,-1152921504606847000,100000000000000000000,1e+21,-2.5e-300]");
}

// What `Taker` finds in a text that arrives in pieces of that size, or its error.
template <class Taker>
std::vector<std::string> takeApart(std::string_view text, std::size_t size, std::size_t limit = 100) {
  std::vector<std::string> found;
  Taker taker(
      [&](std::string_view value) -> Result<> {
        // Copies the value, so that the result does not depend on the piece it came from.
        found.emplace_back(value);
        return {};
      },
      limit);
  Result<> fed;
  for (std::size_t at = 0; fed && at < text.size(); at += size) fed = taker.feed(text.substr(at, size));
  // Without a finish() the end of the input cannot be an error, so an incomplete last value goes
  // unreported.
  if constexpr (requires { taker.finish(); }) {
    if (fed) fed = taker.finish();
  }
  // After an error only its text is returned, and the values found before it are dropped.
  return fed ? found : std::vector{fed.error().text()};
}

TEST(JSON, IsTakenApartHoweverItArrives) {
  using Found = std::vector<std::string>;
  const std::pair<const char*, Found> lists[] = {
      {R"( [ {"a":"]},\"\\"} , [1,[2]],3 ,"x,y" ] )", {R"({"a":"]},\"\\"})", "[1,[2]]", "3", R"("x,y")"}},
      {"[ ]", {}},
      {"null", {}},
      {"[1", {"the list is cut off"}},
      {"", {"a list expected"}},
      {"<html>", {"a list expected"}},
      {"[1]]", {"a list expected"}},
      {"[1 2]", {R"("," or "]" expected)"}},
      {"[1,]", {"a value expected"}},
  };
  const std::pair<const char*, Found> streams[] = {
      {R"({"a":"}\""}[1] "x""y" true -1.5e3 )", {R"({"a":"}\""})", "[1]", R"("x")", R"("y")", "true", "-1.5e3"}},
      {" \n", {}},
      {R"({"a":1} {"b")", {R"({"a":1})"}},
      {"}", {"a value expected"}},
  };
  // Size 1 splits the text at every place, inside escapes and numbers too, while 100 hands over
  // each of these texts at once.
  for (std::size_t size : {1, 2, 7, 100}) {
    for (const auto& [text, found] : lists) EXPECT_EQ(takeApart<json::Items>(text, size), found) << text << size;
    for (const auto& [text, found] : streams) EXPECT_EQ(takeApart<json::Values>(text, size), found) << text << size;
    // The limit strikes while the value is still open, so nobody has to collect it to its end
    // first.
    EXPECT_EQ(takeApart<json::Items>("[1,[22222222", size, 6), Found{"a value of more than 6 bytes"});
    // Six bytes are still allowed and seven are not.
    EXPECT_EQ(takeApart<json::Values>("123456 1234567", size, 6), Found{"a value of more than 6 bytes"});

    Found whole, cut;
    auto addTo = [](Found& list) {
      return [&](std::string_view value) { return list.emplace_back(value), Result<>(); };
    };
    // With a third argument, a value over the limit is no error: its first 6 bytes go there and
    // the list goes on.
    json::Items items(addTo(whole), 6, addTo(cut));
    std::string_view text = R"([1,["]",2345678],"three",[45678901]])";
    for (std::size_t at = 0; at < text.size(); at += size) EXPECT_TRUE(items.feed(text.substr(at, size)));
    EXPECT_TRUE(items.finish());
    // Even then there is a bound. The 13 bytes of the second item above were cut and passed over,
    // but an open text of 26 bytes is refused.
    EXPECT_FALSE(json::Items([](auto) { return Result<>(); }, 6, addTo(cut)).feed("[\"" + std::string(25, 'x')))
        << "it may never end";
    EXPECT_EQ(whole, (Found{"1"}));
    // The quotes count as well: "three" takes 7 bytes and loses its closing quote.
    EXPECT_EQ(cut, (Found{R"(["]",2)", R"("three)", "[45678"}));
  }
}

}  // namespace
}  // namespace pelora
