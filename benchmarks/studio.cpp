// The studio's handling of large files, beside copies that do nothing else.

#include <fstream>

#include "base/process.h"
#include "base/secrets.h"
#include "fakes/call.h"
#include "fakes/machine.h"
#include "http/server.h"
#include "measure.h"
#include "models/models.h"
#include "studio/tools/video_tools.h"
#include "studio/workspace/media_bin.h"
#include "studio/workspace/media_routes.h"
#include "studio/workspace/publish.h"

namespace pelora::bench {
namespace {

constexpr std::size_t MiB = 1 << 20, size = 1024 * MiB;

// Prints an error and goes on, so a step that failed still yields a figure. What stands on stderr
// has to be read along with the report.
void check(const auto& result) {
  if (!result) fmt::print(stderr, "{}\n", result.error().text());
}

// The machine comes first because the workspace is made on its bridge. The number 1 is the project
// that the route and the session below ask for.
struct Project {
  fakes::Machine machine;
  const fs::path folder = studio::ensureVideoWorkspace(*machine.bridge, 1, "a").value().folder;
};

// Turns seconds into a rate: 1,024 MiB in 2 seconds are 512 MiB/s. More is better here, so the
// ratio has a lower bound.
void measureRates(std::string_view what, auto bare, auto work) {
  auto rate = [](auto& each) { return double(size / MiB) / secondsOf(each); };
  auto rates = alternate([&] { return rate(bare); }, [&] { return rate(work); }, 7);
  report(what, fmt::format("{:.0f} MiB/s", rates.floor), fmt::format("{:.0f} MiB/s", rates.reached),
         fmt::format("{:.0f} %, at least 80 %", 100 * rates.ratio), rates.ratio >= 0.8);
}

void measureImport() {
  Project project;
  auto film = project.machine.home() / "film.mp4";
  {
    // The block closes the stream, so the whole film is written out before anything copies it.
    std::ofstream file(film);
    for (std::size_t written = 0; written < size; written += MiB) file << randomBytes(MiB);
  }
  auto copy = project.machine.home() / "copy.mp4";
  auto bare = [&] {
    // The shell gets the two paths as $0 and $1, so they need no quoting within the script. With
    // sync, the time includes the way to the disk.
    check(run(Context(), {"/bin/sh", {"-c", R"(cat "$0" > "$1" && sync "$1")", film, copy}}).succeeded());
    fs::remove(copy);
  };
  auto import = [&] {
    auto name = studio::copyVideoImportFile(Context(), film, project.folder, "media");
    check(name);
    // Frees the name for the next round. This is part of the measured time, as is the removal of
    // the bare copy.
    fs::remove(project.folder / "media" / "film.mp4");
  };
  measureRates("import a film", bare, import);

  http::Server storage([](http::Request& request, http::ResponseWriter& reply) {
    std::string buffer(MiB, '\0');
    // Takes in the whole body before it answers, so an upload is not done until everything has
    // arrived. A read that fails counts as the end.
    while (request.stream->read(buffer.data(), buffer.size()).value_or(0) > 0) {
    }
    reply.start(200);
  });
  check(storage.listen());
  auto url = fmt::format("http://127.0.0.1:{}/", storage.port());
  auto render = project.folder / "renders/film.mp4";
  // Moves the film instead of copying it. It is gone from its old place then, so the import has to
  // be measured before.
  fs::rename(film, render);
  auto upload = [&] {
    // The empty "Expect:" removes a header with which curl would wait for the server's consent
    // before it sends a large body.
    check(run(Context(), {"curl", {"-s", "-H", "Expect:", "-T", render.string(), url}}).succeeded());
  };
  auto publish = [&] { check(studio::uploadVideoRender(Context(), project.folder, render, url, "video/mp4")); };
  measureRates("publish a film", upload, publish);
}

void measureList() {
  Project project;
  for (int i = 0; i < 10'000; ++i) std::ofstream(project.folder / "media" / fmt::format("{}.mp4", i));
  Room room;
  studio::addMediaRoutes(room, *project.machine.bridge);
  auto list = [&] {
    // Calls the route within this process, so no connection is part of the time.
    auto reply = fakes::call(room, "GET", "/video-studio/files?projectId=1&dir=media", {},
                             {{"Origin", "pelora-app://localhost"}});
    if (reply.status != 200) fmt::print(stderr, "{}\n", reply.body);
  };
  // With -l, ls has to look up the details of each file and not just its name. Starting the
  // program counts too.
  auto bare = [&] { check(run(Context(), {"ls", {"-l", (project.folder / "media").string()}}).succeeded()); };
  auto times = alternate([&] { return 1e3 * secondsOf(bare); }, [&] { return 1e3 * secondsOf(list); });
  report("list 10,000 files", fmt::format("{:.1f} ms", times.floor), fmt::format("{:.1f} ms", times.reached),
         "within 50 ms", times.reached <= 50);
}

void measureRender() {
  Project project;
  models::Models models(*project.machine.bridge);
  chat::Skills skills(*project.machine.bridge);
  wiki::Wiki wiki(*project.machine.bridge, {});
  studio::VideoSession session{*project.machine.bridge, models, skills, wiki, 1};
  // The arguments are a copy, to which the common ones are added in front. With -y, later rounds
  // may overwrite their output. Relative paths start from the project's folder.
  auto ffmpeg = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-v", "error", "-y"});
    check(run(Context(), {.program = "ffmpeg", .arguments = arguments, .folder = project.folder}).succeeded());
  };
  // 20 seconds at 30 frames a second are 600 frames.
  ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=30:d=20", "-preset", "ultrafast", "media/film.mp4"});
  auto render = [&] {
    check(studio::overlayTextTool(session).run(Context(), {R"({"input":"media/film.mp4","output":"renders/a.mp4",)"
                                                           R"("overlays":[{"text":"Title","start":1,"end":19}]})"}));
  };
  auto bare = [&] {
    // Burns in the subtitles that the tool made for a.mp4, so both sides draw the same title. It
    // writes b.mp4 in order to leave the tool's output alone.
    ffmpeg({"-i", "media/film.mp4", "-vf", "ass=intermediates/overlay-build/a.ass:fontsdir=assets", "-c:v", "libx264",
            "-crf", "18", "-preset", "veryfast", "-c:a", "copy", "renders/b.mp4"});
  };
  render();  // which makes the subtitles for both
  auto times = alternate([&] { return secondsOf(bare); }, [&] { return secondsOf(render); }, 5);
  report("render a title over 20 seconds", fmt::format("{:.2f} s", times.floor), fmt::format("{:.2f} s", times.reached),
         fmt::format("{:.0f} %, at most 105 %", 100 * times.ratio), times.ratio <= 1.05);
}

}  // namespace
}  // namespace pelora::bench

int main() {
  pelora::bench::measureImport();
  pelora::bench::measureList();
  pelora::bench::measureRender();
}
