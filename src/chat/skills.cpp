#include "chat/skills.h"

#include <algorithm>

#include "base/product_settings.h"
#include "base/tasks.h"
#include "bridge/daemon_calls.h"
#include "http/event_stream.h"
#include "http/replies.h"

namespace pelora::chat {

namespace {

struct Entry {
  std::uint64_t id = 0;
  std::string key, activation, contentHash;
  std::int64_t version = 0;
  bool deleted = false;
  std::string text = {};  // the entry as it stands in the list

  bool isOf(const Skill& skill) const {
    return id == skill.id && version == skill.version && contentHash == skill.contentHash;
  }

  void members(auto&& json) {
    json("ID", id);
    json("Key", key);
    json("Activation", activation);
    json("ContentHash", contentHash);
    json("Version", version);
    json("Deleted", deleted);
  }
};

// Those that are always on come first. One that can't be read keeps no other away.
Result<std::vector<Entry>> entriesOf(std::string_view list) {
  std::vector<Entry> entries;
  for (auto& one : TRY(json::decode<std::vector<json::Raw>>(list))) {
    auto entry = json::decode<Entry>(one.text);
    if (!entry) logLine(fmt::format("a skill is left out: {}", entry.error().text()));
    if (!entry || entry->deleted) continue;
    entry->text = std::move(one.text);
    entries.push_back(std::move(*entry));
  }
  std::stable_partition(entries.begin(), entries.end(),
                        [](const Entry& entry) { return entry.activation == "always_on"; });
  return entries;
}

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

Result<std::shared_ptr<const Skill>> fetchSkill(const Context& context, const CloudSession& session,
                                                const Entry& entry) {
  auto what = fmt::format("skill {}", entry.id);
  auto reply =
      TRY_IN("fetch " + what, cloudGet(context, session, fmt::format("{}{}", product::cloud::skills, entry.id), 20s));
  auto text = TRY_IN("decode " + what, json::decode<Text>(reply));
  return std::make_shared<const Skill>(
      Skill{.id = entry.id,
            .key = entry.key,
            .name = std::move(text.name),
            .description = std::move(text.description),
            .category = std::move(text.category),
            .body = std::move(text.body),
            .activation = text.activation.empty() ? entry.activation : std::move(text.activation),
            .version = entry.version,
            .contentHash = entry.contentHash,
            .entry = entry.text});
}

bool areSame(const SkillsByKey& some, const SkillsByKey& others) {
  auto same = [](const auto& one, const auto& other) { return *one.second == *other.second; };
  return std::equal(some.begin(), some.end(), others.begin(), others.end(), same);
}

// The answer of the daemon to tool servers, also to those that an agent has started by itself.
struct Given {
  std::string service;
  std::uint64_t tenantID = 0, userID = 0;
  std::string list;
  std::vector<Skill> skills;

  void members(auto&& json) {
    json("service", service);
    json("tenantId", tenantID);
    json("userId", userID);
    json("list", list);
    json("skills", skills);
  }
};

constexpr auto skillsPath = "/skills";

}  // namespace

Room Skills::room() {
  Room room;
  room.answer("GET", skillsPath, http::with(&Skills::giveAll, *this));
  room.run("skills", [this](const Context& context) { keepUp(context); });
  return room;
}

void Skills::keepUp(const Context& context) {
  while (!context.ended()) {
    auto round = context.child();
    std::unique_lock lock(mutex_);
    forgetOthers(lock);
    auto arrived = known_.arrived;
    round_ = round;
    lock.unlock();
    // Complete ones are the daemon's, or from before a new sign-in: the refresh at the stream's beginning is enough.
    if (bridge_.config()->signedIn() && !areComplete()) orLog(round, "initial skill refresh", refresh(round, false));
    if (!round.ended()) arrived.set();

    News news(1000);
    Tasks listener(round);
    orLog(round, "skill events", listener.start("skill events", [&](auto& context) { followNews(context, news); }));
    while (!round.ended()) {
      auto told = news.pop(areComplete() ? round : round.within(betweenTries_));
      bool changed = told.value_or(false);
      for (bool also : news.pollAll()) changed |= also;  // one refresh for all that came meanwhile
      if (!round.ended() && bridge_.config()->signedIn()) orLog(round, "skill refresh", refresh(round, changed));
    }
  }
}

void Skills::giveAll(http::Request& request, http::ResponseWriter& reply) {
  awaitAll(request.context);
  auto known = this->known();
  const auto& [service, tenantID, userID] = known.account;
  Given given{service, tenantID, userID, std::move(known.list), {}};
  for (const auto& [key, skill] : known.skills) given.skills.push_back(*skill);
  http::writeJSON(reply, 200, given);
}

void Skills::takeFromDaemon(const Context& context) {
  if (!bridge_.config()->signedIn()) return;
  auto reply = askDaemon(bridge_, context.within(5s), skillsPath);
  if (!reply || !checkReply(*reply)) return;
  auto given = json::decode<Given>(reply->body);
  if (!given) return;
  SkillsByKey skills;
  for (auto& skill : given->skills) {
    auto key = skill.key;
    skills.emplace(std::move(key), std::make_shared<const Skill>(std::move(skill)));
  }
  takeOver({given->service, given->tenantID, given->userID}, std::move(skills), std::move(given->list));
}

SkillsByKey Skills::all() { return known().skills; }

SkillsByKey Skills::awaitAll(const Context& context) {
  if (bridge_.config()->signedIn()) known().arrived.await(context);
  return all();
}

SkillsByKey Skills::awaitAlwaysOn(const Context& context) {
  if (bridge_.config()->signedIn()) known().alwaysOnArrived.await(context);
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

// Drops the skills of another account. True when there was one.
bool Skills::forgetOthers(const std::unique_lock<std::mutex>&) {
  auto account = accountOf(*bridge_.config());
  if (known_.account == account) return false;
  known_ = {.account = account};
  return true;
}

Result<> Skills::refresh(const Context& context, bool evenIfSame) {
  auto held = TRY(refreshing_.take(context));  // or an earlier answer could replace a later one
  auto session = TRY(signedIn(bridge_));
  auto list = TRY_IN("fetch manifest", cloudGet(context, session, product::cloud::skillList, 20s));
  auto before = known();
  if (before.account != session.account) return fail("somebody else has signed in");
  const bool isSame = before.list == list;
  if (isSame && !evenIfSame) return {};
  auto entries = TRY_IN("decode manifest", entriesOf(list));

  SkillsByKey skills;
  bool alwaysOnAreHere = !before.skills.empty();
  for (auto& entry : entries) {
    if (!alwaysOnAreHere && entry.activation != "always_on") {
      takeOver(session.account, skills, {});
      before.alwaysOnArrived.set();
      alwaysOnAreHere = true;
    }
    auto place = before.skills.find(entry.key);
    auto skill = place == before.skills.end() ? nullptr : place->second;
    // When the list doesn't show what has changed, it may be any of them.
    bool isCurrent = skill && skill->entry == entry.text && !isSame;
    if (!isCurrent) {
      auto fetched = fetchSkill(context, session, entry);
      if (context.ended()) return fail(context.cause());
      if (!fetched) {
        bridge_.logf("skill refresh: {}", fetched.error().text());
        list.clear();
      }
      if (fetched || !skill || !entry.isOf(*skill)) skill = fetched.value_or(nullptr);
    }
    if (skill) skills.insert_or_assign(entry.key, std::move(skill));
  }
  bridge_.logf("skills refreshed: {} entries", skills.size());
  takeOver(session.account, std::move(skills), std::move(list));
  return {};
}

void Skills::takeOver(const Account& account, SkillsByKey skills, std::string list) {
  std::unique_lock lock(mutex_);
  if (known_.account != account) return;  // somebody else has signed in meanwhile
  bool isLate = known_.arrived.isSet() && !areSame(known_.skills, skills);
  known_.skills = std::move(skills);
  known_.list = std::move(list);
  const bool areAll = !known_.list.empty();
  auto arrived = known_.arrived;
  lock.unlock();
  if (areAll) arrived.set();
  if (isLate) whenChanged_();
}

void Skills::followNews(const Context& context, News& news) {
  do {
    if (auto session = signedIn(bridge_)) followEvents(context, *session, news);
  } while (context.sleep(betweenTries_));
}

// The service sends an event for each change. Their content isn't read: any of them means a refresh.
void Skills::followEvents(const Context& context, const CloudSession& session, News& news) {
  auto request = session.request("GET", product::cloud::skillEvents);
  request.headers.set("Accept", "text/event-stream");
  auto connected = [&](const http::ClientResponse& head) -> Result<> {
    if (head.status == 401) return checkReply(head);
    if (head.status != 200) return fail("sse HTTP {}", head.status);
    bridge_.logf("skill SSE connected");
    news.offer(false);  // something may have changed while no events came
    return {};
  };
  auto changed = [&](const http::ServerEvent&) -> Result<> {
    news.offer(true);
    return {};
  };
  auto ended = http::fetch(context, request, connected, http::eachEvent(changed));
  if (context.ended()) return;
  if (!ended && ended.error().is(errors::signInExpired)) return orLog("skill SSE", fail(ended.error()));
  bridge_.logf("skill SSE dropped ({}) - falling back to poll", ended ? "closed" : ended.error().text());
  news.offer(false);
}

}  // namespace pelora::chat
