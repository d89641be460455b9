/*
 * Feeds event streams to the reader that eachEvent makes and compares what it hands on, written as
 * one string. An event counts only once its blank line has come, so the one cut off at the end is
 * missing.
 */
#include "http/event_stream.h"

#include <gmock/gmock.h>

namespace pelora::http {
namespace {

TEST(EventStream, IsCutIntoEvents) {
  const struct {
    std::string_view stream, events;  // name|data|id of each
  } cases[] = {
      {"data: a\n\ndata:b\n\n", "<|a|><|b|>"},
      {"event: tick\r\nid: 7\r\ndata: {\r\ndata:  }\r\n\r\ndata: b\r\n\r\n", "<tick|{\n }|7><|b|>"},
      {"data: a\r\rdata: b\r\r", "<|a|><|b|>"},
      {": keep-alive\n\n:\n\nretry: 5\ndata\n\nevent: none\n\ndata: a: b\n\n", "<||><|a: b|>"},
      {"data: 12345678901234567\n\ndata: b\n\n", "<too long><|b|>"},
      {"data: 123456\ndata: 123456\ndata: 123456\nid: 1\n\ndata: b\n\n", "<too long><|b|>"},
      {"data: a\n\ndata: cut off\n", "<|a|>"},
  };
  for (const auto& [stream, expected] : cases) {
    // Small pieces split line ends and field names between two calls, which mustn't change the
    // events.
    for (std::size_t size : {std::size_t(1), std::size_t(7), stream.size()}) {
      std::string events;
      // The limit of 20 is exceeded by one line of 23 characters, or by three of 12 together; the
      // event after it still arrives.
      auto read = eachEvent(
          [&](const ServerEvent& event) -> Result<> {
            events += event.tooLong ? "<too long>" : fmt::format("<{}|{}|{}>", event.name, event.data, event.id);
            return {};
          },
          20);
      for (std::size_t i = 0; i < stream.size(); i += size) ASSERT_TRUE(read(stream.substr(i, size)));
      EXPECT_EQ(events, expected) << "in pieces of " << size;
    }
  }
}

}  // namespace
}  // namespace pelora::http
