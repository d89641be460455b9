#include "agents/turns/agent_sessions.h"

namespace pelora::agents {

std::optional<std::string> AgentSessions::find(const Key& key, const std::vector<std::string_view>& said) {
  std::lock_guard lock(mutex_);
  auto found = sessions_.find(key);
  if (found == sessions_.end()) return {};
  const auto& session = found->second;
  if (said.size() == 1 || (said.size() > 1 && said[said.size() - 2] != session.lastHeard)) return {};
  return session.id;
}

void AgentSessions::settle(const Key& key, Session session, bool succeeded, bool spoke) {
  if (session.id.empty()) return;
  std::lock_guard lock(mutex_);
  if (succeeded) {
    sessions_.insert_or_assign(key, std::move(session));
  } else if (auto found = sessions_.find(key); !spoke && found != sessions_.end() && found->second.id == session.id) {
    sessions_.erase(found);
  }
}

}  // namespace pelora::agents
