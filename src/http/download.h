#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/files.h"
#include "base/json.h"

namespace pelora::http {

// What a file's name ends with while the file is still on its way.
inline constexpr std::string_view partialSuffix = ".partial";

// How far an install has come, as pages get it. A download itself reports its first two phases.
struct DownloadProgress {
  std::string_view file;   // what is being installed: see Download::name
  std::string_view phase;  // "downloading", "verifying", "extracting", "done" or "error"
  std::int64_t bytes = 0;  // of the file that are here
  std::int64_t total = 0;  // -1 when the server doesn't tell
  double percent = 0;
  std::string error = {}, message = {};

  void members(auto&& json) {
    json("file", file);
    json("phase", phase);
    json("bytes", bytes);
    json("total", total);
    json("percent", percent);
    json("error", error, json::OmitEmpty);
    json("message", message, json::OmitEmpty);
  }
};
using ReportProgress = std::function<void(const DownloadProgress&)>;

struct Download {
  std::string url;
  std::string sha256;  // what the file has to have, in lower-case hexadecimal
  fs::path target;
  std::uint64_t longest = 0;  // more isn't taken; 0: as much as the disk has room for
  bool publicOnly = false;    // as in a ClientRequest: for addresses that somebody else has chosen

  // Called while the file comes, at most every 100 ms, and at its end. `name` stands in these reports.
  std::string_view name = {};
  ReportProgress report = {};
  // Called once the file is whole, right before it takes its place. After an error it doesn't.
  std::function<Result<>()> beforePlacing = {};
};

struct Downloaded {
  std::uint64_t size = 0;
  bool wasHere = false;  // nothing had to come
};

// Fetches a large file. It gets its name when it is whole and has its digest; until then the one that had the name
// stays. A download that was cut short, however it was, goes on where it ended; a sign-in page of the network in the
// file's place does it no harm. A second download of the same file waits for the first.
Result<Downloaded> download(const Context& context, const Download& wanted);

}  // namespace pelora::http
