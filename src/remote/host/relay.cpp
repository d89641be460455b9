/*
 * Keeps a paired desktop in touch with the remote service through two loops and carries out the
 * commands that it hands over. The heartbeat loop lists the hosts, posts the capabilities and only
 * then sets pairing_, which openPairing() gives to the claim loop under mutex_. A claimed command
 * is checked in handleRemoteHostCommand(), looked up in the table of actions and passed to
 * starts_, either as a run to begin or as work whose outcome answer() acknowledges. A good
 * heartbeat of a paired machine wakes the claim loop through claimSoon_, and one that finds the
 * pairing gone cancels what was started.
 */
#include "remote/host/relay.h"

#include "base/json_object.h"

namespace pelora::remote {

namespace {

constexpr Duration flushTime = 5s, stopTime = 5s;

struct RemoteHostClaimResponse {
  std::string signingPublicKey;
  std::vector<json::Raw> commands;  // read one by one: a broken one holds back no other

  void members(auto&& json) {
    json("SigningPublicKey", signingPublicKey);
    json("Commands", commands);
  }
};

// Puts a fixed text in place of the decoder's error, so that the message for a bad payload doesn't
// depend on its content.
template <class Payload>
Result<Payload> payloadOf(const CommandEnvelope& command, std::string_view otherwise) {
  auto payload = json::decode<Payload>(command.payload.text);
  if (!payload) return fail("{}", otherwise);
  return payload;
}

}  // namespace

// Members are built in the order in which the class declares them, and accepted_, capabilities_,
// answers_ and outbox_ are handed to later ones. Moving a declaration can hand out a member that
// doesn't exist yet.
Relay::Relay(Host& host, agents::Launcher& launcher, agents::ModelGateway& gateway, agents::Runs& runs,
             runtime::Adapters& providers, agents::CodexModels& codexModels, models::Models& models,
             chat::BuilderTools& builder, RelayTimes times)
    : host_(host),
      bridge_(host.bridge()),
      providers_(providers),
      times_(times),
      accepted_(bridge_.database()),
      starts_(host, accepted_),
      capabilities_(launcher, providers, codexModels),
      answers_(launcher, gateway, providers, models, builder, capabilities_),
      outbox_(host),
      assistant_(host, launcher, capabilities_, outbox_, accepted_, answers_),
      projects_(host, launcher, runs, capabilities_, accepted_) {}

// Handlers and loops refer to this object, so it must outlive their use in the room.
Room Relay::room() {
  Room room;
  room.answer("GET", "/remote-host/access", http::with(&Relay::tellAccess, *this));
  room.answer("POST", "/remote-host/access", http::with(&Relay::handleRemoteHostAccess, *this));
  room.answer("POST", "/remote-host/approve", http::with(&Relay::handleRemoteHostApproval, *this));
  room.run("heartbeat", [this](const Context& context) { runRemoteHostHeartbeatLoop(context); });
  room.run("remote commands", [this](const Context& context) { takeCommands(context); });
  return room;
}

// Until the first good one nobody can ask anything of this machine, so that the network gets little time to come back.
void Relay::runRemoteHostHeartbeatLoop(const Context& context) {
  // With the default 45 s this is 5 s, and while nothing is reached the waits are 5, 10, 20, 40
  // and then 45 s. A good round sets the next series back to 5 s.
  const Duration soon = times_.heartbeat / 9;
  for (auto pause = soon; !context.ended();) {
    bool isReached = false;
    try {
      isReached = remoteHostHeartbeat(context);
    } catch (...) {
      reportException("remote host heartbeat");
    }
    // While a pairing is open commands can still be claimed, so even a failed heartbeat then waits
    // the whole interval. accountChanged() cuts either wait short through wake_.
    bool isWell = isReached || openPairing();
    (void)wake_.pop(context.within(isWell ? times_.heartbeat : pause));
    pause = isWell ? soon : std::min(2 * pause, times_.heartbeat);
  }
}

// False when the service couldn't be reached. True also while this machine isn't paired.
bool Relay::remoteHostHeartbeat(const Context& context) {
  auto session = sessionOf(*bridge_.config());
  if (session.token.empty()) return true;
  auto hosts = listRemoteHosts(context, session);
  // A failed list leaves paired empty, but checkPairing() is then skipped: only a list that has
  // arrived may count against the pairing.
  auto done = hosts ? Result<>() : fail(hosts.error().in("list"));
  std::vector<std::uint64_t> paired;
  for (const auto& host : hosts.value_or(std::vector<RemoteHostCloudRecord>())) {
    if (host.state == "paired") paired.push_back(host.id);
  }
  if (hosts) checkPairing(context, session.account, paired);
  // Host number 0 stands for no pairing. Of several paired records the first is taken.
  const Pairing pairing{session, paired.empty() ? 0 : paired.front()};
  const bool isPaired = pairing.hostID != 0;
  if (isPaired) done = postCapabilities(context, pairing);
  if (!context.ended()) heartbeatLog_.note(done);
  if (!done || !isPaired) return done.has_value();
  {
    // Not before the capabilities were posted: a new pairing yields no commands until the service
    // knows what can be done here.
    std::lock_guard lock(mutex_);
    pairing_ = pairing;
  }
  (void)claimSoon_.offer({});
  reportEnds(context, session.account);
  return true;
}

// This machine, once for each pairing.
Result<std::vector<RemoteHostCloudRecord>> Relay::listRemoteHosts(const Context& context, const CloudSession& session) {
  auto list = TRY(remoteHostRequest(context.within(requestTime), session, "GET", "/remote-desktop-host/"));
  auto hosts = TRY_IN("decode response", json::decode<std::vector<RemoteHostCloudRecord>>(list));
  std::erase_if(hosts, [&](const auto& host) { return host.installID != bridge_.device().installID(); });
  return hosts;
}

Result<> Relay::postCapabilities(const Context& context, const Pairing& pairing) {
  auto offered = capabilities_.remoteHostAdvertisement(context);
  // A copy, since the snapshot below is made from the same offer, so that the two agree. A model
  // with the ID x becomes the word model:x.
  auto words = offered.methods;
  for (const auto& model : offered.models) words.push_back("model:" + model.id);
  auto request =
      json::encode(json::object("Capabilities", withLocalLoop(*bridge_.config(), std::move(words)), "Snapshot",
                                capabilities_.remoteHostCapabilitySnapshotFor(context, offered), "ProtocolVersion", 1));
  auto path = fmt::format("/remote-desktop-host/{}/heartbeat", pairing.hostID);
  TRY_IN("update", remoteHostRequest(context.within(requestTime), pairing.session, "POST", path, request));
  return {};
}

// One list without this machine may be a mistake; after the second the user has ended the pairing. So they have when
// another one stands in its place.
void Relay::checkPairing(const Context& context, const Account& account, const std::vector<std::uint64_t>& paired) {
  {
    std::lock_guard lock(mutex_);
    // A pairing of another account is left as it is, so that its runs aren't cancelled because
    // somebody else has signed in.
    if (!pairing_ || pairing_->session.account != account) return;
    bool isThere = std::ranges::find(paired, pairing_->hostID) != paired.end();
    missed_ = isThere ? 0 : missed_ + 1;
    // With host 7 paired, a first empty list makes missed_ 1 and changes nothing; a second makes
    // it 2 and ends the pairing. A list with only host 9 ends it at once, and one with 7 sets the
    // count back to 0.
    if (isThere || (paired.empty() && missed_ < 2)) return;
    // Cleared before the cancelling below, so that the claim loop finds no pairing for its next
    // command. The lock ends first too, since openPairing() needs it.
    pairing_.reset();
    missed_ = 0;
  }
  bridge_.logf("this desktop isn't paired any more: what was started from elsewhere is stopped");
  starts_.cancelAll();
  assistant_.cancelAll(account);
  projects_.stopAllRemoteProjectCodeAgentRuns(context, &account);
}

// Of commands and assistants, as far as the service doesn't know them. What takes longer waits for the next heartbeat,
// which mustn't be late.
void Relay::reportEnds(const Context& context, const Account& account) {
  auto accepted = accepted_.unreported(context, account);
  orLog(context, "accepted remote commands", accepted);
  for (const auto& one : accepted.value_or(std::vector<AcceptedCommand>())) {
    if (starts_.isInProgress(one.command)) continue;
    if (one.operation == "project") projects_.reportMissingEnd(one.command);
    if (one.operation == "assistant") assistant_.reportMissingEnd(one);
  }
  auto flushed = outbox_.flushDueRemoteAssistantOutbox(context.within(flushTime), account);
  if (!context.ended()) outboxLog_.note(flushed);
}

// A service that refuses or is away is asked less often, and after each good heartbeat.
void Relay::takeCommands(const Context& context) {
  // With the default 2 s, failures in a row lead to waits of 4, 8 and then 10 s.
  auto pause = times_.claim;
  while (!context.ended()) {
    auto pairing = openPairing();
    // Starts as a success and stays one without a pairing. The wait below then has no time limit
    // of its own and ends with claimSoon_ or the context.
    Result<> claimed;
    try {
      if (pairing) claimed = remoteHostClaimCommands(context, *pairing);
    } catch (...) {
      claimed = fail(errorOf(std::current_exception()));
    }
    if (pairing && !context.ended()) claimLog_.note(claimed);
    pause = claimed ? times_.claim : std::min(2 * pause, 5 * times_.claim);
    (void)claimSoon_.pop(pairing ? context.within(pause) : context);
  }
}

// None while the user doesn't want commands, or somebody else is signed in.
std::optional<Relay::Pairing> Relay::openPairing() const {
  // Read anew for each call: the session comes from the configuration, only the host number from
  // the last heartbeat. Switching off remote access or signing out thus counts without waiting for
  // the next one.
  auto config = bridge_.config();
  auto session = sessionOf(*config);
  std::lock_guard lock(mutex_);
  bool isOpen = pairing_ && config->remoteAccessEnabled && host_.hasIdentity() && !session.token.empty() &&
                pairing_->session.account == session.account;
  return isOpen ? std::optional(Pairing{session, pairing_->hostID}) : std::nullopt;
}

Result<> Relay::remoteHostClaimCommands(const Context& context, const Pairing& pairing) {
  // The ID and the time are both signed and sent, so the body must carry the very values that went
  // into claimPayload().
  const auto id = newRemoteHostRelayID();
  const auto now = Time::now();
  const auto signature = TRY(host_.signBase64(claimPayload(pairing.session.account, pairing.hostID, id, now)));
  const auto claim = json::encode(json::object("ClaimID", id, "OccurredAt", now, "Signature", signature));
  auto path = fmt::format("/remote-desktop-host/{}/command/claim", pairing.hostID);
  auto answer = TRY(remoteHostRequest(context.within(requestTime), pairing.session, "POST", path, claim));
  auto claimed = TRY_IN("decode response", json::decode<RemoteHostClaimResponse>(answer));
  std::vector<std::string> refused;
  for (const auto& one : claimed.commands) {
    auto open = openPairing();  // the user may have switched it off, or somebody else have signed in meanwhile
    if (!open || open->hostID != pairing.hostID || open->session.account != pairing.session.account) return {};
    auto command = json::decode<CommandEnvelope>(one.text);
    auto handled =
        command ? handleRemoteHostCommand(pairing, claimed.signingPublicKey, *command) : fail(command.error());
    // A refusal doesn't stop the batch and isn't returned either, as an error from here would slow
    // down the claim loop.
    if (!handled) refused.push_back(handled.error().text());
  }
  commandLog_.note(refused.empty() ? Result<>() : fail("{}", text::join(refused, "; ")));
  return {};
}

// Ties the name of an action to its method. A command whose action isn't in the table is refused,
// so a new action needs an entry there.
struct Relay::Action {
  std::string_view name;
  Result<> (Relay::*carryOut)(const Command& command);
};

const Relay::Action Relay::actions[] = {
    {"stop", &Relay::stop},
    {"discard", &Relay::discard},
    {"message", &Relay::continueRun},
    {"assistant.complete", &Relay::askAssistant},
    {"project.code-agent.run", &Relay::startRun},
    {"host.capabilities.refresh", &Relay::refreshCapabilities},
};

// What fails here is left alone, without an answer to the service.
Result<> Relay::handleRemoteHostCommand(const Pairing& pairing, std::string_view key, const CommandEnvelope& command) {
  const auto& account = pairing.session.account;
  if (command.version != 1 || command.tenantID != account.tenantID || command.ownerUserID != account.userID ||
      command.remoteHostID != pairing.hostID) {
    return fail("remote command identity binding is not valid");
  }
  if (!verifyCommand(command, key)) return fail("remote command signature is not valid");
  // Only borrows the envelope, which the claim loop drops after this call. Whatever runs later
  // must copy the reference instead.
  Command verified{command, referenceOf(account, command)};
  // Comes before the expiry check, so that a command still being worked on isn't refused when its
  // time runs out.
  if (starts_.isInProgress(verified.reference)) return {};  // it is offered until it is answered
  if (Time::now() >= command.expiresAt) return fail("remote command has expired");
  bool isNew = command.sequence > lastSequence(*bridge_.config(), pairing.hostID);
  // What accepted_ says of the command decides, and the sequence only where it gives no answer.
  // With 41 noted last, 42 passes and an unknown 41 is stale, while a 41 that is still open
  // passes.
  if (!accepted_.isOpen(verified.reference).value_or(isNew)) return fail("remote command sequence is stale");
  auto action = std::ranges::find(actions, command.action, &Action::name);
  if (action == std::end(actions)) return fail("remote command action is not allowlisted");
  TRY((this->*action->carryOut)(verified));
  // Reached only when the action was taken up: after an error the number stays unnoted, so that
  // this attempt doesn't make the command stale.
  return noteSequence(bridge_, pairing.hostID, command.sequence);
}

// What is about to begin is known by now. Later starts in the session wait for this.
Result<> Relay::stop(const Command& command) {
  auto payload = TRY(payloadOf<StopPayload>(command.envelope, "remote stop payload is not valid"));
  auto operation = text::trimmed(payload.operation);
  if (operation != "project" && operation != "assistant") return fail("remote stop operation is not allowed");
  // Done at once, not in the work below, so that a waiting start is cancelled before the stop has
  // its turn. stopSession() needs the outcome, as it may find nothing running although the stop
  // has worked.
  bool wasToBegin = starts_.cancel(command.reference, operation);
  return answer(command, [=, this, stop = command.reference](const Context& context) -> Result<Answer> {
    return Answer{.result = TRY(stopSession(context, stop, operation, wasToBegin))};
  });
}

Result<CommandResult> Relay::stopSession(const Context& context, const CommandReference& command,
                                         const std::string& operation, bool wasToBegin) {
  if (operation == "project") {
    // The call stands first because the other order would skip it whenever a start was cancelled.
    // An inactive run is no error, it only changes the summary.
    bool stopped = projects_.stopRemoteProjectCodeAgent(context, command) || wasToBegin;
    return CommandResult{.state = "cancelled",
                         .summary = stopped ? "Project Code Agent cancellation requested"
                                            : "The Project Code Agent run was already inactive."};
  }
  auto state = assistant_.stopRemoteAssistantOperationWithin(command, stopTime);
  // An error counts only if no start was cancelled either; otherwise the state is given as
  // cancelled.
  if (!state && !wasToBegin) return fail(state.error());
  return CommandResult{.state = state.value_or("cancelled"),
                       .summary = "Paired desktop assistant reached a terminal state"};
}

Result<> Relay::discard(const Command& command) {
  return answer(command, [this, discard = command.reference](const Context& context) -> Result<Answer> {
    starts_.awaitEarlier(context, discard);
    return Answer{.result = projects_.discard(context, discard)};
  });
}

Result<> Relay::refreshCapabilities(const Command& command) {
  return answer(command, [this](const Context& context) -> Result<Answer> {
    // Both renewals come before the snapshot, which would otherwise show the state from before
    // them.
    capabilities_.renewSignIns();
    providers_.refreshCatalogues(context);
    return Answer{.snapshot = capabilities_.remoteHostCapabilitySnapshot(context)};
  });
}

Result<> Relay::startRun(const Command& command) {
  auto payload =
      TRY(payloadOf<ProjectCodeAgentRunPayload>(command.envelope, "remote project run payload is not valid"));
  // Holds its own copies of the reference and the payload, since the envelope may be gone when it
  // runs.
  auto prepare = [this, command = command.reference, payload](const Context& context) {
    return projects_.startRemoteProjectCodeAgent(context, command, payload);
  };
  return starts_.begin(
      {command.reference,
       "project",
       prepare,
       {.state = "failed_recoverable", .summary = "The paired desktop could not start the Project Code Agent run."}});
}

Result<> Relay::continueRun(const Command& command) {
  auto payload = TRY(payloadOf<MessagePayload>(command.envelope, "remote project continuation payload is not valid"));
  auto prepare = [this, command = command.reference, payload](const Context& context) {
    return projects_.continueRemoteProjectCodeAgent(context, command, payload.content);
  };
  // Begins as a project operation like startRun(), so that a stop names both in the same way.
  return starts_.begin({command.reference,
                        "project",
                        prepare,
                        {.state = "failed_recoverable",
                         .summary = "The paired desktop could not continue the Project Code Agent run."}});
}

Result<> Relay::askAssistant(const Command& command) {
  // Not unwrapped here, unlike in startRun(): the command is reconciled first even when its
  // payload is bad, and only then does the decoding error count.
  auto payload = json::decode<AssistantCompletePayload>(command.envelope.payload.text);
  auto prepare = [this, command = command.reference, payload](const Context& context) -> Result<PreparedWork> {
    auto hasEnded = assistant_.reconcileRemoteAssistantCommand(context, command);
    if (!hasEnded) return fail(retryLater, "{}", hasEnded.error().text());
    // An operation that has ended isn't prepared a second time. There is no error to tell, hence
    // the empty text.
    if (*hasEnded) return fail(retryLater, "");
    if (!payload) return fail(retryLater, "remote assistant payload is not valid");
    TRY(assistant_.validateRemoteAssistantPayload(context, *payload));
    return assistant_.prepareRemoteAssistantOperation(context, command, *payload);
  };
  return starts_.begin({command.reference,
                        "assistant",
                        prepare,
                        {.state = "failed", .summary = "The paired desktop rejected the assistant request."}});
}

// Both may take a while, and other commands don't wait for it. Without an answer the command is offered again.
Result<> Relay::answer(const Command& command, std::function<Result<Answer>(const Context& context)> make) {
  auto tell = [this, command = command.reference, make = std::move(make)](const Context& context) -> Result<> {
    auto answer = make(context);
    if (!answer) return fail(retryLater, "{}", answer.error().text());
    // "completed" is said of the command itself, and the result tells how the run stands: a
    // project stop is completed with the result state "cancelled".
    return host_.remoteHostAcknowledgeCommand(context, command, "completed", answer->snapshot, answer->result);
  };
  return starts_.work(command.reference, tell);
}

}  // namespace pelora::remote
