/*
 * Works out which files of a checkout a filter command depends on, and whether they have changed.
 * needsOf splits the command into words, and addFiles maps each through partWith to a file or
 * folder, called a part, while setting flags for what can't be pinned down. checkPart then
 * compares change times in a part with the times when agents worked there, and digestOf hashes a
 * part's state. Both walk folders through entriesOf, so they leave out the same names and don't
 * enter linked folders.
 */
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

// Links may be an agent's.
bool isOwnFolder(const fs::path& path) {
  // symlink_status doesn't follow links, so a link to a folder gives false, as does a path that
  // can't be read.
  std::error_code unreadable;
  return fs::is_directory(fs::symlink_status(path, unreadable));
}

// But for what Python keeps there, which git's environment has it leave alone (git_command.cpp), and hooks that no push
// runs.
std::set<fs::path> entriesOf(const fs::path& path) {
  static const RE2 unused(
      "__pycache__|(applypatch|commit)-msg|"
      "(pre|post|prepare)-(applypatch|auto-gc|checkout|commit|merge|rebase|rewrite)(-commit|-msg)?");
  // A set, so that digestOf meets the entries in the same order whatever order the file system
  // lists them in.
  std::set<fs::path> found;
  if (!isOwnFolder(path)) return found;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(path, unreadable)) {
    if (!RE2::FullMatch(entry.path().filename().native(), unused)) found.insert(entry);
  }
  return found;
}

// By the times of last changes, which can't be set back. Those of folders tell of caches and removals, too.
bool hasChangedIn(const std::vector<Stay>& stays, const fs::path& path) {
  // Called with lstat and stat, to judge a link itself and the file it leads to. Nothing at the
  // path counts as unchanged, but any other error as changed, since the time can't be known.
  // Folders are passed over here, and their entries judged instead. Both ends of a stay belong to
  // it: with one from 5000 to 9000, a change at 9000 counts.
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

// `left` is one budget for the whole recursion, and folders use it up too. The sum covers the full
// path, so equal files in two checkouts have different digests. Of a link it takes the target's
// name, not the contents behind it. A file that can't be read fails the whole digest.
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
  // At most 99 characters are read, so the last one stays zero and ends the string. A program that
  // isn't found leaves it empty and gives false; one that starts with "#!/usr/bin/env node" gives
  // true.
  char start[100] = {};
  if (auto file = findProgram(program, Environment::ofThisProcess().get("PATH"))) {
    std::ifstream(*file, std::ios::binary).read(start, sizeof start - 1);
  }
  static const RE2 script("#!.*node");
  return RE2::PartialMatch(text::firstLine(start), script);
}

std::vector<fs::path> javaScriptSettings(const fs::path& checkout) {
  // Matches ".eslintrc.json", "package.json" and "vite.config.ts", for example. Only files
  // directly in the checkout are looked at, besides the folder of installed programs, which is
  // taken whole.
  static const RE2 settings(R"((\..*(rc|js)|package\.json|.*\.config\.).*)");
  std::vector<fs::path> found;
  if (auto programs = checkout / "node_modules/.bin"; isThere(programs)) found.push_back(programs);
  for (const auto& entry : entriesOf(checkout)) {
    if (RE2::FullMatch(entry.filename().native(), settings) && !dirExists(entry)) found.push_back(entry);
  }
  return found;
}

}  // namespace

std::int64_t millisecondsOf(const timespec& time) { return time.tv_sec * 1000 + time.tv_nsec / 1'000'000; }

fs::path partWith(const fs::path& checkout, std::string_view named) {
  // An absolute name replaces the checkout here. The empty last element and parent_path make
  // "tools" and "tools/" the same, after "." and ".." have been resolved.
  auto path = (checkout / withHome(named) / "").lexically_normal().parent_path();
  std::error_code unreadable;
  if (!fs::exists(path, unreadable)) return {};
  auto part = path;
  // Climbs to the entry directly below the checkout. From a path outside, or the checkout itself,
  // it ends at the root, which gives the empty answer. `equivalent` compares the folders
  // themselves, so another spelling of the checkout's path does no harm.
  while (part.has_relative_path() && !fs::equivalent(part.parent_path(), checkout, unreadable)) {
    part = part.parent_path();
  }
  if (!part.has_relative_path() || part.filename() == ".git") return {};
  const auto rest = path.lexically_relative(part);
  // Goes down again to the file's own folder, without the last name: "a/b/c/x" gives "a/b/c". For
  // "tools/bin/strip" it stops before "bin" and gives "tools". It also stops before a link, so the
  // part then contains the link itself.
  for (auto name = rest.begin(); name != rest.end() && std::next(name) != rest.end(); ++name) {
    bool isFolder = isOwnFolder(part) && isOwnFolder(part / *name);
    if (!isFolder || text::isOneOf(name->native(), {"bin", ".bin"})) break;
    part /= *name;
  }
  return part;
}

namespace {

// What a word may name: a module of Python, or files as it is, and within scripts and options.
std::vector<std::string> namesIn(const std::string& word, bool isModule) {
  // After "-m", "tools.strip" may be the folder "tools/strip" or the file "tools/strip.py".
  auto module = text::replaceAll(word, ".", "/");
  if (isModule) return {module, module + ".py"};
  static const RE2 path(R"(([^\s'"`()\[\]{}=,;:|&<>]*[./][^\s'"`()\[\]{}=,;:|&<>]*))");
  std::vector<std::string> names{word};
  std::string found;
  // Finds "conf/a.toml" in "--config=conf/a.toml". The word as a whole stays in the list too, for
  // names without a dot or slash.
  for (re2::StringPiece rest(word); RE2::FindAndConsume(&rest, path, &found);) names.push_back(found);
  return names;
}

void addFiles(Needs& needs, const std::string& word, bool isModule, const fs::path& checkout, const fs::path& folder) {
  // With a checkout at "/w", "/w/tools/x" becomes "./tools/x". It was absolute, so it is not
  // relative in the sense of the next line and works from any folder.
  const auto whole = withHome(word), inCheckout = text::replaceAll(whole, checkout.native() + "/", "./");
  const bool isRelative = inCheckout == whole && !whole.starts_with('/');
  static const RE2 file(R"([\w.-]+(/[\w.-]+)+|[\w-]+\.\w{1,3})");
  const bool isFile = !isModule && RE2::FullMatch(inCheckout, file);  // even if it has gone everywhere
  for (const auto& name : namesIn(inCheckout, isModule)) {
    auto part = partWith(checkout, name);
    // Skips words that are in neither folder and don't look like a file, such as "-v" or
    // "/usr/bin/sed". The flags below only ever get set, so one word is enough for the whole
    // filter.
    if (part.empty() && !isFile && partWith(folder, name).empty()) continue;
    needs.atCheckout |= isRelative;
    needs.canMiss |= part.empty() || (isRelative && folder != checkout);
    if (!part.empty()) needs.parts.push_back(std::move(part));
  }
}

}  // namespace

Needs needsOf(std::string filter, const fs::path& checkout, const fs::path& folder) {
  filter = text::replaceAll(std::move(filter), "$HOME", product::homeFolder().native());
  std::vector<std::string> words;
  const auto commands = shellCommands(filter);
  // A command that can't be split is taken as one word, in which namesIn still finds the paths.
  if (!commands) words.push_back(filter);
  for (const auto& command : commands.value_or(std::vector<ShellCommand>())) {
    for (const auto& word : command.words) words.push_back(word.text);
  }
  Needs needs;
  for (std::size_t i = 0; i < words.size(); ++i) {
    addFiles(needs, words[i], i > 0 && words[i - 1] == "-m", checkout, folder);
  }
  auto has = [&](std::string_view part) { return filter.find(part) != filter.npos; };
  // The command mentions the checkout, but no word led to a part of it. This has to be settled
  // before the JavaScript settings join `parts`, which would cover it up.
  const bool isHidden = has(checkout.native()) && needs.parts.empty();
  const bool hasJavaScript = std::any_of(words.begin(), words.end(), runsJavaScript);
  needs.atCheckout |= hasJavaScript || has("%f");  // settings go by the file's name
  // Python takes modules from wherever it runs.
  const bool takesModules = needs.atCheckout && has("python") && (has(" -m ") || has(" -c "));
  // "python -m tools.strip" is not known even when "tools/strip.py" is found: the module may
  // import others from the checkout.
  needs.isKnown = !isHidden && !takesModules;
  auto settings = hasJavaScript ? javaScriptSettings(checkout) : std::vector<fs::path>();
  needs.parts.insert(needs.parts.end(), settings.begin(), settings.end());
  return needs;
}

Result<> checkPart(const fs::path& part, const std::vector<Stay>& stays) {
  // Without a stay whose end is above 0, the part isn't walked at all.
  bool isAny = std::any_of(stays.begin(), stays.end(), [](const Stay& stay) { return stay.end > 0; });
  if (!isAny || part.empty() || !hasChangedIn(stays, part)) return {};
  return fail("{} has changed while an agent worked in your checkout", part.string());
}

Result<std::string> digestOf(const Context& context, const fs::path& part) {
  Sha256 sum;
  // Files, folders and links count alike, the part itself included: the 1001st entry makes it
  // fail.
  int most = 1000;
  TRY(addTo(sum, most, context, part));
  return toHex(sum.digest());
}

}  // namespace pelora::agents
