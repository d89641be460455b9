#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/json.h"

// What a running whisper-server does for its callers.
namespace pelora::models {

struct TranscriptSegment {
  double start = 0, end = 0;  // in seconds, and sometimes later than the sound's own end
  std::string text;

  void members(auto&& json) {
    json("start", start);
    json("end", end);
    json("text", text);
  }
};

struct Transcript {
  std::string language;  // as the server calls it: "german"
  double duration = 0;   // in seconds
  std::string text;
  std::vector<TranscriptSegment> segments;

  void members(auto&& json) {
    json("language", language);
    json("duration", duration);
    json("text", text);
    json("segments", segments);
  }
};

// The code of a language, by which the server knows it: "de" for "de-DE", "german" and "German". Empty for "auto", and
// when none is named.
Result<std::string> languageCode(std::string_view named);

// What is said in a short WAV file, in whatever language.
Result<std::vector<TranscriptSegment>> transcribeWAV(const Context& context, const std::string& baseURL,
                                                     std::string_view wav);

// A recording of any length, which is never in memory as a whole. `language` is a code such as "de"; blank: the
// server finds out.
Result<Transcript> transcribeFile(const Context& context, const std::string& baseURL, const fs::path& audio,
                                  const std::string& language);

}  // namespace pelora::models
