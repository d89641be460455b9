#pragma once

#include <functional>
#include <list>
#include <mutex>

#include "remote/host/accepted_commands.h"

namespace pelora::remote {

// Work that a command asks for, ready to begin.
struct PreparedWork {
  CommandResult accepted;          // what the service is told of it
  std::function<void()> begin;     // once the service knows that it was accepted; only starts it
  std::function<void()> takeBack;  // else
};

// Why a command is left alone without a word to the service, which offers it again.
inline constexpr ErrorKind notNow{"not now"};

// The commands on which this machine works right now, each in a task of its own: the service goes on asking for others,
// and offers these again until they are answered. Any thread may call.
class CommandStarts {
 public:
  CommandStarts(Host& host, AcceptedCommands& accepted) : host_(host), accepted_(accepted) {}

  // Has this done for a command. Returns at once.
  using Work = std::function<Result<>(const Context& context)>;
  Result<> work(const CommandReference& command, std::uint64_t sequence, Work work) {
    return hold({command, sequence}, std::move(work));
  }

  // Begins what a command asks for: that is prepared, accepted, and only then begun. All this may take minutes. In each
  // session one start waits for the one before. Returns at once.
  struct Start {
    CommandReference command;
    std::uint64_t sequence = 0;
    std::string operation;  // "project" or "assistant"
    std::function<Result<PreparedWork>(const Context& context)> prepare;
    CommandResult refusal;  // what the service is told when that fails
  };

  Result<> begin(Start start);

  bool isInHand(const CommandReference& command) const;
  std::uint64_t lastSequenceInHand(std::uint64_t hostID) const;

  // Ends what is about to begin in the session that `command` names, and waits for that; or in all sessions, without
  // waiting. Return whether there was anything.
  bool cancel(const Context& limit, const CommandReference& command, std::string_view operation);
  bool cancelAll(std::string_view operation);

 private:
  struct InHand {
    CommandReference command;
    std::uint64_t sequence = 0;
    std::string operation = {};  // of a start
    Context context = {};        // of the work on it
    Context done = {};           // ends with that work
  };

  Result<> hold(InHand one, Work work);
  Result<> carryOut(const Context& context, const Start& start);
  Result<> refuse(const Start& start, const Error& reason) const;
  std::vector<InHand> inHand(const std::function<bool(const InHand& one)>& isMeant) const;

  Host& host_;
  AcceptedCommands& accepted_;
  FailureLog log_{"remote command rejected"};
  mutable std::mutex mutex_;
  std::list<InHand> inHand_;  // in the order of their commands
};

}  // namespace pelora::remote
