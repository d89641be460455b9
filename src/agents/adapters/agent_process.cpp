/*
 * Runs an agent's program and matches its answers to questions by ID. Output waits until listen
 * has set the listener; then read cuts it into values and hands them over, and answer settles the
 * question with a given ID. A question leaves asked_ just once, by its answer, a failed write, a
 * wait given up or the end. mutex_ guards asked_ and ended_, and callbacks run outside it.
 */
#include "agents/adapters/agent_process.h"

#include <signal.h>

#include "base/queue.h"
#include "base/tasks.h"

namespace pelora::agents {

namespace {

// A program that doesn't read a message for so long hangs.
constexpr Duration longestWrite = 20s;

}  // namespace

AgentProcess::AgentProcess(std::string name)
    : name_(std::move(name)), values_([this](std::string_view value) { return listener_.onValue(value); }) {}

Result<std::unique_ptr<AgentProcess>> AgentProcess::start(Command command, std::string name, Log log) {
  std::unique_ptr<AgentProcess> process(new AgentProcess(std::move(name)));
  auto output = [self = process.get()](const Context& context, std::string_view bytes) {
    if (!self->listening_.await(context)) return;
    try {
      self->read(bytes);
    } catch (...) {
      reportException(self->name_);
      self->read({});  // nobody hears it any more
    }
  };
  process->mark_.putOn(command);
  // The first bytes may arrive before child_ is set; the wait above keeps them from being read
  // until listen is called.
  process->child_ = TRY(Child::start(command, {output, log ? byLine(std::move(log)) : OutputHandler()}));
  return process;
}

AgentProcess::~AgentProcess() { close(); }

void AgentProcess::listen(Listener listener) {
  listener_ = std::move(listener);
  listening_.set();
}

void AgentProcess::read(std::string_view bytes) {
  // Bytes after the end are dropped, but the empty call that tells of it still passes, so that
  // onEnd runs, and once only.
  if (readAll_ || (ended() && !bytes.empty())) return;
  if (!bytes.empty() && values_.feed(bytes)) return;
  readAll_ = true;
  close();
  if (listener_.onEnd) listener_.onEnd();
}

Result<> AgentProcess::write(std::string_view message) {
  if (ended()) return fail(hasEnded());
  auto written = child_->write(Context().within(longestWrite), std::string(message) + '\n');
  if (written) return written;
  if (written.error().is(errors::timedOut)) {
    child_->signal(SIGKILL);
    return written;
  }
  return fail(hasEnded());  // its end may not have been read yet
}

void AgentProcess::ask(const std::string& id, std::string_view message, Answered answered) {
  {
    // Entered before the message is written, as the answer may come on another thread at once.
    std::lock_guard lock(mutex_);
    asked_.emplace(id, std::move(answered));
  }
  auto written = write(message);
  if (written) return;
  // close may have taken the question in the meantime and failed it; then nobody is called twice.
  if (auto waiting = takeAsked(id)) waiting(fail(written.error()));
}

Result<std::string> AgentProcess::ask(const Context& context, const std::string& id, std::string_view message) {
  // Shared, as an answer may still come after the wait below was given up.
  auto answers = std::make_shared<Queue<Result<std::string>>>(1);
  ask(id, message, [answers](Result<std::string> answer) { answers->offer(std::move(answer)); });
  if (auto answer = answers->pop(context)) return std::move(*answer);
  takeAsked(id);
  return fail(context.cause());
}

void AgentProcess::answer(const std::string& id, Result<std::string> answer) {
  if (auto answered = takeAsked(id)) answered(std::move(answer));
}

AgentProcess::Answered AgentProcess::takeAsked(const std::string& id) {
  std::lock_guard lock(mutex_);
  auto asked = asked_.extract(id);
  return asked ? std::move(asked.mapped()) : Answered();
}

bool AgentProcess::ended() const {
  std::lock_guard lock(mutex_);
  return ended_;
}

Error AgentProcess::hasEnded() const { return Error(name_ + " has ended", errors::closed); }

void AgentProcess::close() {
  std::map<std::string, Answered> asked;
  {
    std::lock_guard lock(mutex_);
    // Later calls, such as the destructor's, have nothing left to do.
    if (std::exchange(ended_, true)) return;
    asked = std::exchange(asked_, {});
  }
  mark_.endAll();
  if (child_) child_->signal(SIGKILL);
  for (auto& [id, answered] : asked) answered(fail(hasEnded()));
}

}  // namespace pelora::agents
