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

void TranscriptionSession::Channel::add(std::vector<Utterance> utterances) {
  for (auto& utterance : utterances) {
    pendingSamples += utterance.samples.size();
    pending.push_back(std::move(utterance));
  }
}

Utterance TranscriptionSession::Channel::take(std::deque<Utterance>::iterator which) {
  auto taken = std::move(*which);
  pending.erase(which);
  pendingSamples -= taken.samples.size();
  return taken;
}

// Pauses first: whisper needs as long for one as for eight seconds of speech. The newest is never dropped.
Utterance TranscriptionSession::Channel::takeLeast() {
  auto newest = std::prev(pending.end());
  auto pause = std::find_if(pending.begin(), newest, [](auto& utterance) { return isPause(utterance.samples); });
  return take(pause == newest ? pending.begin() : pause);
}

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
  auto next = std::find_if(channels_.begin(), channels_.end(), [](auto& channel) { return !channel.pending.empty(); });
  setState(lock, next == channels_.end() ? "ready" : "transcribing");
  if (next == channels_.end()) return {};
  Said said{next->name, next->take(next->pending.begin())};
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
  return inputEnded_ &&
         std::all_of(channels_.begin(), channels_.end(), [](auto& channel) { return channel.pending.empty(); });
}

void TranscriptionSession::finish() {
  {
    Lock lock(mutex_);
    channels_.clear();
    emit(lock, {.type = "done"});
    inputEnded_ = done_ = true;
  }
  log(*this, "finished");
}

void TranscriptionSession::markIngestAttached() {
  Lock lock(mutex_);
  attached_ = true;
}

bool TranscriptionSession::isForsaken(Duration patience) const {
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
    channel.add(channel.segmenter.feed(samples));
    while (channel.pendingSamples > limits_.backlog && channel.pending.size() > 1) {
      dropped.push_back(Said{channel.name, channel.takeLeast()}.event("status"));
      dropped.back().state = "overrun";
      emit(lock, dropped.back());
    }
    if (!channel.pending.empty()) work_.offer({});
  }
  if (!dropped.empty()) {
    log(*this, "channel {} overrun: dropped {} segment(s) [{},{}]ms", dropped[0].channel, dropped.size(),
        dropped.front().startMs, dropped.back().endMs);
  }
  return {};
}

void TranscriptionSession::endIngest() { endIngest(Lock(mutex_)); }

void TranscriptionSession::giveUp() {
  Lock lock(mutex_);
  endIngest(lock);
  for (auto& channel : channels_) channel.pending.clear();
}

// False when it had ended before.
bool TranscriptionSession::endIngest(const Lock&) {
  if (std::exchange(inputEnded_, true)) return false;
  for (auto& channel : channels_) channel.add(channel.segmenter.flush());
  work_.offer({});
  return true;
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
    if (!more.awaitEnd(context)) return {};
    lock.lock();
  }
  if (number >= events_.size()) return {};
  return events_[number];
}

void TranscriptionSession::emit(const Lock&, TranscribeEvent event) {
  events_.push_back(std::move(event));
  std::exchange(more_, Context()).cancel();
}

void TranscriptionSession::setState(const Lock& lock, std::string_view state) {
  if (std::exchange(state_, state) != state) emit(lock, {.type = "status", .state = state});
}

}  // namespace pelora::models
