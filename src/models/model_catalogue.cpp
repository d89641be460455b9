/*
 * Fetches the catalogue of downloadable models and looks models up in it. The reply is decoded in
 * two steps: first the frame with its version, then each model by itself, so that a bad entry is
 * logged and dropped while the others stay.
 */
#include "models/model_catalogue.h"

#include <algorithm>

#include "base/product_settings.h"
#include "base/text.h"
#include "bridge/logs.h"
#include "http/client.h"

namespace pelora::models {

namespace {

// Keeps the entries as raw JSON. Decoded as ManifestModel at once, a single wrong one would fail
// the whole catalogue.
struct WrittenManifest {
  int version = 0;
  std::vector<json::Raw> models, speechModels;

  void members(auto&& json) {
    json("version", version);
    json("models", models);
    json("speech_models", speechModels);
  }
};

// One that can't be read keeps no other away.
std::vector<ManifestModel> readable(const std::vector<json::Raw>& written) {
  std::vector<ManifestModel> models;
  for (const auto& one : written) {
    auto model = json::decode<ManifestModel>(one.text);
    if (!model) logLine(fmt::format("a model of the catalogue is left out: {}", model.error().text()));
    if (model) models.push_back(std::move(*model));
  }
  return models;
}

}  // namespace

bool ManifestModel::isBestFor(std::string_view use) const {
  return std::any_of(bestFor.begin(), bestFor.end(), [&](auto& each) { return text::sameIgnoringCase(each, use); });
}

// The pointer leads into this manifest and is valid only as long as its lists stay unchanged. If
// an id occurs twice, the first wins, with language models before speech models.
const ManifestModel* Manifest::findModel(std::string_view id) const {
  for (const auto* list : {&models, &speechModels}) {
    auto found = std::find_if(list->begin(), list->end(), [&](auto& model) { return model.id == id; });
    if (found != list->end()) return &*found;
  }
  return nullptr;
}

Result<Manifest> fetchManifest(const Context& context, const std::string& url) {
  auto address = url.empty() ? std::string(product::modelCatalogue) : url;
  auto reply = TRY_IN("fetch " + address,
                      http::fetch(context, {.url = address, .time = 15s, .longestBody = 1 << 20, .redirects = 10}));
  if (reply.status < 200 || reply.status > 299) return fail("manifest {}: status {}", address, reply.status);
  auto written = TRY_IN("parse manifest", json::decode<WrittenManifest>(reply.body));
  // 0 is also the default, so a missing field and a written 0 are treated alike.
  if (written.version == 0) return fail("manifest missing version field");
  return Manifest{written.version, readable(written.models), readable(written.speechModels)};
}

}  // namespace pelora::models
