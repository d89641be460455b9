#include "chat/installed_skills.h"

#include "base/crypto.h"
#include "base/process.h"
#include "base/product_settings.h"
#include "base/secrets.h"

namespace pelora::chat {

namespace {

struct Installation {
  std::string key, origin, contentHash;
  std::uint64_t tenantID = 0, skillID = 0;
  std::int64_t version = 0;
  std::vector<std::string> files;
  std::map<std::string, std::string> hashes;  // of the files, in hexadecimal

  void members(auto&& json) {
    json("key", key);
    json("source_origin", origin);
    json("source_content_hash", contentHash);
    json("source_tenant_id", tenantID);
    json("source_skill_id", skillID);
    json("source_revision", version);
    json("target_paths", files);
    json("target_hashes", hashes);
  }
};

struct LockFile {
  std::string origin;
  std::uint64_t tenantID = 0;
  std::map<std::string, Installation> skills;

  void members(auto&& json) {
    json("wiki_url", origin);
    json("tenant_id", tenantID);
    json("skills", skills);
  }
};

// Its address with or without that of its API.
std::string_view canonicalSkillOrigin(std::string_view address) {
  constexpr std::string_view api = "/api";
  address = text::trim(address);
  while (address.ends_with('/')) address.remove_suffix(1);
  if (address.ends_with(api)) address.remove_suffix(api.size());
  return address;
}

bool isOf(const Account& account, std::string_view origin, std::uint64_t tenantID) {
  return tenantID == account.tenantID && canonicalSkillOrigin(origin) == canonicalSkillOrigin(account.service);
}

bool filesAreUnchanged(const Context& context, const Installation& installation) {
  auto isUnchanged = [&](const std::string& file) {
    auto expected = installation.hashes.find(file);
    std::error_code error;
    if (expected == installation.hashes.end() || !fs::is_regular_file(file, error)) return false;
    auto hash = sha256OfFile(context, file);
    return hash && toHex(*hash) == expected->second;
  };
  const auto& files = installation.files;
  return !files.empty() && std::all_of(files.begin(), files.end(), isUnchanged);
}

// One folder for each service and tenant.
std::vector<LockFile> lockFiles() {
  auto configurations = environmentVariable("XDG_CONFIG_HOME");
  auto folder = (configurations.empty() ? product::homeFolder() / ".config" : fs::path(configurations)) / "pelora";
  std::vector<LockFile> found;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code gone;
    if (!fs::is_directory(entry->symlink_status(gone))) continue;
    auto text = files::read(entry->path() / "sync.lock");
    if (!text) continue;
    if (auto file = json::decode<LockFile>(*text)) found.push_back(std::move(*file));
  }
  return found;
}

}  // namespace

std::map<std::string, InstalledSkill> installedSkills(const Context& context, const Account& account) {
  std::map<std::string, InstalledSkill> installed;
  if (account.tenantID == 0) return installed;
  for (const auto& file : lockFiles()) {
    if (!isOf(account, file.origin, file.tenantID)) continue;
    for (const auto& [name, one] : file.skills) {
      if (!isOf(account, one.origin, one.tenantID) || one.skillID == 0 || one.version == 0) continue;
      if (one.contentHash.empty() || !filesAreUnchanged(context, one)) continue;
      auto& best = installed[one.key.empty() ? name : one.key];
      if (one.version > best.version) best = {one.skillID, one.version, one.contentHash};
    }
  }
  return installed;
}

bool isInstalled(const Skill& skill, const std::map<std::string, InstalledSkill>& installed) {
  auto found = installed.find(skill.key);
  if (found == installed.end()) return false;
  const auto& [id, version, contentHash] = found->second;
  return id == skill.id && version == skill.version && contentHash == skill.contentHash;
}

}  // namespace pelora::chat
