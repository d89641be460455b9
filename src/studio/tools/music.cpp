#include <re2/re2.h>

#include "base/json_object.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "base/times.h"
#include "bridge/logs.h"
#include "chat/builder_cloud.h"
#include "http/url.h"
#include "studio/tools/video_tools.h"
#include "studio/workspace/media_bin.h"

namespace pelora::studio {

namespace {

constexpr std::string_view cacheFolder = "intermediates/music-cache/";
constexpr std::size_t longestTrack = 24 << 20;
constexpr auto showingCards =
    "The app is showing the user playable cards for these tracks. Do not paste the file paths or re-list the tracks as "
    "text. Wait for the user to pick one, then use it as the music bed by its previewPath.";
constexpr std::string_view audioExtensions[] = {".mp3", ".ogg", ".oga", ".m4a", ".wav", ".flac", ".aac"};

// What the service has found.
struct VideoMusicTrack {
  std::string title, artist;
  std::int64_t durationSeconds = 0;  // 0: unknown
  std::string license, licenseURL;
  bool attributionRequired = false;
  std::string attribution;  // a line that credits the artist
  std::string audioURL, source, sourceID, sourcePageURL;

  void members(auto&& json) {
    json("Title", title);
    json("Artist", artist);
    json("DurationSeconds", durationSeconds);
    json("License", license);
    json("LicenseURL", licenseURL);
    json("AttributionRequired", attributionRequired);
    json("Attribution", attribution);
    json("AudioURL", audioURL);
    json("Source", source);
    json("SourceID", sourceID);
    json("SourcePageURL", sourcePageURL);
  }
};

struct VideoMusicSearchResult {
  std::vector<VideoMusicTrack> results;  // the best first
  std::string source;                    // the library that answered

  void members(auto&& json) {
    json("Results", results);
    json("Source", source);
  }
};

// A track that can be played from the workspace, as pages read it.
struct PlayableTrack {
  VideoMusicTrack about;
  std::string previewPath, origin;  // "library" or "project"

  void members(auto&& json) {
    json("title", about.title);
    json("artist", about.artist, json::OmitEmpty);
    json("durationSeconds", about.durationSeconds, json::OmitEmpty);
    json("license", about.license);
    json("licenseUrl", about.licenseURL, json::OmitEmpty);
    json("attributionRequired", about.attributionRequired, json::OmitEmpty);
    json("attribution", about.attribution, json::OmitEmpty);
    json("previewPath", previewPath);
    json("origin", origin);
    json("source", about.source);
    json("sourcePageUrl", about.sourcePageURL, json::OmitEmpty);
  }
};

// The same track in what the agent is told.
struct TrackSummary {
  explicit TrackSummary(const PlayableTrack& track) : track(track) {}
  const PlayableTrack& track;

  void members(auto&& json) {
    json("artist", track.about.artist);
    json("durationSec", track.about.durationSeconds);
    json("license", track.about.license);
    json("origin", track.origin);
    json("previewPath", track.previewPath);
    json("title", track.about.title);
  }
};

struct FindingMusic {
  std::string query;
  WholeNumber longest, limit;
  bool withProject = true;

  void members(auto&& json) {
    json("query", query);
    json("maxDurationSeconds", longest);
    json("limit", limit);
    json("includeProjectAudio", withProject);
  }
};

Result<VideoMusicSearchResult> fetchMusicCandidates(Bridge& bridge, const Context& context,
                                                    const FindingMusic& wanted) {
  constexpr std::int64_t usual = 6, most = 8;
  auto limit = wanted.limit > 0 ? std::min<std::int64_t>(wanted.limit, most) : usual;
  auto path =
      fmt::format("{}?q={}&limit={}", product::cloud::videoMusic, http::percentEncode(text::trim(wanted.query)), limit);
  if (wanted.longest > 0) path += fmt::format("&maxDurationSeconds={}", wanted.longest.value);
  auto answer = TRY(chat::localBuilderAnswer(bridge, context, "music search", "GET", path));
  return TRY_IN("music search", json::decode<VideoMusicSearchResult>(answer));
}

std::string audioExtensionOf(std::string_view path) {
  auto extension = text::lower(fs::path(path).extension().string());
  return text::isOneOf(extension, audioExtensions) ? extension : "";
}

std::string musicExtension(std::string_view url, std::string_view contentType) {
  auto parsed = http::parseURL(url);
  auto path = parsed ? parsed->target.substr(0, parsed->target.find('?')) : "";
  if (auto extension = audioExtensionOf(path); !extension.empty()) return extension;
  constexpr std::pair<std::string_view, std::string_view> byType[] = {
      {"mpeg", ".mp3"}, {"ogg", ".ogg"}, {"mp4", ".m4a"},  {"m4a", ".m4a"},
      {"aac", ".m4a"},  {"wav", ".wav"}, {"flac", ".flac"}};
  for (auto [type, extension] : byType) {
    if (contentType.find(type) != contentType.npos) return std::string(extension);
  }
  return ".mp3";
}

// Of six hexadecimal digits at most (FNV-1a).
std::string shortMusicHash(std::string_view text) {
  std::uint32_t hash = 2166136261;
  for (unsigned char c : text) hash = (hash ^ c) * 16777619;
  return fmt::format("{:x}", hash & 0xFFFFFF);
}

std::string musicSlug(std::string_view title, std::string_view sourceID) {
  constexpr std::size_t longest = 40;
  auto slug = text::lower(title);
  RE2::GlobalReplace(&slug, "[^a-z0-9]+", "-");
  slug = slug.substr(slug.starts_with('-'), longest);
  if (slug.ends_with('-')) slug.pop_back();
  if (slug.empty()) slug = "track";
  auto id = text::trim(sourceID);
  return id.empty() ? slug : fmt::format("{}-{}", slug, shortMusicHash(id));
}

// The name that the track gets in the folder.
Result<std::string> downloadMusicCandidate(const Context& context, const VideoMusicTrack& track,
                                           const fs::path& workspace, bool publicOnly) {
  const auto slug = musicSlug(track.title, track.sourceID);
  for (auto extension : audioExtensions) {  // it has been found before
    auto name = slug + std::string(extension);
    if (!track.sourceID.empty() && fileExists(workspace / cacheFolder / name)) return name;
  }
  const auto url = text::trimmed(track.audioURL);
  auto answer = http::fetch(context, {.url = url,
                                      .headers = {{"User-Agent", "PeloraVideoStudio/1.0"}},
                                      .time = 60s,
                                      .longestBody = longestTrack,
                                      .redirects = 4,
                                      .publicOnly = publicOnly});
  if (!answer && answer.error().is(errors::tooLarge)) {
    return fail("track exceeds the {} MiB cache limit", longestTrack >> 20);
  }
  if (!answer) return fail(answer.error());
  if (!answer->succeeded()) return fail("source returned status {}", answer->status);
  auto type = answer->headers.get("Content-Type");
  // What archives answer for a track that is gone.
  if (answer->body.empty() || type.starts_with("text/html")) return fail("source returned no audio");
  auto name = slug + musicExtension(url, type);
  return writeVideoMediaFile(context, workspace, cacheFolder, name,
                             [&](Draft& draft) { return draft.write(answer->body); });
}

std::vector<PlayableTrack> projectAudioCandidates(const fs::path& workspace) {
  std::vector<PlayableTrack> tracks;
  for (const auto& file : videoFileEntries(workspace / "media").value_or(std::vector<VideoFileEntry>())) {
    if (audioExtensionOf(file.name).empty()) continue;
    tracks.push_back({{.title = file.name, .source = "project"}, "media/" + file.name, "project"});
  }
  std::sort(tracks.begin(), tracks.end(), [](auto& a, auto& b) { return a.previewPath < b.previewPath; });
  return tracks;
}

// What the user should know about the tracks that are there, or aren't.
std::string_view noteOn(const Result<VideoMusicSearchResult>& found, bool anyDownloaded, bool anyTrack) {
  if (!found) return "Couldn't reach the royalty-free library just now, so these tracks are from your project.";
  if (anyDownloaded) return "";
  if (found->results.empty()) {
    return anyTrack ? "" : "No royalty-free matches and no project audio. Try a different description.";
  }
  return anyTrack ? "Found royalty-free matches but couldn't download them just now, so these tracks are from your "
                    "project."
                  : "Found royalty-free matches but couldn't download any just now. Try again in a moment.";
}

Result<json::Raw> findMusic(VideoSession& session, const Context& context, const FindingMusic& arguments) {
  if (text::isBlank(arguments.query)) {
    return fail("query is required - describe the music, e.g. 'calm acoustic' or 'upbeat electronic'");
  }
  auto workspace = TRY(session.workspace());
  auto manifestPath = fmt::format("{}latest.json", cacheFolder);
  auto manifestFile = TRY_IN("prepare the music cache folder", workspaceOutputPath(workspace, manifestPath));

  auto found = fetchMusicCandidates(session.bridge, context, arguments);
  std::vector<PlayableTrack> tracks;
  for (const auto& track : found ? found->results : std::vector<VideoMusicTrack>()) {
    auto name = downloadMusicCandidate(context, track, workspace, session.publicOnly);
    if (context.ended()) return fail(context.cause());
    if (name) tracks.push_back({track, fmt::format("{}{}", cacheFolder, *name), "library"});
    if (!name) orLog(fmt::format("[video] music download {}", text::quote(track.audioURL)), fail(name.error()));
  }
  const bool anyDownloaded = !tracks.empty();
  if (arguments.withProject) {
    for (auto& track : projectAudioCandidates(workspace)) tracks.push_back(std::move(track));
  }
  if (!found && tracks.empty()) return fail(found.error().in("music search failed and no project audio was found"));

  const auto query = text::trimmed(arguments.query);
  const auto note = noteOn(found, anyDownloaded, !tracks.empty());
  auto manifest =
      json::encode(json::object("query", query, "generatedAt", Time::now().wholeSecond(), "source",
                                found ? found->source : "", "note", note, json::OmitEmpty, "tracks", tracks),
                   "  ");
  TRY_IN("write the music manifest", files::replace(manifestFile, manifest, 0644, files::Links::replace));
  const std::vector<TrackSummary> summaries(tracks.begin(), tracks.end());
  return videoToolResult(json::object("count", tracks.size(), "instruction", tracks.empty() ? "" : showingCards,
                                      json::OmitEmpty, "manifest", manifestPath, "note", note, json::OmitEmpty, "query",
                                      query, "tracks", summaries, json::OmitEmpty, "videoMusicFound", true));
}

}  // namespace

Tool findMusicTool(VideoSession& session) {
  return {.name = "video_find_music",
          .description =
              "Find playable, royalty-free music for this video. Searches a keyless Creative-Commons library (no API "
              "key needed) and folds in the project's own audio, downloads the candidates into the workspace, and the "
              "app shows the user playable audio cards to audition and pick from. Call this instead of naming tracks "
              "from memory - never list track titles as plain text, they are not playable. After the user picks one, "
              "use it as the music bed by the previewPath the card carries.",
          .inputSchema = {R"({"type":"object","properties":{
            "query":{"type":"string","description":"What the music should feel like, e.g. 'calm acoustic guitar', 'upbeat electronic', 'cinematic piano'."},
            "maxDurationSeconds":{"type":"integer","description":"Optional longest track to return, in seconds. Omit for no limit."},
            "limit":{"type":"integer","description":"How many library candidates to fetch (default 6, capped at 8)."},
            "includeProjectAudio":{"type":"boolean","description":"Also offer audio already in this project's media bin (default true)."}},
            "required":["query"]})"},
          .run = calling(findMusic, session)};
}

}  // namespace pelora::studio
