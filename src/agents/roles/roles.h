#pragma once

#include <functional>

#include "agents/roles/evidence.h"
#include "agents/roles/role_skills.h"
#include "runtime/store.h"

namespace pelora::agents {

// For whom a role works, and on what.
struct RoleTask {
  Account account;  // its profiles, skills and models
  std::uint64_t conversationID = 0;
  runtime::LifecycleProfileDelegation delegation = {};
  fs::path folder;             // which the model may read, and must leave as it is
  std::string program, model;  // "codex", "cloud", …: does it unless the profile names another
  // Asked after each failure whether to try again; it may wait first.
  std::function<bool(const Error& error)> mayRetry = {};
};

struct RoleQuestion {
  std::string role;          // "plan", "judge", "design" or "review"
  std::string instructions;  // the skills are added, unless `input` takes them
  // What the model is to look at. The skills are those of the profile, then `skills` as far as there is room.
  std::function<std::string(const std::vector<RoleSkill>& skills)> input;
  bool inputHasSkills = false;
  // Of the work that is judged: stands behind the input, as far as the model has room for it.
  std::optional<std::string_view> diff = {};
  std::string schema = {};             // of the JSON that it must answer with; none for free text
  std::string proseAs = {};            // the member that an answer in plain words stands for; without it, that fails
  std::vector<RoleSkill> skills = {};  // the caller's own
  bool byAnother = false;              // rather not by the task's own program, whose work it judges
};

// The evidence is there also after a failure, and names its stage. Errors are for the user.
struct RoleAnswer {
  Result<std::string> content;
  LifecycleStageEvidence evidence;
};

// Questions to models in the course of a build. Each is one turn of an AI provider that answers alone: it asks nobody,
// changes nothing, and is recorded like a turn of the user's. Any thread may call.
class Roles {
 public:
  Roles(Bridge& bridge, runtime::Store& store, runtime::Adapters& adapters, chat::Skills& skills)
      : bridge_(bridge), store_(store), adapters_(adapters), skills_(skills) {}

  virtual ~Roles() = default;

  RoleAnswer ask(const Context& context, const RoleTask& task, const RoleQuestion& question);

  chat::Skills& skills() { return skills_; }

 private:
  virtual RoleAnswer askOnce(const Context& context, const RoleTask& task, const RoleQuestion& question);
  Result<std::string> answer(const Context& context, const RoleTask& task, const RoleQuestion& question,
                             LifecycleStageEvidence& evidence);

  Bridge& bridge_;
  runtime::Store& store_;
  runtime::Adapters& adapters_;
  chat::Skills& skills_;
};

}  // namespace pelora::agents
