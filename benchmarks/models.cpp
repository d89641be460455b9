// Local models: what their downloads and a transcription that hears nothing cost.

#include <sys/resource.h>

#include "base/crypto.h"
#include "base/process.h"
#include "base/secrets.h"
#include "base/tasks.h"
#include "fakes/folder.h"
#include "http/file_serving.h"
#include "http/server.h"
#include "measure.h"
#include "models/model_download.h"
#include "models/transcription_session.h"

namespace pelora::bench {
namespace {

template <class Work>
double secondsOf(Work work) {
  auto start = Clock::now();
  work();
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// An install beside a download that is only checked.
void measureInstall() {
  constexpr std::size_t MiB = 1 << 20, size = 1024 * MiB;
  fakes::Folder folder;
  auto file = folder.path() / "served";
  Sha256 digest;
  auto content = Draft::of(file).value();
  for (std::size_t written = 0; written < size; written += MiB) {
    auto piece = randomBytes(MiB);
    digest.add(piece);
    (void)content.write(piece);
  }
  (void)content.replace();

  http::Server server(
      [&](http::Request& request, http::ResponseWriter& reply) { http::serveFile(request, reply, file); });
  (void)server.listen();
  auto url = fmt::format("http://127.0.0.1:{}/", server.port());
  const models::ManifestModel model{.id = "model", .modelURL = url, .modelSHA256 = toHex(digest.digest())};
  auto check = [&] { (void)run(Context(), {"/bin/sh", {"-c", "curl -s " + url + " | sha256sum"}}); };
  auto install = [&] {
    (void)files::remove(folder.path() / "model.gguf");
    auto installed = models::installModel(Context(), folder.path(), model);
    if (!installed) fmt::print(stderr, "{}\n", installed.error().text());
  };
  auto rate = [&](auto& work) { return double(size / MiB) / secondsOf(work); };
  auto rates = alternate([&] { return rate(check); }, [&] { return rate(install); }, 5);
  report("install a model", fmt::format("{:.0f} MiB/s", rates.floor), fmt::format("{:.0f} MiB/s", rates.reached),
         fmt::format("{:.0f} %, at least 90 %", 100 * rates.ratio), rates.ratio >= 0.9);
}

double processorTime() {
  rusage usage{};
  ::getrusage(RUSAGE_SELF, &usage);
  return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1e3 +
         double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e3;
}

// With a page that follows it, while no sound comes.
void measureSilence() {
  models::TranscriptionSession session({"mic"});
  session.markIngestAttached();
  Tasks tasks;
  (void)tasks.start("session", [&](const Context& context) { session.run(context, {}); });
  (void)tasks.start("page", [&](const Context& context) { (void)session.event(context, 1); });
  (void)Context().sleep(100ms);
  auto before = processorTime();
  (void)Context().sleep(5s);
  auto used = processorTime() - before;
  report("5 s of a silent transcription session", "0 ms", fmt::format("{:.1f} ms", used), "nothing", used < 1);
}

}  // namespace
}  // namespace pelora::bench

int main() {
  pelora::bench::measureInstall();
  pelora::bench::measureSilence();
}
