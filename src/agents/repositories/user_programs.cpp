#include "agents/repositories/user_programs.h"

#include <re2/re2.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <set>

#include "base/crypto.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/product_settings.h"
#include "base/secrets.h"
#include "base/shell_command.h"
#include "base/text.h"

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

// By the times of last changes, which can't be set back. Those of folders tell of caches and removals, too.
bool hasChangedIn(const std::vector<Stay>& stays, const fs::path& path) {
  auto isOfAgent = [&](auto look) {
    struct stat status {};
    if (look(path.c_str(), &status) != 0) return errno != ENOENT;
    if (S_ISDIR(status.st_mode)) return false;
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

// Such programs run what a project's settings name.
bool runsJavaScript(const std::string& program) {
  char start[100] = {};
  if (auto file = findProgram(program, Environment::ofThisProcess().get("PATH"))) {
    std::ifstream(*file, std::ios::binary).read(start, sizeof start - 1);
  }
  static const RE2 script("#!.*node");
  return RE2::PartialMatch(text::firstLine(start), script);
}

std::vector<fs::path> javaScriptSettings(const fs::path& checkout) {
  static const RE2 settings(R"((\..*(rc|js)|package\.json|.*\.config\.).*)");
  std::vector<fs::path> found;
  if (auto programs = checkout / "node_modules/.bin"; isThere(programs)) found.push_back(programs);
  for (const auto& entry : entriesOf(checkout)) {
    if (RE2::FullMatch(entry.filename().native(), settings) && !dirExists(entry)) found.push_back(entry);
  }
  return found;
}

// Files that a word may name: as it is, and within scripts and options.
std::vector<std::string> namesIn(const std::string& word) {
  static const RE2 path(R"(([^\s'"`()\[\]{}=,;:|&<>]*[./][^\s'"`()\[\]{}=,;:|&<>]*))");
  std::vector<std::string> names{word};
  std::string found;
  for (re2::StringPiece rest(word); RE2::FindAndConsume(&rest, path, &found);) names.push_back(found);
  return names;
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

Needs needsOf(std::string filter, const fs::path& checkout, const fs::path& folder) {
  filter = text::replaceAll(std::move(filter), "$HOME", product::homeFolder().native());
  auto has = [&](std::string_view part) { return filter.find(part) != filter.npos; };
  Needs needs;
  bool hasJavaScript = false, isModule = false;
  auto look = [&](const std::string& word) {
    const auto path = withHome(word), inner = text::replaceAll(path, checkout.native() + "/", "./");
    const bool isRelative = inner == path && !path.starts_with('/');
    const auto module = text::replaceAll(word, ".", "/");
    static const RE2 file(R"([\w.-]+(/[\w.-]+)+|[\w-]+\.\w{1,3})");
    bool isFile = !isModule && RE2::FullMatch(inner, file);  // wherever it has gone
    for (const auto& name : isModule ? std::vector{module, module + ".py"} : namesIn(inner)) {
      auto part = partWith(checkout, name);
      if (part.empty() && !isFile && partWith(folder, name).empty()) continue;
      needs.atCheckout |= isRelative;
      needs.canMiss |= part.empty() || (isRelative && folder != checkout);
      if (!part.empty()) needs.parts.push_back(std::move(part));
    }
    hasJavaScript |= runsJavaScript(word);
    isModule = word == "-m";
  };
  const auto commands = shellCommands(filter);
  if (!commands) look(filter);
  for (const auto& command : commands.value_or(std::vector<ShellCommand>())) {
    for (const auto& word : command.words) look(word.text);
  }
  needs.atCheckout |= hasJavaScript || has("%f");  // settings go by the file's name
  // Python takes modules from wherever it runs.
  bool takesModules = needs.atCheckout && has("python") && (has(" -m ") || has(" -c "));
  needs.isKnown = !takesModules && (!has(checkout.native()) || !needs.parts.empty());
  auto settings = hasJavaScript ? javaScriptSettings(checkout) : std::vector<fs::path>();
  needs.parts.insert(needs.parts.end(), settings.begin(), settings.end());
  return needs;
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
