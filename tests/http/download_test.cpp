/*
 * Runs downloads against a FileHost with scripted answers and checks the target, the partial file
 * beside it and the ranges the host was asked for. Tests adjust the fixture's `wanted`, queue
 * answers in `host.answers` and then call fetch, which turns the result into an error text. Each
 * connection takes one answer from the front, and one that finds none left is closed without a
 * reply. Reading `host.ranges()` also empties it, so a check sees only the requests since the last
 * one.
 */
#include "http/download.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <future>

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "fakes/folder.h"
#include "fakes/patience.h"
#include "http/file_host.h"

using testing::HasSubstr;
using testing::IsEmpty;

namespace pelora::http {
namespace {

const std::string content = "all that this file holds";

// What a server sends when asked to go on at `from`.
std::string rest(std::size_t from) { return fileAnswer("206 Partial Content", content.substr(from)); }

class DownloadTest : public testing::Test {
 protected:
  void put(const fs::path& file, std::string_view text) { ASSERT_TRUE(files::replace(file, text)); }
  static std::string read(const fs::path& file) { return files::read(file).value_or("none"); }

  // The error; empty when there is none.
  std::string fetch(const Context& context) const {
    auto file = download(context, wanted);
    // The host's address is taken out, so the expected texts can be fixed ones.
    return file ? "" : text::replaceAll(file.error().text(), host.url(), "URL");
  }

  const Context patience = fakes::patience();
  fakes::Folder folder;
  FileHost host;
  const fs::path target = folder.path() / "tool.zip", partial = folder.path() / "tool.zip.partial";
  // Reads `host` and `target`, so it has to be declared after them.
  Download wanted{.url = host.url(), .sha256 = toHex(sha256(content)), .target = target};
};

TEST_F(DownloadTest, WhateverTheServerDoesNoBrokenFileTakesThePlace) {
  const std::string begun = content.substr(0, 5), old = "what worked before";
  const auto whole = fileAnswer("200 OK", content), wrong = fileAnswer("200 OK", "nothing of that");
  const auto page = fileAnswer("200 OK\r\nContent-Type: text/html; charset=utf-8", "<html>Sign in to this network");
  const auto json = fileAnswer("200 OK\r\nContent-Type: application/problem+json", "{}");
  // Has neither a length nor a content type, so only the checksum can tell it from the file.
  const std::string sorry = "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nToo many downloads";
  const auto part = fileAnswer("206 Partial Content", "Too many downloads");
  // Each row runs from a fresh target and partial file. With five bytes here, the client asks for
  // "bytes=5-"; if the answer is the whole file or the joined parts have the wrong sum, it asks
  // again without a range. In "hangs up early" three of 20 promised bytes come, and the partial
  // file grows from "all t" to "all that". Where a second, full attempt fails, the part that was
  // there before is still there.
  const struct {
    const char* what;
    std::string partial;
    // One range for each connection expected, empty where the request had no Range header.
    std::vector<std::string> answers, ranges;
    // `left` is what the partial file holds afterwards; "none" means that it is gone.
    std::string error, left = "none";
  } cases[] = {
      {"the usual", "", {whole}, {""}, ""},
      {"goes on where it was cut", begun, {rest(5)}, {"bytes=5-"}, ""},
      {"was cut before the last step", content, {}, {}, ""},
      {"knows no ranges", begun, {whole, whole}, {"bytes=5-", ""}, ""},
      {"has less than is here", content + "!", {fileAnswer("416 Too Far"), whole}, {"bytes=25-", ""}, ""},
      {"has another file by now", "xxxxx", {rest(5), whole}, {"bytes=5-", ""}, ""},
      {"has it elsewhere", begun, {fileAnswer("302 Found\r\nLocation: /else"), rest(5)}, {"bytes=5-", "bytes=5-"}, ""},
      {"without a length", "", {"HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + content}, {""}, ""},

      {"hangs up early",
       begun,
       {fileAnswer("206 Part", content.substr(5, 3), 20)},
       {"bytes=5-"},
       "read body: ",
       "all that"},
      {"hangs up at once", begun, {}, {"bytes=5-"}, "download URL: ", begun},
      {"is gone", begun, {fileAnswer("404 Not Found", "no")}, {"bytes=5-"}, "download URL: status 404", begun},
      {"isn't who answers", begun, {page}, {"bytes=5-"}, "download URL: a web page came in its place", begun},
      {"is hidden behind a page later", begun, {whole, page}, {"bytes=5-", ""}, "a web page came in its place", begun},
      {"has something else", "", {wrong}, {""}, "sha mismatch for tool.zip"},
      {"still has something else", "xx", {rest(2), wrong}, {"bytes=2-", ""}, "sha mismatch for tool.zip", "xx"},
      {"is sorry", begun, {sorry, sorry}, {"bytes=5-", ""}, "sha mismatch for tool.zip", begun},
      {"says so in JSON", begun, {json}, {"bytes=5-"}, "download URL: a message came in its place", begun},
      {"is sorry for a part", begun, {part, part}, {"bytes=5-", ""}, "sha mismatch for tool.zip", begun},
      {"is sorry and gone", begun, {part}, {"bytes=5-", ""}, "download URL: ", begun},
      {"never has it", begun, {whole, fileAnswer("416 No")}, {"bytes=5-", ""}, "restart download fresh", begun},
      {"never ends", "", {"HTTP/1.1 200 OK\r\n\r\n" + std::string(forever)}, {""}, "download URL: no end after 64 MiB"},
      {"has too much", begun, {fileAnswer("206 Part", "", std::size_t(1) << 60)}, {"bytes=5-"}, "MiB free on", begun},
  };
  // 67,108,864 bytes, the limit that the answer without an end runs into.
  wanted.longest = 64 << 20;
  for (const auto& each : cases) {
    // An old file is in place each time, so a failed download shows whether it left that file
    // alone.
    put(target, old);
    put(partial, each.partial);
    host.answers = each.answers;
    auto error = fetch(patience);
    EXPECT_THAT(error, HasSubstr(each.error)) << each.what;
    // Any text contains the empty string, so the check above would let an unexpected error pass
    // where none is expected.
    EXPECT_EQ(error.empty(), each.error.empty()) << each.what;
    EXPECT_EQ(read(target), each.error.empty() ? content : old) << each.what;
    EXPECT_EQ(read(partial), each.left) << each.what;
    EXPECT_EQ(host.ranges(), each.ranges) << each.what;
  }
}

TEST_F(DownloadTest, AChangedFileReplacesALargePartOfTheOldOne) {
  const std::string large(3 << 20, 'n');
  wanted.sha256 = toHex(sha256(large));
  // Two MiB of the wrong letter. The last MiB from the server completes the length but not the
  // checksum, so all three have to be fetched again.
  put(partial, std::string(2 << 20, 'o'));
  host.answers = {fileAnswer("206 Partial Content", large.substr(2 << 20)), fileAnswer("200 OK", large)};
  EXPECT_EQ(fetch(patience), "");
  EXPECT_EQ(read(target), large);
}

TEST_F(DownloadTest, WhoeverLeavesFindsWhatHadArrived) {
  Context caller;
  // Cancels from inside the download, at its first report of progress.
  wanted.report = [&](const DownloadProgress&) { caller.cancel(Error("gone")); };
  wanted.sha256 = toHex(sha256("more than will ever come"));
  // Without a length or an end, this body keeps the download busy until the caller leaves.
  host.answers = {"HTTP/1.1 200 OK\r\n\r\n" + std::string(forever)};
  EXPECT_EQ(fetch(caller), "gone");
  EXPECT_GT(fs::file_size(partial), 0u);
}

// Two of them would fill the disk otherwise, and agents couldn't work.
TEST_F(DownloadTest, HasItsRoomFromTheStart) {
  constexpr std::int64_t size = 256 << 20;
  auto taken = [&] {
    // st_blocks counts allocated units of 512 bytes. The file's length wouldn't do, since a sparse
    // file can be long and take no room.
    struct stat status {};
    return ::stat(partial.c_str(), &status) == 0 ? status.st_blocks * 512 : 0;
  };
  Context caller;
  std::int64_t reserved = 0;
  wanted.report = [&](const DownloadProgress&) {
    // Measured before the cancel, as the room is given back afterwards.
    reserved = taken();
    caller.cancel(Error("gone"));
  };
  host.answers = {fileAnswer("200 OK", forever, size)};
  EXPECT_EQ(fetch(caller), "gone");
  EXPECT_GE(reserved, size);
  EXPECT_LT(taken(), size) << "the rest is given back";
}

TEST_F(DownloadTest, TwoAtOnceFetchItOnce) {
  // Two answers, so that a second request would succeed and show up in the count of ranges rather
  // than as an error.
  host.answers = {fileAnswer("200 OK", content), fileAnswer("200 OK", content)};
  auto other = std::async(std::launch::async, [&] { return download(patience, wanted); });
  auto file = download(patience, wanted);
  ASSERT_TRUE(file);
  // One of the two fetched the file and the other found it there; which one is left to chance.
  EXPECT_NE(file->wasHere, other.get()->wasHere);
  EXPECT_EQ(file->size, content.size());
  EXPECT_EQ(host.ranges().size(), 1u);
  EXPECT_EQ(read(partial), "none");
}

TEST_F(DownloadTest, AddressesFromOutsideLeadNowhereInside) {
  wanted.publicOnly = true;
  EXPECT_THAT(fetch(patience), HasSubstr("download URL: "));
  // The host runs on this machine; no range recorded means that no request got to it.
  EXPECT_THAT(host.ranges(), IsEmpty());
}

}  // namespace
}  // namespace pelora::http
