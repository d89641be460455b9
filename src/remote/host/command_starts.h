#pragma once

#include <functional>
#include <list>
#include <mutex>

#include "remote/host/accepted_commands.h"

namespace pelora::remote {

// Work that a command asks for, ready to begin.
struct PreparedWork {
  CommandResult accepted;          // for the service
  std::function<void()> begin;     // once the service knows that it was accepted; only starts it
  std::function<void()> takeBack;  // else
};

// The service gets no answer to a command that fails so, and offers it again until it expires.
inline constexpr ErrorKind retryLater{"retry later"};

// The commands on which this machine works right now, each in a task of its own: the service goes on asking for others,
// and offers these again until they are answered. Any thread may call.
class CommandStarts {
 public:
  CommandStarts(Host& host, AcceptedCommands& accepted) : host_(host), accepted_(accepted) {}

  // Does this in a task, and returns at once. If this process ends before that is done, the next one does it anew.
  using Work = std::function<Result<>(const Context& context)>;
  Result<> work(const CommandReference& command, Work work) { return run({command}, std::move(work)); }

  // Begins what a command asks for: that is prepared, accepted, and only then begun. All this may take minutes. In each
  // session a start waits for all that came before it. Returns at once.
  struct Start {
    CommandReference command;
    std::string operation;  // "project" or "assistant"
    std::function<Result<PreparedWork>(const Context& context)> prepare;
    CommandResult refusal;  // for the service, when that fails
  };

  Result<> begin(Start start);

  // Waits for all that came before the command in its session.
  void awaitEarlier(const Context& context, const CommandReference& command) const;

  bool isInProgress(const CommandReference& command) const;

  // Cancels the starts in the session of `command`. One that is just being acknowledged begins nevertheless, and ends
  // at once. Returns whether there was any.
  bool cancel(const CommandReference& command, std::string_view operation);

  // The same in all sessions.
  void cancelAll();

 private:
  struct InProgress {
    CommandReference command;
    std::string operation = {};  // of a start
    Context context = {};        // of the work on it
    Event done = {};             // that work is over
  };

  Result<> run(InProgress one, Work work);
  Result<> carryOut(const Context& context, const Start& start);
  Result<> refuse(const Context& context, const Start& start, const Error& reason);
  std::vector<InProgress> find(const std::function<bool(const InProgress& one)>& isMeant) const;

  Host& host_;
  AcceptedCommands& accepted_;
  FailureLog log_{"remote command rejected"};
  mutable std::mutex mutex_;
  std::list<InProgress> inProgress_;  // in the order of their commands
};

}  // namespace pelora::remote
