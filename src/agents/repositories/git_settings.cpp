#include "agents/repositories/git_settings.h"

#include <limits>
#include <map>

#include "agents/repositories/user_programs.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// As git lists them.
constexpr auto staySetting = "pelora.agentsince", checkoutSetting = "pelora.checkout", hooksSetting = "core.hookspath";

// "git-lfs clean -- %f", "git lfs clean -- %f", "/usr/bin/git-crypt clean"
bool isExtension(std::string_view filter) {
  auto commands = shellCommands(filter);
  if (!commands || commands->size() != 1 || (*commands)[0].words.empty()) return false;
  const auto& [program, isFixed] = (*commands)[0].words[0];
  bool isFound = program.starts_with('/') || program.find('/') == program.npos;  // by the search path
  auto name = fs::path(program).filename().native();
  return isFixed && isFound && (name == "git" || name.starts_with("git-"));
}

// "1767225600250 1767225700000", or the first one alone while the agent is at work.
Stay stayIn(std::string_view value) {
  auto space = std::min(value.find(' '), value.size());
  auto end = text::toNumber<std::int64_t>(text::trim(value.substr(space)));
  return {text::toNumber<std::int64_t>(value.substr(0, space)).value_or(0),
          end.value_or(std::numeric_limits<std::int64_t>::max())};
}

// What the settings say that count for a folder.
struct Settings {
  std::map<std::string, std::string, std::less<>> values;
  std::vector<Stay> stays;  // of agents

  std::string operator[](std::string_view name) const {
    auto found = values.find(name);
    return found == values.end() ? "" : found->second;
  }
  // The commands behind the names of their settings, without those of extensions.
  auto filters() const {
    auto filters = values;
    std::erase_if(filters, [](const auto& entry) {
      const auto& [name, value] = entry;
      return !name.starts_with("filter.") || name.ends_with(".required") || text::isBlank(value) || isExtension(value);
    });
    return filters;
  }
};
Settings readSettings(const Context& context, const fs::path& folder) {
  constexpr auto names =
      R"(^(filter\..*\.(clean|smudge|process|required)|core\.hookspath|pelora\.(agentsince|checkout))$)";
  const auto listed = gitRun(context, folder, {"config", "-z", "--get-regexp", names});
  Settings settings;
  for (auto entry : listedNames(listed.output)) {
    auto end = std::min(entry.find('\n'), entry.size());
    auto name = entry.substr(0, end), value = entry.substr(std::min(end + 1, entry.size()));
    if (name == staySetting) settings.stays.push_back(stayIn(value));
    settings.values.insert_or_assign(std::string(name), value);
  }
  return settings;
}

// Where a run was last begun, if that isn't the repository's main one.
fs::path usersCheckout(const Context& context, const fs::path& folder, const Settings& settings) {
  if (fs::path noted = settings[checkoutSetting]; dirExists(noted)) return noted;
  auto common = gitAnswer(context, folder, {"rev-parse", "--git-common-dir"}).value_or("");
  std::error_code unreadable;
  auto place = fs::weakly_canonical(folder / common, unreadable);
  return place.filename() == ".git" ? place.parent_path() : place;
}

// Where a filter runs: in the user's checkout. Once agents have worked there, only if all that it takes from there is
// still the user's, and outside if it can.
Result<fs::path> placeOf(const Needs& needs, const fs::path& checkout, const std::vector<Stay>& stays) {
  if (stays.empty()) return checkout;
  if (!needs.isKnown) return fail("agents have worked in your checkout, and it may run what they have changed");
  for (const auto& part : needs.parts) TRY(checkPart(part, stays));
  return needs.atCheckout ? checkout : "/";
}

std::string wayOut(std::string_view reason) {
  return fmt::format("{}. If all there is as you want it: git config --unset-all pelora.agentSince", reason);
}

// What the user is told when a filter fails.
std::string adviceFor(const Result<fs::path>& place, std::string_view driver) {
  if (!place) return wayOut(place.error().text());
  constexpr auto advice = "To take files as they are when it fails: git config";
  return fmt::format("it runs in {}, where its files have to be. {} {}.required false", place->string(), advice,
                     driver);
}

}  // namespace

std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder) {
  const auto found = readSettings(context, folder);
  std::vector<std::string> settings;
  auto set = [&](std::string_view name, std::string_view value) {
    settings.insert(settings.end(), {"-c", fmt::format("{}={}", name, value)});
  };
  // What lies there may be a repository of an agent's making.
  if (!found.stays.empty()) set("submodule.recurse", "false");
  const auto filters = found.filters();
  if (filters.empty()) return settings;
  const auto checkout = usersCheckout(context, folder, found), top = checkoutOf(context, folder);
  for (const auto& [name, command] : filters) {
    const auto driver = name.substr(0, name.rfind('.'));
    const auto needs = needsOf(command, checkout, top);
    const auto place = placeOf(needs, checkout, found.stays);
    const auto script = place ? fmt::format("cd {} || exit\n{}", shellQuoted(place->native()), command) : "false";
    if (place && (!needs.canMiss || found[driver + ".required"] == "false")) {
      set(name, script);
      continue;
    }
    // Git takes a file as it is when its filter fails, with the secrets that were to stay out, unless the filter is
    // required. Then it needs one for both ways.
    set(driver + ".required", "true");
    for (const auto* way : {".clean", ".smudge"}) {
      if (text::isBlank(found[driver + way])) set(driver + way, "cat");
    }
    const auto why = name + "-failure";
    set(why, fmt::format("the filter {} has failed: {}", text::quote(driver.substr(driver.find('.') + 1)),
                         adviceFor(place, driver)));
    set(name, fmt::format("({}\n) || {{ git config {} >&2; exit 1; }}", script, shellQuoted(why)));
  }
  return settings;
}

std::vector<fs::path> programsIn(const Context& context, const fs::path& folder) {
  const auto found = readSettings(context, folder);
  const auto checkout = checkoutOf(context, folder);
  std::vector<fs::path> programs{partWith(checkout, found[hooksSetting])};
  for (const auto& [name, command] : found.filters()) {
    const auto parts = needsOf(command, checkout, checkout).parts;
    programs.insert(programs.end(), parts.begin(), parts.end());
  }
  std::erase(programs, fs::path());
  return programs;
}

Result<> checkHooks(const Context& context, const fs::path& folder) {
  const auto found = readSettings(context, folder);
  auto checked = checkPart(partWith(checkoutOf(context, folder), found[hooksSetting]), found.stays);
  return checked ? checked : fail("the hooks that run at a push may be an agent's: {}", wayOut(checked.error().text()));
}

Result<> noteCheckout(const Context& context, const fs::path& checkout) {
  if (usersCheckout(context, checkout, readSettings(context, checkout)) == checkout) return {};
  return changeSettings(context, checkout, {"--replace-all", checkoutSetting, checkout});
}

Result<> changeSettings(const Context& context, const fs::path& repository, std::vector<std::string> change) {
  change.insert(change.begin(), "config");
  for (int attempt = 0;; ++attempt) {
    auto changed = successOf(gitRun(context, repository, change));
    if (changed || attempt == 20 || !context.sleep(50ms)) return changed;
  }
}

}  // namespace pelora::agents
