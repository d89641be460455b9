/*
 * Turns the contents of the bundled, imported and registry folders into one list of models.
 * modelOf judges a single file, scanDir gathers one folder into a map by id, and listInstalled
 * merges those maps in the order of installedSourceDirs, so that an earlier folder wins.
 * findInstalledModel searches the merged list. Nothing is kept between calls, so a changed folder
 * shows in the next one.
 */
#include "models/model_folders.h"

#include <sys/stat.h>

#include <map>

#include "base/process.h"
#include "base/text.h"

namespace pelora::models {

namespace {

// With the projector beside it. None where the file is no model.
std::optional<Installed> modelOf(const fs::path& file, std::string_view source) {
  auto id = file.filename().string();
  auto suffix = id.ends_with(speechModelSuffix) ? speechModelSuffix : languageModelSuffix;
  bool isModel =
      id.ends_with(suffix) && !id.ends_with(projectorSuffix) && !id.starts_with('.');  // macOS: "._name.gguf"
  struct stat status {};
  if (!isModel || ::stat(file.c_str(), &status) != 0 || S_ISDIR(status.st_mode)) return {};
  id.resize(id.size() - suffix.size());
  Installed model{.id = id,
                  .kind = suffix == speechModelSuffix ? "speech" : "llm",
                  .modelPath = file,
                  .sizeBytes = status.st_size,
                  .installedAt = Time::at(status.st_mtime),
                  .source = std::string(source)};
  // The model has its own copy of the id by now, so this one may grow into the projector's name:
  // "a.gguf" was cut to "a" and gives "a.mmproj.gguf". The next stat overwrites status, so the
  // model's own size and time must be read before it.
  auto projector = file.parent_path() / id.append(projectorSuffix);
  if (::stat(projector.c_str(), &status) == 0 && !S_ISDIR(status.st_mode)) {
    model.mmprojPath = projector;
    model.sizeBytes += status.st_size;
  }
  return model;
}

// By id. A language model counts more than one for speech.
Result<std::map<std::string, Installed>> scanDir(const SourceDir& folder) {
  std::map<std::string, Installed> models;
  std::error_code error;
  fs::directory_iterator next(folder.path, error), end;
  for (; !error && next != end; next.increment(error)) {
    auto model = modelOf(next->path(), folder.source);
    // A folder is read in no particular order. With "a.bin" and "a.gguf" in it, the language model
    // replaces the other if it comes second, and keeps its place if it comes first.
    if (model && (!model->isSpeech() || !models.contains(model->id))) models[model->id] = *model;
  }
  // A failed increment also ends the loop, so errors from opening and from reading on both arrive
  // here. An empty path counts as a missing folder.
  if (error && error != std::errc::no_such_file_or_directory) {
    return fail(Error::ofSystem(error.value()).in("read " + folder.path.string()));
  }
  return models;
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

// Lies inside modelsDir and moves with it. scanDir doesn't descend into subfolders, so these
// models aren't found twice.
fs::path importedModelsDir(const Config& config) { return modelsDir(config) / "imported"; }

Result<std::vector<Installed>> listInstalled(const std::vector<SourceDir>& folders) {
  std::map<std::string, Installed> models;
  for (const auto& folder : folders) models.merge(TRY(scanDir(folder)));  // keeps what is there
  std::vector<Installed> list;
  // The map is ordered by id, which is what sorts the list.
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
    // Ids are unique in the merged list, so no later entry could match. This error lacks the
    // notFound kind, as the model does exist.
    if (model.isSpeech()) return fail("model {} is not a chat model", text::quote(id));
    return std::move(model);
  }
  return fail(errors::notFound, "model {} not installed; visit Setup → Local Models", text::quote(id));
}

Result<> removeFiles(const fs::path& model, const fs::path& projector) {
  for (const auto& file : {model, projector}) {
    // The first failure ends the loop, so the projector stays when the model can't be removed.
    if (!file.empty()) TRY_IN("remove", files::remove(file));
  }
  return {};
}

}  // namespace pelora::models
