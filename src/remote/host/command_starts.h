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

// Why a command is left alone without a word to the service, which offers it again until it expires.
inline constexpr ErrorKind notNow{"not now"};

// The commands on which this machine works right now, each in a task of its own: the service goes on asking for others,
// and offers these again until they are answered. Any thread may call.
class CommandStarts {
 public:
  CommandStarts(Host& host, AcceptedCommands& accepted) : host_(host), accepted_(accepted) {}

  // Has this done for a command. Returns at once. Killed or ended before, the next process does it all again.
  using Work = std::function<Result<>(const Context& context)>;
  Result<> work(const CommandReference& command, Work work) { return hold({command}, std::move(work)); }

  // Begins what a command asks for: that is prepared, accepted, and only then begun. All this may take minutes. In each
  // session a start waits for all that came before it. Returns at once.
  struct Start {
    CommandReference command;
    std::string operation;  // "project" or "assistant"
    std::function<Result<PreparedWork>(const Context& context)> prepare;
    CommandResult refusal;  // what the service is told when that fails
  };

  Result<> begin(Start start);

  bool isInHand(const CommandReference& command) const;

  // Gives up what is about to begin in the session that `command` names. What the service is being told of begins
  // nevertheless, to end at once. Returns whether there was anything.
  bool cancel(const CommandReference& command, std::string_view operation);

  // The same in all sessions.
  void cancelAll();

 private:
  struct InHand {
    CommandReference command;
    std::string operation = {};  // of a start
    Context context = {};        // of the work on it
    Context done = {};           // ends with that work
  };

  Result<> hold(InHand one, Work work);
  Result<> carryOut(const Context& context, const Start& start);
  Result<> refuse(const Context& context, const Start& start, const Error& reason);
  std::vector<InHand> inHand(const std::function<bool(const InHand& one)>& isMeant) const;

  Host& host_;
  AcceptedCommands& accepted_;
  FailureLog log_{"remote command rejected"};
  mutable std::mutex mutex_;
  std::list<InHand> inHand_;  // in the order of their commands
};

}  // namespace pelora::remote
