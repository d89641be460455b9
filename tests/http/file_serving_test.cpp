/*
 * Serves small files from a temporary folder into a Recorder and checks status, headers and body
 * for conditional, ranged and plain requests. Files get a fixed modification time, so that the
 * date conditions have a known answer. Further tests cover several ranges in one reply, the amount
 * written between flushes, paths that aren't regular files, and how a media type is chosen.
 */
#include "http/file_serving.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/text.h"
#include "fakes/folder.h"
#include "fakes/recorder.h"

namespace pelora::http {
namespace {

// One second apart, the smallest step an HTTP date can show; `changed` is 1,000,000,000 seconds
// after the epoch.
constexpr auto changed = "Sun, 09 Sep 2001 01:46:40 GMT", before = "Sun, 09 Sep 2001 01:46:39 GMT";

fs::path makeFile(const fakes::Folder& folder, std::string_view name, std::string_view content) {
  auto file = folder.path() / name;
  EXPECT_TRUE(files::create(file, content));
  // Access time first, then modification time; the second is the one that Last-Modified shows.
  timespec times[] = {{1'000'000'000, 0}, {1'000'000'000, 0}};
  ::utimensat(AT_FDCWD, file.c_str(), times, 0);
  return file;
}

TEST(FileServing, AnswersConditionsAndRanges) {
  fakes::Folder folder;
  auto file = makeFile(folder, "clip.mov", "0123456789");
  // Both ends of a range count, so 2-4 is three bytes, and an end past the file is cut to 9. A
  // range that lies outside is dropped if another fits: "20-30, 1-1" gives one byte. 0-7 and 2-9
  // add up to 16 of 10 bytes, so the whole file goes out instead. If-None-Match outweighs
  // If-Modified-Since, which alone would have given 304 in that row. A failed If-Unmodified-Since
  // gives 412 even when a range is asked for.
  const struct {
    Headers headers;
    int status;
    std::string_view body, range;
  } cases[] = {
      {{}, 200, "0123456789", ""},
      {{{"Range", "bytes=2-4"}}, 206, "234", "bytes 2-4/10"},
      {{{"Range", "bytes=7-"}}, 206, "789", "bytes 7-9/10"},
      {{{"Range", "bytes=8-99"}}, 206, "89", "bytes 8-9/10"},
      {{{"Range", "bytes=-3"}}, 206, "789", "bytes 7-9/10"},
      {{{"Range", "bytes=-99"}}, 206, "0123456789", "bytes 0-9/10"},
      {{{"Range", "bytes=20-30, 1-1"}}, 206, "1", "bytes 1-1/10"},
      {{{"Range", "bytes=0-7,2-9"}}, 200, "0123456789", ""},  // more than the file itself
      {{{"Range", "lines=1-2"}}, 200, "0123456789", ""},
      {{{"Range", "bytes=10-"}}, 416, "no such range\n", "bytes */10"},
      {{{"Range", "bytes=-0"}}, 416, "no such range\n", "bytes */10"},
      {{{"Range", "bytes=4-2"}}, 416, "broken range\n", "bytes */10"},
      {{{"Range", "bytes=x-2"}}, 416, "broken range\n", "bytes */10"},
      {{{"Range", "bytes=-"}}, 416, "broken range\n", "bytes */10"},
      {{{"Range", "bytes=0-99999999999999999999"}}, 416, "broken range\n", "bytes */10"},
      {{{"Range", "bytes=2-4"}, {"If-Range", changed}}, 206, "234", "bytes 2-4/10"},
      {{{"Range", "bytes=2-4"}, {"If-Range", before}}, 200, "0123456789", ""},
      {{{"Range", "bytes=2-4"}, {"If-Range", "\"tag\""}}, 200, "0123456789", ""},
      {{{"If-Modified-Since", changed}}, 304, "", ""},
      {{{"If-Modified-Since", before}}, 200, "0123456789", ""},
      {{{"If-Modified-Since", "yesterday, perhaps"}}, 200, "0123456789", ""},
      {{{"If-None-Match", "*"}}, 304, "", ""},
      {{{"If-None-Match", "\"tag\""}, {"If-Modified-Since", changed}}, 200, "0123456789", ""},
      {{{"If-Match", "*"}, {"Range", "bytes=0-0"}}, 206, "0", "bytes 0-0/10"},
      {{{"If-Match", "\"tag\""}}, 412, "", ""},
      {{{"If-Unmodified-Since", changed}}, 200, "0123456789", ""},
      {{{"If-Unmodified-Since", before}, {"Range", "bytes=0-0"}}, 412, "", ""},
  };
  for (const auto& [headers, status, body, range] : cases) {
    std::string name;
    // Joins the request's headers into a label, so a failure tells which row it was.
    for (const auto& [header, value] : headers) name += header + ": " + value + "; ";
    Request request;
    request.headers = headers;
    fakes::Recorder reply;
    serveFile(request, reply, file);
    EXPECT_EQ(reply.status, status) << name;
    EXPECT_EQ(reply.body, body) << name;
    EXPECT_EQ(reply.headers().get("Content-Range"), range) << name;
    // Expected with every status in the table, 304, 412 and 416 included.
    EXPECT_EQ(reply.headers().get("Last-Modified"), changed) << name;
    // The others carry no part of the file: their body is empty or a short message.
    if (status < 300) {
      EXPECT_EQ(reply.headers().get("Content-Type"), "video/quicktime") << name;
      EXPECT_EQ(reply.headers().get("Content-Length"), std::to_string(body.size())) << name;
    }
  }
}

TEST(FileServing, SendsSeveralRangesInParts) {
  fakes::Folder folder;
  Request request;
  // The first two bytes and the last one; the space after the comma has to be accepted.
  request.headers = {{"Range", "bytes=0-1, -1"}};
  fakes::Recorder reply;
  serveFile(request, reply, makeFile(folder, "a.txt", "0123456789"));
  EXPECT_EQ(reply.status, 206);
  constexpr std::string_view type = "multipart/byteranges; boundary=";
  ASSERT_TRUE(reply.headers().get("Content-Type").starts_with(type));
  // Counts the boundaries and the heads of the parts too, not just the three bytes of the file.
  EXPECT_EQ(reply.headers().get("Content-Length"), std::to_string(reply.body.size()));
  // The boundary is read from the header and replaced by B, so the test doesn't depend on its
  // value.
  EXPECT_EQ(text::replaceAll(reply.body, reply.headers().get("Content-Type").substr(type.size()), "B"),
            "\r\n--B\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Range: bytes 0-1/10\r\n\r\n01"
            "\r\n--B\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Range: bytes 9-9/10\r\n\r\n9\r\n--B--\r\n");
}

TEST(FileServing, NeverHoldsALargeFileInMemory) {
  // Counts bytes instead of keeping them. `held` is what was written since the last flush and
  // `most` its peak, so a server that writes everything before it flushes would show 20 MiB here.
  class Gauge : public fakes::Recorder {
   public:
    Result<> write(std::string_view bytes) override {
      most = std::max(most, held += bytes.size());
      sent += bytes.size();
      return {};
    }
    Result<> flush() override { return held = 0, Result<>(); }
    std::size_t held = 0, most = 0, sent = 0;
  } reply;
  fakes::Folder folder;
  auto file = makeFile(folder, "large.mov", "");
  constexpr std::size_t size = 20 << 20;
  // Makes the file 20 MiB long without the test having to hold or write that content.
  fs::resize_file(file, size);
  serveFile(Request(), reply, file);
  EXPECT_EQ(reply.sent, size);
  EXPECT_LE(reply.most, 1u << 20);
}

TEST(FileServing, ServesOnlyFiles) {
  fakes::Folder folder;
  // Opening a pipe for reading normally blocks until a writer comes, so serving it like a file
  // could hang.
  ASSERT_EQ(::mkfifo((folder.path() / "pipe").c_str(), 0600), 0);
  // The empty name leads to the folder itself.
  for (auto name : {"", "missing", "pipe"}) {
    fakes::Recorder reply;
    serveFile(Request(), reply, folder.path() / name);
    EXPECT_EQ(reply.status, 404) << name;
  }
  Request request;
  // No byte of an empty file can satisfy this range, yet the answer is 200, unlike the 416 for
  // "bytes=10-" on ten bytes.
  request.headers = {{"Range", "bytes=0-"}};
  fakes::Recorder reply;
  serveFile(request, reply, makeFile(folder, "empty", ""));
  EXPECT_EQ(reply.status, 200);
}

TEST(FileServing, KnowsMediaTypes) {
  // A known ending wins over the content, in any case of letters; the first bytes decide only when
  // the ending is unknown or absent. Beginnings with a zero byte need their length given, as the
  // text would stop there. The one with ftyp is split because \x18 would otherwise take the f as
  // another hex digit.
  const std::tuple<const char*, std::string_view, const char*> cases[] = {
      {"a/Clip.MP4", "", "video/mp4"},
      {"a.unknown", "", "application/octet-stream"},
      {"a.unknown", "plain\n", "text/plain; charset=utf-8"},
      {"a.unknown", {"\0\1", 2}, "application/octet-stream"},
      {"a",
       {"\0\0\0\x18"
        "ftypisom",
        12},
       "video/mp4"},
      {"a", "RIFF1234WAVE", "audio/wav"},
      {"a.html", "%PDF-", "text/html; charset=utf-8"},
  };
  for (auto [name, beginning, expected] : cases) EXPECT_EQ(mediaTypeOf(name, beginning), expected) << name;
}

}  // namespace
}  // namespace pelora::http
