#include "agents/runs/agent_run.h"

namespace pelora::agents {

AgentRun::AgentRun(RunRecord record, RunInputs order)
    : id(record.id),
      record_(std::move(record)),
      order_(std::make_shared<RunInputs>(std::move(order))),
      credentials_(std::make_shared<RunCredentials>()) {}

RunRecord AgentRun::record() const {
  std::lock_guard lock(mutex_);
  return record_;
}

bool AgentRun::fits(const std::function<bool(const RunRecord& record)>& check) const {
  std::lock_guard lock(mutex_);
  return check(record_);
}

void AgentRun::update(const std::function<void(RunRecord& record)>& change) {
  std::lock_guard lock(mutex_);
  change(record_);
}

std::shared_ptr<const RunInputs> AgentRun::order() const {
  std::lock_guard lock(mutex_);
  return order_;
}

void AgentRun::setOrder(RunInputs order) {
  auto next = std::make_shared<const RunInputs>(std::move(order));
  std::lock_guard lock(mutex_);
  order_.swap(next);
}

Context AgentRun::begin(const Context& parent) {
  std::lock_guard lock(mutex_);
  if (!record_.startedAt) record_.startedAt = Time::now();
  record_.state = "running";
  record_.error.clear();
  record_.finishedAt = {};
  task_.emplace(parent.child());
  if (std::exchange(stopped_, false)) task_->cancel();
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
  if (task) task->cancel();
  return true;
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
  auto withoutKey = [](const ModelService& service) {
    return ModelService{.baseURL = service.baseURL, .model = service.model};
  };
  auto rest = std::make_shared<const RunCredentials>(
      RunCredentials{.openRouter = withoutKey(credentials->openRouter), .planner = withoutKey(credentials->planner)});
  std::lock_guard lock(mutex_);
  if (credentials_ == credentials) credentials_.swap(rest);
}

}  // namespace pelora::agents
