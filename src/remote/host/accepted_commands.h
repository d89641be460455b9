#pragma once

#include "remote/host/host.h"

// Each command of the service is carried out once at most, and the service hears of its end: also when this program is
// killed on the way.
namespace pelora::remote {

// The number of the last command that was taken up for a pairing. Later ones have higher numbers.
std::uint64_t lastSequence(const Config& config, std::uint64_t hostID);
Result<> noteSequence(Bridge& bridge, std::uint64_t hostID, std::uint64_t sequence);

// A command whose work was to begin, and of whose end the service doesn't know yet.
struct AcceptedCommand {
  CommandReference command;
  std::string operation;  // "project" or "assistant"
  std::string runID;      // of a project's
  std::string eventID;    // for the event of its end: the service takes the same one once

  // What its agent had said last, and nobody had heard yet when this program was ended.
  std::vector<CommandEvent> untold = {};
};

// The commands on which this machine works, in the database. After a kill, the next process does those anew that are
// open, and reports the end of those that were accepted. Any thread may call.
class AcceptedCommands {
 public:
  explicit AcceptedCommands(Database& database) : database_(database) {}

  // From when a command is taken up until it is accepted or answered.
  Result<> open(const CommandReference& command);
  void close(const CommandReference& command);

  // False once it was accepted. Nothing for a command that isn't known here: its number tells whether it is new.
  std::optional<bool> isOpen(const CommandReference& command) const;

  Result<> accept(const AcceptedCommand& accepted);

  // Once the service knows the end, or will never take it.
  void forget(const CommandReference& command);

  // Those of an account that were accepted and not forgotten, oldest first.
  Result<std::vector<AcceptedCommand>> unreported(const Context& context, const Account& account) const;

 private:
  Database& database_;
};

}  // namespace pelora::remote
