#include "agents/runs/agent_run.h"

#include "runtime/live_turns.h"

namespace pelora::agents {

namespace {

Error stopOfUser() { return Error("the user has stopped the run", runtime::stoppedByUser); }

}  // namespace

AgentRun::AgentRun(RunRecord record, RunInputs inputs)
    : id(record.id),
      record_(std::move(record)),
      inputs_(std::make_shared<RunInputs>(std::move(inputs))),
      credentials_(std::make_shared<RunCredentials>()) {}

RunRecord AgentRun::record() const {
  std::lock_guard lock(mutex_);
  return record_;
}

bool AgentRun::is(const std::function<bool(const RunRecord& record)>& check) const {
  std::lock_guard lock(mutex_);
  return check(record_);
}

void AgentRun::update(const std::function<void(RunRecord& record)>& change) {
  std::unique_lock lock(mutex_);
  change(record_);
  if (record_.running()) return;
  auto over = over_;
  lock.unlock();
  over.set();
}

std::shared_ptr<const RunInputs> AgentRun::inputs() const {
  std::lock_guard lock(mutex_);
  return inputs_;
}

void AgentRun::setInputs(RunInputs inputs) {
  auto next = std::make_shared<const RunInputs>(std::move(inputs));
  std::lock_guard lock(mutex_);
  inputs_.swap(next);
}

Context AgentRun::begin(const Context& parent) {
  std::lock_guard lock(mutex_);
  if (!record_.startedAt) record_.startedAt = Time::now();
  record_.state = RunState::running;
  record_.error.clear();
  record_.finishedAt = {};
  record_.isLeft = false;
  place = 0;
  if (over_.isSet()) over_ = Event();  // else somebody waits for its end already
  task_.emplace(parent.child());
  if (std::exchange(stopped_, false)) task_->cancel(stopOfUser());
  return *task_;
}

bool AgentRun::stop() {
  std::optional<Context> task;
  {
    std::lock_guard lock(mutex_);
    if (!record_.running()) return false;
    task = task_;
    stopped_ = !task;
  }
  if (task) task->cancel(stopOfUser());
  return true;
}

bool AgentRun::isStopping() const {
  std::lock_guard lock(mutex_);
  return record_.running() && task_ && task_->ended();
}

bool AgentRun::awaitStop(const Context& context) const { return !isStopping() || awaitEnd(context); }

bool AgentRun::awaitEnd(const Context& context) const {
  std::unique_lock lock(mutex_);
  if (!record_.running()) return true;
  auto over = over_;
  lock.unlock();
  return over.await(context);
}

std::shared_ptr<const RunCredentials> AgentRun::installCredentialState(RunCredentials credentials) {
  auto installed = std::make_shared<const RunCredentials>(std::move(credentials));
  auto former = installed;  // its files may go with it, and that takes time
  std::lock_guard lock(mutex_);
  credentials_.swap(former);
  return installed;
}

std::shared_ptr<const RunCredentials> AgentRun::credentials() const {
  std::lock_guard lock(mutex_);
  return credentials_;
}

void AgentRun::releaseCredentialState(const std::shared_ptr<const RunCredentials>& credentials) {
  const auto& [baseURL, model, key] = credentials->service;
  auto rest = std::make_shared<const RunCredentials>(RunCredentials{.service = {.baseURL = baseURL, .model = model}});
  std::lock_guard lock(mutex_);
  if (credentials_ == credentials) credentials_.swap(rest);
}

}  // namespace pelora::agents
