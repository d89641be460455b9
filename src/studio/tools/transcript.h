#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/json.h"
#include "base/times.h"

// What is said in a recording, and when: by it agents know where to cut.
namespace pelora::studio {

struct VideoTranscriptWord {
  std::string word;
  double start = 0, end = 0;  // in seconds from the start of the recording

  void members(auto&& json) {
    json("word", word);
    json("start", start);
    json("end", end);
  }
};

struct VideoTranscriptSegment {
  double start = 0, end = 0;
  std::string text;
  std::vector<VideoTranscriptWord> words;

  void members(auto&& json) {
    json("start", start);
    json("end", end);
    json("text", text);
    json("words", words, json::OmitEmpty);
  }
};

struct VideoTranscript {
  int schemaVersion = 0;
  std::string media;        // as the agent calls it
  std::string mediaSource;  // the file, when that lies elsewhere
  std::string model, language;
  double durationSeconds = 0;
  std::string alignment;      // "word" or "segment": how exact the times are
  std::string alignmentNote;  // what that means for cuts
  Time generatedAt;           // what has changed in the recording since then isn't in here
  std::string recording;      // a mark by which each copy of it is known
  std::vector<VideoTranscriptSegment> segments;

  void members(auto&& json) {
    json("schemaVersion", schemaVersion);
    json("media", media);
    json("mediaSource", mediaSource, json::OmitEmpty);
    json("model", model);
    json("language", language, json::OmitEmpty);
    json("durationSeconds", durationSeconds);
    json("alignment", alignment);
    json("alignmentNote", alignmentNote);
    json("generatedAt", generatedAt);
    json("recording", recording, json::OmitEmpty);
    json("segments", segments);
  }
};

// One without text yet, for the file behind `media`.
VideoTranscript newVideoTranscript(const fs::path& workspace, std::string media, const fs::path& source);

// The last one that an agent has asked for.
inline constexpr auto transcriptPath = "intermediates/transcript.json",
                      transcriptTextPath = "intermediates/transcript.md";

// The saved one of the same recording, whatever that was called then and wherever it lay. It takes the place of the
// last one.
std::optional<VideoTranscript> readExistingVideoTranscript(const fs::path& workspace, const VideoTranscript& wanted,
                                                           const fs::path& source);

// Also as a text for people, beside it, and both once more below intermediates/transcripts, where those of all
// recordings stay: each took hours. Another text that was there goes to intermediates/replaced-transcripts: people
// correct them.
Result<> writeVideoTranscript(const fs::path& workspace, const VideoTranscript& transcript);

std::string videoTimecode(double seconds);  // "01:02:05.500"

}  // namespace pelora::studio
