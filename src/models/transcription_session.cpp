#include "models/transcription_session.h"

#include <algorithm>

#include "base/text.h"
#include "bridge/logs.h"

namespace pelora::models {

namespace {

template <class... Values>
void log(const TranscriptionSession& session, fmt::format_string<Values...> text, Values&&... values) {
  logLine(fmt::format("[transcribe] session {} {}", session.id, fmt::format(text, std::forward<Values>(values)...)));
}

}  // namespace

TranscribeEvent TranscriptionSession::Said::event(std::string_view type, std::string_view state) const {
  return {.type = type, .channel = channel, .startMs = utterance.startMs, .endMs = utterance.endMs, .state = state};
}

TranscriptionSession::TranscriptionSession(const std::vector<std::string>& channels, const Limits& limits)
    : limits_(limits) {
  for (const auto& name : channels) channels_.push_back({name});
  setState(Lock(mutex_), "ready");
}

void TranscriptionSession::run(const Context& context, const Transcribe& transcribe) {
  {
    Lock lock(mutex_);
    started_ = Clock::now();
  }
  while (!context.ended()) {
    endWhenDue();
    if (auto said = takeNext()) {
      transcribeOne(context, transcribe, *said);
    } else if (isComplete()) {
      break;
    } else {
      awaitWork(context);
    }
  }
  finish();
}

void TranscriptionSession::endWhenDue() {
  bool attached = false;
  {
    Lock lock(mutex_);
    attached = attached_;
    if (Clock::now() < due(lock) || !endIngest(lock)) return;
  }
  if (attached) return log(*this, "reached max age; ending ingest");
  auto seconds = std::chrono::duration_cast<std::chrono::seconds>(limits_.silence).count();
  log(*this, "reaped: no ingest attached within {}m{}s", seconds / 60, seconds % 60);
}

void TranscriptionSession::awaitWork(const Context& context) {
  auto end = due(Lock(mutex_));
  (void)work_.pop(context.until(end));
}

// None, when all sound so far is text.
std::optional<TranscriptionSession::Said> TranscriptionSession::takeNext() {
  Lock lock(mutex_);
  setState(lock, waiting_.empty() ? "ready" : "transcribing");
  if (waiting_.empty()) return {};
  auto said = takePiece(lock);
  auto event = said.event("status", "transcribing");
  event.waitingMs = waitingMs(lock);
  emit(lock, std::move(event));
  return said;
}

// What waits for the longest time, with all that its channel has within 28 s: whisper hears 30 s at once, and needs as
// long for a word.
TranscriptionSession::Said TranscriptionSession::takePiece(const Lock&) {
  auto said = std::move(waiting_.extract(waiting_.begin()).mapped());
  auto& piece = said.utterance;
  std::erase_if(waiting_, [&](const auto& each) {
    const auto& [channel, next] = each.second;
    if (channel != said.channel || next.endMs > piece.startMs + 28'000) return false;
    auto at = std::size_t(next.startMs - piece.startMs) * 16;  // the silence between them belongs to the times
    piece.samples.resize(std::max(at, piece.samples.size()));
    piece.samples.insert(piece.samples.end(), next.samples.begin(), next.samples.end());
    piece.endMs = next.endMs;
    return true;
  });
  return said;
}

std::int64_t TranscriptionSession::waitingMs(const Lock&) const {
  std::int64_t sum = 0;
  for (const auto& [start, said] : waiting_) sum += said.utterance.endMs - start;
  return sum;
}

void TranscriptionSession::transcribeOne(const Context& context, const Transcribe& transcribe, const Said& said) {
  const auto [start, end] = std::pair(said.utterance.startMs, said.utterance.endMs);
  auto segments = transcribe(context, encodeWAV(said.utterance.samples));
  if (!segments) {
    log(*this, "channel {} segment [{},{}]ms failed: {}", said.channel, start, end, segments.error().text());
    Lock lock(mutex_);
    emit(lock, said.event("status", "segment-error"));
    return tellInOrder(lock);
  }
  auto timeOf = [&](double seconds) {
    return start + std::int64_t(std::clamp(seconds * 1000, 0.0, double(end - start)));
  };
  Lock lock(mutex_);
  for (const auto& segment : *segments) {
    auto event = said.event("segment");
    event.text = text::trim(segment.text);
    event.startMs = timeOf(segment.start);
    event.endMs = timeOf(segment.end);
    if (!event.text.empty()) written_.emplace(event.startMs, std::move(event));
  }
  tellInOrder(lock);
}

// What one says while another one's earlier words still wait comes after those.
void TranscriptionSession::tellInOrder(const Lock& lock) {
  while (!written_.empty() && (waiting_.empty() || written_.begin()->first <= waiting_.begin()->first)) {
    emit(lock, std::move(written_.extract(written_.begin()).mapped()));
  }
}

bool TranscriptionSession::isComplete() const {
  Lock lock(mutex_);
  return inputEnded_ && waiting_.empty();
}

// What isn't text by now is told as missing.
void TranscriptionSession::finish() {
  {
    Lock lock(mutex_);
    endIngest(lock);
    for (const auto& [start, said] : std::exchange(waiting_, {})) emit(lock, said.event("status", "overrun"));
    tellInOrder(lock);
    emit(lock, {.type = "done"});
    done_ = true;
  }
  log(*this, "finished");
}

void TranscriptionSession::markIngestAttached() {
  Lock lock(mutex_);
  attached_ = true;
}

bool TranscriptionSession::isAbandoned(Duration patience) const {
  Lock lock(mutex_);
  bool isSilent = !attached_ || inputEnded_;
  return isSilent && pages_.use_count() == 1 && started_ && Clock::now() >= *started_ + patience;
}

Result<> TranscriptionSession::ingest(std::size_t index, std::span<const std::int16_t> samples) {
  std::vector<Said> dropped;
  {
    Lock lock(mutex_);
    if (inputEnded_) return fail(errors::closed, "session finished");
    if (index >= channels_.size()) return fail("channel index {} out of range", index);
    auto& channel = channels_[index];
    add(lock, channel, channel.segmenter.feed(samples));
    while (waiting_.size() > 1 && waitingMs(lock) > limits_.backlog) {
      dropped.push_back(std::move(waiting_.extract(waiting_.begin()).mapped()));
      emit(lock, dropped.back().event("status", "overrun"));
    }
    if (!waiting_.empty()) work_.offer({});
  }
  for (const auto& [channel, utterance] : dropped) {
    log(*this, "channel {} overrun: dropped 1 segment(s) [{},{}]ms", channel, utterance.startMs, utterance.endMs);
  }
  return {};
}

void TranscriptionSession::endIngest() { endIngest(Lock(mutex_)); }

void TranscriptionSession::giveUp() {
  Lock lock(mutex_);
  endIngest(lock);
  waiting_.clear();
}

// False when it had ended before.
bool TranscriptionSession::endIngest(const Lock& lock) {
  if (std::exchange(inputEnded_, true)) return false;
  for (auto& channel : channels_) add(lock, channel, channel.segmenter.flush());
  if (auto left = waitingMs(lock); left > 0) emit(lock, {.type = "status", .state = "transcribing", .waitingMs = left});
  work_.offer({});
  return true;
}

void TranscriptionSession::add(const Lock&, const Channel& channel, std::vector<Utterance> utterances) {
  for (auto& utterance : utterances) waiting_.emplace(utterance.startMs, Said{channel.name, std::move(utterance)});
}

bool TranscriptionSession::hasAllSound() const {
  Lock lock(mutex_);
  return inputEnded_;
}

bool TranscriptionSession::isDone() const {
  Lock lock(mutex_);
  return done_;
}

std::optional<TranscribeEvent> TranscriptionSession::event(const Context& context, std::size_t number) const {
  std::unique_lock lock(mutex_);
  while (number >= events_.size() && !done_) {
    auto more = more_;
    lock.unlock();
    if (!more.await(context)) return {};
    lock.lock();
  }
  if (number >= events_.size()) return {};
  return events_[number];
}

void TranscriptionSession::emit(const Lock&, TranscribeEvent event) {
  events_.push_back(std::move(event));
  std::exchange(more_, Event()).set();
}

void TranscriptionSession::setState(const Lock& lock, std::string_view state) {
  if (std::exchange(state_, state) != state) emit(lock, {.type = "status", .state = state});
}

}  // namespace pelora::models
