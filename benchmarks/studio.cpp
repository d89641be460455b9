// The studio's handling of large files, beside copies that do nothing else.

#include <fstream>

#include "base/process.h"
#include "base/secrets.h"
#include "fakes/call.h"
#include "fakes/machine.h"
#include "http/server.h"
#include "measure.h"
#include "studio/workspace/media_bin.h"
#include "studio/workspace/media_routes.h"
#include "studio/workspace/publish.h"

namespace pelora::bench {
namespace {

constexpr std::size_t MiB = 1 << 20, size = 1024 * MiB;

void check(const auto& result) {
  if (!result) fmt::print(stderr, "{}\n", result.error().text());
}

struct Project {
  fakes::Machine machine;
  studio::VideoWorkspaces workspaces{*machine.bridge};
  const fs::path folder = workspaces.ensureVideoWorkspace(1, "a").value().folder;
};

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
    std::ofstream file(film);
    for (std::size_t written = 0; written < size; written += MiB) file << randomBytes(MiB);
  }
  auto copy = project.machine.home() / "copy.mp4";
  auto bare = [&] {
    check(run(Context(),
              {"/bin/sh", {"-c", fmt::format("cat '{0}' > '{1}' && sync '{1}'", film.string(), copy.string())}})
              .succeeded());
    fs::remove(copy);
  };
  auto import = [&] {
    auto name = studio::copyVideoImportFile(Context(), film, project.folder / "media", "film.mp4", {});
    check(name);
    fs::remove(project.folder / "media" / "film.mp4");
  };
  measureRates("import a film", bare, import);

  http::Server storage([](http::Request& request, http::ResponseWriter& reply) {
    std::string buffer(MiB, '\0');
    while (request.stream->read(buffer.data(), buffer.size()).value_or(0) > 0) {
    }
    reply.start(200);
  });
  check(storage.listen());
  auto url = fmt::format("http://127.0.0.1:{}/", storage.port());
  auto render = project.folder / "renders/film.mp4";
  fs::rename(film, render);
  auto upload = [&] {
    check(run(Context(), {"curl", {"-s", "-H", "Expect:", "-T", render.string(), url}}).succeeded());
  };
  auto publish = [&] { check(studio::uploadVideoRender(Context(), project.folder, render, url, "video/mp4")); };
  measureRates("publish a film", upload, publish);
}

void measureList() {
  Project project;
  for (int i = 0; i < 10'000; ++i) std::ofstream(project.folder / "media" / fmt::format("{}.mp4", i));
  Room room;
  studio::addMediaRoutes(room, project.workspaces);
  auto list = [&] {
    auto reply = fakes::call(room, "GET", "/video-studio/files?projectId=1&dir=media", {},
                             {{"Origin", "http://localhost:3001"}});
    if (reply.status != 200) fmt::print(stderr, "{}\n", reply.body);
  };
  auto bare = [&] { check(run(Context(), {"ls", {"-l", (project.folder / "media").string()}}).succeeded()); };
  auto times = alternate([&] { return 1e3 * secondsOf(bare); }, [&] { return 1e3 * secondsOf(list); });
  report("list 10,000 files", fmt::format("{:.1f} ms", times.floor), fmt::format("{:.1f} ms", times.reached),
         "within 50 ms", times.reached <= 50);
}

}  // namespace
}  // namespace pelora::bench

int main() {
  pelora::bench::measureImport();
  pelora::bench::measureList();
}
