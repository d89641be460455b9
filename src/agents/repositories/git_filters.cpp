#include "agents/repositories/git_filters.h"

#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// "git-lfs clean -- %f", "git lfs clean -- %f", "/usr/bin/git-crypt clean"
bool isExtension(std::string_view filter) {
  auto commands = shellCommands(filter);
  if (!commands || commands->size() != 1 || (*commands)[0].words.empty()) return false;
  const auto& [program, isFixed] = (*commands)[0].words[0];
  bool isFound = program.starts_with('/') || program.find('/') == program.npos;  // by the search path
  auto name = fs::path(program).filename().native();
  return isFixed && isFound && (name == "git" || name.starts_with("git-"));
}

// The main one of the repository. Where there is none, as in a bare repository, git's own folder.
Result<fs::path> usersCheckout(const Context& context, const fs::path& folder) {
  auto common = TRY(gitAnswer(context, folder, {"rev-parse", "--git-common-dir"}));
  std::error_code unreadable;
  auto place = fs::weakly_canonical(folder / common, unreadable);
  return place.filename() == ".git" ? place.parent_path() : place;
}

}  // namespace

std::vector<std::string> filtersOfTheUser(const Context& context, const fs::path& folder) {
  auto listed = gitRun(context, folder, {"config", "-z", "--get-regexp", R"(^filter\..*\.(clean|smudge|process)$)"});
  std::vector<std::string> settings;
  fs::path checkout;
  for (auto entry : listedNames(listed.output)) {
    auto end = std::min(entry.find('\n'), entry.size());  // of the name
    auto filter = entry.substr(std::min(end + 1, entry.size()));
    if (text::isBlank(filter) || isExtension(filter)) continue;
    if (checkout.empty()) checkout = usersCheckout(context, folder).value_or("/");
    settings.insert(settings.end(), {"-c", fmt::format("{}=cd {} || exit\n{}", entry.substr(0, end),
                                                       shellQuoted(checkout.native()), filter)});
  }
  return settings;
}

}  // namespace pelora::agents
