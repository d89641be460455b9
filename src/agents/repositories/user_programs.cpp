#include "agents/repositories/user_programs.h"

#include <sys/stat.h>
#include <unistd.h>

#include <set>

#include "base/crypto.h"
#include "base/paths.h"
#include "base/secrets.h"

namespace pelora::agents {

namespace {

// But for what Python keeps there, which git's environment has it leave alone (git_command.cpp).
std::set<fs::path> entriesOf(const fs::path& path) {
  std::error_code unreadable;
  if (!fs::is_directory(fs::symlink_status(path, unreadable))) return {};
  fs::directory_iterator entries(path, unreadable);
  std::set<fs::path> found(begin(entries), end(entries));
  found.erase(path / "__pycache__");
  return found;
}

// By the times of last changes, which can't be set back.
bool hasChangedIn(const std::vector<Stay>& stays, const fs::path& path) {
  auto isOfAgent = [&](auto look) {
    struct stat status {};
    if (look(path.c_str(), &status) != 0) return errno != ENOENT;
    auto change = millisecondsOf(status.st_ctim);
    return status.st_uid == ::geteuid() && std::any_of(stays.begin(), stays.end(), [&](const Stay& stay) {
             return stay.begin <= change && change <= stay.end;
           });
  };
  if (isOfAgent(::lstat) || isOfAgent(::stat)) return true;
  auto entries = entriesOf(path);
  return std::any_of(entries.begin(), entries.end(), [&](const auto& entry) { return hasChangedIn(stays, entry); });
}

Result<> addTo(Sha256& sum, int& left, const Context& context, const fs::path& path) {
  if (--left < 0) return fail("too many files");
  std::error_code unreadable;
  auto status = fs::symlink_status(path, unreadable);
  sum.add(fmt::format("{}\n{} {}\n", path.native(), int(status.type()), int(status.permissions())));
  if (fs::is_symlink(status)) sum.add(fs::read_symlink(path, unreadable).native());
  if (fs::is_regular_file(status)) sum.add(TRY(sha256OfFile(context, path)));
  for (const auto& entry : entriesOf(path)) TRY(addTo(sum, left, context, entry));
  return {};
}

}  // namespace

std::int64_t millisecondsOf(const timespec& time) { return time.tv_sec * 1000 + time.tv_nsec / 1'000'000; }

fs::path partWith(const fs::path& checkout, std::string_view named) {
  auto path = checkout / withHome(named);
  std::error_code unreadable;
  if (!fs::exists(path, unreadable)) return {};
  // Links on the way may be an agent's, so they aren't followed.
  for (auto part = path.lexically_normal(); part.has_relative_path(); part = part.parent_path()) {
    if (!part.has_filename() || !fs::equivalent(part.parent_path(), checkout, unreadable)) continue;
    return part.filename() == ".git" ? fs::path() : part;
  }
  return {};
}

std::vector<fs::path> projectSettings(const fs::path& checkout) {
  std::vector<fs::path> found{checkout / "node_modules/.bin"};
  for (const auto& entry : entriesOf(checkout)) {
    const auto name = entry.filename().native();
    bool isSettings = name.starts_with('.') || name == "package.json" || name.find(".config.") != name.npos;
    if (isSettings && !name.starts_with(".git") && !dirExists(entry)) found.push_back(entry);
  }
  std::erase_if(found, [](const auto& path) { return !isThere(path); });
  return found;
}

Result<> checkPart(const fs::path& part, const std::vector<Stay>& stays) {
  bool isAny = std::any_of(stays.begin(), stays.end(), [](const Stay& stay) { return stay.end > 0; });
  if (!isAny || part.empty() || !hasChangedIn(stays, part)) return {};
  return fail("{} has changed while an agent worked in your checkout", part.string());
}

Result<std::string> digestOf(const Context& context, const fs::path& part) {
  Sha256 sum;
  int most = 1000;
  TRY(addTo(sum, most, context, part));
  return toHex(sum.digest());
}

}  // namespace pelora::agents
