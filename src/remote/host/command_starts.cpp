#include "remote/host/command_starts.h"

namespace pelora::remote {

namespace {

bool isSameSession(const CommandReference& a, const CommandReference& b) {
  return a.sessionID == b.sessionID && a.account == b.account;
}

}  // namespace

Result<> CommandStarts::run(InProgress one, Work work) {
  auto& tasks = host_.bridge().tasks();
  one.context = tasks.context().child();
  orLog("remote command", accepted_.open(one.command));  // a full disk keeps nobody from clearing it up
  std::list<InProgress>::iterator place;
  {
    std::lock_guard lock(mutex_);
    place = inProgress_.insert(inProgress_.end(), one);
  }
  // Also when the work throws, or never begins.
  std::shared_ptr<void> held(nullptr, [this, place, done = one.done](void*) {
    {
      std::lock_guard lock(mutex_);
      inProgress_.erase(place);
    }
    done.set();
  });
  return tasks.start("remote command", [this, one, work = std::move(work), held = std::move(held)](auto& life) mutable {
    auto done = work(one.context);
    if (life.ended()) return;
    log_.note(done);
    bool comesAgain = !done && done.error().is(retryLater);
    if (!comesAgain) accepted_.close(one.command);
    held.reset();
  });
}

Result<> CommandStarts::begin(Start start) {
  InProgress one{start.command, start.operation};
  return run(std::move(one), [=, this, start = std::move(start)](const Context& context) {
    awaitEarlier(context, start.command);
    return carryOut(context, start);
  });
}

Result<> CommandStarts::carryOut(const Context& context, const Start& start) {
  auto work = start.prepare(context);
  if (!work) return refuse(context, start, work.error());
  auto giveUp = [&](const Error& reason) {
    work->takeBack();
    return refuse(context, start, reason);
  };
  if (context.ended()) return giveUp(context.cause());
  if (!host_.bridge().config()->remoteAccessEnabled) return giveUp(Error("remote access was switched off"));

  // From here on it isn't begun a second time, whatever happens.
  const auto& command = start.command;
  auto kept = accepted_.accept({command, start.operation, work->accepted.bridgeRunID, newRemoteHostRelayID()});
  if (!kept) return giveUp(kept.error());

  // Nor does a stop end this: the service may have taken it already, and would wait for the end of what it believes to
  // run. What is stopped by now ends as soon as it has begun.
  const auto& life = host_.bridge().tasks().context();
  auto told = host_.remoteHostAcknowledgeCommand(life, command, "completed", {}, work->accepted);
  if (told) {
    work->begin();
    return {};
  }
  work->takeBack();  // the service may believe that it has begun, and is told the end later
  return told;
}

// Also after a stop, so not with the context of the work.
Result<> CommandStarts::refuse(const Context& context, const Start& start, const Error& reason) {
  const auto& life = host_.bridge().tasks().context();
  if (reason.is(retryLater) || life.ended()) return fail(reason);
  if (context.ended()) accepted_.close(start.command);  // what was stopped doesn't begin in the next process either
  TRY(host_.remoteHostAcknowledgeCommand(life, start.command, "rejected", {}, start.refusal));
  return fail(reason);
}

void CommandStarts::awaitEarlier(const Context& context, const CommandReference& command) const {
  for (const auto& one : find([&](auto& other) { return isSameSession(other.command, command); })) {
    if (one.command.commandID == command.commandID) return;
    (void)one.done.await(context);
  }
}

bool CommandStarts::isInProgress(const CommandReference& command) const {
  return !find([&](auto& one) {
            return one.command.commandID == command.commandID && one.command.account == command.account;
          }).empty();
}

bool CommandStarts::cancel(const CommandReference& command, std::string_view operation) {
  auto meant = find([&](auto& one) { return one.operation == operation && isSameSession(one.command, command); });
  for (const auto& one : meant) one.context.cancel();
  return !meant.empty();
}

void CommandStarts::cancelAll() {
  for (const auto& one : find([](auto& one) { return !one.operation.empty(); })) one.context.cancel();
}

std::vector<CommandStarts::InProgress> CommandStarts::find(
    const std::function<bool(const InProgress& one)>& isMeant) const {
  std::lock_guard lock(mutex_);
  std::vector<InProgress> found;
  std::copy_if(inProgress_.begin(), inProgress_.end(), std::back_inserter(found), isMeant);
  return found;
}

}  // namespace pelora::remote
