#include "remote/host/accepted_commands.h"

namespace pelora::remote {

namespace {

AcceptedCommand read(const Row& row, const Account& account) {
  return {.command = {.account = account,
                      .hostID = std::uint64_t(row.number(0)),
                      .commandID = std::uint64_t(row.number(1)),
                      .sessionID = std::uint64_t(row.number(2)),
                      .envelopeID = row.text(3),
                      .digest = row.text(4),
                      .expiresAt = row.time(5)},
          .operation = row.text(6),
          .runID = row.text(7),
          .eventID = row.text(8)};
}

}  // namespace

std::uint64_t lastSequence(const Config& config, std::uint64_t hostID) {
  const auto& all = config.remoteCommandSequences;
  if (auto known = all.find(std::to_string(hostID)); known != all.end()) return known->second;
  return all.empty() ? config.remoteLastCommandSequence : 0;  // of a file that knows one pairing only
}

Result<> noteSequence(Bridge& bridge, std::uint64_t hostID, std::uint64_t sequence) {
  auto note = [&](Config& config) {
    auto last = std::max(lastSequence(config, hostID), sequence);  // before either is changed
    config.remoteCommandSequences[std::to_string(hostID)] = last;
    config.remoteLastCommandSequence = last;
  };
  TRY_IN("persist remote command sequence", bridge.configuration().update(note));
  return {};
}

Result<> AcceptedCommands::put(const AcceptedCommand& accepted) {
  const auto& command = accepted.command;
  TRY(database_.run({R"(INSERT OR REPLACE INTO remote_accepted_commands (service, tenant_id, user_id, host_id,
                          command_id, session_id, envelope_id, digest, expires_at, operation, run_id, event_id)
                        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?))",
                     {command.account.service, command.account.tenantID, command.account.userID, command.hostID,
                      command.commandID, command.sessionID, command.envelopeID, command.digest, command.expiresAt,
                      accepted.operation, accepted.runID, accepted.eventID}}));
  return {};
}

void AcceptedCommands::forget(const CommandReference& command) {
  orLog(Context(), "remote command",
        database_.run({"DELETE FROM remote_accepted_commands WHERE service = ? AND command_id = ?",
                       {command.account.service, command.commandID}}));
}

bool AcceptedCommands::has(const CommandReference& command) const {
  std::optional<std::int64_t> found;
  auto looked = database_.read(Context(),
                               {"SELECT 1 FROM remote_accepted_commands WHERE service = ? AND command_id = ?",
                                {command.account.service, command.commandID}},
                               into(found, numberOf(0)));
  return looked && found;
}

Result<std::vector<AcceptedCommand>> AcceptedCommands::of(const Context& context, const Account& account) const {
  std::vector<AcceptedCommand> found;
  TRY(database_.read(context,
                     {R"(SELECT host_id, command_id, session_id, envelope_id, digest, expires_at, operation, run_id,
                           event_id FROM remote_accepted_commands
                         WHERE service = ? AND tenant_id = ? AND user_id = ? ORDER BY rowid)",
                      {account.service, account.tenantID, account.userID}},
                     into(found, [&](const Row& row) { return read(row, account); })));
  return found;
}

}  // namespace pelora::remote
