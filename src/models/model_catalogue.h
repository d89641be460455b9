#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/json.h"

namespace pelora::models {

// A model that can be downloaded. Nothing here has been checked: it is what a server says.
struct ManifestModel {
  std::string id, name, description, vendor, family, parameters, quantization;
  std::string format;  // suffix of the model's file; empty: "gguf"
  bool recommended = false;
  std::int64_t sizeBytes = 0, minRAMBytes = 0, contextWindow = 0;
  bool vision = false;               // has a projector
  std::vector<std::string> bestFor;  // "embeddings" among others
  std::string license, licenseURL;
  std::string modelURL, modelSHA256, mmprojURL, mmprojSHA256;  // digests in lower-case hexadecimal

  bool isBestFor(std::string_view use) const;  // in any case

  void members(auto&& json) {
    json("id", id);
    json("name", name);
    json("description", description);
    json("vendor", vendor);
    json("family", family);
    json("parameters", parameters);
    json("quantization", quantization);
    json("format", format, json::OmitEmpty);
    json("recommended", recommended, json::OmitEmpty);
    json("size_bytes", sizeBytes);
    json("min_ram_bytes", minRAMBytes);
    json("context_window", contextWindow);
    json("vision", vision);
    json("best_for", bestFor);
    json("license", license);
    json("license_url", licenseURL, json::OmitEmpty);
    json("model_url", modelURL);
    json("model_sha256", modelSHA256);
    json("mmproj_url", mmprojURL, json::OmitEmpty);
    json("mmproj_sha256", mmprojSHA256, json::OmitEmpty);
  }
};

// The catalogue that the service publishes.
struct Manifest {
  int version = 0;
  std::vector<ManifestModel> models, speechModels;

  const ManifestModel* findModel(std::string_view id) const;  // null when there is none

  void members(auto&& json) {
    json("version", version);
    json("models", models);
    json("speech_models", speechModels, json::OmitEmpty);
  }
};

// An empty address stands for the service's own catalogue.
Result<Manifest> fetchManifest(const Context& context, const std::string& url);

}  // namespace pelora::models
