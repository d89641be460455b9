#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/queue.h"
#include "base/secrets.h"
#include "models/speech_segmenter.h"
#include "models/whisper_client.h"

namespace pelora::models {

// An event of a session, as pages get it.
struct TranscribeEvent {
  std::string_view type;     // "status", "segment" or "done", which is the last one
  std::string channel = {};  // with the times of an utterance, unless the event is about the session
  std::int64_t startMs = 0, endMs = 0;
  std::string text = {};        // of a segment
  std::string_view state = {};  // of a status
  std::int64_t waitingMs = 0;   // how much sound is still to come behind that

  void members(auto&& json) {
    json("Type", type);
    json("Channel", channel, json::OmitEmpty);
    json("StartMs", startMs);
    json("EndMs", endMs);
    json("Text", text, json::OmitEmpty);
    json("State", state, json::OmitEmpty);
    json("WaitingMs", waitingMs, json::OmitEmpty);
  }
};

// Turns live sound into text. One thread runs the session; any thread may send sound to it and follow its
// events. It ends once its sound has, and all of that is text. A slow model gets what has piled up in long pieces.
class TranscriptionSession {
 public:
  struct Limits {
    Duration silence = 120s;  // until the first source of sound is there
    Duration age = 4h;
    std::int64_t backlog = 7'200'000;  // milliseconds that may wait, an hour of two channels; the rest is dropped
  };
  using Transcribe =
      std::function<Result<std::vector<TranscriptSegment>>(const Context& context, std::string_view wav)>;

  explicit TranscriptionSession(const std::vector<std::string>& channels) : TranscriptionSession(channels, Limits()) {}
  TranscriptionSession(const std::vector<std::string>& channels, const Limits& limits);

  const std::string id = randomHex(32), pin = randomHex(32);  // who knows both may take part

  // Until the session is done. When the context ends first, what hasn't become text yet is dropped.
  void run(const Context& context, const Transcribe& transcribe);

  void markIngestAttached();
  // Kept by each page that follows the events.
  std::shared_ptr<const void> follow() const { return pages_; }
  // Whether the page that began the session must have left: no page follows it, and no sound comes. A page that has
  // just begun one has `patience` to follow.
  bool isAbandoned(Duration patience) const;
  Result<> ingest(std::size_t channel, std::span<const std::int16_t> samples);
  void endIngest();
  void giveUp();  // the sound that still waits, too
  bool hasAllSound() const;
  bool isDone() const;

  // The events by their number, from 0 on. Waits for one that is still to come; none after the last one, or
  // when the context has ended.
  std::optional<TranscribeEvent> event(const Context& context, std::size_t number) const;

 private:
  using Lock = std::lock_guard<std::mutex>;

  struct Channel {
    std::string name;
    SpeechSegmenter segmenter = {};
  };
  struct Said {
    std::string channel;
    Utterance utterance;

    TranscribeEvent event(std::string_view type, std::string_view state = {}) const;
  };

  Clock::time_point due(const Lock&) const { return *started_ + (attached_ ? limits_.age : limits_.silence); }
  void endWhenDue();
  void awaitWork(const Context& context);
  std::optional<Said> takeNext();
  void transcribeOne(const Context& context, const Transcribe& transcribe, const Said& said);
  bool isComplete() const;
  void finish();
  bool endIngest(const Lock& lock);
  void add(const Lock&, const Channel& channel, std::vector<Utterance> utterances);
  Said takePiece(const Lock&);
  std::int64_t waitingMs(const Lock&) const;
  void tellInOrder(const Lock& lock);
  void emit(const Lock&, TranscribeEvent event);
  void setState(const Lock& lock, std::string_view state);

  const Limits limits_;
  const std::shared_ptr<char> pages_ = std::make_shared<char>();
  Queue<char> work_{1};  // wakes the thread

  mutable std::mutex mutex_;
  std::optional<Clock::time_point> started_;
  std::vector<Channel> channels_;
  std::multimap<std::int64_t, Said> waiting_;             // by their start: sound that isn't text yet,
  std::multimap<std::int64_t, TranscribeEvent> written_;  // and text that isn't told yet
  std::vector<TranscribeEvent> events_;
  Event more_;  // there is another event
  std::string_view state_;
  bool attached_ = false, inputEnded_ = false, done_ = false;
};

}  // namespace pelora::models
