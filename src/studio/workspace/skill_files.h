#pragma once

#include <memory>
#include <vector>

#include "chat/skills.h"

namespace pelora::studio {

// Those for videos, by key.
std::vector<std::shared_ptr<const chat::Skill>> videoSkillsOf(const chat::SkillsByKey& all);

// Puts the organisation's skills for videos into the workspace: a file each below .claude/skills, and a list in
// AGENTS.md. Takes away those that it made earlier and that are gone; skills of the user's own stay.
Result<> materializeVideoSkills(const Context& context, chat::Skills& skills, const fs::path& workspace);

}  // namespace pelora::studio
