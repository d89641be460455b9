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
          .eventID = row.text(8),
          .untold = json::decode<std::vector<CommandEvent>>(row.text(9)).value_or(std::vector<CommandEvent>())};
}

}  // namespace

std::uint64_t lastSequence(const Config& config, std::uint64_t hostID) {
  const auto& all = config.remoteCommandSequences;
  if (all.empty()) return config.remoteLastCommandSequence;  // an earlier file, from before there was another pairing
  auto known = all.find(std::to_string(hostID));
  return known == all.end() ? 0 : known->second;
}

Result<> noteSequence(Bridge& bridge, std::uint64_t hostID, std::uint64_t sequence) {
  auto note = [&](Config& config) {
    auto& last = config.remoteCommandSequences[std::to_string(hostID)];
    last = config.remoteLastCommandSequence = std::max(last, sequence);
  };
  TRY_IN("persist remote command sequence", bridge.configuration().update(note));
  return {};
}

Result<> AcceptedCommands::open(const CommandReference& command) {
  const auto& [service, tenantID, userID] = command.account;
  return database_.transact([&](Database::Transaction& transaction) -> Result<> {
    TRY(transaction.run(
        {"DELETE FROM remote_accepted_commands WHERE event_id = '' AND expires_at < ?", {Time::now()}}));
    TRY(transaction.run({R"(INSERT OR IGNORE INTO remote_accepted_commands (service, tenant_id, user_id, host_id,
                              command_id, session_id, envelope_id, digest, expires_at, operation, run_id, event_id)
                            VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, '', '', ''))",
                         {service, tenantID, userID, command.hostID, command.commandID, command.sessionID,
                          command.envelopeID, command.digest, command.expiresAt}}));
    return {};
  });
}

void AcceptedCommands::close(const CommandReference& command) {
  orLog(Context(), "remote command",
        database_.run({"DELETE FROM remote_accepted_commands WHERE service = ? AND command_id = ? AND event_id = ''",
                       {command.account.service, command.commandID}}));
}

std::optional<bool> AcceptedCommands::isOpen(const CommandReference& command) const {
  std::optional<bool> isOpen;
  orLog("remote command",
        database_.read(Context(),
                       {R"(SELECT event_id = '' FROM remote_accepted_commands WHERE service = ? AND command_id = ?
                             AND digest = ?)",
                        {command.account.service, command.commandID, command.digest}},
                       into(isOpen, [](const Row& row) { return row.number(0) != 0; })));
  return isOpen;
}

Result<> AcceptedCommands::accept(const AcceptedCommand& accepted) {
  const auto& command = accepted.command;
  TRY(database_.run({R"(INSERT OR REPLACE INTO remote_accepted_commands (service, tenant_id, user_id, host_id,
                          command_id, session_id, envelope_id, digest, expires_at, operation, run_id, event_id, untold)
                        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?))",
                     {command.account.service, command.account.tenantID, command.account.userID, command.hostID,
                      command.commandID, command.sessionID, command.envelopeID, command.digest, command.expiresAt,
                      accepted.operation, accepted.runID, accepted.eventID, json::encode(accepted.untold)}}));
  return {};
}

void AcceptedCommands::forget(const CommandReference& command) {
  orLog(Context(), "remote command",
        database_.run({"DELETE FROM remote_accepted_commands WHERE service = ? AND command_id = ?",
                       {command.account.service, command.commandID}}));
}

Result<std::vector<AcceptedCommand>> AcceptedCommands::unreported(const Context& context,
                                                                  const Account& account) const {
  std::vector<AcceptedCommand> found;
  TRY(database_.read(context,
                     {R"(SELECT host_id, command_id, session_id, envelope_id, digest, expires_at, operation, run_id,
                           event_id, untold FROM remote_accepted_commands
                         WHERE service = ? AND tenant_id = ? AND user_id = ? AND event_id <> '' ORDER BY rowid)",
                      {account.service, account.tenantID, account.userID}},
                     into(found, [&](const Row& row) { return read(row, account); })));
  return found;
}

}  // namespace pelora::remote
