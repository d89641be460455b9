#include "agents/roles/role_skills.h"

#include <algorithm>
#include <map>
#include <set>

#include "agents/cli/cli_errors.h"
#include "agents/worktrees/project_commands.h"
#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t linesOfOne = 80, linesOfAll = 300, mostSkills = 12;

RoleSkill roleSkillOf(const chat::Skill& skill) {
  auto name = text::isBlank(skill.name) ? skill.key : skill.name;
  return {skill.id, text::trimmed(name), skill.body, skill.version};
}

std::vector<RoleSkill> choose(const chat::SkillsByKey& all, const std::vector<std::uint64_t>& ids) {
  std::vector<RoleSkill> chosen;
  std::map<std::uint64_t, const chat::Skill*> byID;
  for (const auto& [key, skill] : all) {
    byID[skill->id] = skill.get();
    if (ids.empty() && skill->alwaysOn()) chosen.push_back(roleSkillOf(*skill));
  }
  for (auto id : ids) {
    if (auto found = byID.find(id); found != byID.end()) chosen.push_back(roleSkillOf(*found->second));
  }
  return chosen;
}

bool has(const std::vector<RoleSkill>& skills, std::uint64_t id) {
  return std::ranges::any_of(skills, [&](auto& skill) { return skill.id == id; });
}

bool saysNothing(const RoleSkill& skill) { return text::isBlank(skill.name) && text::isBlank(skill.body); }

// One skill as it stands in a prompt, with a blank line behind it.
std::string render(const RoleSkill& skill) {
  std::string text;
  if (auto name = text::trim(skill.name); !name.empty()) text += fmt::format("## {}\n", name);
  if (auto body = text::trim(skill.body); !body.empty()) text += fmt::format("{}\n", body);
  return text + "\n";
}

std::string renderLifecycleSkills(std::span<const RoleSkill> skills) {
  std::string text;
  for (const auto& skill : skills) text += render(skill);
  text.erase(text.find_last_not_of('\n') + 1);
  return text;
}

std::size_t lineCount(std::string_view text) {
  return text.empty() ? 0 : std::size_t(std::ranges::count(text, '\n')) + 1;
}

RoleSkill cutToItsRoom(RoleSkill skill) {
  skill.body = tailLines(text::trim(skill.body), linesOfOne);
  return skill;
}

Result<> validateSkills(const std::vector<RoleSkill>& required) {
  for (const auto& skill : required) {
    if (lineCount(text::trim(skill.body)) > linesOfOne) {
      return fail("required profile skill {} exceeds the per-skill lifecycle prompt budget", skill.id);
    }
  }
  if (lineCount(renderLifecycleSkills(required)) <= linesOfAll) return {};
  return fail("required profile skills exceed the lifecycle prompt budget");
}

// A reference with a text of its own is a snapshot, and used only as it was approved.
Result<RoleSkill> resolve(const LifecycleProfileSkillReference& reference, const std::vector<RoleSkill>& fetched) {
  auto id = reference.aiSkillID;
  if (!reference.body.empty()) {
    bool intact =
        text::sameIgnoringCase(reference.contentHash, toHex(sha256(reference.body))) && reference.version >= 1;
    if (!intact) return fail("profile skill {} snapshot is invalid", id);
    return RoleSkill{id, reference.name, reference.body, reference.version};
  }
  auto found = std::ranges::find_if(fetched, [&](auto& skill) { return skill.id == id; });
  if (found == fetched.end()) return fail("profile skill {} is unavailable", id);
  if (reference.pinnedVersion.value_or(found->version) != found->version) {
    return fail("profile skill {} pinned version {} is unavailable in the desktop skill cache (current version {})", id,
                *reference.pinnedVersion, found->version);
  }
  return *found;
}

Result<std::vector<RoleSkill>> fetchOrgSkills(const Context& context, chat::Skills& skills, const Account& account,
                                              const std::vector<std::uint64_t>& ids) {
  if (text::isBlank(skills.bridge().config()->accessToken)) {
    if (ids.empty()) return std::vector<RoleSkill>();
    return fail("configured review skills require an authenticated skill session");
  }
  auto isThere = [&](const std::vector<RoleSkill>& found) {
    return !found.empty() && std::ranges::all_of(ids, [&](auto id) { return has(found, id); });
  };
  auto known = choose(skills.all(), ids);
  if (!isThere(known)) {
    auto refreshed = skills.refresh(context).map_error(withKindOfWords);
    known = choose(skills.all(), ids);
    bool mayCome = !refreshed && !isThere(known) && mayPass(refreshed.error());
    if (mayCome) return fail(refreshed.error().in("skills"));
  }
  // All skills are those of whoever is signed in by now.
  if (accountOf(*skills.bridge().config()) != account) {
    return fail(errors::signInExpired, "somebody else has signed in");
  }
  for (auto id : ids) {
    if (!has(known, id)) return fail("configured review skill {} is unavailable", id);
  }
  return known;
}

}  // namespace

Result<std::vector<RoleSkill>> fetchGateSkills(const Context& context, chat::Skills& skills, const Account& account,
                                               const std::vector<std::uint64_t>& ids,
                                               const std::optional<std::vector<Instruction>>& snapshots) {
  if (!snapshots) return fetchOrgSkills(context, skills, account, ids);
  std::vector<RoleSkill> approved;
  for (auto id : ids) {
    auto found = std::ranges::find_if(*snapshots, [&](const Instruction& each) {
      return each.skillID == id && each.version >= 1 && !text::isBlank(each.body);
    });
    if (found == snapshots->end()) return fail("approved gate skill {} is unavailable", id);
    approved.push_back({id, found->name, found->body, found->version});
  }
  return approved;
}

std::vector<RoleSkill> limitSkills(std::vector<RoleSkill> skills) {
  std::erase_if(skills, saysNothing);
  if (skills.size() > mostSkills) skills.resize(mostSkills);
  return skills;
}

Result<std::vector<RoleSkill>> lifecycleProfileSkills(const Context& context, chat::Skills& skills,
                                                      const Account& account,
                                                      std::vector<LifecycleProfileSkillReference> references,
                                                      const std::vector<RoleSkill>& others) {
  if (references.empty()) return others;
  std::ranges::stable_sort(references, {}, &LifecycleProfileSkillReference::position);
  std::set<std::uint64_t> seen;
  std::vector<std::uint64_t> live;
  for (const auto& reference : references) {
    bool isNew = seen.insert(reference.aiSkillID).second;
    if (isNew && reference.aiSkillID != 0 && reference.body.empty()) live.push_back(reference.aiSkillID);
  }
  std::vector<RoleSkill> fetched;
  if (!live.empty()) fetched = limitSkills(TRY(fetchOrgSkills(context, skills, account, live)));
  std::vector<RoleSkill> all;
  for (const auto& reference : references) all.push_back(TRY(resolve(reference, fetched)));
  TRY(validateSkills(all));
  for (const auto& other : others) {
    if (other.id != 0 && !seen.insert(other.id).second) continue;
    all.push_back(cutToItsRoom(other));
    if (lineCount(renderLifecycleSkills(all)) <= linesOfAll) continue;
    all.pop_back();
    break;
  }
  return all;
}

std::string clampSkills(const std::vector<RoleSkill>& skills) {
  std::string text;
  for (const auto& skill : skills) {
    if (!saysNothing(skill)) text += render(cutToItsRoom(skill));
  }
  return tailLines(text, linesOfAll);
}

Result<> validateRenderedLifecycleSkills(std::string_view prompt, std::span<const RoleSkill> required) {
  if (prompt.find(renderLifecycleSkills(required)) != prompt.npos) return {};
  return fail("required profile skills were truncated from the lifecycle prompt");
}

std::string roleInstructions(const std::string& base, const std::vector<RoleSkill>& skills) {
  auto rendered = clampSkills(skills);
  return rendered.empty() ? base : fmt::format("{}\n\nROLE PROFILE SKILLS:\n{}", text::trim(base), rendered);
}

}  // namespace pelora::agents
