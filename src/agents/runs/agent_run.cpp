#include "agents/runs/agent_run.h"

namespace pelora::agents {

AgentRun::AgentRun(RunRecord record, RunOrder order)
    : id(record.id),
      record_(std::move(record)),
      order_(std::make_shared<RunOrder>(std::move(order))),
      credentials_(std::make_shared<RunCredentials>()) {}

RunRecord AgentRun::record() const {
  std::lock_guard lock(mutex_);
  return record_;
}

void AgentRun::update(const std::function<void(RunRecord& record)>& change) {
  std::lock_guard lock(mutex_);
  change(record_);
}

std::shared_ptr<const RunOrder> AgentRun::order() const {
  std::lock_guard lock(mutex_);
  return order_;
}

void AgentRun::setOrder(RunOrder order) {
  auto next = std::make_shared<const RunOrder>(std::move(order));
  std::lock_guard lock(mutex_);
  order_.swap(next);
}

Context AgentRun::begin(const Context& parent) {
  std::lock_guard lock(mutex_);
  if (!record_.startedAt) record_.startedAt = Time::now();
  record_.state = "running";
  record_.error.clear();
  record_.finishedAt = {};
  return task_.emplace(parent.child());
}

bool AgentRun::stop() {
  std::optional<Context> task;
  {
    std::lock_guard lock(mutex_);
    if (record_.running()) task = task_;
  }
  if (task) task->cancel();
  return task.has_value();
}

std::shared_ptr<const RunCredentials> AgentRun::installCredentials(RunCredentials credentials) {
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

void AgentRun::releaseCredentials(const std::shared_ptr<const RunCredentials>& credentials) {
  auto none = std::make_shared<const RunCredentials>();
  std::lock_guard lock(mutex_);
  if (credentials_ == credentials) credentials_.swap(none);
}

Variables buildAgentEnv(const RunRecord& run, const RunCredentials& credentials) {
  auto variables = credentials.subscription.variables;
  variables["PELORA_RUN_ID"] = run.id;
  if (run.conversationID != 0) variables["PELORA_CONVERSATION_ID"] = std::to_string(run.conversationID);
  return variables;
}

}  // namespace pelora::agents
