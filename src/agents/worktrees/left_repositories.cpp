#include "agents/worktrees/left_repositories.h"

#include "agents/repositories/git_command.h"
#include "agents/worktrees/dependencies.h"
#include "base/paths.h"
#include "base/text.h"
#include "bridge/logs.h"

namespace pelora::agents {

namespace {

// What git must know to understand a repository and to reach its remotes.
constexpr std::pair<std::string_view, std::string_view> harmless[] = {
    {"branch", "merge pushremote rebase remote"},
    {"core",
     "autocrlf bare eol filemode ignorecase logallrefupdates precomposeunicode repositoryformatversion sparsecheckout "
     "sparsecheckoutcone symlinks"},
    {"extensions", "objectformat partialclone refstorage"},
    {"index", "sparse"},
    {"push", "default"},
    {"remote", "fetch partialclonefilter promisor pushdefault pushurl url"},
    {"submodule", "active url"},
    {"url", "insteadof pushinsteadof"},
    {"user", "email name"},
};

bool isHarmless(std::string_view section, std::string_view name) {
  return std::any_of(std::begin(harmless), std::end(harmless), [&](const auto& known) {
    return known.first == section && text::isOneOf(name, text::split(known.second, " "));
  });
}

std::string quoted(std::string_view value) {
  auto escaped = text::replaceAll(text::replaceAll(std::string(value), "\\", "\\\\"), "\"", "\\\"");
  return "\"" + text::replaceAll(std::move(escaped), "\n", "\\n") + "\"";
}

std::string harmlessSettings(const Context& context, const fs::path& config) {
  auto listed = gitRun(context, config.parent_path(), {"config", "--file", config, "--null", "--list"});
  std::string settings;
  for (auto entry : listedNames(listed.output)) {  // "remote.origin.url\n<value>"
    auto key = entry.substr(0, entry.find('\n'));
    auto first = key.find('.'), last = key.rfind('.');
    auto section = key.substr(0, first), name = key.substr(last + 1);
    if (!isHarmless(section, name)) continue;
    settings += first == last ? fmt::format("[{}]\n", section)
                              : fmt::format("[{} {}]\n", section, quoted(key.substr(first + 1, last - first - 1)));
    settings += name;
    settings += key.size() == entry.size() ? "\n" : fmt::format(" = {}\n", quoted(entry.substr(key.size() + 1)));
  }
  return settings;
}

bool isWithin(const fs::path& folder, const fs::path& path) { return path.native().starts_with(folder.native() + "/"); }

// What lies in a worktree of the user's other repositories stays theirs.
bool isForAnybody(const fs::path& path) {
  std::error_code none;
  return isWithin(fs::canonical(fs::temp_directory_path(none), none), path) || isWithin("/tmp", path) ||
         isWithin("/var/tmp", path);
}

// Empty where git knows no repository.
fs::path gitFolder(const Context& context, const fs::path& folder, const std::string& which) {
  auto told = gitAnswer(context.within(10s), folder, {"rev-parse", which});  // there may be pipes in place of files
  std::error_code missing;
  return told ? fs::canonical(folder / *told, missing) : fs::path();
}

}  // namespace

void disarmRepositories(const Context& context, const fs::path& worktree, const fs::path& project) {
  std::error_code none;
  for (auto folder = project; isWithin(worktree, folder); folder = folder.parent_path()) {
    bool isRepository = isThere(folder / "HEAD") && isThere(folder / "objects") && isThere(folder / "refs");
    if (isRepository) orLog("repository in place of a project", files::remove(folder / "HEAD"));
  }
  const auto top = fs::canonical(worktree, none), users = gitFolder(context, top, "--git-common-dir");
  if (users.empty()) return;
  for (const auto& repository : gitFilesIn(top).repositories) {
    auto folder = top / repository, own = gitFolder(context, folder, "--absolute-git-dir");
    if (own.empty() || isWithin(users, own)) continue;
    if (!isWithin(top, own)) {
      if (isForAnybody(own)) (void)files::remove(folder / ".git");
      continue;
    }
    auto shared = gitFolder(context, folder, "--git-common-dir");
    if (!isWithin(top, shared)) {
      (void)files::remove(own / "commondir");
      shared = own;
    }
    for (const auto& place : {own, shared}) fs::permissions(place, fs::perms::owner_all, fs::perm_options::add, none);
    auto config = shared / "config";
    auto settings = harmlessSettings(context, config) + harmlessSettings(context, own / "config.worktree");
    orLog("settings of " + folder.string(), files::replace(config, settings, 0644, files::Links::replace));
    fs::remove_all(shared / "hooks", none);
  }
}

}  // namespace pelora::agents
