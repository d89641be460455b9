// Local models: what their downloads and a transcription that hears nothing cost.

#include "base/crypto.h"
#include "base/process.h"
#include "base/secrets.h"
#include "fakes/folder.h"
#include "http/file_serving.h"
#include "http/server.h"
#include "measure.h"
#include "models/model_download.h"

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

}  // namespace
}  // namespace pelora::bench

int main() { pelora::bench::measureInstall(); }
