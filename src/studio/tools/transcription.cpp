#include <re2/re2.h>

#include <algorithm>

#include "agents/access/turn_folder.h"
#include "base/json_object.h"
#include "base/text.h"
#include "models/models.h"
#include "models/whisper_client.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/tools/alignment.h"
#include "studio/tools/media_programs.h"
#include "studio/tools/video_tools.h"
#include "studio/workspace/media_bin.h"

namespace pelora::studio {

namespace {

constexpr auto description =
    "Transcribe one media file from this project's bin and write intermediates/transcript.json plus a readable "
    "intermediates/transcript.md. Returns the alignment mode: word means every word carries its own timing, segment "
    "means the WhisperX aligner is missing or has failed, and cuts made from this transcript land on segment "
    "boundaries. Re-running returns the saved transcript unless force is true, because transcription is the slowest "
    "step in the pipeline. That of the next media file takes its place, but all stay in intermediates/transcripts/: "
    "search there for what is said in any of them.";

constexpr auto schema = R"json({
  "type": "object",
  "properties": {
    "media": {
      "type": "string",
      "description": "Bin file to transcribe, for example media/take-1.mov. Linked sources outside the workspace are read in place."
    },
    "language": {
      "type": "string",
      "description": "Spoken language code such as en. Omit or pass auto to let the model detect it."
    },
    "model": {
      "type": "string",
      "description": "Installed speech model id. Omit to use the most accurate one installed."
    },
    "alignment": {
      "type": "string",
      "enum": ["auto", "segment"],
      "description": "auto (default) upgrades to word timings when the aligner is installed; segment skips alignment."
    },
    "force": {
      "type": "boolean",
      "description": "Transcribe again even when a saved transcript for this media exists. That one goes to intermediates/replaced-transcripts/: take over what people have corrected in it."
    }
  },
  "required": ["media"]
})json";

constexpr std::string_view videoSpeechModelPreference[] = {"whisper-large-v3-turbo-q5", "whisper-large-v3-turbo",
                                                           "whisper-small-en", "whisper-base-en", "whisper-tiny-en"};

constexpr auto bestModel = "Whisper Large v3 Turbo compact";

constexpr auto segmentNote =
    "Segment timings only - {}, so there are no per-word timings. Cuts placed from this transcript land on segment "
    "boundaries and can be up to a second away from the word they were aimed at. Say so before cutting{}.";
constexpr auto cutOffNote = " The file breaks off, so what was said later isn't in here.";
constexpr auto englishNote =
    "This model takes all speech for English. If it is in another language, transcribe it again with that language and "
    "force.";
constexpr auto wordNote = "Word timings from WhisperX forced alignment. Cuts can be placed on exact word boundaries.";

struct TranscribeArguments {
  std::string media, language, model, alignment;
  bool force = false;

  void members(auto&& json) {
    json("media", media);
    json("language", language);
    json("model", model);
    json("alignment", alignment);
    json("force", force);
  }
};

// All who make such models call them so: "whisper-small-en", "ggml-small.en-q5_1".
bool knowsOnlyEnglish(const std::string& model) { return RE2::PartialMatch(model, R"(\ben\b)"); }

// `language` is the code of the one that was asked for.
json::Raw resultOf(const VideoTranscript& transcript, bool isReused, std::string_view language,
                   const std::string& alignmentError = {}) {
  std::size_t words = 0;
  for (const auto& segment : transcript.segments) words += segment.words.size();
  return videoToolResult(json::object(
      "alignment", transcript.alignment, "alignmentError", alignmentError, json::OmitEmpty, "alignmentNote",
      transcript.alignmentNote, "durationSeconds", transcript.durationSeconds, "language", transcript.language,
      "languageNote", language != "en" && knowsOnlyEnglish(transcript.model) ? englishNote : "", json::OmitEmpty,
      "markdown", transcriptTextPath, "media", transcript.media, "model", transcript.model, "reused", isReused,
      "section", "intermediates", "segments", transcript.segments.size(), "transcript", transcriptPath,
      "videoWorkspaceChanged", true, "words", words));
}

// The wanted one, or the most accurate one that knows the language. `language` is a code, empty when it isn't known.
Result<models::Installed> pickVideoSpeechModel(const Config& config, std::string_view wanted,
                                               std::string_view language) {
  auto installed = TRY(models::listInstalled(config));
  std::erase_if(installed, [](auto& model) { return !model.isSpeech(); });
  if (installed.empty()) {
    return fail("no transcription model is installed - open Setup and install one ({} is the pick for video)",
                bestModel);
  }
  std::ranges::stable_sort(installed, {}, [](auto& model) {  // the others stay behind them, by id
    return std::ranges::find(videoSpeechModelPreference, model.id) - std::begin(videoSpeechModelPreference);
  });
  auto fits = [&](auto& model) { return text::isOneOf(language, {"", "en"}) || !knowsOnlyEnglish(model.id); };
  const auto best = std::ranges::find_if(installed, fits);
  const auto chosen = wanted.empty() ? best : std::ranges::find(installed, wanted, &models::Installed::id);
  if (!wanted.empty() && chosen == installed.end()) return fail("transcription model {} is not installed", wanted);
  if (chosen != installed.end() && fits(*chosen)) return *chosen;
  if (best != installed.end()) return fail("{} knows only English - take {}", wanted, best->id);
  return fail("{} knows only English - offer to install {} in Setup", wanted.empty() ? installed.front().id : wanted,
              bestModel);
}

// A filter graph that mixes all who speak. Silence takes the place of sound that begins late or has gaps: all times are
// those of the recording.
std::string everySpeaker(ProbedVideo film) {
  if (film.speakers.empty()) film.speakers = {0};  // ffmpeg says then what is wrong
  // Older releases of ffmpeg end with the second but last when the first is the last. So that is a moment of silence.
  std::string graph = "anullsrc=d=0.1[silence];", tracks = "[silence]";
  for (auto track : film.speakers) {
    graph += fmt::format("[0:a:{0}]aresample=async=1:first_pts=0[{0}];", track);
    tracks += fmt::format("[{}]", track);
  }
  return fmt::format("{}{}amix=inputs={}", graph, tracks, film.speakers.size() + 1);
}

// Whether the recording is whole: a copy may have broken off, or a battery have been empty.
Result<bool> extractVideoAudio(const Config& config, const Context& context, const fs::path& source,
                               const fs::path& audio) {
  constexpr auto what = "extract audio";
  const auto film = probeVideo(config, context, source);
  if (film && film->sound.empty()) return fail("{}: {} has no sound", what, source.filename().string());
  const auto sound = everySpeaker(film.value_or(ProbedVideo()));
  auto complaints = TRY(runFFmpeg(
      config, context.within(1h), what,
      {"-i", source, "-vn", "-filter_complex", sound, "-ac", "1", "-ar", "16000", "-c:a", "pcm_s16le", audio}));
  if (!videoToolFileIsRegular(audio)) return fail("{}: ffmpeg reported success but wrote no audio", what);
  return complaints.find("partial file") == complaints.npos && complaints.find("prematurely") == complaints.npos;
}

Result<models::Transcript> transcribeVideoAudio(VideoSession& session, const Context& context,
                                                const models::Installed& model, const fs::path& audio,
                                                const std::string& language) {
  auto limit = context.within(4h);
  auto server = session.models.speechServer(limit, model);
  if (server) return models::transcribeFile(limit, server->baseURL, audio, language);
  session.bridge.logf("[video] whisper-server spawn failed for {} on {}: {}", model.id, models::probedEngine,
                      server.error().text());
  if (!server.error().is(models::binaryNotFound)) return fail(server.error().in("start whisper-server"));
  return fail("this installation is missing the transcription engine - {}", models::whisperServer().remedy);
}

std::vector<VideoTranscriptSegment> spokenSegments(const models::Transcript& said) {
  std::vector<VideoTranscriptSegment> segments;
  for (const auto& segment : said.segments) {
    if (text::isBlank(segment.text)) continue;
    segments.push_back({.start = segment.start, .end = segment.end, .text = text::trimmed(segment.text)});
  }
  return segments;
}

// Without an aligner the transcript stays as it is, but for its note. The result is what went wrong.
std::string align(VideoSession& session, const Context& context, const fs::path& workspace,
                  const VideoAlignment& wanted, VideoTranscript& transcript) {
  auto aligned = alignVideoTranscript(*session.bridge.config(), context, workspace, wanted);
  if (aligned) {
    transcript.segments = std::move(*aligned);
    transcript.alignment = "word";
    transcript.alignmentNote = wordNote;
    return "";
  }
  const auto& error = aligned.error().text();
  session.bridge.logf("[video] alignment for project {}: {}", session.projectID, error);
  bool isMissing = aligned.error().is(alignerNotInstalled);
  transcript.alignmentNote =
      fmt::format(segmentNote, isMissing ? error : fmt::format("the WhisperX aligner failed ({})", error),
                  isMissing ? ", and offer to install the aligner in Setup for word accuracy" : "");
  return error;
}

Result<json::Raw> transcribe(VideoSession& session, const Context& context, const TranscribeArguments& arguments) {
  auto workspace = TRY(session.workspace());
  auto source = TRY(resolveVideoMediaSource(workspace, arguments.media));
  fs::path media = pathInWorkspace(workspace, arguments.media);
  if (media.is_absolute()) media = media.filename();  // it is linked from there
  auto transcript = newVideoTranscript(workspace, media, source);
  auto saved = [&]() -> std::optional<VideoTranscript> {
    if (arguments.force) return {};
    return readExistingVideoTranscript(workspace, transcript, source);
  };
  const auto language = TRY(models::languageCode(arguments.language));
  if (auto existing = saved()) return resultOf(*existing, true, language);

  auto config = session.bridge.config();
  auto model = TRY(pickVideoSpeechModel(*config, text::trim(arguments.model), language));

  // All transcriptions of a workspace use the same files, and the one before may have been of the same recording.
  auto lockFile = TRY(workspaceOutputPath(workspace, "intermediates/.pelora-transcription-lock"));
  auto lock = TRY(files::lock(context, lockFile));
  if (auto existing = saved()) return resultOf(*existing, true, language);

  auto work = TRY(agents::makeToolFolder(*config));
  auto audio = work.path() / "transcribe-audio.wav";
  transcript.generatedAt = Time::now();  // the recording may be replaced while it is being heard
  const bool isWhole = TRY(extractVideoAudio(*config, context, source, audio));
  auto said = TRY(transcribeVideoAudio(session, context, model, audio, language));
  transcript.segments = spokenSegments(said);
  if (transcript.segments.empty()) {
    return fail("the transcription returned no speech - check that the media has an audio track");
  }
  transcript.model = model.id;
  transcript.language = text::trimmed(said.language);
  transcript.durationSeconds = said.duration;
  transcript.alignment = "segment";
  transcript.alignmentNote = fmt::format(segmentNote, "the aligner was left out as asked", "");
  std::string alignmentError;
  if (text::trim(arguments.alignment) != "segment") {
    const VideoAlignment wanted{audio, language.empty() ? transcript.language : language, transcript.segments};
    alignmentError = align(session, context, workspace, wanted, transcript);
  }
  if (!isWhole) transcript.alignmentNote += cutOffNote;
  TRY(writeVideoTranscript(workspace, transcript));
  orLog("[video] keep the audio", moveIntoWorkspace(context, audio, workspace, "intermediates/transcribe-audio.wav"));
  return resultOf(transcript, false, language, alignmentError);
}

}  // namespace

Tool transcribeTool(VideoSession& session) {
  return {.name = "video_transcribe",
          .description = description,
          .inputSchema = {schema},
          .run = calling(transcribe, session)};
}

}  // namespace pelora::studio
