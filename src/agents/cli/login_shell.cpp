#include "agents/cli/login_shell.h"

#include "agents/cli/cli_launch.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// Start-up files may print before and after it.
constexpr std::string_view begin = "<pelora-path>", end = "</pelora-path>";

// Empty when the shell didn't get so far.
std::string askShell(const Context& context) {
  auto line = fmt::format(R"(printf '{}%s{}' "$PATH")", begin, end);
  auto output = run(context, {.program = userShell(), .arguments = {"-lic", line}}).output;
  auto from = output.rfind(begin), to = output.rfind(end);
  if (from == output.npos || to == output.npos) return {};
  from += begin.size();
  return from < to ? output.substr(from, to - from) : std::string();
}

}  // namespace

std::string LoginShell::searchPath() const {
  std::lock_guard lock(mutex_);
  return searchPath_;
}

void LoginShell::ask(const Context& context) {
  auto answer = nextAnswer();
  if (!answer || hangs()) return;
  if (answer->awaitEnd(context.within(times_.patience)) || context.ended()) return;
  std::lock_guard lock(mutex_);
  hangs_ = answer_.has_value();
}

bool LoginShell::hangs() const {
  std::lock_guard lock(mutex_);
  return hangs_;
}

void LoginShell::awaitFirst(const Context& context) {
  std::unique_lock lock(mutex_);
  if (asked_ && !answer_) return;
  lock.unlock();
  if (auto answer = nextAnswer()) (void)answer->awaitEnd(context);
}

void LoginShell::expire() {
  std::lock_guard lock(mutex_);
  asked_.reset();
}

// What to wait for. None when the last answer is still good.
std::optional<Context> LoginShell::nextAnswer() {
  std::unique_lock lock(mutex_);
  if (answer_) return answer_;
  if (asked_ && Clock::now() - *asked_ < times_.holds) return {};
  asked_ = Clock::now();
  auto answer = answer_.emplace();
  lock.unlock();
  auto started =
      tasks_.start("login shell", [this](const Context& context) { keep(askShell(context.within(times_.limit))); });
  if (!started) keep({});
  return answer;
}

void LoginShell::keep(const std::string& searchPath) {
  std::unique_lock lock(mutex_);
  hangs_ = searchPath.empty();
  if (!hangs_) searchPath_ = searchPath;
  asked_ = Clock::now();
  auto answer = *std::exchange(answer_, std::nullopt);
  lock.unlock();
  answer.cancel();
}

}  // namespace pelora::agents
