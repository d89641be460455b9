/*
 * Downloads a model's files into the models' folder and clears away downloads that were left
 * unfinished. installModel checks the name built from the catalogue's entry, fetches the model,
 * then the projector if it has vision, and reports each step. Both file names derive from the
 * model's id, which lets removeUnfinished find the partial files by the id alone.
 */
#include "models/model_download.h"

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/download.h"

namespace pelora::models {

namespace {

// A file that is missing or can't be read counts as not matching. The digest has to be in lower
// case, as the texts are compared exactly.
bool hasDigest(const Context& context, const fs::path& file, std::string_view sha256) {
  auto digest = sha256OfFile(context, file);
  return digest && toHex(*digest) == sha256;
}

// One of a model's files. The catalogue's sizes are rough.
struct Source {
  std::string_view kind;
  std::string url, sha256;
  std::int64_t roughSize = 0;  // of the model; 0: unknown
};

Result<> fetchFile(const Context& context, const Source& source, const fs::path& target, const ReportProgress& report,
                   std::function<Result<>()> beforePlacing = {}) {
  constexpr std::uint64_t slack = 64 << 20;
  auto file =
      TRY(http::download(context, {.url = source.url,
                                   .sha256 = source.sha256,
                                   .target = target,
                                   .longest = source.roughSize > 0 ? 4 * std::uint64_t(source.roughSize) + slack : 0,
                                   .name = source.kind,
                                   .report = report,
                                   .beforePlacing = std::move(beforePlacing)}));
  report({source.kind, "done", std::int64_t(file.size), std::int64_t(file.size), 100});
  return {};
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
  return fetchFile(context, {"mmproj", model.mmprojURL, model.mmprojSHA256, model.sizeBytes}, target, report);
}

}  // namespace

Result<> installModel(const Context& context, const fs::path& folder, const ManifestModel& model,
                      const ReportProgress& report) {
  if (model.id.empty()) return fail("install: manifest entry missing id");
  // The id "abc" without a format gives "abc.gguf". The check has to see the whole name, since the
  // format comes from the catalogue as well.
  auto name = fmt::format("{}.{}", model.id, model.format.empty() ? "gguf" : text::lower(model.format));
  if (!isModelFile(name)) return fail("install: {} can't be a model's file", text::quote(name));
  TRY_IN("mkdir", files::makeFolders(folder, 0755));

  // Hands the result back unchanged, so that TRY still ends the installation after the error has
  // been reported.
  auto reported = [&](std::string_view file, Result<> result) {
    if (!result) report({.file = file, .phase = "error", .error = result.error().text()});
    return result;
  };
  // The new model may not start with the projector of the one before it.
  auto projector = folder / (model.id + std::string(projectorSuffix));
  // Also true when the new model has no projector: its digest is then empty, which no file's
  // digest equals.
  bool outdated = name.ends_with(languageModelSuffix) && !hasDigest(context, projector, model.mmprojSHA256);
  // Passed on to the download instead of being run here, so that the old projector stays while the
  // new model is still being fetched.
  auto removeOutdated = [&] { return outdated ? files::remove(projector) : Result<>(); };
  TRY(reported("model", fetchFile(context, {"model", model.modelURL, model.modelSHA256, model.sizeBytes}, folder / name,
                                  report, removeOutdated)));
  if (model.vision) TRY(reported("mmproj", installProjector(context, projector, model, report)));
  report({.file = "model", .phase = "done", .percent = 100});
  return {};
}

Result<> removeUnfinished(const Context& context, const fs::path& folder, const std::string& modelID) {
  // Such an id can't have been downloaded under any name, so there is nothing to remove, and the
  // id never becomes part of a path.
  if (!isModelFile(modelID + std::string(languageModelSuffix))) return {};
  // The id doesn't tell the format, so each suffix is tried.
  for (auto suffix : {languageModelSuffix, speechModelSuffix, projectorSuffix}) {
    auto partial = folder / fmt::format("{}{}{}", modelID, suffix, partialSuffix);
    std::error_code unknown;
    if (!fs::exists(partial, unknown)) continue;
    // Whoever has just hung up may still be writing for a moment.
    auto lock = files::lock(context.within(5s), partial);
    // The lock is held until the file is removed. If it can't be had within five seconds, the
    // download is taken to be still running and the file stays.
    if (!lock) return fail("remove {}: it is being downloaded", modelID);
    TRY_IN("remove", files::remove(partial));
  }
  return {};
}

}  // namespace pelora::models
