#include "chat/skills.h"

#include <algorithm>

#include "base/product_settings.h"
#include "http/event_stream.h"

namespace pelora::chat {

namespace {

struct Entry {
  std::uint64_t id = 0;
  std::string key, activation, contentHash;
  std::int64_t version = 0;
  bool deleted = false;

  void members(auto&& json) {
    json("ID", id);
    json("Key", key);
    json("Activation", activation);
    json("ContentHash", contentHash);
    json("Version", version);
    json("Deleted", deleted);
  }
};

struct Text {
  std::string name, description, category, body, activation;

  void members(auto&& json) {
    json("Name", name);
    json("Description", description);
    json("Category", category);
    json("Body", body);
    json("Activation", activation);
  }
};

Result<std::shared_ptr<const Skill>> fetchSkill(const Context& context, const CloudSession& session, Entry entry) {
  auto what = fmt::format("skill {}", entry.id);
  auto reply =
      TRY_IN("fetch " + what, cloudGet(context, session, fmt::format("{}{}", product::cloud::skills, entry.id), 20s));
  auto text = TRY_IN("decode " + what, json::decode<Text>(reply));
  return std::make_shared<const Skill>(
      Skill{.id = entry.id,
            .key = std::move(entry.key),
            .name = std::move(text.name),
            .description = std::move(text.description),
            .category = std::move(text.category),
            .body = std::move(text.body),
            .activation = std::move(text.activation.empty() ? entry.activation : text.activation),
            .version = entry.version,
            .contentHash = std::move(entry.contentHash)});
}

bool areSame(const SkillsByKey& some, const SkillsByKey& others) {
  auto same = [](const auto& one, const auto& other) { return *one.second == *other.second; };
  return std::equal(some.begin(), some.end(), others.begin(), others.end(), same);
}

}  // namespace

Room Skills::room() {
  Room room;
  room.run("skills", [this](const Context& context) { keepUp(context); });
  return room;
}

void Skills::keepUp(const Context& context) {
  while (!context.ended()) {
    auto round = context.child();
    std::unique_lock lock(mutex_);
    forgetOthers(lock);
    auto arriving = known_.arriving;
    round_ = round;
    lock.unlock();
    if (bridge_.config()->signedIn()) refreshFor("initial skill refresh", round, false);
    if (!round.ended()) arriving.cancel();
    do {
      if (auto session = signedIn(bridge_)) followEvents(round, *session);
    } while (round.sleep(60s));
  }
}

SkillsByKey Skills::all() { return known().skills; }

SkillsByKey Skills::awaitAll(const Context& context) {
  if (bridge_.config()->signedIn()) known().arriving.awaitEnd(context);
  return all();
}

SkillsByKey Skills::awaitAlwaysOn(const Context& context) {
  if (bridge_.config()->signedIn()) known().alwaysOnArriving.awaitEnd(context);
  return all();
}

bool Skills::areComplete() { return !known().list.empty(); }

void Skills::restart() {
  std::unique_lock lock(mutex_);
  auto round = round_;
  lock.unlock();
  round.cancel();
}

Skills::Known Skills::known() {
  std::unique_lock lock(mutex_);
  bool isNew = forgetOthers(lock);
  auto known = known_;
  auto round = round_;
  lock.unlock();
  if (isNew) round.cancel();
  return known;
}

// Lets go of what another account had. True when there was one.
bool Skills::forgetOthers(const std::unique_lock<std::mutex>&) {
  auto account = accountOf(*bridge_.config());
  if (known_.account == account) return false;
  known_ = {.account = account};
  return true;
}

Result<> Skills::refresh(const Context& context, bool evenIfSame) {
  auto turn = TRY(refreshing_.take(context));  // or an earlier answer could replace a later one
  auto session = TRY(signedIn(bridge_));
  auto list = TRY_IN("fetch manifest", cloudGet(context, session, product::cloud::skillList, 20s));
  auto before = known();
  if (!evenIfSame && before.account == session.account && before.list == list) return {};
  auto entries = TRY_IN("decode manifest", json::decode<std::vector<Entry>>(list));
  std::erase_if(entries, [](const Entry& entry) { return entry.deleted; });
  auto others = std::stable_partition(entries.begin(), entries.end(),
                                      [](const Entry& entry) { return entry.activation == "always_on"; });

  SkillsByKey skills;
  for (auto next = entries.begin(); next != entries.end(); ++next) {
    if (next == others && before.skills.empty()) {
      takeOver(session.account, skills, {});
      before.alwaysOnArriving.cancel();
    }
    auto& entry = *next;
    auto key = entry.key;
    auto skill = fetchSkill(context, session, std::move(entry));
    if (context.ended()) return fail(context.cause());
    if (skill) {
      skills.insert_or_assign(std::move(key), std::move(*skill));
    } else {
      bridge_.logf("skill refresh: {}", skill.error().text());
      list.clear();
    }
  }
  bridge_.logf("skills refreshed: {} entries", skills.size());
  takeOver(session.account, std::move(skills), std::move(list));
  return {};
}

void Skills::takeOver(const Account& account, SkillsByKey skills, std::string list) {
  std::unique_lock lock(mutex_);
  if (known_.account != account) return;  // somebody else has signed in meanwhile
  bool isLate = known_.arriving.ended() && !areSame(known_.skills, skills);
  known_.skills = std::move(skills);
  known_.list = std::move(list);
  lock.unlock();
  if (isLate) tellChange_();
}

void Skills::refreshFor(std::string_view why, const Context& context, bool evenIfSame) {
  orLog(context, why, refresh(context, evenIfSame));
}

// The service tells of each change for as long as the stream stands. What it tells isn't read: that it does
// is enough.
void Skills::followEvents(const Context& context, const CloudSession& session) {
  auto request = session.request("GET", product::cloud::skillEvents);
  request.headers.set("Accept", "text/event-stream");
  auto connected = [&](const http::ClientResponse& head) -> Result<> {
    if (head.status == 401) return checkReply(head);
    if (head.status != 200) return fail("sse HTTP {}", head.status);
    bridge_.logf("skill SSE connected");
    refreshFor("skill refresh", context, false);  // for what has changed while nobody told
    return {};
  };
  auto changed = [&](const http::ServerEvent&) -> Result<> {
    refreshFor("sse-triggered refresh", context);
    return {};
  };
  auto ended = http::fetch(context, request, connected, http::eachEvent(changed));
  if (context.ended()) return;
  if (!ended && ended.error().is(errors::signInExpired)) return orLog("skill SSE", fail(ended.error()));
  bridge_.logf("skill SSE dropped ({}) - falling back to poll", ended ? "closed" : ended.error().text());
  refreshFor("poll refresh", context);
}

}  // namespace pelora::chat
