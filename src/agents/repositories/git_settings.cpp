#include "agents/repositories/git_settings.h"

#include "base/paths.h"
#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// As git lists it.
constexpr auto checkoutSetting = "pelora.checkout";

// "git-lfs clean -- %f", "git lfs clean -- %f", "/usr/bin/git-crypt clean"
bool isExtension(std::string_view filter) {
  auto commands = shellCommands(filter);
  if (!commands || commands->size() != 1) return false;
  const auto& command = commands->front();
  if (command.words.empty() || !command.scripts.empty()) return false;
  const auto& [program, isFixed] = command.words[0];
  bool isFound = program.starts_with('/') || program.find('/') == program.npos;  // by the search path
  auto name = fs::path(program).filename().native();
  return isFixed && isFound && (name == "git" || name.starts_with("git-"));
}

using Settings = std::map<std::string, std::string, std::less<>>;

Settings readSettings(const Context& context, const fs::path& folder) {
  constexpr auto names = R"(^(filter\..*\.(clean|smudge|process|required)|pelora\.checkout)$)";
  const auto listed = gitRun(context, folder, {"config", "-z", "--get-regexp", names});
  Settings settings;
  for (auto entry : listedNames(listed.output)) {
    auto end = std::min(entry.find('\n'), entry.size());
    settings.insert_or_assign(std::string(entry.substr(0, end)), entry.substr(std::min(end + 1, entry.size())));
  }
  return settings;
}

// The checkout in which a run was last begun, or the repository's main one.
fs::path usersCheckout(const Context& context, const fs::path& folder, const Settings& settings) {
  auto noted = settings.find(checkoutSetting);
  if (noted != settings.end() && dirExists(noted->second)) return noted->second;
  auto common = gitAnswer(context, folder, {"rev-parse", "--git-common-dir"}).value_or("");
  std::error_code unreadable;
  auto place = fs::weakly_canonical(folder / common, unreadable);
  return place.filename() == ".git" ? place.parent_path() : place;
}

std::string quoted(std::string_view value) {
  auto escaped = text::replaceAll(text::replaceAll(std::string(value), "\\", "\\\\"), "\"", "\\\"");
  return "\"" + text::replaceAll(std::move(escaped), "\n", "\\n") + "\"";
}

}  // namespace

std::vector<std::string> settingsOfTheUser(const Context& context, const fs::path& folder) {
  const auto found = readSettings(context, folder);
  std::vector<std::string> settings;
  auto set = [&](std::string_view name, std::string_view value) {
    settings.insert(settings.end(), {"-c", fmt::format("{}={}", name, value)});
  };
  fs::path checkout;
  bool isUsers = true;
  for (const auto& [name, filter] : found) {
    const auto way = name.substr(std::min(name.rfind('.'), name.size()));
    if (!name.starts_with("filter.") || way == ".required" || text::isBlank(filter) || isExtension(filter)) continue;
    if (checkout.empty()) {
      checkout = usersCheckout(context, folder, found);
      isUsers = sameWorkspacePath(checkout, checkoutOf(context, folder));
    }
    set(name, fmt::format("cd {} || exit\n{}", shellQuoted(checkout.native()), filter));
    const auto driver = name.substr(0, name.size() - way.size());
    if (isUsers || found.contains(driver + ".required")) continue;
    set(driver + ".required", "true");
    for (const auto* other : {".clean", ".smudge"}) {
      if (!found.contains(driver + other)) set(driver + other, "cat");  // a required one needs both
    }
  }
  return settings;
}

Result<> noteCheckout(const Context& context, const fs::path& checkout) {
  const auto found = readSettings(context, checkout);
  if (usersCheckout(context, checkout, found) == checkout) return {};
  return changeSettings(context, checkout, {"--replace-all", checkoutSetting, checkout});
}

Result<> changeSettings(const Context& context, const fs::path& repository, std::vector<std::string> change) {
  change.insert(change.begin(), "config");
  for (int attempt = 0;; ++attempt) {
    auto changed = successOf(gitRun(context, repository, change));
    if (changed || attempt == 20 || !context.sleep(50ms)) return changed;
  }
}

std::string settingsAmong(const Context& context, const fs::path& file, const SettingNames& wanted) {
  const auto listed = gitRun(context, file.parent_path(), {"config", "--file", file, "--null", "--list"});
  std::string settings;
  for (auto entry : listedNames(listed.output)) {  // "remote.origin.url\n<value>"
    const auto key = entry.substr(0, entry.find('\n'));
    const auto first = key.find('.'), last = key.rfind('.');
    const auto section = key.substr(0, first), name = key.substr(last + 1);
    auto names = wanted.find(section);
    if (names == wanted.end() || !text::isOneOf(name, text::split(names->second, " "))) continue;
    settings += first == last ? fmt::format("[{}]\n", section)
                              : fmt::format("[{} {}]\n", section, quoted(key.substr(first + 1, last - first - 1)));
    settings += name;
    if (key.size() < entry.size()) settings += " = " + quoted(entry.substr(key.size() + 1));
    settings += '\n';
  }
  return settings;
}

}  // namespace pelora::agents
