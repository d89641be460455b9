#include "agents/turns/agent_sessions.h"

#include "base/json.h"

namespace pelora::agents {

namespace {

constexpr auto timeKept = 90 * 24h;

struct KeptSession {
  Account account;
  std::string conversation, id, skills;
  Time usedAt;

  void members(auto&& json) {
    json("service", account.service, json::OmitEmpty);
    json("tenantID", account.tenantID, json::OmitEmpty);
    json("userID", account.userID, json::OmitEmpty);
    json("conversation", conversation);
    json("session", id);
    json("skills", skills, json::OmitEmpty);
    json("usedAt", usedAt);
  }
};

}  // namespace

AgentSessions::AgentSessions(fs::path file) : file_(std::move(file)) {
  auto text = files::read(file_);
  auto kept = text ? json::decode<std::vector<KeptSession>>(*text) : fail(text.error());
  if (!kept) return;
  for (auto& session : *kept) {
    sessions_.insert_or_assign(Key(session.account, session.conversation),
                               Session{session.id, session.skills, session.usedAt});
  }
}

std::optional<AgentSessions::Session> AgentSessions::find(const Key& key) {
  std::lock_guard lock(mutex_);
  auto found = sessions_.find(key);
  return found == sessions_.end() ? std::nullopt : std::optional(found->second);
}

void AgentSessions::record(const Key& key, Session session, bool goesOn) {
  if (session.id.empty()) return;
  session.usedAt = Time::now();
  std::unique_lock lock(mutex_);
  if (goesOn) {
    sessions_.insert_or_assign(key, std::move(session));
  } else if (auto found = sessions_.find(key); found != sessions_.end() && found->second.id == session.id) {
    sessions_.erase(found);
  }
  lock.unlock();
  save();
}

void AgentSessions::save() {
  auto held = saving_.take(Context());
  std::vector<KeptSession> kept;
  {
    std::lock_guard lock(mutex_);
    std::erase_if(sessions_, [](const auto& each) { return Time::now() - each.second.usedAt > timeKept; });
    for (const auto& [key, session] : sessions_) {
      kept.push_back({key.first, key.second, session.id, session.skills, session.usedAt});
    }
  }
  (void)files::replace(file_, json::encode(kept));
}

}  // namespace pelora::agents
