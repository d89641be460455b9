#include "studio/tools/transcript.h"

#include <sys/stat.h>

#include "base/text.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

constexpr int transcriptSchema = 1;
constexpr std::size_t longestTranscript = 256 << 20;

// When the file got its content or its place: a recording that is moved over another one keeps its own, older time.
Time changeTimeOf(const fs::path& file) {
  struct stat status {};
  ::stat(file.c_str(), &status);
  return Time::at(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
}

std::string videoTranscriptMarkdown(const VideoTranscript& transcript) {
  auto text = fmt::format("# Transcript\n\n- Media: {}\n- Model: {}\n- Alignment: {}\n- {}\n- Duration: {}\n\n",
                          transcript.media, transcript.model, transcript.alignment, transcript.alignmentNote,
                          videoTimecode(transcript.durationSeconds));
  for (const auto& segment : transcript.segments) {
    if (text::isBlank(segment.text)) continue;
    text += fmt::format("[{} -> {}] {}\n\n", videoTimecode(segment.start), videoTimecode(segment.end),
                        text::trim(segment.text));
  }
  return text;
}

// Where the recording's own transcript stays, without the extension.
std::string ownPath(const VideoTranscript& transcript) { return "intermediates/transcripts/" + transcript.media; }

constexpr std::pair<const char*, const char*> lastOnes[] = {{transcriptPath, ".json"}, {transcriptTextPath, ".md"}};

Result<> write(const fs::path& workspace, std::string_view path, std::string_view content) {
  return files::replace(TRY(workspaceOutputPath(workspace, path)), content, 0644, files::Links::replace);
}

std::optional<VideoTranscript> read(const fs::path& workspace, std::string_view path) {
  auto text = files::read(workspace / path, longestTranscript);
  auto saved = text ? json::decode<VideoTranscript>(*text) : fail(text.error());
  return saved ? std::optional(std::move(*saved)) : std::nullopt;
}

// Before another one takes its place: people correct names there, and earlier releases had no other place.
void keepLast(const fs::path& workspace) {
  auto last = read(workspace, transcriptPath);
  for (auto [path, extension] : lastOnes) {
    if (!last) return;
    auto own = workspaceOutputPath(workspace, ownPath(*last) + extension);
    std::error_code isMissing;  // older than all
    if (!own || fs::last_write_time(workspace / path, isMissing) <= fs::last_write_time(*own, isMissing)) continue;
    fs::rename(workspace / path, *own, isMissing);
  }
}

}  // namespace

VideoTranscript newVideoTranscript(const fs::path& workspace, std::string media, const fs::path& source) {
  VideoTranscript transcript{.schemaVersion = transcriptSchema, .media = std::move(media)};
  if (source != (workspace / transcript.media).lexically_normal()) transcript.mediaSource = source;
  return transcript;
}

std::optional<VideoTranscript> readExistingVideoTranscript(const fs::path& workspace, const VideoTranscript& wanted,
                                                           const fs::path& source) {
  for (const auto& path : {std::string(transcriptPath), ownPath(wanted) + ".json"}) {
    auto saved = read(workspace, path);
    bool isWanted = saved && saved->schemaVersion == transcriptSchema && saved->media == wanted.media &&
                    fs::path(saved->mediaSource).filename() == fs::path(wanted.mediaSource).filename() &&
                    !saved->segments.empty();  // its disk may have another name each time
    if (!isWanted || changeTimeOf(source) > saved->generatedAt) continue;
    if (path == transcriptPath) return saved;
    keepLast(workspace);
    for (auto [last, extension] : lastOnes) {
      auto text = files::read(workspace / (ownPath(wanted) + extension), longestTranscript);
      if (text) orLog("[video] take the saved transcript", write(workspace, last, *text));
    }
    return saved;
  }
  return {};
}

Result<> writeVideoTranscript(const fs::path& workspace, const VideoTranscript& transcript) {
  const auto data = json::encode(transcript, "\t") + "\n", text = videoTranscriptMarkdown(transcript);
  keepLast(workspace);
  TRY_IN("write transcript", write(workspace, transcriptPath, data));
  TRY_IN("write transcript markdown", write(workspace, transcriptTextPath, text));
  orLog("[video] keep the transcript", write(workspace, ownPath(transcript) + ".json", data));
  orLog("[video] keep the transcript", write(workspace, ownPath(transcript) + ".md", text));
  return {};
}

std::string videoTimecode(double seconds) {
  auto milliseconds = std::int64_t(std::max(seconds, 0.0) * 1000 + 1e-6);  // 0.29 isn't quite 0.29
  auto whole = milliseconds / 1000;
  return fmt::format("{:02}:{:02}:{:02}.{:03}", whole / 3600, whole / 60 % 60, whole % 60, milliseconds % 1000);
}

}  // namespace pelora::studio
