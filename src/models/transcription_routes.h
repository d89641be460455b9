#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/tasks.h"
#include "models/models.h"
#include "models/transcription_session.h"

namespace pelora::models {

// Live transcription: a page begins a session, the desktop program sends it the sound of microphones, and the
// page reads what is said. One session at a time takes in sound; those before it may still be at work on theirs.
class Transcription {
 public:
  // A page that begins a session has `patience` to follow it before another one may take its place.
  Transcription(Bridge& bridge, Models& models, Duration patience = 3s)
      : bridge_(bridge), models_(models), patience_(patience) {}

  Room room();

 private:
  using Session = std::shared_ptr<TranscriptionSession>;
  struct Refusal {
    int status;
    std::string text;
  };

  void handleCreate(http::Request& request, http::ResponseWriter& reply);
  void handleStop(http::Request& request, http::ResponseWriter& reply);
  void handleIngest(http::Request& request, http::ResponseWriter& reply);
  void handleEvents(http::Request& request, http::ResponseWriter& reply);

  std::optional<Refusal> start(const Context& context, const Session& session, const std::string& modelID);
  bool claim(const Session& session);
  void release(const Session& session);
  Result<Session> find(const std::string& id, const std::string& pin);

  Bridge& bridge_;
  Models& models_;
  const Duration patience_;
  std::mutex mutex_;
  std::vector<Session> sessions_;
  Tasks tasks_{bridge_.shutdownRequested()};  // last: what runs the session ends before the rest
};

}  // namespace pelora::models
