#include "agents/repositories/git_settings.h"

#include <sys/stat.h>
#include <unistd.h>

#include <limits>
#include <map>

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

// When an agent worked in the checkout: "1767225600 1767225700", in seconds. While it still does, the first one alone.
struct Stay {
  std::int64_t begin, end;
};
constexpr auto unknownEnd = std::numeric_limits<std::int64_t>::max();

Stay stayIn(std::string_view value) {
  auto space = std::min(value.find(' '), value.size());
  auto end = text::toNumber<std::int64_t>(text::trim(value.substr(space)));
  return {text::toNumber<std::int64_t>(value.substr(0, space)).value_or(0), end.value_or(unknownEnd)};
}
std::string textOf(const Stay& stay) { return fmt::format("{} {}", stay.begin, stay.end); }

// What the settings name that count for a folder.
struct Programs {
  std::map<std::string, std::string_view, std::less<>> filters;  // behind the names of their settings
  std::string_view hooks;                                        // their folder
  std::vector<Stay> stays;
};
Programs programsIn(std::string_view settings) {
  Programs programs;
  for (auto entry : listedNames(settings)) {
    auto end = std::min(entry.find('\n'), entry.size());
    auto name = entry.substr(0, end), value = entry.substr(std::min(end + 1, entry.size()));
    if (name == agentSetting) {
      programs.stays.push_back(stayIn(value));
    } else if (name == hooksSetting) {
      programs.hooks = value;
    } else {
      programs.filters.insert_or_assign(std::string(name), value);
    }
  }
  return programs;
}

Finished programSettings(const Context& context, const fs::path& folder) {
  constexpr auto names = R"(^(filter\..*\.(clean|smudge|process)|core\.hookspath|pelora\.agentsince)$)";
  return gitRun(context, folder, {"config", "-z", "--get-regexp", names});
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

// Whether the last change of a file, or of one in a folder, fell into such a time. It can't be set back.
bool hasChangedIn(const std::vector<Stay>& stays, const fs::path& path) {
  auto isOfAgent = [&](auto look) {
    struct stat status {};
    if (look(path.c_str(), &status) != 0) return errno != ENOENT;
    return status.st_uid == ::geteuid() && std::any_of(stays.begin(), stays.end(), [&](const Stay& stay) {
             return stay.begin <= status.st_ctime && status.st_ctime <= stay.end;
           });
  };
  if (isOfAgent(::lstat) || isOfAgent(::stat)) return true;
  std::error_code unreadable;
  if (!fs::is_directory(fs::symlink_status(path, unreadable))) return false;
  fs::directory_iterator entries(path, unreadable);
  return std::any_of(begin(entries), end(entries),
                     [&](const auto& entry) { return hasChangedIn(stays, entry.path()); });
}

Result<> checkPart(const std::vector<Stay>& stays, const fs::path& part) {
  if (part.empty() || !hasChangedIn(stays, part)) return {};
  return fail("{} has changed while an agent worked in your checkout", part.string());
}

// Where a filter of a user runs who has let agents into the checkout. Nowhere when it may be one of theirs.
Result<fs::path> placeBesideAgents(const fs::path& checkout, std::string_view filter, const std::vector<Stay>& stays) {
  auto commands = shellCommands(filter);
  if (!commands) return fail("agents have worked in your checkout, and it may run what they have changed");
  fs::path place = "/";
  for (const auto& command : *commands) {
    for (const auto& word : command.words) {
      auto part = partWith(checkout, word.text);
      if (part.empty()) continue;
      TRY(checkPart(stays, part));
      place = checkout;
    }
  }
  return place;
}

// Every run adds a time. Of more than these the two that lie closest become one.
constexpr std::size_t mostStays = 50;

void joinClosestStays(const Context& context, const fs::path& checkout) {
  const auto listed = gitRun(context, checkout, {"config", "-z", "--get-all", agentSetting});
  std::vector<Stay> stays;
  for (auto value : listedNames(listed.output)) stays.push_back(stayIn(value));
  std::erase_if(stays, [](const Stay& stay) { return stay.end == unknownEnd; });
  if (stays.size() <= mostStays) return;
  std::sort(stays.begin(), stays.end(), [](const Stay& one, const Stay& other) { return one.begin < other.begin; });
  auto closest = stays.begin();
  for (auto stay = stays.begin(); stay + 1 != stays.end(); ++stay) {
    if (stay[1].begin - stay->end < closest[1].begin - closest->end) closest = stay;
  }
  (void)changeSettings(context, checkout,
                       {"--replace-all", agentSetting, textOf({closest->begin, std::max(closest->end, closest[1].end)}),
                        fmt::format("^({}|{})$", textOf(*closest), textOf(closest[1]))});
}

std::string wayOut(const Error& error) {
  return fmt::format("{}. If all there is as you want it: git config --unset-all pelora.agentSince", error.text());
}

std::string runIn(const fs::path& place, std::string_view filter) {
  return fmt::format("cd {} || exit\n{}", shellQuoted(place.native()), filter);
}

}  // namespace

std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder) {
  const auto listed = programSettings(context, folder);
  const auto programs = programsIn(listed.output);
  auto isNamed = [&](const std::string& name) {
    auto found = programs.filters.find(name);
    return found != programs.filters.end() && !text::isBlank(found->second);
  };
  auto takesFiles = [](const auto& filter) { return !text::isBlank(filter.second) && !isExtension(filter.second); };
  bool hasFilters = std::any_of(programs.filters.begin(), programs.filters.end(), takesFiles);
  std::vector<std::string> settings;
  auto set = [&](std::string_view name, std::string_view value) {
    settings.insert(settings.end(), {"-c", fmt::format("{}={}", name, value)});
  };
  // What lies there may be a repository of an agent's making.
  if (!programs.stays.empty()) set("submodule.recurse", "false");
  if (!hasFilters) return settings;
  const auto checkout = usersCheckout(context, folder).value_or("/");
  for (const auto& filter : programs.filters) {
    if (!takesFiles(filter)) continue;
    const auto& [name, command] = filter;
    auto place = programs.stays.empty() ? checkout : placeBesideAgents(checkout, command, programs.stays);
    if (place && *place == checkout) {
      set(name, runIn(checkout, command));
      continue;
    }
    // Git takes a file as it is when its filter fails, with the secrets that were to stay out, unless the filter is
    // required. Then it needs one for both ways.
    auto driver = name.substr(0, name.rfind('.'));
    set(driver + ".required", "true");
    for (const auto* way : {".clean", ".smudge"}) {
      if (!isNamed(driver + way)) set(driver + way, "cat");
    }
    auto why =
        place ? Error("agents have worked in your checkout, so it runs outside, as its command names no file there")
              : place.error();
    set(name + "-failure",
        fmt::format("the filter {} has failed: {}", text::quote(driver.substr(driver.find('.') + 1)), wayOut(why)));
    auto explain = fmt::format("git config {} >&2; exit 1", shellQuoted(name + "-failure"));
    set(name, place ? fmt::format("({}\n) || {{ {}; }}", runIn(*place, command), explain) : explain);
  }
  return settings;
}

Result<> checkHooks(const Context& context, const fs::path& folder) {
  const auto listed = programSettings(context, folder);
  const auto programs = programsIn(listed.output);
  auto checked = checkPart(programs.stays, partWith(checkoutOf(context, folder), programs.hooks));
  return checked ? checked : fail("the hooks that run at a push may be an agent's: {}", wayOut(checked.error()));
}

Result<> changeSettings(const Context& context, const fs::path& repository, std::vector<std::string> change) {
  change.insert(change.begin(), "config");
  for (int attempt = 0;; ++attempt) {
    auto changed = successOf(gitRun(context, repository, change));
    if (changed || attempt == 20 || !context.sleep(50ms)) return changed;
  }
}

Result<> noteAgentIn(const Context& context, const fs::path& checkout, std::int64_t since) {
  return changeSettings(context, checkout, {"--add", agentSetting, std::to_string(since)});
}

Result<> noteAgentGone(const Context& context, const fs::path& checkout, std::int64_t since) {
  auto end = Time::now().seconds();
  TRY(changeSettings(context, checkout,
                     {"--replace-all", agentSetting, textOf({since, end}), fmt::format("^{}$", since)}));
  joinClosestStays(context, checkout);
  return {};
}

bool hasHadAgent(const Context& context, const fs::path& checkout) {
  return gitRun(context, checkout, {"config", "--get", agentSetting}).succeeded().has_value();
}

}  // namespace pelora::agents
