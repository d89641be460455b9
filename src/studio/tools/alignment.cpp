/*
 * Gives a transcript's segments times for single words by running a Python script in the installed
 * aligner's environment. The script's text is read from the workspace once, checked, and handed to
 * Python on standard input, so that what was checked is what runs. Segments go in and come back as
 * JSON files beside the audio, which are moved into the workspace afterwards. foreignAlignScript
 * and checkAllowed depend on each other: the hash that the first returns is what the second looks
 * for in the environment variable.
 */
#include "studio/tools/alignment.h"

#include <algorithm>

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "bridge/process_context.h"
#include "models/whisper_client.h"
#include "studio/embedded.h"
#include "studio/toolchain/python_environments.h"
#include "studio/tools/media_programs.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

constexpr auto environmentKey = "whisperx-align";
constexpr auto scriptPath = "tools/align.py";
constexpr std::string_view versionMark = "# pelora-managed: align.py v";
// Goes with the number in the embedded script's first line. A workspace copy is renewed only if
// its number is lower; one with the same number but another text counts as the user's own.
constexpr int scriptVersion = 1;
constexpr std::size_t longestScript = 1 << 20, longestOutput = 256 << 20;

struct Segments {
  std::vector<VideoTranscriptSegment> segments;

  void members(auto&& json) { json("segments", segments); }
};

// Whether it was written by an earlier version of this program.
bool isOutdated(std::string_view script) {
  auto line = text::trim(script.substr(0, script.find('\n')));
  if (!line.starts_with(versionMark)) return false;
  // With scriptVersion at 1, "v0" is outdated and "v1" is not. A number that can't be read counts
  // as 0, so such a script is renewed, too.
  return text::toNumber<int>(text::trim(line.substr(versionMark.size()))).value_or(0) < scriptVersion;
}

// The workspace's script, which is made or renewed unless it is the user's own.
Result<std::string> materializeVideoAlignScript(const fs::path& workspace) {
  auto file = TRY(workspaceOutputPath(workspace, scriptPath));
  auto script = files::read(file, longestScript);
  bool isMissing = !script && script.error().is(errors::notFound);
  // A script that is there but can't be read is passed on as an error, not overwritten: it may be
  // the user's own.
  if (!isMissing && !(script && isOutdated(*script))) return script;
  TRY_IN(fmt::format("write {}", scriptPath), files::replace(file, embedded::alignScript, 0644, files::Links::replace));
  return std::string(embedded::alignScript);
}

std::string hashOf(std::string_view script) { return toHex(sha256(script)); }

Result<> checkAllowed(std::string_view script) {
  if (script == embedded::alignScript || hashOf(script) == environmentVariable(allowedScriptVariable)) return {};
  return fail("{} was changed after the user's last message, so it wasn't run; the user can allow it with the next one",
              scriptPath);
}

}  // namespace

std::string foreignAlignScript(const fs::path& workspace) {
  auto script = files::read(workspace / scriptPath, longestScript);
  // Only looks and writes nothing. A missing or outdated script needs no permission, because
  // materializeVideoAlignScript puts ours in its place before anything runs.
  return !script || isOutdated(*script) || *script == embedded::alignScript ? "" : hashOf(*script);
}

Result<std::vector<VideoTranscriptSegment>> alignVideoTranscript(const Config& config, const Context& context,
                                                                 const fs::path& workspace,
                                                                 const VideoAlignment& wanted) {
  if (videoEnvInstalledVersion(config, environmentKey).empty()) {
    return fail(alignerNotInstalled, "the WhisperX aligner is not installed");
  }
  auto script = TRY(materializeVideoAlignScript(workspace));
  TRY(checkAllowed(script));
  const auto input = wanted.audio.parent_path() / "align-input.json";
  const auto output = wanted.audio.parent_path() / "align-output.json";
  TRY(files::replace(input, json::encode(Segments{wanted.segments}), 0644));

  // The script as it was read, without the modules that lie beside it: the agent can change both at any moment.
  Command command{videoEnvPythonPath(config, environmentKey),
                  {"-I", "-", "--audio", wanted.audio, "--segments", input, "--out", output}};
  // Without a code the script gets no "--language" at all.
  if (auto language = TRY(models::languageCode(wanted.language)); !language.empty()) {
    command.arguments.insert(command.arguments.end(), {"--language", language});
  }
  // The "-" among the arguments makes Python read its program from standard input, which is where
  // `script` goes.
  TRY(runMediaProgram(context.within(2h), "align", command, script));
  auto text = TRY_IN("read alignment output", files::read(output, longestOutput));
  auto aligned = TRY_IN("parse alignment output", json::decode<Segments>(text)).segments;
  // Moved only after the output has been read, but before the check for words, so the files are
  // also kept when the alignment turns out empty. A failed move is only logged.
  for (const auto& file : {input, output}) {  // for whoever wants to know how it came about
    orLog("[video] keep the alignment",
          moveIntoWorkspace(context, file, workspace, "intermediates/" + file.filename().string()));
  }
  // One segment with words is enough to pass. No segments at all fail as well, since all_of holds
  // for an empty list.
  if (std::all_of(aligned.begin(), aligned.end(), [](auto& segment) { return segment.words.empty(); })) {
    return fail("alignment produced no word timings");
  }
  return aligned;
}

}  // namespace pelora::studio
