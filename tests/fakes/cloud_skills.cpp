/*
 * Serves skills from a fake cloud: their list, single skills and a stream that tells of changes.
 * The constructor puts handlers into the Cloud that share one State with this object, and each
 * request finds its user's skills by its Authorization header. set() stores new skills and then
 * ends the Context that open streams wait on; their event carries no skills, so a listener has to
 * ask for the list again.
 */
#include "fakes/cloud_skills.h"

#include "base/product_settings.h"
#include "http/replies.h"

namespace pelora::fakes {

namespace {

struct Listed {
  CloudSkill skill;

  void members(auto&& json) {
    json("ID", skill.id);
    json("Key", skill.key);
    json("Version", skill.version);
    json("ContentHash", skill.contentHash);
    json("Activation", skill.activation);
    json("Deleted", skill.deleted);
  }
};

struct Whole {
  CloudSkill skill;

  void members(auto&& json) {
    json("ID", skill.id);
    json("Name", skill.name);
    json("Key", skill.key);
    json("Description", skill.description);
    json("Category", skill.category);
    json("Body", skill.body);
    json("Activation", skill.activation);
    json("Version", skill.version);
  }
};

}  // namespace

struct CloudSkills::State {
  std::mutex mutex;
  std::map<std::string, std::vector<CloudSkill>> skills;  // by the Authorization of those who see them
  Context unchanged;

  // Returns a copy, so that no reply is written under the lock. A header for which nothing was set
  // gets an empty list.
  std::vector<CloudSkill> of(const http::Request& request) {
    std::lock_guard lock(mutex);
    return skills[std::string(request.headers.get("Authorization"))];
  }

  void list(http::Request& request, http::ResponseWriter& reply) {
    std::vector<Listed> listed;
    for (auto& skill : of(request)) listed.push_back({std::move(skill)});
    http::writeJSON(reply, 200, listed);
  }

  void give(http::Request& request, http::ResponseWriter& reply) {
    for (const auto& skill : of(request)) {
      // The slash keeps skill 2 from answering for "/12". A deleted skill stays in the list with
      // its mark, but gets a 404 here.
      if (!request.path.ends_with(fmt::format("/{}", skill.id)) || skill.deleted) continue;
      return skill.status == 200 ? http::writeJSON(reply, 200, Whole{skill}) : reply.start(skill.status);
    }
    http::writeError(reply, 404, "there is no such skill");
  }

  Context sameAsNow() {
    std::lock_guard lock(mutex);
    return unchanged;
  }

  void tellChanges(http::Request& request, http::ResponseWriter& reply) {
    // Taken before the stream starts, so that a set() during the welcome still ends this Context
    // and isn't missed.
    auto seen = sameAsNow();
    http::startEventStream(reply);
    (void)reply.write(": welcome\n\n");
    (void)reply.flush();
    while (seen.awaitEnd(request.context)) {
      // Renewed before the write: a set() during the write ends the new Context and so brings
      // another event.
      seen = sameAsNow();
      if (!http::writeSSE(reply, "skills", "{}")) return;
    }
  }
};

CloudSkills::CloudSkills(Cloud& cloud) : state_(std::make_shared<State>()) {
  auto answer = [&](std::string_view path, auto handle) {
    cloud.replace(std::string(path),
                  [state = state_, handle](auto& request, auto& reply) { ((*state).*handle)(request, reply); });
  };
  answer(product::cloud::skillList, &State::list);
  answer(product::cloud::skills, &State::give);
  answer(product::cloud::skillEvents, &State::tellChanges);
  cloud.replace(std::string(product::cloud::skillDeliveries), answers(200, "{}"));
}

void CloudSkills::set(std::vector<CloudSkill> skills, const std::string& token) {
  std::unique_lock lock(state_->mutex);
  state_->skills["Bearer " + token] = std::move(skills);
  // The new Context must be in place before the old one ends, or woken streams would pick up the
  // ended one again and send events without a pause.
  auto before = std::exchange(state_->unchanged, Context());
  lock.unlock();
  before.cancel();
}

}  // namespace pelora::fakes
