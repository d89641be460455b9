/*
 * Checks the parts that HTTP messages are built from: headers, query parameters, bodies with a
 * limit, percent encoding, dates, and the helpers that write replies. Replies go into a Recorder,
 * or into Pieces where it matters how the bytes were divided into writes.
 */
#include "http/message.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fakes/recorder.h"
#include "http/replies.h"

namespace pelora::http {
namespace {

TEST(Headers, MatchInAnyCaseAndReplaceAll) {
  Headers headers{{"Accept", "a"}, {"X", "1"}, {"accept", "b"}};
  EXPECT_EQ(headers.get("ACCEPT"), "a");
  headers.set("aCCEPT", "c");
  // The first line keeps its place and its spelling and takes the new value; the later duplicate
  // goes.
  EXPECT_THAT(std::vector(headers.begin(), headers.end()),
              testing::ElementsAre(Headers::Line("Accept", "c"), Headers::Line("X", "1")));
  headers.remove("x");
  EXPECT_FALSE(headers.has("X"));
}

TEST(Request, DecodesParameters) {
  // The first `a` wins. Names are decoded like values, a plus sign is a space, and broken escapes
  // such as %zz and a cut-off %4 stay as they are.
  Request request{.query = "a=1&b=x%20y+z&empty&a=2&bad=%zz%4&%C3%A4=%C3%B6"};
  const std::pair<const char*, const char*> cases[] = {{"a", "1"},       {"b", "x y z"}, {"empty", ""},
                                                       {"bad", "%zz%4"}, {"ä", "ö"},     {"missing", ""}};
  for (const auto& [name, value] : cases) EXPECT_EQ(request.parameter(name), value) << name;
}

TEST(Request, ReadsABodyUpToItsLimit) {
  const std::string text(40'000, 'x');
  EXPECT_EQ(Request{.stream = bodyOf(text)}.body(40'000).value_or(""), text);
  // One byte less than the text: a body may fill its limit exactly but not exceed it.
  auto tooLong = Request{.stream = bodyOf(text)}.body(39'999);
  ASSERT_FALSE(tooLong);
  EXPECT_TRUE(tooLong.error().is(errors::tooLarge));
}

TEST(Percent, EncodesWhatDecodingGivesBack) {
  std::string all;
  // Counts in an int, since a char can't reach 256 and the loop wouldn't end.
  for (int c = 0; c < 256; ++c) all += char(c);
  EXPECT_EQ(percentDecode(percentEncode(all)), all);
  EXPECT_EQ(percentEncode("a-b._~/ä"), "a-b._~%2F%C3%A4");
}

TEST(Date, IsWrittenAsBrowsersReadIt) { EXPECT_EQ(dateText(Time::at(784'111'777)), "Sun, 06 Nov 1994 08:49:37 GMT"); }

// Keeps every write apart.
class Pieces : public fakes::Recorder {
 public:
  std::vector<std::string> writes;
  Result<> write(std::string_view bytes) override {
    writes.emplace_back(bytes);
    // Passed on as well, so the recorder still works as usual.
    return fakes::Recorder::write(bytes);
  }
};

TEST(Replies, HaveTheirForms) {
  fakes::Recorder json, error, text;
  // The map sorts "<a>" before "b", which fixes the order in the output.
  writeJSON(json, 201, std::map<std::string, int>{{"b", 2}, {"<a>", 1}});
  EXPECT_EQ(json.status, 201);
  EXPECT_EQ(json.headers().get("Content-Type"), "application/json");
  EXPECT_EQ(json.body, "{\"\\u003ca\\u003e\":1,\"b\":2}\n");
  writeError(error, 404, "no \"run\"");
  EXPECT_EQ(error.body, "{\"error\":\"no \\\"run\\\"\"}\n");
  writeText(text, 403, "forbidden");
  EXPECT_EQ(text.body, "forbidden\n");
}

// Whoever records a stream takes each write as one frame.
TEST(Replies, WriteAnEventAtOnce) {
  // Two calls have to give exactly two writes; a head and data written separately would make more.
  Pieces reply;
  EXPECT_TRUE(writeSSE(reply, "end", "{}"));
  EXPECT_TRUE(forwardContentChunk(reply, "\"hi\""));
  EXPECT_THAT(reply.writes, testing::ElementsAre("event: end\ndata: {}\n\n",
                                                 "data: {\"choices\":[{\"delta\":{\"content\":\"\\\"hi\\\"\"}}]}\n\n"));
}

}  // namespace
}  // namespace pelora::http
