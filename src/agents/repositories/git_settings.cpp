#include "agents/repositories/git_settings.h"

#include <sys/stat.h>
#include <unistd.h>

#include <optional>

#include "base/product_settings.h"
#include "base/shell_command.h"
#include "base/text.h"
#include "base/times.h"

namespace pelora::agents {

namespace {

constexpr auto agentSetting = "pelora.agentsince", hooksSetting = "core.hookspath";  // as git lists them

// "git-lfs clean -- %f", "git lfs clean -- %f", "/usr/bin/git-crypt clean"
bool isExtension(std::string_view filter) {
  auto commands = shellCommands(filter);
  if (!commands || commands->size() != 1 || (*commands)[0].words.empty()) return false;
  const auto& [program, isFixed] = (*commands)[0].words[0];
  bool isFound = program.starts_with('/') || program.find('/') == program.npos;  // by the search path
  auto name = fs::path(program).filename().native();
  return isFixed && isFound && (name == "git" || name.starts_with("git-"));
}

// What the settings name that count for a folder.
struct Programs {
  std::vector<std::pair<std::string_view, std::string_view>> filters;  // behind the names of their settings
  std::string_view hooks;                                              // their folder
  std::optional<std::int64_t> agentSince;
};
Programs programsIn(std::string_view settings) {
  Programs programs;
  for (auto entry : listedNames(settings)) {
    auto end = std::min(entry.find('\n'), entry.size());
    auto name = entry.substr(0, end), value = entry.substr(std::min(end + 1, entry.size()));
    if (name == agentSetting) {
      programs.agentSince = text::toNumber<std::int64_t>(value).value_or(0);
    } else if (name == hooksSetting) {
      programs.hooks = value;
    } else if (!text::isBlank(value) && !isExtension(value)) {
      programs.filters.emplace_back(name, value);
    }
  }
  return programs;
}

// The main one of the repository. Where there is none, as in a bare repository, git's own folder.
Result<fs::path> usersCheckout(const Context& context, const fs::path& folder) {
  auto common = TRY(gitAnswer(context, folder, {"rev-parse", "--git-common-dir"}));
  std::error_code unreadable;
  auto place = fs::weakly_canonical(folder / common, unreadable);
  return place.filename() == ".git" ? place.parent_path() : place;
}

// What lies at the checkout's top and has the file or folder, since programs take others from beside them: "tools" for
// "tools/bin/strip". Empty for what isn't there, and for git's own folder, which agents leave alone. Links on the way
// may be an agent's, so they aren't followed.
fs::path partWith(const fs::path& checkout, std::string_view named) {
  auto path = named.starts_with("~/") ? product::homeFolder() / named.substr(2) : checkout / named;
  std::error_code unreadable;
  if (named.empty() || !fs::exists(path, unreadable)) return {};
  for (auto part = path.lexically_normal(); part.has_relative_path(); part = part.parent_path()) {
    if (fs::equivalent(part.parent_path(), checkout, unreadable)) return part.filename() == ".git" ? fs::path() : part;
  }
  return {};
}

// The time of a file's last change can't be set back.
bool hasChanged(const fs::path& path, std::int64_t since) {
  auto isNew = [&](auto look) {
    struct stat status {};
    return look(path.c_str(), &status) != 0 || (status.st_uid == ::geteuid() && status.st_ctime >= since);
  };
  if (isNew(::lstat) || isNew(::stat)) return true;
  std::error_code unreadable;
  if (!fs::is_directory(fs::symlink_status(path, unreadable))) return false;
  fs::directory_iterator entries(path, unreadable);
  return std::any_of(begin(entries), end(entries), [&](const auto& entry) { return hasChanged(entry.path(), since); });
}

// Where a filter of a user runs who has let agents into the checkout. Nowhere when it may be one of theirs.
std::optional<fs::path> placeBesideAgents(const fs::path& checkout, std::string_view filter, std::int64_t since) {
  auto commands = shellCommands(filter);
  if (!commands) return {};
  fs::path place = "/";
  for (const auto& command : *commands) {
    for (const auto& word : command.words) {
      auto part = partWith(checkout, word.text);
      if (part.empty()) continue;
      if (hasChanged(part, since)) return {};
      place = checkout;
    }
  }
  return place;
}

}  // namespace

std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder) {
  constexpr auto names = R"(^(filter\..*\.(clean|smudge|process)|core\.hookspath|pelora\.agentsince)$)";
  auto listed = gitRun(context, folder, {"config", "-z", "--get-regexp", names});
  const auto [filters, hooks, agentSince] = programsIn(listed.output);
  std::vector<std::string> settings;
  if (filters.empty() && !agentSince) return settings;
  auto set = [&](std::string_view name, std::string_view value) {
    settings.insert(settings.end(), {"-c", fmt::format("{}={}", name, value)});
  };
  const auto checkout = usersCheckout(context, folder).value_or("/");
  if (agentSince) {
    auto part = partWith(checkoutOf(context, folder), hooks);
    if (!part.empty() && hasChanged(part, *agentSince)) set(hooksSetting, "/dev/null");
    set("submodule.recurse", "false");  // what lies there may be a repository of an agent's making
  }
  for (const auto& [name, filter] : filters) {
    auto place = agentSince ? placeBesideAgents(checkout, filter, *agentSince) : checkout;
    set(name, place ? fmt::format("cd {} || exit\n{}", shellQuoted(place->native()), filter) : "exit 1");
  }
  return settings;
}

void noteAgentIn(const Context& context, const fs::path& checkout) {
  if (hasHadAgent(context, checkout)) return;
  (void)gitRun(context, checkout, {"config", agentSetting, std::to_string(Time::now().seconds())});
}

bool hasHadAgent(const Context& context, const fs::path& checkout) {
  return gitRun(context, checkout, {"config", "--get", agentSetting}).succeeded().has_value();
}

}  // namespace pelora::agents
