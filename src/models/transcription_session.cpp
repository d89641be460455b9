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

TranscribeEvent TranscriptionSession::Said::event(std::string_view type) const {
  return {.type = type, .channel = channel, .startMs = utterance.startMs, .endMs = utterance.endMs};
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
  setState(lock, pending_.empty() ? "ready" : "transcribing");
  if (pending_.empty()) return {};
  auto said = take(lock, pending_.begin());
  auto event = said.event("status");
  event.state = "transcribing";
  emit(lock, std::move(event));
  return said;
}

void TranscriptionSession::transcribeOne(const Context& context, const Transcribe& transcribe, const Said& said) {
  auto text = transcribe(context, encodeWAV(said.utterance.samples));
  if (!text && context.ended()) return;
  auto event = said.event(text ? "segment" : "status");
  if (text) {
    event.text = text::trim(*text);
    if (event.text.empty()) return;
  } else {
    event.state = "segment-error";
    log(*this, "channel {} segment [{},{}]ms failed: {}", said.channel, event.startMs, event.endMs,
        text.error().text());
  }
  emit(Lock(mutex_), std::move(event));
}

bool TranscriptionSession::isComplete() const {
  Lock lock(mutex_);
  return inputEnded_ && pending_.empty();
}

void TranscriptionSession::finish() {
  {
    Lock lock(mutex_);
    channels_.clear();
    pending_.clear();
    emit(lock, {.type = "done"});
    inputEnded_ = done_ = true;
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
  std::vector<TranscribeEvent> dropped;
  {
    Lock lock(mutex_);
    if (inputEnded_) return fail(errors::closed, "session finished");
    if (index >= channels_.size()) return fail("channel index {} out of range", index);
    auto& channel = channels_[index];
    add(lock, channel, channel.segmenter.feed(samples));
    while (pendingSamples_ > limits_.backlog * channels_.size() && pending_.size() > 1) {
      dropped.push_back(takeLeast(lock).event("status"));
      dropped.back().state = "overrun";
      emit(lock, dropped.back());
    }
    if (!pending_.empty()) work_.offer({});
  }
  for (const auto& event : dropped) {
    log(*this, "channel {} overrun: dropped 1 segment(s) [{},{}]ms", event.channel, event.startMs, event.endMs);
  }
  return {};
}

void TranscriptionSession::endIngest() { endIngest(Lock(mutex_)); }

void TranscriptionSession::giveUp() {
  Lock lock(mutex_);
  endIngest(lock);
  pending_.clear();
}

// False when it had ended before.
bool TranscriptionSession::endIngest(const Lock& lock) {
  if (std::exchange(inputEnded_, true)) return false;
  for (auto& channel : channels_) add(lock, channel, channel.segmenter.flush());
  work_.offer({});
  return true;
}

void TranscriptionSession::add(const Lock&, const Channel& channel, std::vector<Utterance> utterances) {
  for (auto& utterance : utterances) {
    pendingSamples_ += utterance.samples.size();
    pending_.push_back({channel.name, std::move(utterance)});
  }
}

TranscriptionSession::Said TranscriptionSession::take(const Lock&, std::deque<Said>::iterator which) {
  auto taken = std::move(*which);
  pending_.erase(which);
  pendingSamples_ -= taken.utterance.samples.size();
  return taken;
}

// Pauses first: whisper needs as long for one as for eight seconds of speech. The newest is never dropped.
TranscriptionSession::Said TranscriptionSession::takeLeast(const Lock& lock) {
  auto newest = std::prev(pending_.end());
  auto pause = std::find_if(pending_.begin(), newest, [](auto& said) { return isPause(said.utterance.samples); });
  return take(lock, pause == newest ? pending_.begin() : pause);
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
