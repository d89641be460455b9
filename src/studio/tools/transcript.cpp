#include "studio/tools/transcript.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/paths.h"
#include "base/secrets.h"
#include "base/text.h"
#include "studio/workspace/media_bin.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

constexpr int transcriptSchema = 1;
constexpr std::size_t longestTranscript = 256 << 20;

// When the file got its content or its place: a recording that is moved over another one keeps its own, older time.
// Nothing else tells whether a transcript by an earlier release is still true.
Time changeTimeOf(const fs::path& file) {
  struct stat status {};
  ::stat(file.c_str(), &status);
  return Time::at(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
}

// The same for each copy of a recording, whatever it is called. It is made of its size and pieces from all over it:
// some recordings take as long to read as to hear.
std::string markOf(const fs::path& file) {
  constexpr std::uint64_t pieces = 64;
  std::string piece(16 << 10, '\0');
  const Descriptor recording(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
  struct stat status {};
  if (::fstat(recording.number(), &status) != 0) return "";
  const auto size = std::uint64_t(status.st_size);
  Sha256 sum;
  for (std::uint64_t i = 1; i <= pieces; ++i) {
    const auto end = size * i / pieces;
    const auto taken =
        ::pread(recording.number(), piece.data(), piece.size(), off_t(end - std::min(end, piece.size())));
    if (taken < 0) return "";
    sum.add(std::string_view(piece).substr(0, std::size_t(taken)));
  }
  return fmt::format("{}-{}", size, toHex(sum.digest()).substr(0, 16));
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

constexpr std::pair<const char*, const char*> lastOnes[] = {{transcriptPath, ".json"}, {transcriptTextPath, ".md"}};

// Where the transcript of each recording stays.
constexpr auto ownFolder = "intermediates/transcripts";
std::string ownPath(std::string_view name) { return fmt::format("{}/{}", ownFolder, name); }

Result<std::string> textAt(const fs::path& workspace, std::string_view path) {
  return files::read(TRY(resolveWorkspaceFile(workspace, path)), longestTranscript);
}

Result<> write(const fs::path& workspace, std::string_view path, std::string_view text) {
  if (textAt(workspace, path).value_or("") == text) return {};  // its time tells which one is newer
  return files::replace(TRY(workspaceOutputPath(workspace, path)), text, 0644, files::Links::replace);
}

std::optional<VideoTranscript> read(const fs::path& workspace, std::string_view path) {
  auto text = textAt(workspace, path);
  auto saved = text ? json::decode<VideoTranscript>(*text) : fail(text.error());
  return saved ? std::optional(std::move(*saved)) : std::nullopt;
}

// For what has to make room. Agents don't search there.
Result<> putAside(const fs::path& workspace, const std::string& name, std::string_view text) {
  const fs::path folder = "intermediates/replaced-transcripts";
  auto free = name;
  for (int number = 2; isThere(workspace / folder / free); ++number) free = numberedFileName(name, number);
  return write(workspace, (folder / free).string(), text);
}

// Makes a text the recording's own. People may have corrected the one that was there.
Result<> keep(const fs::path& workspace, const std::string& name, std::string_view text) {
  auto present = textAt(workspace, ownPath(name));
  if (present && *present != text) TRY(putAside(workspace, name, *present));
  return write(workspace, ownPath(name), text);
}

// Before another one takes its place: people correct names there, and earlier releases had no other place.
void keepLast(const fs::path& workspace) {
  const auto last = read(workspace, transcriptPath);
  const auto media = last ? last->media : "unreadable";  // an edit may have gone wrong
  for (auto [path, extension] : lastOnes) {
    auto text = textAt(workspace, path);
    const auto name = media + extension;
    if (!text || textAt(workspace, ownPath(name)).value_or("") == *text) continue;
    std::error_code isMissing;  // older than all
    bool isNewer =
        fs::last_write_time(workspace / path, isMissing) >= fs::last_write_time(workspace / ownPath(name), isMissing);
    orLog("[video] keep the transcript", (isNewer ? keep : putAside)(workspace, name, *text));
  }
}

bool isOf(const VideoTranscript& saved, const VideoTranscript& wanted, const fs::path& source) {
  if (saved.schemaVersion != transcriptSchema || saved.media.empty() || saved.segments.empty()) return false;
  if (!saved.recording.empty()) return saved.recording == wanted.recording;
  return saved.media == wanted.media &&  // its disk may have another name each time
         fs::path(saved.mediaSource).filename() == fs::path(wanted.mediaSource).filename() &&
         changeTimeOf(source) <= saved.generatedAt;
}

// What the recordings with a transcript were called. The text that was corrected last comes first: films are moved to
// another folder and back.
std::vector<std::string> namesIn(const fs::path& folder) {
  std::vector<std::pair<fs::file_time_type, std::string>> texts;
  std::error_code unreadable;
  for (fs::recursive_directory_iterator entry(folder, unreadable), end; !unreadable && entry != end;
       entry.increment(unreadable)) {
    std::error_code gone;
    auto name = entry->path().lexically_relative(folder);
    if (entry->is_regular_file(gone)) texts.emplace_back(entry->last_write_time(gone), name.replace_extension());
  }
  std::ranges::sort(texts, std::greater());
  std::vector<std::string> names;
  for (const auto& [time, name] : texts) {
    if (!text::isOneOf(name, names)) names.push_back(name);
  }
  return names;
}

}  // namespace

VideoTranscript newVideoTranscript(const fs::path& workspace, std::string media, const fs::path& source) {
  VideoTranscript transcript{.schemaVersion = transcriptSchema, .media = std::move(media), .recording = markOf(source)};
  if (source != (workspace / transcript.media).lexically_normal()) transcript.mediaSource = source;
  return transcript;
}

std::optional<VideoTranscript> readExistingVideoTranscript(const fs::path& workspace, const VideoTranscript& wanted,
                                                           const fs::path& source) {
  keepLast(workspace);
  for (const auto& name : namesIn(workspace / ownFolder)) {
    auto saved = read(workspace, ownPath(name + ".json"));
    if (!saved || !isOf(*saved, wanted, source)) continue;
    for (auto [last, extension] : lastOnes) {
      auto text = textAt(workspace, ownPath(name + extension));
      if (!text) continue;
      if (auto at = text->find(saved->media); at != text->npos) text->replace(at, saved->media.size(), wanted.media);
      orLog("[video] take the saved transcript", write(workspace, last, *text));
    }
    saved->media = wanted.media;
    return saved;
  }
  return {};
}

Result<> writeVideoTranscript(const fs::path& workspace, const VideoTranscript& transcript) {
  const auto data = json::encode(transcript, "\t") + "\n", text = videoTranscriptMarkdown(transcript);
  keepLast(workspace);
  TRY_IN("write transcript", write(workspace, transcriptPath, data));
  TRY_IN("write transcript markdown", write(workspace, transcriptTextPath, text));
  orLog("[video] keep the transcript", keep(workspace, transcript.media + ".json", data));
  orLog("[video] keep the transcript", keep(workspace, transcript.media + ".md", text));
  return {};
}

std::string videoTimecode(double seconds) {
  auto milliseconds = std::int64_t(std::max(seconds, 0.0) * 1000 + 1e-6);  // 0.29 isn't quite 0.29
  auto whole = milliseconds / 1000;
  return fmt::format("{:02}:{:02}:{:02}.{:03}", whole / 3600, whole / 60 % 60, whole % 60, milliseconds % 1000);
}

}  // namespace pelora::studio
