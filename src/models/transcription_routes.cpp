#include "models/transcription_routes.h"

#include <algorithm>

#include "base/json_object.h"
#include "http/origins.h"
#include "http/replies.h"
#include "http/web_socket.h"
#include "models/whisper_client.h"

namespace pelora::models {

namespace {

using http::Request;
using http::ResponseWriter;

constexpr std::size_t mostChannels = 2, longestName = 16;

struct CreateRequest {
  std::vector<std::string> channels;
  std::string model;

  void members(auto&& json) {
    json("Channels", channels);
    json("Model", model);
  }
};

struct StopRequest {
  std::string pin;

  void members(auto&& json) { json("Pin", pin); }
};

int statusOf(const Error& error) { return error.is(errors::denied) ? 403 : 404; }

// Trims the names. Empty: they will do.
std::string objectionTo(std::vector<std::string>& channels) {
  if (channels.empty() || channels.size() > mostChannels) {
    return fmt::format("channels must have 1 to {} entries", mostChannels);
  }
  for (auto& name : channels) {
    name = text::trimmed(name);
    if (name.empty() || name.size() > longestName) {
      return fmt::format("channel names must be 1 to {} characters", longestName);
    }
  }
  return {};
}

// A message of sound: the channel's number in a byte, then its samples, low byte first.
Result<> takeSound(TranscriptionSession& session, std::string_view message) {
  auto byte = [&](std::size_t at) { return static_cast<unsigned char>(message[at]); };
  Samples samples((message.size() - 1) / 2);
  for (std::size_t i = 0; i < samples.size(); ++i) {
    samples[i] = std::int16_t(byte(2 * i + 1) | byte(2 * i + 2) << 8);
  }
  return session.ingest(byte(0), samples);
}

// Returns when no more sound comes this way, with the reason.
std::string takeAllSound(const Context& context, TranscriptionSession& session, http::WebSocket& source) {
  while (true) {
    auto message = source.read(context);
    if (!message) return "read error: " + message.error().text();
    if (!message->binary && text::trim(message->data) == "end") {
      session.endIngest();  // before the goodbye, which may take a moment
      source.close(1000, "ended");
      return "client end";
    }
    bool isSound = message->binary && message->data.size() >= 3;
    if (isSound && !takeSound(session, message->data) && session.isDone()) {
      source.close(1000, "session finished");
      return "session finished";
    }
  }
}

}  // namespace

void Transcription::handleCreate(Request& request, ResponseWriter& reply) {
  auto wanted = http::readJSON<CreateRequest>(request);
  if (!wanted) return http::writeError(reply, 400, "invalid JSON: " + wanted.error().text());
  if (auto objection = objectionTo(wanted->channels); !objection.empty()) {
    return http::writeError(reply, 400, objection);
  }
  auto session = std::make_shared<TranscriptionSession>(wanted->channels);
  if (!claim(session)) return http::writeError(reply, 409, "a transcription session is already active");
  if (auto refusal = start(request.context, session, wanted->model)) {
    release(session);
    return http::writeError(reply, refusal->status, refusal->text);
  }
  bridge_.logf("[transcribe] session {} created: channels=[{}] model={}", session->id,
               text::join(wanted->channels, " "), wanted->model);
  http::writeJSON(reply, 200, json::object("SessionID", session->id, "Pin", session->pin));
}

// None: it runs.
std::optional<Transcription::Refusal> Transcription::start(const Context& context, const Session& session,
                                                           const std::string& modelID) {
  auto installed = listInstalled(*bridge_.config());
  if (!installed) return Refusal{500, installed.error().text()};
  auto model = std::find_if(installed->begin(), installed->end(), [&](auto& each) { return each.id == modelID; });
  if (model == installed->end()) return Refusal{404, "model not installed: " + modelID};
  if (!model->isSpeech()) return Refusal{400, "model " + modelID + " is not a speech model"};

  auto server = models_.speechServer(context, *model);
  if (bridge_.shutdownRequested().isSet()) return Refusal{503, "the bridge is shutting down"};
  if (!server) {
    const auto& error = server.error();
    bridge_.logf("[transcribe] whisper-server spawn failed for model {} on engine {}: {}", modelID, probedEngine,
                 error.text());
    if (!error.is(binaryNotFound)) return Refusal{502, "start whisper-server: " + error.text()};
    return Refusal{502, "This installation is missing the transcription engine: " + whisperServer().remedy};
  }
  // The session keeps its server, and gets another one should that end. That may take some attempts, while memory is
  // short or an update replaces the program: all sound that waits would be lost meanwhile.
  auto run = [this, session, model = *model, server](const Context& context) mutable {
    int failures = 0;  // in a row
    session->run(context, [&](const Context& context, std::string_view wav) {
      while (true) {
        server = models_.speechServer(context, model);
        auto text = server ? transcribeWAV(context, server->baseURL, wav) : fail(server.error());
        if (text) failures = 0;
        if (text || failures == 9 || !context.sleep(100ms * (1 << failures++))) return text;
      }
    });
    release(session);
  };
  auto started = tasks_.start("transcribe", run);
  if (!started) return Refusal{500, "create session: " + started.error().text()};
  return {};
}

bool Transcription::claim(const Session& session) {
  std::lock_guard lock(mutex_);
  for (auto other = sessions_.begin(); other != sessions_.end();) {
    if ((*other)->isAbandoned(patience_)) {
      (*other)->giveUp();  // nobody would read it
      other = sessions_.erase(other);
    } else if (!(*other++)->hasAllSound()) {
      return false;
    }
  }
  sessions_.push_back(session);
  return true;
}

void Transcription::release(const Session& session) {
  std::lock_guard lock(mutex_);
  std::erase(sessions_, session);
}

Result<Transcription::Session> Transcription::find(const std::string& id, const std::string& pin) {
  constexpr std::string_view unknown = "session not found or pin mismatch";
  std::lock_guard lock(mutex_);
  auto found = std::find_if(sessions_.begin(), sessions_.end(), [&](auto& each) { return each->id == id; });
  if (found == sessions_.end()) return fail(errors::notFound, "{}", unknown);
  if (!sameSecret((*found)->pin, pin)) return fail(errors::denied, "{}", unknown);
  return *found;
}

void Transcription::handleStop(Request& request, ResponseWriter& reply) {
  auto pin = http::readJSON<StopRequest>(request).value_or(StopRequest()).pin;
  auto session = find(request.parameter("id"), pin.empty() ? request.parameter("pin") : pin);
  if (!session) return http::writeError(reply, statusOf(session.error()), session.error().text());
  (*session)->endIngest();
  http::writeOK(reply);
}

void Transcription::handleIngest(Request& request, ResponseWriter& reply) {
  auto found = find(request.parameter("session"), request.parameter("pin"));
  if (!found) return http::writeText(reply, statusOf(found.error()), found.error().text());
  auto source = http::WebSocket::accept(request, reply);
  if (!source) return;
  auto& session = **found;
  session.markIngestAttached();
  bridge_.logf("[transcribe] session {} ingest attached", session.id);
  auto reason = takeAllSound(request.context, session, **source);
  session.endIngest();
  bridge_.logf("[transcribe] session {} ingest detached: {}", session.id, reason);
}

void Transcription::handleEvents(Request& request, ResponseWriter& reply) {
  auto session = find(request.parameter("session"), request.parameter("pin"));
  if (!session) return http::writeText(reply, statusOf(session.error()), session.error().text());
  auto following = (*session)->follow();
  auto socket = http::WebSocket::accept(request, reply);
  if (!socket) return;

  // A page says nothing, but it may leave.
  auto open = request.context.child();
  Tasks listener;
  (void)listener.start("transcribe page", [&](const Context& context) {
    while ((*socket)->read(context)) {
    }
    open.cancel();
  });
  for (std::size_t number = 0; auto event = (*session)->event(open, number); ++number) {
    if (!(*socket)->writeText(open, json::encode(*event))) return;
  }
  if (!open.ended()) (*socket)->close(1000, "done");
}

Room Transcription::room() {
  Room room;
  room.answer("POST", "/transcribe/session", http::with(&Transcription::handleCreate, *this),
              {http::permissionOriginAllowed, http::writeError});
  for (auto path : {"/transcribe/session/{id}/stop", "/transcribe/session/{id}/stop/"}) {
    room.answer("POST", path, http::with(&Transcription::handleStop, *this),
                {http::terminalOriginAllowed, http::writeError});
  }
  room.answer(http::anyMethod, "/transcribe/session/",
              [](Request&, ResponseWriter& reply) { http::writeError(reply, 404, "not found"); });

  auto ingest = http::until(bridge_.shutdownRequested(), http::with(&Transcription::handleIngest, *this));
  room.answer("GET", "/transcribe/ingest", ingest);
  room.answer("GET", "/transcribe/events", http::with(&Transcription::handleEvents, *this),
              {http::permissionOriginAllowed});
  return room;
}

}  // namespace pelora::models
