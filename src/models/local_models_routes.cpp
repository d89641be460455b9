/*
 * Answers the HTTP requests about local models: what is installed or on offer, which engine and
 * model to use, and installing, importing and removing them. Models::room binds each path to a
 * handler, which reads the body, checks it against the configuration, saves a change and only then
 * acts on the running models. A helper that fails has already written the reply, so its caller
 * just returns. Installing differs in that its later failures travel as events.
 */
#include <algorithm>

#include "base/json_object.h"
#include "base/paths.h"
#include "base/text.h"
#include "http/replies.h"
#include "models/model_catalogue.h"
#include "models/model_download.h"
#include "models/model_import.h"
#include "models/models.h"
#include "wiki/wiki.h"

namespace pelora::models {

namespace {

using http::Request;
using http::ResponseWriter;

// How models are computed here, and how much room there is for them.
void writeEngine(ResponseWriter& reply, const Config& config) {
  http::writeJSON(
      reply, 200,
      json::object("configured", engineFromString(config.localModelEngine), "probed", probedEngine, "effective",
                   resolvedEngine(config), "available", availableEngines(), "total_memory_bytes", totalMemoryBytes(),
                   "free_disk_bytes", files::freeDiskBytesAt(modelsDir(config))));
}

// Changes the configuration. False when it couldn't be saved, which has then been answered.
bool saved(ResponseWriter& reply, Models& models, const std::function<void(Config&)>& change) {
  // The change is handed over as a function, so that it applies to the configuration being updated
  // rather than to a copy the handler read earlier.
  auto result = models.bridge().configuration().update(change);
  if (!result) http::writeError(reply, 500, "save config: " + result.error().text());
  return result.has_value();
}

// The body, or none when it can't be read, which has then been answered.
template <class T>
std::optional<T> bodyOf(const Request& request, ResponseWriter& reply) {
  auto body = http::readJSON<T>(request);
  if (body) return std::move(*body);
  http::writeError(reply, 400, "invalid JSON: " + body.error().text());
  return {};
}

void handleRegistry(Request& request, ResponseWriter& reply, Models& models) {
  auto catalogue = fetchManifest(request.context, models.bridge().config()->localModelManifestURL);
  if (!catalogue) return http::writeError(reply, 502, catalogue.error().text());
  // Joins both lists into one for the client. The exchange leaves speechModels empty, and its key
  // is then omitted from the JSON.
  auto speech = std::exchange(catalogue->speechModels, {});
  std::move(speech.begin(), speech.end(), std::back_inserter(catalogue->models));
  http::writeJSON(reply, 200, *catalogue);
}

void handleInstalled(Request&, ResponseWriter& reply, Models& models) {
  auto installed = listInstalled(*models.bridge().config());
  if (!installed) return http::writeError(reply, 500, installed.error().text());
  http::writeJSON(reply, 200, json::object("models", *installed));
}

void handleProbe(Request&, ResponseWriter& reply, Models& models) { writeEngine(reply, *models.bridge().config()); }

struct EngineChoice {
  std::string engine;

  void members(auto&& json) { json("engine", engine); }
};

void handleEngine(Request& request, ResponseWriter& reply, Models& models) {
  auto choice = bodyOf<EngineChoice>(request, reply);
  if (!choice) return;
  auto engine = engineFromString(choice->engine);
  auto asked = text::trim(choice->engine);
  // An unknown name also comes back as "auto", so the text itself has to tell a choice from a
  // mistake: " CUDA" is taken as cuda and an empty text as auto, but "abc" is refused.
  if (engine == "auto" && !asked.empty() && !text::sameIgnoringCase(asked, "auto")) {
    return http::writeError(reply, 400, "unrecognised engine: " + choice->engine);
  }
  bool runsOtherwise = false;
  auto choose = [&](Config& config) {
    // Compares what the names stand for, not the names: going from "auto" to "cpu" changes nothing
    // here, as "auto" resolves to the cpu engine, and the running models are left alone.
    auto before = resolvedEngine(config);
    config.localModelEngine = engine;
    runsOtherwise = resolvedEngine(config) != before;
  };
  if (!saved(reply, models, choose)) return;
  // Comes after saving, so that a choice that couldn't be stored stops no model.
  if (runsOtherwise) models.stopLanguageModels();
  writeEngine(reply, *models.bridge().config());
}

void handleKeepalive(Request&, ResponseWriter& reply, Models& models) {
  models.keepWarm();
  http::writeOK(reply);
}

// Serves as the body of the PUT and as the reply to both methods. Its value is the opposite of
// localModelsDisabled in the configuration.
struct Switch {
  bool enabled = false;

  void members(auto&& json) { json("enabled", enabled); }
};

void tellEnabled(Request&, ResponseWriter& reply, Models& models) {
  http::writeJSON(reply, 200, Switch{!models.bridge().config()->localModelsDisabled});
}

void setEnabled(Request& request, ResponseWriter& reply, Models& models) {
  auto wanted = bodyOf<Switch>(request, reply);
  // Without a body the condition ends before saved() is called. Otherwise a second reply would
  // follow the 400 that bodyOf has written.
  if (!wanted || !saved(reply, models, [&](Config& config) { config.localModelsDisabled = !wanted->enabled; })) return;
  if (!wanted->enabled) models.stopUnusedLanguageModels();  // they take much of the memory
  models.bridge().logf("local models enabled set to {}", wanted->enabled);
  // Reads the configuration again, so the reply tells what is stored rather than what was asked
  // for.
  tellEnabled(request, reply, models);
}

void handleWarm(Request& request, ResponseWriter& reply, Models& models) {
  auto model = text::trimmed(request.parameter("model"));
  // Without a parameter the question is about the preferred installed model. When there is none,
  // the id in the reply is empty.
  if (model.empty()) model = models.preferredInstalledModel().value_or(Installed()).id;
  http::writeJSON(reply, 200, json::object("model", model, "warm", models.isLoaded(model)));
}

struct ModelChoice {
  std::string model;

  void members(auto&& json) { json("model", model); }
};

// Why a model can't be the preferred one. Empty: it can.
std::string objectionTo(const std::string& id, const Config& config) {
  // An empty id is allowed, as it clears the preference.
  if (id.empty()) return {};
  // A list that can't be read counts as empty here, so the id is then refused as not installed.
  for (const auto& model : listInstalled(config).value_or(std::vector<Installed>())) {
    if (model.id == id) return model.isSpeech() ? "model " + id + " is not a chat model" : "";
  }
  return "model not installed: " + id;
}

void tellPreferred(Request&, ResponseWriter& reply, Models& models) {
  http::writeJSON(reply, 200, ModelChoice{models.bridge().config()->preferredLocalModel});
}

void setPreferred(Request& request, ResponseWriter& reply, Models& models) {
  auto choice = bodyOf<ModelChoice>(request, reply);
  if (!choice) return;
  // Trimmed before both the check and the saving, as ids are compared exactly. A text of blanks
  // alone becomes empty and so clears the preference.
  choice->model = text::trim(choice->model);
  auto objection = objectionTo(choice->model, *models.bridge().config());
  if (!objection.empty()) return http::writeError(reply, 400, objection);
  if (!saved(reply, models, [&](Config& config) { config.preferredLocalModel = choice->model; })) return;
  // Comes after the save, since prewarm() is given no id and the new preference has to be in the
  // configuration by then.
  models.prewarm();
  http::writeJSON(reply, 200, *choice);
}

// The id that the path ends with; empty when there is none, or more than one part.
std::string idIn(const Request& request, std::string_view before) {
  // `before` must be the prefix of the handler's route, as substr throws when the path is shorter.
  // With "/local-models/", the path "/local-models/abc/" gives "abc", and "/local-models/a/b"
  // gives an empty id, which the handlers answer with 400.
  auto id = std::string_view(request.path).substr(before.size());
  if (id.ends_with('/')) id.remove_suffix(1);
  return id.find('/') == id.npos ? std::string(id) : std::string();
}

// Takes away an unfinished download first, then the installed files, then the setting that names
// the model. Each failure ends the request with its own reply, and what was removed before it
// stays removed.
void removeModel(Request& request, ResponseWriter& reply, Models& models) {
  auto id = idIn(request, "/local-models/");
  if (id.empty()) return http::writeError(reply, 400, "model id required");
  auto config = models.bridge().config();
  // Done before looking at the list, so that a download that never finished can be removed
  // although no installed model has its id.
  auto begun = removeUnfinished(request.context, modelsDir(*config), id);
  if (!begun) return http::writeError(reply, 500, begun.error().text());
  auto installed = listInstalled(*config);
  if (!installed) return http::writeError(reply, 500, installed.error().text());
  auto model = std::find_if(installed->begin(), installed->end(), [&](auto& each) { return each.id == id; });
  // Nothing installed under this id is a success: the request may have been for an unfinished
  // download alone, or be a repeated one.
  if (model == installed->end()) return http::writeOK(reply);
  if (model->source == "bundled") return http::writeError(reply, 403, "bundled models cannot be removed");
  auto removed = removeFiles(model->modelPath, model->mmprojPath);
  if (!removed) return http::writeError(reply, 500, removed.error().text());
  // The embedding model would otherwise still name files that are gone. The setting is left alone
  // when it names another model.
  if (config->embeddingModel == id && !saved(reply, models, [](Config& config) { config.embeddingModel.clear(); })) {
    return;
  }
  http::writeOK(reply);
}

struct OwnModel {
  std::string modelPath, mmprojPath;

  void members(auto&& json) {
    json("model_path", modelPath);
    json("mmproj_path", mmprojPath);
  }
};

// Only model_path is required. Failures of the import itself are answered with 400, as they are
// put down to the files that the caller named.
void handleImport(Request& request, ResponseWriter& reply, Models& models) {
  auto own = bodyOf<OwnModel>(request, reply);
  if (!own) return;
  if (text::isBlank(own->modelPath)) return http::writeError(reply, 400, "model_path required");
  auto folder = importedModelsDir(*models.bridge().config());
  for (auto* path : {&own->modelPath, &own->mmprojPath}) *path = withHome(*path);
  auto id = importModel(request.context, folder, own->modelPath, own->mmprojPath);
  if (!id) return http::writeError(reply, 400, id.error().text());
  http::writeJSON(reply, 200, json::object("id", *id));
}

// Streams the progress as events without a name. The last one is "done" or "error".
void handleInstall(Request& request, ResponseWriter& reply, Models& models, wiki::Wiki& wiki) {
  auto id = idIn(request, "/local-models/install/");
  if (id.empty()) return http::writeError(reply, 400, "model id required");
  auto config = models.bridge().config();
  auto catalogue = fetchManifest(request.context, config->localModelManifestURL);
  // Up to the start of the stream a failure still has a status: 502 for the catalogue, 404 for an
  // id that isn't in it.
  if (!catalogue) return http::writeError(reply, 502, "fetch manifest: " + catalogue.error().text());
  auto model = catalogue->findModel(id);
  if (!model) return http::writeError(reply, 404, "model id not in manifest: " + id);

  http::startEventStream(reply);
  // A failed write is ignored here; the installation doesn't learn of it through the report.
  auto report = [&](const Progress& progress) { (void)http::writeSSE(reply, {}, json::encode(progress)); };
  auto installed = installModel(request.context, modelsDir(*config), *model, report);
  // The status has been sent by now, so the error goes out as an event. A failed download has been
  // reported by installModel already and is told twice; for failures before any download, such as
  // a name that can't be used, this is the only event.
  if (!installed) return report({.file = "model", .phase = "error", .error = installed.error().text()});
  if (!model->isBestFor("embeddings")) return;
  // Runs after the "done" event, so a failure to save can only be logged. The model is installed
  // all the same, and the embeddings are refreshed either way.
  auto kept = models.bridge().configuration().update([&](Config& config) { config.embeddingModel = id; });
  if (!kept) models.bridge().logf("warning: could not persist embedding model {}: {}", id, kept.error().text());
  wiki.embeddings().refresh();
}

}  // namespace

// The handlers and tasks keep references to this object and to the wiki, so both must outlive the
// room.
Room Models::room(wiki::Wiki& wiki) {
  Room room;
  room.answer("GET", "/local-models/registry", http::with(handleRegistry, *this));
  room.answer("GET", "/local-models/installed", http::with(handleInstalled, *this));
  room.answer("GET", "/local-models/probe", http::with(handleProbe, *this));
  for (auto method : {"PUT", "POST"}) room.answer(method, "/local-models/engine", http::with(handleEngine, *this));
  room.answer("POST", "/local-models/keepalive", http::with(handleKeepalive, *this));
  room.answer("GET", "/local-models/enabled", http::with(tellEnabled, *this));
  room.answer("PUT", "/local-models/enabled", http::with(setEnabled, *this));
  room.answer("GET", "/local-models/warm", http::with(handleWarm, *this));
  room.answer("GET", "/local-models/preferred", http::with(tellPreferred, *this));
  room.answer("PUT", "/local-models/preferred", http::with(setPreferred, *this));
  room.answer("POST", "/local-models/import", http::with(handleImport, *this));
  // A lambda of its own, because this handler needs the wiki besides the models.
  auto install = [this, &wiki](Request& request, ResponseWriter& reply) { handleInstall(request, reply, *this, wiki); };
  // Tied to the bridge's shutdown, as a download may run for long and would otherwise hold up the
  // end.
  room.answer("POST", "/local-models/install/", http::until(bridge_.shutdownRequested(), install));
  room.answer("DELETE", "/local-models/", http::with(removeModel, *this));
  // Does at the start what a keepalive request does later.
  room.run("pre-warm", [this](const Context&) { keepWarm(); });
  // Copies that an import has left when the bridge was killed: they are as large as their models.
  room.run("left imports",
           [this](const Context&) { files::removeLeftovers(importedModelsDir(*bridge_.config()), Draft::prefix); });
  return room;
}

}  // namespace pelora::models
