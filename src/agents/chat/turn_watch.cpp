#include "agents/chat/turn_watch.h"

#include "agents/access/agent_facts.h"
#include "agents/chat/chat_frames.h"
#include "base/text.h"

namespace pelora::agents {

TurnWatch::TurnWatch(const Context& turn, Generation& generation, std::string_view agent,
                     std::function<bool()> waitsForUser, WatchTimes times)
    : turn_(turn),
      generation_(generation),
      name_(factsOf(text::lower(text::trim(agent))).label),
      waitsForUser_(std::move(waitsForUser)),
      times_(times),
      clock_({.idle = times.silence, .whole = times.whole}),
      tasks_(turn) {
  recordStatus(generation_, fmt::format("Starting {}...", name_));
  (void)tasks_.start("turn watch", [this](const Context& context) { watch(context); });  // or the turn's limit ends it
}

void TurnWatch::setBusy(bool busy) {
  std::lock_guard lock(mutex_);
  hold(busy_, busy);
}

void TurnWatch::hold(std::optional<StallWatch::Pause>& pause, bool isOn) {
  if (!isOn) pause.reset();
  if (isOn && !pause) pause.emplace(clock_);
}

void TurnWatch::watch(const Context& context) {
  while (!context.ended()) {
    auto stall = clock_.await(context.within(times_.between));
    if (context.ended()) return;
    bool waits = waitsForUser_();
    hold(asking_, waits);
    if (stall && !waits) {
      stalled_ = stall == StallWatch::Stall::idle;
      return stalled_ ? turn_.cancel() : turn_.cancel(Error("context deadline exceeded", errors::timedOut));
    }
    auto elapsed = std::chrono::round<std::chrono::seconds>(Clock::now() - start_).count();
    recordStatus(generation_, waits ? fmt::format("{} is waiting for your answer", name_)
                                    : fmt::format("{} is working - {} seconds elapsed", name_, elapsed));
  }
}

}  // namespace pelora::agents
