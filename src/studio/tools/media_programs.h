#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "bridge/configuration.h"

// ffmpeg, ffprobe and others at work.
namespace pelora::studio {

// Runs a program to its end and gives what it has printed. Its last lines stand in the error, behind `what`. It ends
// with its context, and with this process.
Result<std::string> runMediaProgram(const Context& context, std::string_view what, Command command,
                                    std::string_view input = {});

// Paths are told from `folder`; a file that is there is replaced. The result is what ffmpeg complains of though it
// succeeds: tapes are never whole, and films may break off. Fails when a disk couldn't be read or was full, and when the
// first input has grown meanwhile: people copy into `media`.
Result<std::string> runFFmpeg(const Config& config, const Context& context, std::string_view what,
                              const std::vector<std::string>& arguments, const fs::path& folder = {},
                              std::string_view input = {});

// What they make goes to a folder of their own first, where no agent could put a link in the way, and from there into
// the workspace, in the place of an earlier file.
Result<> moveIntoWorkspace(const Context& context, const fs::path& made, const fs::path& workspace,
                           std::string_view relative);

// How the numbers in a film make colours.
struct FilmColors {
  std::string filter;             // gives them to any picture, and leaves those of the film as they are
  std::array<double, 3> light{};  // what green, blue and red add to the brightness of white
};

struct ProbedVideo {
  int width = 0, height = 0;           // in pixels, as it is shown: phones film upright; 0: it has only sound
  bool isTurned = false;               // to be shown so: phones film lying
  double stretch = 1;                  // of what is shown: the pixels of camcorders are wider than high
  double duration = 0;                 // of the pictures, in seconds; 0: the file doesn't tell
  std::vector<std::string> sound;      // what each of its tracks is coded in: "aac"; empty when ffmpeg doesn't know it
  std::vector<std::size_t> speakers;   // those tracks that are no translation: each microphone may have its own
  std::vector<std::string> subtitles;  // what those are coded in
  FilmColors colors;
  std::string fromScreen;  // the filter for colours that were chosen on usual screens; empty when the film isn't HDR
};

Result<ProbedVideo> probeVideo(const Config& config, const Context& context, const fs::path& file);

}  // namespace pelora::studio
