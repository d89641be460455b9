#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "agents/roles/lifecycle_profile.h"
#include "chat/skills.h"

// The organisation's instructions for a role, and the room that they have in its prompt.
namespace pelora::agents {

struct RoleSkill {
  std::uint64_t id = 0;  // 0 for one that the organisation doesn't have
  std::string name, body;
  std::int64_t version = 0;
};

// A skill as it was approved for a stage of the work. Nothing else is followed there.
struct Instruction {
  std::uint64_t skillID = 0;
  std::int64_t version = 0;
  std::string name, body;

  void members(auto&& json) {
    json("SkillID", skillID);
    json("Version", version);
    json("Name", name);
    json("Body", body);
  }
};

// Of the skills that this machine has of `account`, those with these numbers; without any, those that are for every
// conversation. With snapshots only what was approved: an empty list approves nothing.
Result<std::vector<RoleSkill>> fetchGateSkills(const Context& context, chat::Skills& skills, const Account& account,
                                               const std::vector<std::uint64_t>& ids,
                                               const std::optional<std::vector<Instruction>>& snapshots);

// At most 12, without those that say nothing.
std::vector<RoleSkill> limitSkills(std::vector<RoleSkill> skills);

// All skills for a role: first those that its profile requires, whole, then as many of `others` as there is room for.
Result<std::vector<RoleSkill>> lifecycleProfileSkills(const Context& context, chat::Skills& skills,
                                                      const Account& account,
                                                      std::vector<LifecycleProfileSkillReference> references,
                                                      const std::vector<RoleSkill>& others);

// As text for a prompt, each cut to its last 80 lines and all together to 300.
std::string clampSkills(const std::vector<RoleSkill>& skills);

// Fails when a prompt, which was cut to its size, lacks some of these.
Result<> validateRenderedLifecycleSkills(std::string_view prompt, std::span<const RoleSkill> required);

// What a role is told to do, with its skills.
std::string roleInstructions(const std::string& base, const std::vector<RoleSkill>& skills);

}  // namespace pelora::agents
