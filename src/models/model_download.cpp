#include "models/model_download.h"

#include <sys/stat.h>
#include <unistd.h>

#include "base/crypto.h"
#include "base/secrets.h"
#include "http/client.h"

namespace pelora::models {

namespace {

constexpr ErrorKind restartFresh{"restart download fresh"};

struct Source {
  std::string_view kind;
  std::string url, sha256;
  std::int64_t roughSize = 0;  // of the model; 0: unknown
};

bool hasDigest(const Context& context, const fs::path& file, std::string_view sha256) {
  auto digest = sha256OfFile(context, file);
  return digest && toHex(*digest) == sha256;
}

// The way of one file from its server to its place.
class Download {
 public:
  Download(const Context& context, Source source, fs::path target, const ReportProgress& report)
      : context_(context), source_(std::move(source)), target_(std::move(target)), report_(report) {}

  // `outdated` goes when the file takes its place.
  Result<> run(const fs::path& outdated = {});

 private:
  Result<Descriptor> openPartial();
  Result<> resume();
  Result<> startFresh();
  Result<> fetch();
  Result<> takeHead(const http::ClientResponse& answer);
  Result<> takePiece(std::string_view bytes);
  bool isWhole() const { return toHex(hash_.digest()) == source_.sha256; }
  void report(std::string_view phase, std::int64_t total, double percent) const;
  void reportDownloading();

  const Context& context_;
  const Source source_;
  const fs::path target_, partial_ = target_.string() + std::string(partialSuffix);
  const ReportProgress& report_;

  Descriptor file_;  // what has arrived; locked
  std::uint64_t size_ = 0;
  Sha256 hash_;
  std::uint64_t longest_ = 0;
  std::int64_t total_ = -1;
  Clock::time_point reported_;
};

Result<> Download::run(const fs::path& outdated) {
  if (source_.sha256.empty()) return fail("sha mismatch for {}", target_.filename().string());
  file_ = TRY_IN("open", openPartial());
  if (hasDigest(context_, target_, source_.sha256)) {
    std::error_code unknown;
    size_ = fs::file_size(target_, unknown);
    (void)files::remove(partial_);
    report("done", std::int64_t(size_), 100);
    return {};
  }
  TRY(resume());
  if (!isWhole()) {
    auto fetched = fetch();
    if (!fetched && fetched.error().is(restartFresh)) {
      TRY(startFresh());
      fetched = fetch();
    }
    TRY(fetched);
  }
  if (!outdated.empty()) TRY(files::remove(outdated));
  ::fchmod(file_.number(), 0644);
  TRY_IN("rename", files::settle(file_, partial_, target_));
  report("done", std::int64_t(size_), 100);
  return {};
}

// Waits until no other install writes it.
Result<Descriptor> Download::openPartial() {
  while (true) {
    auto file = TRY(files::lock(context_, partial_));
    struct stat held {};
    struct stat named {};
    ::fstat(file.number(), &held);
    bool isThere = ::stat(partial_.c_str(), &named) == 0 && held.st_ino == named.st_ino;
    if (isThere) return file;  // else the other one has put it in its place
  }
}

Result<> Download::resume() {
  auto size = hash_.addFile(context_, partial_);
  if (context_.ended()) return fail(context_.cause());
  if (!size) return startFresh();
  size_ = *size;
  if (::lseek(file_.number(), off_t(size_), SEEK_SET) < 0) return fail(Error::ofSystem(errno).in("open"));
  return {};
}

Result<> Download::startFresh() {
  hash_ = Sha256();
  size_ = 0;
  if (::ftruncate(file_.number(), 0) == 0 && ::lseek(file_.number(), 0, SEEK_SET) == 0) return {};
  return fail(Error::ofSystem(errno).in("write"));
}

Result<> Download::fetch() {
  http::ClientRequest request{.url = source_.url, .quietTime = 120s, .redirects = 10};
  const bool resumed = size_ > 0;
  if (resumed) request.headers.set("Range", fmt::format("bytes={}-", size_));

  bool answered = false;
  Result<> taken;  // an error of this end has its whole text already
  auto head = [&](const http::ClientResponse& answer) {
    answered = true;
    return taken = takeHead(answer);
  };
  auto piece = [&](std::string_view bytes) { return taken = takePiece(bytes); };
  auto answer = http::fetch(context_, request, head, piece);
  TRY(taken);
  if (!answer && context_.ended()) return fail(context_.cause());
  if (!answer) return fail(answer.error().in(answered ? "read body" : "download " + source_.url));

  reportDownloading();
  report("verifying", std::int64_t(size_), 100);
  if (isWhole()) return {};
  if (resumed) return fail(restartFresh, "{}", restartFresh.name);
  (void)files::remove(partial_);
  return fail("sha mismatch for {}", target_.filename().string());
}

Result<> Download::takeHead(const http::ClientResponse& answer) {
  // A server that knows no ranges, or has fewer bytes than are here.
  if (answer.status == 416 || (answer.status == 200 && size_ > 0)) return fail(restartFresh, "{}", restartFresh.name);
  if (!answer.succeeded()) return fail("download {}: status {}", source_.url, answer.status);

  auto length = text::toNumber<std::uint64_t>(answer.headers.get("Content-Length"));
  auto free = files::freeDiskBytesAt(partial_);
  if (length.value_or(0) > free) {
    return fail("download {}: {} MiB more needed, {} MiB free on the disk", source_.url, *length >> 20, free >> 20);
  }
  total_ = length ? std::int64_t(size_ + *length) : -1;

  // A body without a length may never end, and what a length tells may be nonsense. The catalogue's sizes are rough.
  constexpr std::uint64_t slack = 64 << 20;
  longest_ = size_ + length.value_or(free - free / 16);
  if (source_.roughSize > 0) longest_ = std::min(longest_, 4 * std::uint64_t(source_.roughSize) + slack);
  reported_ = Clock::now();
  return {};
}

Result<> Download::takePiece(std::string_view bytes) {
  if (size_ + bytes.size() > longest_) {
    (void)files::remove(partial_);
    return fail(errors::tooLarge, "download {}: no end after {} MiB", source_.url, longest_ >> 20);
  }
  TRY_IN("write", files::writeAll(file_.number(), bytes));
  hash_.add(bytes);
  size_ += bytes.size();
  if (Clock::now() - reported_ > 100ms) reportDownloading();
  return {};
}

void Download::reportDownloading() {
  reported_ = Clock::now();
  report("downloading", total_, total_ > 0 ? double(size_) / double(total_) * 100 : 0);
}

void Download::report(std::string_view phase, std::int64_t total, double percent) const {
  if (report_) report_({source_.kind, phase, std::int64_t(size_), total, percent, {}});
}

// A name from outside could lead out of the folder, or be that of another model's projector. No list would show
// what has another suffix.
bool isModelFile(std::string_view name) {
  auto isBad = [](unsigned char c) { return c < ' ' || c == 0x7F || c == '/' || c == '\\'; };
  return std::none_of(name.begin(), name.end(), isBad) && !name.starts_with('.') &&
         (name.ends_with(languageModelSuffix) || name.ends_with(speechModelSuffix)) && !name.ends_with(projectorSuffix);
}

Result<> installProjector(const Context& context, const fs::path& target, const ManifestModel& model,
                          const ReportProgress& report) {
  if (model.mmprojURL.empty() || model.mmprojSHA256.empty()) {
    return fail("vision model {} missing mmproj_url / mmproj_sha256", model.id);
  }
  return Download(context, {"mmproj", model.mmprojURL, model.mmprojSHA256, model.sizeBytes}, target, report).run();
}

}  // namespace

Result<> installModel(const Context& context, const fs::path& folder, const ManifestModel& model,
                      const ReportProgress& report) {
  if (model.id.empty()) return fail("install: manifest entry missing id");
  auto name = fmt::format("{}.{}", model.id, model.format.empty() ? "gguf" : text::lower(model.format));
  if (!isModelFile(name)) return fail("install: {} can't be a model's file", text::quote(name));
  TRY_IN("mkdir", files::makeFolders(folder, 0755));

  auto tell = [&](const Progress& progress) {
    if (report) report(progress);
  };
  auto told = [&](std::string_view file, Result<> result) {
    if (!result) tell({.file = file, .phase = "error", .error = result.error().text()});
    return result;
  };
  // The new model may not start with the projector of the one before it.
  auto projector = folder / (model.id + std::string(projectorSuffix));
  bool outdated = name.ends_with(languageModelSuffix) && !hasDigest(context, projector, model.mmprojSHA256);
  Download download(context, {"model", model.modelURL, model.modelSHA256, model.sizeBytes}, folder / name, report);
  auto installed = told("model", download.run(outdated ? projector : fs::path()));
  if (installed && model.vision) {
    installed = told("mmproj", installProjector(context, projector, model, report));
  }
  if (installed) tell({.file = "model", .phase = "done", .percent = 100});
  return installed;
}

Result<> removeUnfinished(const Context& context, const fs::path& folder, const std::string& modelID) {
  if (!isModelFile(modelID + std::string(languageModelSuffix))) return {};
  for (auto suffix : {languageModelSuffix, speechModelSuffix, projectorSuffix}) {
    auto partial = folder / fmt::format("{}{}{}", modelID, suffix, partialSuffix);
    std::error_code unknown;
    if (!fs::exists(partial, unknown)) continue;
    // Whoever has just hung up may still be writing for a moment.
    auto lock = files::lock(context.within(5s), partial);
    if (!lock) return fail("remove {}: it is being downloaded", modelID);
    TRY_IN("remove", files::remove(partial));
  }
  return {};
}

}  // namespace pelora::models
