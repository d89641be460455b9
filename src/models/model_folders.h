#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/times.h"
#include "bridge/configuration.h"
#include "http/download.h"

// The models on this machine. There is no list of them but the folders themselves, which are read on every
// call: a model is one file, named after its id.
namespace pelora::models {

// What follows the id in a file's name. A model that sees has a projector beside it; what isn't whole yet has
// one suffix more and is no model.
inline constexpr std::string_view languageModelSuffix = ".gguf", speechModelSuffix = ".bin",
                                  projectorSuffix = ".mmproj.gguf", partialSuffix = http::partialSuffix;

struct Installed {
  std::string id;
  std::string kind;  // "llm", for chats and embeddings, or "speech"
  std::string modelPath, mmprojPath;
  std::int64_t sizeBytes = 0;  // of both files
  Time installedAt;
  std::string source;  // of its folder

  bool isSpeech() const { return kind == "speech"; }

  void members(auto&& json) {
    json("id", id);
    json("kind", kind);
    json("model_path", modelPath);
    json("mmproj_path", mmprojPath, json::OmitEmpty);
    json("size_bytes", sizeBytes);
    json("installed_at", installedAt);
    json("source", source);
  }
};

struct SourceDir {
  fs::path path;            // empty: there is none
  std::string_view source;  // "bundled", "imported" or "registry"
};

fs::path modelsDir(const Config& config);          // for those from the catalogue
fs::path importedModelsDir(const Config& config);  // for the user's own

// Sorted by id. Of models with the same id the one in the first folder counts. A folder that is missing holds none; one
// that can't be read is an error.
Result<std::vector<Installed>> listInstalled(const std::vector<SourceDir>& folders);
Result<std::vector<Installed>> listInstalled(const Config& config);

// A language model, by its id. The error tells the user what to do.
Result<Installed> findInstalledModel(const Config& config, const std::string& id);

// A model's files; those that are gone already count as removed, an empty path as none.
Result<> removeFiles(const fs::path& model, const fs::path& projector);

}  // namespace pelora::models
