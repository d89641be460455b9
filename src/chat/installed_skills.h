#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "bridge/account.h"
#include "chat/skills.h"

// Another program of the service can install skills as files for the agents of this machine. Such a skill needn't
// be given to them a second time.
namespace pelora::chat {

struct InstalledSkill {
  std::uint64_t id = 0;
  std::int64_t version = 0;
  std::string contentHash;
};

// Those of an account whose files are as they were installed. Reads each of them.
std::map<std::string, InstalledSkill> installedSkills(const Context& context, const Account& account);

bool isInstalled(const Skill& skill, const std::map<std::string, InstalledSkill>& installed);

}  // namespace pelora::chat
