#include <future>

#include "bridge/process_context.h"
#include "fakes/model_file.h"
#include "studio/tools/alignment.h"
#include "studio/tools/media_programs.h"
#include "studio/tools/transcript.h"
#include "studio/video_tools_test.h"
#include "studio/workspace/media_bin.h"

using testing::HasSubstr;

namespace pelora::studio {
namespace {

using fakes::need;

TEST(VideoTimecode, CutsOffWhatIsShorterThanAMillisecond) {
  const std::pair<double, std::string> cases[] = {
      {-2, "00:00:00.000"}, {59.9999, "00:00:59.999"}, {0.29, "00:00:00.290"}, {3725.5, "01:02:05.500"}};
  for (const auto& [seconds, code] : cases) EXPECT_EQ(videoTimecode(seconds), code);
}

// Its ffmpeg only notes what it hears, a line for each recording.
class TranscriptionTest : public VideoToolsTest {
 protected:
  TranscriptionTest() {
    need(machine.bridge->configuration().update(
        [&](Config& config) { config.videoToolsDir = (machine.home() / "tools").string(); }));
    machine.program("tools/ffmpeg/ffmpeg",
                    "echo \"$*\" >> \"$HOME/heard\"; for last; do :; done; echo sound > \"$last\"");
    say(R"({"language":"german","duration":2.5,"segments":[{"start":0.5,"end":1,"text":" Ja. "},{"start":1,"end":2,"text":" "}]})");
    put("media/take-1.mov", "film");
  }

  void say(const std::string& answer) {
    fakes::ModelFile model{.replies = {{"/inference", {.body = {answer}}}}};
    for (auto name : {"whisper-tiny-en.bin", "whisper-small-en.bin", "a.bin"}) {
      need(files::makeFolders(modelFolder));
      need(files::replace(modelFolder / name, json::encode(model)));
    }
  }
  // An aligner that runs the script it is given as a shell would, and answers with one word.
  void installAligner() {
    machine.program(
        "tools/environments/whisperx-align/bin/python",
        "cat > \"$HOME/script\"; echo \"$*\" > \"$HOME/aligned\"\n"
        "while [ \"$1\" != --out ]; do shift; done\n"
        R"(echo '{"segments":[{"start":0.5,"end":1,"text":"Ja.","words":[{"word":"Ja.","start":0.6,"end":0.9}]}]}' > "$2")");
    need(files::replace(machine.home() / "tools/environments/whisperx-align/.pelora-version", "1"));
  }
  std::string transcribe(const std::string& more = "") {
    return call(transcribeTool(session), R"({"media":"media/take-1.mov")" + more + "}");
  }
  std::string home(const std::string& name) const { return files::read(machine.home() / name).value_or(""); }
  auto timesHeard() const { return text::split(home("heard"), "\n").size() - 1; }

  fakes::Variable servers{"WHISPER_DIR", fakes::modelServers};
  const fs::path modelFolder = machine.bridge.folder() / "data/models";
};

TEST_F(TranscriptionTest, TellsWhatIsSaidAndWhen) {
  auto result = transcribe();
  EXPECT_THAT(result, HasSubstr(R"("alignmentError": "the WhisperX aligner is not installed")"));
  EXPECT_THAT(result, HasSubstr(R"("model": "whisper-small-en")"));
  EXPECT_THAT(result, HasSubstr(R"("reused": false)"));
  EXPECT_THAT(home("heard"), HasSubstr("-i " + (workspace / "media/take-1.mov").string() + " -vn "));
  EXPECT_THAT(read("intermediates/transcript.json"),
              HasSubstr("\t\"segments\": [\n\t\t{\n\t\t\t\"start\": 0.5,\n\t\t\t\"end\": 1,\n\t\t\t\"text\": "
                        "\"Ja.\"\n\t\t}\n\t]\n}\n"));
  auto text = read("intermediates/transcript.md");
  EXPECT_TRUE(text.starts_with(
      "# Transcript\n\n- Media: media/take-1.mov\n- Model: whisper-small-en\n- Alignment: segment\n- Segment "));
  EXPECT_TRUE(text.ends_with("\n- Duration: 00:00:02.500\n\n[00:00:00.500 -> 00:00:01.000] Ja.\n\n")) << text;

  EXPECT_THAT(transcribe(R"(,"model":"a","alignment":"segment","force":true)"),
              testing::Not(HasSubstr("alignmentError")));
  EXPECT_THAT(transcribe(R"(,"model":"b","force":true)"), "transcription model b is not installed");
  say(R"({"segments":[]})");
  EXPECT_THAT(transcribe(R"(,"model":"whisper-tiny-en","force":true)"),
              HasSubstr("the transcription returned no speech"));
  machine.program("tools/ffmpeg/ffmpeg", "echo 'take-1.mov: Input/output error'");
  EXPECT_EQ(transcribe(R"(,"force":true)"), "extract audio: take-1.mov: Input/output error");
  for (std::string end : {"for last; do :; done; echo sound > \"$last\"", "echo moov atom not found; exit 1"}) {
    machine.program("tools/ffmpeg/ffmpeg", "echo more >> \"$6\"; " + end);
    EXPECT_EQ(transcribe(R"(,"force":true)"),
              "extract audio: take-1.mov is still being written - try again once it is complete");
  }
  EXPECT_THAT(read("intermediates/transcript.md"), HasSubstr("Ja.")) << "the earlier one stays";

  say(R"({"segments":[{"start":0.5,"end":1,"text":"So far."}]})");
  machine.program("tools/ffmpeg/ffmpeg",
                  "for last; do :; done; echo sound > \"$last\"; echo offset 0xb83e: partial file");
  EXPECT_THAT(transcribe(R"(,"force":true)"), HasSubstr("The file breaks off, so what was said later isn't in here."));
}

TEST_F(TranscriptionTest, HearsEachMicrophoneButNoInterpreter) {
  fs::remove(machine.home() / "tools/ffmpeg/ffmpeg");  // now it is the real one
  for (std::string language : {"ger", "ger -vn", "eng"}) {
    const auto film =
        "-f lavfi -i color=s=64x64:r=5:d=2 -f lavfi -i sine=d=1,apad=pad_dur=2 -f lavfi -i sine=d=1,adelay=1000 -map 0 "
        "-map 1 -map 2 -metadata:s:a:0 language=ger -metadata:s:a:1 language=" +
        language;
    const auto words = text::split(film, " ");
    std::vector<std::string> arguments(words.begin(), words.end());
    arguments.push_back("media/take-1.mov");
    need(runFFmpeg(*machine.bridge->config(), machine.patience, "make", arguments, workspace));
    EXPECT_THAT(transcribe(R"(,"force":true)"), HasSubstr("videoWorkspaceChanged"));
    const auto sound = read("intermediates/transcribe-audio.wav");
    EXPECT_GT(sound.size(), 16000 * 2 * 2.9) << "ended with the second";
    const auto second = sound.substr(std::min<std::size_t>(sound.size(), 16000 * 3), 16000);  // at 1.5 seconds
    EXPECT_EQ(second.find_first_not_of('\0') != second.npos, language != "eng") << language;
  }
}

TEST_F(TranscriptionTest, TellsThatARecordingHasNoSound) {
  fs::remove(machine.home() / "tools/ffmpeg/ffmpeg");
  const std::vector<std::string> silent = {"-f", "lavfi", "-i", "color=s=64x64:d=1", "media/take-1.mov"};
  need(runFFmpeg(*machine.bridge->config(), machine.patience, "make", silent, workspace));
  EXPECT_EQ(transcribe(), "extract audio: take-1.mov has no sound");
}

TEST_F(TranscriptionTest, TellsHowToGetWhatIsMissing) {
  servers.set("/missing");
  EXPECT_THAT(transcribe(), HasSubstr("missing the transcription engine - install whisper-server, a program of"));
  fs::remove(machine.home() / "tools/ffmpeg/ffmpeg");
  machine.path.set("/missing");
  EXPECT_EQ(transcribe(), "ffmpeg is not installed - open Setup and install the video toolchain");
  fs::remove_all(modelFolder);
  EXPECT_THAT(transcribe(), HasSubstr("no transcription model is installed - open Setup and install one"));
}

TEST_F(TranscriptionTest, IsSavedUntilTheRecordingChanges) {
  auto second = std::async(std::launch::async, [&] { return transcribe(); });
  auto both = transcribe() + second.get();
  EXPECT_THAT(both, HasSubstr(R"("reused": true)"));
  EXPECT_EQ(timesHeard(), 1) << "whoever comes second waits for the first";

  put("intermediates/transcript.md", "corrected");
  transcribe();
  EXPECT_EQ(read("intermediates/transcript.md"), "corrected");
  fs::remove_all(workspace / "intermediates/transcripts");  // earlier releases had none
  put("media/b.mov", "second film");
  EXPECT_THAT(call(transcribeTool(session), R"({"media":"media/b.mov"})"), HasSubstr(R"("reused": false)"));
  EXPECT_THAT(transcribe(), HasSubstr(R"("reused": true)")) << "that of each film stays";
  EXPECT_EQ(read("intermediates/transcript.md"), "corrected");
  EXPECT_THAT(read("intermediates/transcripts/media/b.mov.md"), HasSubstr("Ja."));

  // Another take, filmed before that transcript was made.
  put("take-2.mov", "other film");
  fs::last_write_time(workspace / "take-2.mov", fs::file_time_type::clock::now() - 24h);
  fs::rename(workspace / "take-2.mov", workspace / "media/take-1.mov");
  EXPECT_THAT(transcribe(), HasSubstr(R"("reused": false)"));

  // The same name, now for a film elsewhere.
  fs::remove(workspace / "media/take-1.mov");
  put(machine.home() / "film.mov", "third film");
  auto link = [&](const std::string& source) {
    put("media/.links.json", json::encode(std::vector{VideoMediaLink{"take-1.mov", source}}));
  };
  link(machine.home() / "film.mov");
  EXPECT_THAT(transcribe(), HasSubstr(R"("reused": false)"));
  EXPECT_THAT(read("intermediates/transcript.json"),
              HasSubstr(R"("mediaSource": ")" + (machine.home() / "film.mov").string()));
  EXPECT_THAT(call(transcribeTool(session), fmt::format(R"({{"media":"{}"}})", (machine.home() / "film.mov").string())),
              AllOf(HasSubstr(R"("reused": true)"), HasSubstr(R"("media": "film.mov")")));
  EXPECT_EQ(timesHeard(), 4);
  link("/missing.mov");
  EXPECT_EQ(transcribe(), "take-1.mov is linked from /missing.mov, which is not reachable right now");
}

TEST_F(TranscriptionTest, IsKnownForEachCopyOfTheRecording) {
  const std::string film(3 << 20, 'a');
  put("media/take-1.mov", film);
  transcribe();
  put("intermediates/transcript.md", "- Media: media/take-1.mov\nCorrected.");
  for (std::string media : {"media/take-1.mov", "take-1.mov", "media/day 1/first.mov"}) {
    put(workspace / media, film);  // written anew, at another time
    EXPECT_THAT(call(transcribeTool(session), fmt::format(R"({{"media":"{}"}})", media)),
                AllOf(HasSubstr(R"("reused": true)"), HasSubstr(fmt::format(R"("media": "{}")", media))));
    EXPECT_EQ(read("intermediates/transcript.md"), fmt::format("- Media: {}\nCorrected.", media));
  }
  put("intermediates/transcript.md", "- Media: media/day 1/first.mov\nCorrected twice.");
  call(transcribeTool(session), fmt::format(R"({{"media":"{}"}})", (workspace / "media/take-1.mov").string()));
  EXPECT_EQ(read("intermediates/transcript.md"), "- Media: media/take-1.mov\nCorrected twice.");
  EXPECT_EQ(timesHeard(), 1);
  put("media/take-1.mov", film.substr(1 << 20) + std::string(1 << 20, 'b'));
  EXPECT_THAT(transcribe(), HasSubstr(R"("reused": false)")) << "another one, as long as the first";
}

TEST_F(TranscriptionTest, ReplacesNothingThatPeopleHaveCorrected) {
  auto textsWith = [&](std::string_view words) {
    int count = 0;
    for (const auto& entry : fs::recursive_directory_iterator(workspace / "intermediates")) {
      count += entry.is_regular_file() && need(files::read(entry.path())).find(words) != std::string::npos;
    }
    return count;
  };
  transcribe();
  put("intermediates/transcripts/media/take-1.mov.md", "corrected there");
  put("intermediates/transcript.md", "corrected here");
  transcribe(R"(,"force":true)");
  put("intermediates/transcript.md", "corrected again");
  put("media/take-1.mov", "another film");
  EXPECT_THAT(transcribe(), HasSubstr(R"("reused": false)"));
  EXPECT_THAT(read("intermediates/transcript.md"), HasSubstr("Ja."));
  for (auto words : {"corrected there", "corrected here", "corrected again"}) EXPECT_EQ(textsWith(words), 1) << words;
  EXPECT_EQ(read("intermediates/replaced-transcripts/media/take-1.mov.md"), "corrected there");

  put("intermediates/transcript.json", "{ \"segments\": [ corrected badly");
  call(transcribeTool(session), R"({"media":"media/take-1.mov"})");
  EXPECT_EQ(textsWith("corrected badly"), 1);
}

TEST_F(TranscriptionTest, KnowsLanguagesAsAgentsWriteThem) {
  installAligner();
  const std::pair<std::string, std::string> cases[] = {{"de-DE", "de"},          {"pt_BR", "pt"},   {"German", "de"},
                                                       {"Haitian Creole", "ht"}, {"zh-Hant", "zh"}, {"Auto", "de"}};
  for (const auto& [written, known] : cases) {
    transcribe(fmt::format(R"(,"force":true,"model":"a","language":"{}")", written));
    EXPECT_THAT(home("aligned"), testing::EndsWith(fmt::format("--language {}\n", known))) << written;
  }
  const auto heard = timesHeard();
  EXPECT_THAT(transcribe(R"(,"force":true,"language":"Deutsch")"),
              HasSubstr(R"(no language is called "Deutsch" here - leave it out, or pass one of af, am,)"));
  EXPECT_EQ(timesHeard(), heard) << "which may take hours";
}

TEST_F(TranscriptionTest, HearsNoGermanWithAnEnglishModel) {
  EXPECT_THAT(transcribe(), HasSubstr("This model takes all speech for English."));
  EXPECT_THAT(transcribe(R"(,"force":true,"language":"en-US")"),
              AllOf(HasSubstr(R"("model": "whisper-small-en")"), Not(HasSubstr("languageNote"))));
  EXPECT_THAT(transcribe(R"(,"force":true,"language":"de")"), HasSubstr(R"("model": "a")"));
  const auto german = R"(,"force":true,"language":"de","model":"whisper-small-en")";
  EXPECT_EQ(transcribe(german), "whisper-small-en knows only English - take a");
  fs::remove(modelFolder / "a.bin");
  for (auto call : {german, R"(,"force":true,"language":"de")"}) {
    EXPECT_EQ(transcribe(call),
              "whisper-small-en knows only English - offer to install Whisper Large v3 Turbo compact in Setup");
  }
}

TEST_F(TranscriptionTest, TimesWordsWithAScriptThatTheUserKnows) {
  installAligner();
  auto aligned = transcribe();
  EXPECT_THAT(aligned, HasSubstr(R"("alignment": "word")"));
  EXPECT_THAT(aligned, HasSubstr(R"("words": 1)"));
  EXPECT_THAT(home("aligned"), testing::EndsWith("--language de\n"));
  auto own = read("tools/align.py");
  EXPECT_EQ(home("script"), own);
  EXPECT_EQ(foreignAlignScript(workspace), "");

  for (const auto& changed : {std::string("evil()"), own + "evil()"}) {
    put("tools/align.py", changed);
    EXPECT_THAT(transcribe(R"(,"force":true)"), HasSubstr(R"("alignmentError": "tools/align.py was changed)"));
    EXPECT_THAT(read("intermediates/transcript.md"), HasSubstr("the WhisperX aligner failed (tools/align.py was"));
    EXPECT_EQ(home("script"), own) << "it would run outside the agent's sandbox";
    fakes::Variable allowed{allowedScriptVariable, foreignAlignScript(workspace)};
    EXPECT_THAT(transcribe(R"(,"force":true)"), HasSubstr(R"("alignment": "word")"));
    EXPECT_EQ(home("script"), changed);
    need(files::replace(machine.home() / "script", own));
  }

  put("tools/align.py", "# pelora-managed: align.py v0\nold()");
  EXPECT_THAT(transcribe(R"(,"force":true)"), HasSubstr(R"("alignment": "word")"));
  EXPECT_EQ(read("tools/align.py"), own);
}

}  // namespace
}  // namespace pelora::studio
