#include "agents/repositories/git_command.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "agents/repositories/git_settings.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// Git sets these for its hooks. If the bridge was started by one, they would lead git to that repository.
constexpr auto repositoryVariables = {"GIT_DIR",        "GIT_WORK_TREE", "GIT_INDEX_FILE", "GIT_OBJECT_DIRECTORY",
                                      "GIT_COMMON_DIR", "GIT_PREFIX",    "GIT_NAMESPACE"};

// Nobody can answer questions for a password, neither in a terminal nor in a window.
constexpr std::pair<const char*, const char*> silence[] = {{"GIT_TERMINAL_PROMPT", "0"},
                                                           {"GIT_ASKPASS", ""},  // counts more than "core.askPass"
                                                           {"GCM_INTERACTIVE", "Never"},
                                                           {"SSH_ASKPASS_REQUIRE", "never"},
                                                           {"SSH_ASKPASS", ""}};

Environment gitEnvironment(const Variables& overrides) {
  auto isReplaced = [&](const std::string& name) {
    return text::isOneOf(name, repositoryVariables) ||
           std::any_of(overrides.begin(), overrides.end(),
                       [&](const auto& override) { return text::sameIgnoringCase(override.first, name); });
  };
  const auto own = Environment::ofThisProcess();
  Environment environment;
  for (const auto& [name, value] : own.variables()) {
    if (!isReplaced(name)) environment.set(name, value);
  }
  for (const auto& [name, value] : silence) environment.set(name, value);
  environment.set("GIT_OPTIONAL_LOCKS", "0");  // the user or another run may be at work there, and would meet them
  for (const auto& [name, value] : overrides) environment.set(name, value);
  return environment;
}

// The index of the command among the arguments, after settings: "-c", "name=value".
std::size_t placeOfCommand(const std::vector<std::string>& arguments) {
  std::size_t place = 0;
  while (place + 2 < arguments.size() && arguments[place] == "-c") place += 2;
  return place;
}

// Whether the command needs no filters, as it looks into no file of a checkout.
bool isForRepository(std::string_view command) {
  constexpr std::string_view known[] = {"branch",   "cat-file",     "check-ignore", "check-ref-format", "config",
                                        "fetch",    "for-each-ref", "log",          "ls-files",         "ls-remote",
                                        "ls-tree",  "merge-base",   "remote",       "rev-list",         "rev-parse",
                                        "show-ref", "symbolic-ref", "update-ref"};
  return text::isOneOf(command, known);
}

// Options that keep git out of nested repositories, and from programs that attributes name. They come before the
// caller's options, which count more.
std::vector<std::string> guardsOf(std::string_view command) {
  if (command == "push") return {"--recurse-submodules=no"};
  if (command == "fetch") return {"--no-recurse-submodules"};
  if (command == "status") return {"--ignore-submodules=dirty"};
  if (command == "diff") return {"--ignore-submodules=dirty", "--submodule=short", "--no-ext-diff", "--no-textconv"};
  return {};
}

std::string said(const Finished& finished) { return text::trimmed(finished.output + finished.errorOutput); }

}  // namespace

GitFolder openFolder(const Context& context, const fs::path& folder) {
  return {folder, settingsOfTheUser(context, folder)};
}

Finished gitRun(const Context& context, const fs::path& folder, std::vector<std::string> arguments,
                const Variables& overrides, std::string_view input) {
  bool needsSettings = !isForRepository(arguments[placeOfCommand(arguments)]);
  auto place = needsSettings ? openFolder(context, folder) : GitFolder{folder};
  return gitRun(context, place, std::move(arguments), overrides, input);
}

Finished gitRun(const Context& context, const GitFolder& folder, std::vector<std::string> arguments,
                const Variables& overrides, std::string_view input, Child::Handlers handlers) {
  auto place = placeOfCommand(arguments);
  const auto name = arguments[place];
  auto guards = guardsOf(name);
  arguments.insert(arguments.begin() + std::ptrdiff_t(place) + 1, guards.begin(), guards.end());
  // In patches, a file "Größe" would be "Gr\303\266\303\237e", and without context they can't be applied.
  arguments.insert(arguments.begin(),
                   {"-c", "core.fsmonitor=false", "-c", "core.quotePath=false", "-c", "diff.context=3"});
  for (const auto* setting : gitSettings) arguments.insert(arguments.begin(), {"-c", setting});
  bool hasNoHooks = name != "config";  // which would take this for the user's setting
  if (hasNoHooks) arguments.insert(arguments.begin(), {"-c", "core.hooksPath=/dev/null"});
  arguments.insert(arguments.begin(), folder.settings.begin(), folder.settings.end());
  Command command{.program = "git",
                  .arguments = std::move(arguments),
                  .folder = folder.path,
                  .environment = gitEnvironment(overrides)};
  // In a partial clone, git fetches missing objects, by a program that the repository's settings may name. These
  // commands do without, as they are also used in repositories that an agent has made.
  if (text::isOneOf(name, {"cat-file", "for-each-ref", "rev-list", "rev-parse"}))
    command.environment->set("GIT_NO_LAZY_FETCH", "1");
  // A killed command would leave its locks in the user's repository, so only those that wait for the network are
  // killed.
  command.clearsUp = !text::isOneOf(name, {"clone", "fetch", "ls-remote", "push", "remote", "submodule"});
  return run(context, command, input, std::move(handlers));
}

Context uninterrupted(const Context& context) {
  constexpr Duration longest = 5min;  // programs may have a part in it that fetch large files
  return context.ended() ? context : context.detached().within(longest);
}

std::string gitWords(const Finished& finished) {
  auto words = said(finished);
  auto succeeded = finished.succeeded();
  return words.empty() && !succeeded ? succeeded.error().text() : words;
}

Result<std::string> answerOf(const Finished& finished) {
  if (auto succeeded = finished.succeeded(); !succeeded) {
    const auto& error = succeeded.error();
    return fail(error.kind(), "{} ({})", error.text(), said(finished));
  }
  return text::trimmed(finished.output);
}

Result<> successOf(const Finished& finished) {
  auto succeeded = finished.succeeded();
  if (succeeded) return {};
  return fail(succeeded.error().kind(), "{}: {}", succeeded.error().text(), said(finished));
}

Result<std::string> gitAnswer(const Context& context, const fs::path& folder, std::vector<std::string> arguments,
                              const Variables& overrides, std::string_view input) {
  return answerOf(gitRun(context, folder, std::move(arguments), overrides, input));
}

std::vector<std::string_view> listedNames(std::string_view output) {
  auto names = text::split(output, std::string_view("\0", 1));
  std::erase(names, "");  // behind the last one
  return names;
}

Result<std::string> gitCurrentBranch(const Context& context, const fs::path& folder) {
  auto branch = TRY(gitAnswer(context, folder, {"branch", "--show-current"}));
  if (branch.empty()) return fail("detached HEAD; check out a branch first");
  return branch;
}

Result<Head> headOf(const Context& context, const fs::path& folder) {
  constexpr std::string_view branches = "refs/heads/";
  auto branchIn = [&](std::string_view name) {
    return std::string(name.starts_with(branches) ? text::trim(name.substr(branches.size())) : "");
  };
  auto told =
      gitRun(context, folder, {"rev-parse", "--absolute-git-dir", "--git-common-dir", "--symbolic-full-name", "HEAD"});
  auto lines = text::split(told.output, "\n");
  if (lines.size() < 3) return fail("{}", gitWords(told));
  Head head{lines[0], folder / lines[1], branchIn(lines[2])};
  for (const auto* place : {"rebase-merge/head-name", "rebase-apply/head-name"}) {
    auto rebased = branchIn(files::read(head.ownFolder / place).value_or(""));
    if (!rebased.empty()) return Head{head.ownFolder, head.commonFolder, rebased, true};
  }
  // For a branch without commits, git prints "HEAD" and fails.
  if (head.branch.empty()) head.branch = TRY(gitAnswer(context, folder, {"branch", "--show-current"}));
  return head;
}

std::string branchInRebase(const Context& context, const fs::path& folder) {
  auto head = headOf(context, folder);
  return head && head->isInRebase ? head->branch : "";
}

fs::path checkoutOf(const Context& context, const fs::path& folder) {
  auto top = gitAnswer(context, folder, {"rev-parse", "--show-toplevel"});
  return top ? fs::path(*top) : folder;
}

Result<std::string> uncommittedChanges(const Context& context, const fs::path& folder, bool besideSubmodules) {
  constexpr Duration longest = 5min;  // an agent may have left a pipe where git looks for a file
  auto ignored = besideSubmodules ? "--ignore-submodules=all" : "--ignore-submodules=dirty";
  return gitAnswer(context.within(longest), folder, {"status", "--porcelain", "--untracked-files=normal", ignored});
}

void settleCheckout(const Context& context, const GitFolder& folder) {
  // Looking at all files takes half a second where there are 50,000. Git leaves the line ends of these as they are.
  auto isClean =
      gitRun(context, folder,
             {"diff-files", "--quiet", "--ignore-submodules", "--", ":(exclude,attr:!text !eol !crlf !ident !filter)",
              ":(exclude,attr:text=auto !ident !filter)"});
  if (isClean.succeeded() || !context.sleep(1s)) return;  // git counts in seconds
  const auto index = gitAnswer(context, folder.path, {"rev-parse", "--git-path", "index"});
  if (index) (void)::utimensat(AT_FDCWD, (folder.path / *index).c_str(), nullptr, 0);
}

Result<> excludeFromGit(const Context& context, const fs::path& worktree, std::vector<std::string> entries) {
  auto named = TRY(gitAnswer(context, worktree, {"rev-parse", "--git-path", "info/exclude"}));
  if (named.empty()) return fail("git exclude path is empty");
  auto file = worktree / named;  // an absolute one stays as it is
  auto content = files::read(file).value_or("");
  for (auto line : text::split(content, "\n")) std::erase(entries, text::trim(line));
  if (entries.empty()) return {};
  TRY(files::makeFolders(file.parent_path(), 0755));
  Descriptor exclude(::open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644));
  if (!exclude) return fail(Error::ofSystem(errno).in(file.string()));
  // A single write, on a line of its own, as others may write at the same time.
  return files::writeAll(exclude.number(), fmt::format("\n{}\n", text::join(entries, "\n")));
}

Result<> validateWorkspace(const fs::path& workspace) {
  std::error_code unreadable;
  auto status = fs::status(workspace, unreadable);
  if (unreadable || !fs::exists(status)) return fail("workspace not found: {}", workspace.string());
  if (!fs::is_directory(status)) return fail("workspace is not a directory: {}", workspace.string());
  return {};
}

bool sameWorkspacePath(const fs::path& left, const fs::path& right) {
  std::error_code unreadable;
  if (fs::equivalent(left, right, unreadable)) return true;
  auto name = [&](const fs::path& path) {
    auto clean = (fs::absolute(path, unreadable) / "").lexically_normal();
    return text::lower(clean.string());
  };
  return name(left) == name(right);
}

}  // namespace pelora::agents
