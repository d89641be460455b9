#include "models/model_folders.h"

#include <sys/stat.h>

#include <map>

#include "base/process.h"
#include "base/text.h"

namespace pelora::models {

namespace {

// What a folder holds, by id.
class FolderScan {
 public:
  explicit FolderScan(std::string_view source) : source_(source) {}

  void take(const fs::path& file);
  std::map<std::string, Installed> models() &&;

 private:
  const std::string source_;
  std::map<std::string, Installed> models_;
  std::map<std::string, Installed> projectors_;
};

void FolderScan::take(const fs::path& file) {
  auto name = file.filename().string();
  if (name.starts_with('.') || name.ends_with(partialSuffix)) return;  // macOS leaves "._name.gguf" on foreign disks
  struct stat status {};
  if (::stat(file.c_str(), &status) != 0 || S_ISDIR(status.st_mode)) return;

  auto describe = [&](std::string_view suffix, std::string kind) {
    return Installed{.id = name.substr(0, name.size() - suffix.size()),
                     .kind = std::move(kind),
                     .modelPath = file.string(),
                     .mmprojPath = {},
                     .sizeBytes = status.st_size,
                     .installedAt = Time::at(status.st_mtime),
                     .source = source_};
  };
  if (name.ends_with(projectorSuffix)) {
    auto projector = describe(projectorSuffix, {});
    projectors_.insert_or_assign(projector.id, projector);
  } else if (name.ends_with(languageModelSuffix)) {
    auto model = describe(languageModelSuffix, "llm");
    models_.insert_or_assign(model.id, model);
  } else if (name.ends_with(speechModelSuffix)) {
    auto model = describe(speechModelSuffix, "speech");
    models_.try_emplace(model.id, model);  // a language model of the same id counts
  }
}

std::map<std::string, Installed> FolderScan::models() && {
  for (const auto& [id, projector] : projectors_) {
    auto model = models_.find(id);
    if (model == models_.end()) continue;
    model->second.mmprojPath = projector.modelPath;
    model->second.sizeBytes += projector.sizeBytes;
  }
  return std::move(models_);
}

Result<std::map<std::string, Installed>> scanDir(const SourceDir& folder) {
  FolderScan scan(folder.source);
  if (folder.path.empty()) return std::move(scan).models();
  std::error_code error;
  fs::directory_iterator next(folder.path, error), end;
  for (; !error && next != end; next.increment(error)) scan.take(next->path());
  if (error && error != std::errc::no_such_file_or_directory) {
    return fail(Error::ofSystem(error.value()).in("read " + folder.path.string()));
  }
  return std::move(scan).models();
}

// For the models that came with the product; never written.
fs::path bundledModelsDir() { return text::trim(environmentVariable("PELORA_BUNDLED_MODELS_DIR")); }

// In the order in which they count: a bundled model is never hidden by one with the same id.
std::vector<SourceDir> installedSourceDirs(const Config& config) {
  return {{bundledModelsDir(), "bundled"}, {importedModelsDir(config), "imported"}, {modelsDir(config), "registry"}};
}

}  // namespace

fs::path modelsDir(const Config& config) {
  return config.localModelsDir.empty() ? config.dataFolder() / "models" : fs::path(config.localModelsDir);
}

fs::path importedModelsDir(const Config& config) { return modelsDir(config) / "imported"; }

Result<std::vector<Installed>> listInstalled(const std::vector<SourceDir>& folders) {
  std::map<std::string, Installed> models;
  for (const auto& folder : folders) models.merge(TRY(scanDir(folder)));  // keeps what is there
  std::vector<Installed> list;
  for (auto& [id, model] : models) list.push_back(std::move(model));
  return list;
}

Result<std::vector<Installed>> listInstalled(const Config& config) {
  return listInstalled(installedSourceDirs(config));
}

Result<Installed> findInstalledModel(const Config& config, const std::string& id) {
  if (id.empty()) return fail("empty model id");
  for (auto& model : TRY_IN("list installed", listInstalled(config))) {
    if (model.id != id) continue;
    if (model.isSpeech()) return fail("model {} is not a chat model", text::quote(id));
    return std::move(model);
  }
  return fail(errors::notFound, "model {} not installed; visit Setup → Local Models", text::quote(id));
}

Result<> removeFiles(const fs::path& model, const fs::path& projector) {
  for (const auto& file : {model, projector}) {
    if (!file.empty()) TRY_IN("remove", files::remove(file));
  }
  return {};
}

}  // namespace pelora::models
