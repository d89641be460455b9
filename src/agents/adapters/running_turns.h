#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/tasks.h"

namespace pelora::agents {

// The turns of an adapter, each with a thread that attends to it until its events have ended. `Turn` is a
// ProviderTurn. Any thread may call.
template <class Turn>
class RunningTurns {
 public:
  // `idle` is called when no turn is left.
  explicit RunningTurns(std::function<void()> idle = {}) : idle_(std::move(idle)) {}

  // `work` returns when the agent has done with the turn. Then it loses its tools, and its events end last: whoever
  // reads them may start the next turn at once.
  Result<> attend(std::shared_ptr<Turn> turn, std::shared_ptr<void> tools, std::function<void()> work) {
    {
      std::lock_guard lock(mutex_);
      turns_.push_back(turn);
    }
    auto started = tasks_.start("agent turn", [=, this, tools = std::move(tools)](const Context& context) mutable {
      auto stop = context.onCancel([turn] { turn->life.cancel(); });
      work();
      tools.reset();
      remove(turn);
      if (idle_ && all().empty()) idle_();
      turn->close();
    });
    if (!started) remove(turn);
    return started;
  }

  std::vector<std::shared_ptr<Turn>> all() const {
    std::lock_guard lock(mutex_);
    return turns_;
  }

  // Those that have to end before another one begins: there is one turn at a time in a segment, and in a session of the
  // agent's.
  std::vector<std::shared_ptr<Turn>> earlier(const std::string& segmentID, const std::string& sessionID) const {
    auto turns = all();
    std::erase_if(turns, [&](const auto& turn) {
      return turn->request.segmentID != segmentID && (sessionID.empty() || turn->sessionID != sessionID);
    });
    return turns;
  }

  // Tells all turns to end; finish() waits for that as long as the context lasts, and stop() until they have.
  void cancel() { tasks_.context().cancel(); }
  void finish(const Context& context) { tasks_.finish(context); }
  void stop() { tasks_.stop(); }

 private:
  void remove(const std::shared_ptr<Turn>& turn) {
    std::lock_guard lock(mutex_);
    std::erase(turns_, turn);
  }

  const std::function<void()> idle_;
  mutable std::mutex mutex_;
  std::vector<std::shared_ptr<Turn>> turns_;
  Tasks tasks_;  // last: they use the rest
};

}  // namespace pelora::agents
