#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "agents/adapters/agent_text_cleaner.h"
#include "runtime/protocol/adapter.h"

namespace pelora::agents {

// What an agent may say in one turn, in bytes. Nobody could read so much: its program must be broken.
inline constexpr std::size_t longestTurnText = 16 << 20;

// The events of one turn on their way to whoever started it: numbered, checked and in order. While nobody reads
// them, whoever emits waits, until the turn's context ends or the stream is abandoned: then events that find no room
// are dropped. Any thread may call.
class AgentEventStream {
 public:
  using EventID = std::function<std::string(std::uint64_t sequence)>;
  static EventID numberedIn(const std::string& segmentID) {
    return [segmentID](auto sequence) { return fmt::format("{}:{}", segmentID, sequence); };
  }

  // There is room for a long conversation: whoever reads may take hours to answer one of the events, and must not hold
  // up the agent's other turns, or wait for itself.
  AgentEventStream(const Context& context, const runtime::ExecutionRequest& request, EventID eventID,
                   std::size_t capacity = 100'000);

  // An event that lacks what its kind needs is dropped.
  void emit(std::string_view kind, runtime::EventData data);

  // The next piece of the answer, as the agent wrote it: "message.delta". It is cleaned here.
  void emitDelta(std::string_view piece, std::string_view role = {});

  // How the turn ended: "status.changed". Still waits for room for a moment when the turn's context has ended.
  void emitOutcome(std::string_view status);

  // Nobody shall wait for room any more. To be called before waiting for the agent to stop: the thread that reads its
  // answer may be the one that waits here.
  void abandon() { flowing_.cancel(); }

  // Whether the agent has said more than `longestTurnText`. Then the events say that the turn has failed, and no more
  // follow; whoever reads what the agent writes has to stop it.
  bool isEndless() const { return endless_; }

  void close() { events_->close(); }

  const std::shared_ptr<runtime::EventQueue>& events() const { return events_; }

 private:
  void put(const Context& context, std::string_view kind, runtime::EventData data);
  void push(const Context& context, std::string_view kind, runtime::EventData data);
  void putHeld();

  const Context flowing_;
  const std::string conversationID_, segmentID_;
  const EventID eventID_;
  const std::shared_ptr<runtime::EventQueue> events_;

  std::atomic<bool> endless_ = false;

  TaskLock order_;  // for what follows
  std::size_t said_ = 0;
  std::uint64_t sequence_ = 0;
  StreamedAnswer answer_;
  std::string role_;
};

}  // namespace pelora::agents
