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
      clock_({.idle = times.silence, .whole = 24h}),  // the turn has a limit of its own
      tasks_(turn) {
  recordStatus(generation_, fmt::format("Starting {}...", name_));
  (void)tasks_.start("turn watch", [this](const Context& context) { watch(context); });  // or the turn's limit ends it
}

void TurnWatch::watch(const Context& context) {
  while (!context.ended()) {
    bool isSilent = clock_.await(context.within(times_.between)).has_value();
    if (context.ended()) return;
    bool waits = waitsForUser_();
    if (waits) heard();
    if (isSilent && !waits) {
      stalled_ = true;
      return turn_.cancel();
    }
    auto elapsed = std::chrono::round<std::chrono::seconds>(Clock::now() - start_).count();
    recordStatus(generation_, waits ? fmt::format("{} is waiting for your answer", name_)
                                    : fmt::format("{} is working - {} seconds elapsed", name_, elapsed));
  }
}

}  // namespace pelora::agents
