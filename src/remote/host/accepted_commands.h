#pragma once

#include "remote/host/host.h"

// Each command of the service is carried out once at most, and the service hears of its end: also when this program is
// killed on the way.
namespace pelora::remote {

// The number of the last command that was taken up for a pairing. Later ones have higher numbers.
std::uint64_t lastSequence(const Config& config, std::uint64_t hostID);

// Earlier files have one number, without its pairing. It is that of the first pairing that is found or made: 0 for a
// new one.
Result<> adoptSequence(Bridge& bridge, std::uint64_t hostID, bool isNew);
Result<> noteSequence(Bridge& bridge, std::uint64_t hostID, std::uint64_t sequence);

// A command whose work has begun, or was to begin, and of whose end the service hasn't been told.
struct AcceptedCommand {
  CommandReference command;
  std::string operation;  // "project" or "assistant"
  std::string runID;      // of a project's
  std::string eventID;    // for the event of its end: the service takes the same one once
};

// They are on the disk: after a kill the next process tells the service what has become of them. So are those that are
// still being answered or prepared, which the next process has to do anew. Any thread may call.
class AcceptedCommands {
 public:
  explicit AcceptedCommands(Database& database) : database_(database) {}

  // From when a command is taken up until it is accepted or answered.
  Result<> open(const CommandReference& command);
  void close(const CommandReference& command);

  // Whether it is still to be carried out. For one that isn't known here, its number tells that.
  std::optional<bool> isOpen(const CommandReference& command) const;

  Result<> put(const AcceptedCommand& accepted);

  // Once the service has been told the end, or will never take it.
  void forget(const CommandReference& command);

  // Whether it waits still. For whoever has had the list for a while.
  bool has(const CommandReference& command) const;

  // Those of an account, oldest first.
  Result<std::vector<AcceptedCommand>> of(const Context& context, const Account& account) const;

 private:
  Database& database_;
};

}  // namespace pelora::remote
