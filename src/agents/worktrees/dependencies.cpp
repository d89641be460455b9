#include "agents/worktrees/dependencies.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>

#include <array>
#include <atomic>
#include <set>

#include "agents/access/path_scope.h"
#include "agents/access/project_python.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/python_environment.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "base/shell_command.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr auto buildFolder = "target";
constexpr std::array dependencyFolders = {"node_modules", "vendor", "deps", ".nuxt", buildFolder, ".venv", "venv"};
constexpr std::array madeByTools = {"build",         "dist",        "out",    "coverage", "__pycache__",
                                    ".pytest_cache", ".mypy_cache", ".cache", ".gradle",  ".next",
                                    ".ruff_cache",   ".tox",        ".turbo", ".direnv",  shellFolder};
bool isMadeAgain(std::string_view name) {
  return text::isOneOf(name, dependencyFolders) || text::isOneOf(name, madeByTools) ||
         name.ends_with(".tsbuildinfo");  // by which TypeScript takes "dist" for built, where it isn't there
}

constexpr auto hidingFile = ".gitignore";
constexpr std::string_view hidesAll = "*\n", hidesHalfMade = "# packages are being copied here\n*\n";
constexpr std::array dependencyManifests = {"package.json",   "pnpm-lock.yaml",  "yarn.lock",  "package-lock.json",
                                            "go.mod",         "go.sum",          "Cargo.toml", "Cargo.lock",
                                            "pyproject.toml", "requirements.txt"};

void findGitFiles(const fs::path& root, const fs::path& parent, GitFiles& found) {
  std::error_code unreadable;
  for (fs::directory_iterator entry(root / parent, unreadable), end; entry != end; entry.increment(unreadable)) {
    std::string_view name = entry->path().native();  // taken apart by hand: there are many of these
    name.remove_prefix(name.rfind('/') + 1);
    bool isFolder = !entry->is_symlink(unreadable) && entry->is_directory(unreadable);
    if (name.starts_with(".git") && fs::is_fifo(entry->symlink_status(unreadable))) {
      found.pipes.push_back(parent / name);
    } else if (name == ".git") {
      if (!parent.empty()) found.repositories.push_back(parent);
    } else if (isFolder) {
      findGitFiles(root, parent / name, found);
    }
  }
}

// Where the copy of `path` is; empty if it isn't copied.
fs::path placeOf(const std::vector<Copy>& copied, const fs::path& path) {
  for (const auto& [original, own] : copied) {
    if (isWithin(path, original)) return (own / path.lexically_relative(original)).lexically_normal();
  }
  return {};
}

// False when the disk is full.
bool copyFile(const fs::path& original, const fs::path& own) {
  Descriptor from(::open(original.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status {};
  if (!from || ::fstat(from.number(), &status) != 0) return true;  // the user can't use it either
  Descriptor to(::open(own.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, status.st_mode & 0777));
  if (!to) return errno == EEXIST;
  if (::ioctl(to.number(), FICLONE, from.number()) == 0) return true;  // both share the content until one changes it
  ssize_t sent = 1;
  while (sent > 0) sent = ::sendfile(to.number(), from.number(), nullptr, 1 << 30);
  return sent == 0;
}

// Links to packages of the same workspace lead to the worktree's own ones afterwards, so that tests run the agent's
// code. Other projects that links lead to are copied, too: they are added to `folders`.
void copyLink(const fs::path& link, const fs::path& own, std::vector<Copy>& folders, std::vector<Copy>& files) {
  std::error_code failed;
  auto target = (link.parent_path() / fs::read_symlink(link, failed)).lexically_normal();
  auto place = placeOf(folders, target);
  if (place.empty()) {
    target = fs::canonical(link, failed);
    place = placeOf(folders, target);
  }
  if (!place.empty()) {
    fs::create_symlink(place.lexically_relative(own.parent_path()), own, failed);
  } else if (fs::is_directory(target, failed)) {
    fs::create_directory(own, failed);
    folders.push_back({target, own});
  } else if (fs::is_regular_file(target, failed)) {
    files.push_back({target, own});
  }
}

// False when there is too little room.
bool copyPackages(const Context& context, const fs::path& checkout, const fs::path& worktree, const fs::path& folder) {
  auto original = checkout / folder, own = worktree / folder;
  bool isHalfMade = files::read(own / hidingFile).value_or("") == hidesHalfMade;
  if ((isThere(own) && !isHalfMade) || leadsOut(worktree, folder.parent_path())) return true;
  if (isPythonEnvironment(original)) {
    makePythonEnvironment({checkout, original}, {worktree, own});
    return true;
  }
  std::error_code failed;  // then the agent installs what it needs
  fs::remove_all(own, failed);
  fs::create_directories(own, failed);
  if (!files::replace(own / hidingFile, hidesHalfMade, 0644)) return false;
  // What an agent builds would take the place of what the user has built, and pass for it.
  bool isWhole = own.filename() == buildFolder || copyFolder(context, {checkout, worktree}, {original, own});
  if (isWhole && files::replace(own / hidingFile, hidesAll, 0644)) return true;
  if (context.ended()) return true;  // nobody waits until that is deleted: whoever goes on there makes it anew
  fs::remove_all(own, failed);
  return false;
}

std::set<fs::path> ignoredAmong(const Context& context, const fs::path& folder, const std::vector<fs::path>& paths) {
  std::string input;
  for (const auto& path : paths) input += path.native() + '\0';
  const auto ignored = gitRun(context, folder, {"check-ignore", "-z", "--stdin"}, {}, input).output;
  const auto names = listedNames(ignored);
  return {names.begin(), names.end()};
}

// What git ignores; folders with a "/" behind, if it knows no file in them.
Finished listIgnored(const Context& context, const fs::path& folder) {
  return gitRun(context, folder, {"ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"});
}

// A file or folder that comes along whole or not at all, as tools take their packages for whole.
struct Part {
  fs::path path;
  std::uintmax_t bytes = 0;
  std::vector<fs::path> files = {};
};
constexpr std::uintmax_t mostBytes = 50 << 20;  // of all parts

// What git ignores in the checkout, and of ignored folders each entry; the smallest first.
std::vector<Part> otherPartsOf(const PackageFolders& users) {
  constexpr std::size_t most = 10'000;
  std::vector<Part> parts;
  std::vector<fs::path> served;
  std::vector<std::pair<fs::path, std::size_t>> paths;  // with their parts
  for (const auto& path : users.others) {
    paths.emplace_back(path, parts.size());
    parts.push_back({path});
  }
  std::error_code failed;
  for (std::size_t i = 0; i < paths.size(); ++i) {
    const auto [path, part] = paths[i];
    const fs::directory_entry original(users.checkout / path, failed);
    // What a link leads to is the user's alone, and so is the history of another repository.
    if (original.is_symlink(failed) || path.filename() == ".git") continue;
    if (original.is_socket(failed)) served.push_back(path.parent_path());
    if (original.is_regular_file(failed)) {
      parts[part].bytes += original.file_size(failed);
      parts[part].files.push_back(path);
    }
    if (isMadeAgain(path.filename().native()) || isPythonEnvironment(original)) continue;
    if (!original.is_directory(failed)) continue;
    const auto known = paths.size();
    fs::directory_iterator entry(original, failed), end;
    for (; entry != end && paths.size() < most; entry.increment(failed)) {
      const bool isPart = i < users.others.size();
      paths.emplace_back(path / entry->path().filename(), isPart ? parts.size() : part);
      if (isPart) parts.push_back({paths.back().first});
    }
    if (entry == end) continue;
    paths.resize(known);
    parts[part].bytes += mostBytes + 1;
  }
  // The files of a running server, such as a database, are of no use without it. Programs find it in the checkout.
  std::erase_if(parts, [&](const Part& part) {
    return std::ranges::any_of(served, [&](const fs::path& folder) { return isWithin(part.path, folder); });
  });
  std::ranges::sort(parts, {}, &Part::bytes);
  return parts;
}

// Copies files such as ".env" or "data/sample.csv", without which many projects don't run. Returns what is too large.
std::vector<fs::path> copyOthers(const Context& context, const PackageFolders& users, const fs::path& worktree) {
  std::vector<fs::path> files, missing;
  std::vector<std::string> secrets;
  std::uintmax_t bytes = 0;
  for (const auto& part : otherPartsOf(users)) {
    bytes += part.bytes;
    if (bytes <= mostBytes)
      files.insert(files.end(), part.files.begin(), part.files.end());
    else if (!isThere(worktree / part.path))
      missing.push_back(part.path);
  }
  // The worktree's branch may ignore fewer files, and would commit the others.
  const auto ignored = ignoredAmong(context, worktree, files);
  std::error_code failed;
  for (const auto& path : files) {
    const auto original = users.checkout / path, own = worktree / path;
    if (!ignored.contains(path) || isThere(own) || leadsOut(worktree, path.parent_path())) continue;
    // What tools have made for the checkout, such as a Makefile, would build that instead of the worktree.
    bool isOfTool = files::read(original).value_or("").find(users.checkout.native()) != std::string::npos;
    // A compiled module only tells those who debug it where its source lay.
    bool isModule = path.extension() == ".so";
    if (isOfTool && !isModule && !path.filename().native().starts_with(".env")) continue;
    fs::create_directories(own.parent_path(), failed);
    if (!copyFile(original, own)) {  // the disk is full
      fs::remove(own, failed);
      missing.push_back(path);
      continue;
    }
    fs::last_write_time(own, fs::last_write_time(original, failed), failed);  // so that nothing passes for just built
    if (looksSecret(path.string())) secrets.push_back("/" + path.string());
  }
  // An agent may write `.gitignore` anew, and would commit them.
  orLog("hide secrets", excludeFromGit(context, worktree, std::move(secrets)));
  return missing;
}

// Unset when git fails.
std::optional<bool> manifestsDiffer(const Context& context, const GitFolder& folder, std::string revisions) {
  std::vector<std::string> arguments{"diff", "--name-only", "-z", "--ignore-submodules", std::move(revisions), "--"};
  // Git matches such patterns much faster than exact paths.
  for (const auto* manifest : dependencyManifests) arguments.push_back(fmt::format("*{}", manifest));
  auto changed = gitRun(context, folder, std::move(arguments));
  if (!changed.succeeded()) return {};
  auto files = listedNames(changed.output);
  return std::any_of(files.begin(), files.end(),
                     [](auto file) { return text::isOneOf(file.substr(file.rfind('/') + 1), dependencyManifests); });
}

// Other tools keep environments of their own.
bool usesPip(const fs::path& folder) {
  auto has = [&](const char* name) { return fileExists(folder / name); };
  constexpr std::array manifests = {"pyproject.toml", "requirements.txt", "setup.py"},
                       locks = {"uv.lock", "poetry.lock", "pdm.lock"};
  return std::ranges::any_of(manifests, has) && std::ranges::none_of(locks, has);
}

// Installs the packages that are listed, and the project itself. One that can't be built at least gets the packages
// that it asks for.
std::string pythonCommandIn(const fs::path& folder) {
  constexpr auto itself = "-e '.[dev,test]'";  // the extras are for its tests; pip doesn't mind if there are none
  constexpr auto dependencies =
      R"(python3 -c 'import tomllib; )"
      R"(print(*tomllib.load(open("pyproject.toml", "rb"))["project"]["dependencies"], sep="\n")')";
  // Not every project hides the notes that pip leaves beside its code.
  constexpr auto hideNotes = R"(find . -maxdepth 2 -name '*.egg-info' -exec sh -c 'echo "*" > "$0/.gitignore"' {} \;)";
  auto has = [&](const char* name) { return fileExists(folder / name); };
  bool isProject =
      files::read(folder / "pyproject.toml").value_or("").find("[project]") != std::string::npos && usesPip(folder);
  bool hasList = has("requirements.txt");
  if (!isProject && !hasList) return "";

  std::vector<std::string> steps;
  std::string install = "pip install ";
  auto python = pythonEnvironmentOf(folder);
  if (python.empty() || !fileExists(python / "bin/pip")) {
    // Debian allows no installation into the system's Python. Environments of versions before 3.13 have no .gitignore.
    steps = {"python3 -m venv .venv", "echo '*' > .venv/.gitignore"};
    install = ".venv/bin/pip install ";
  }
  if (hasList) steps.push_back(install + "-r requirements.txt");
  if (isProject) {
    steps.push_back(fmt::format("({0}{1} || {2} | {0}-r /dev/stdin)", install, itself, dependencies));
    steps.emplace_back(hideNotes);
  }
  return text::join(steps, " && ");
}

std::string commandIn(const fs::path& folder, bool mayWriteLists) {
  auto has = [&](const char* name) { return fileExists(folder / name); };
  if (has("package.json")) {
    const auto manager = detectNodePM(folder);
    return fmt::format("{} install{}", manager, manager == "npm" && !mayWriteLists ? " --no-save" : "");
  }
  if (has("go.mod")) return dirExists(folder / "vendor") ? "go mod vendor" : "go mod download";
  if (has("Cargo.toml")) return "cargo fetch";
  return pythonCommandIn(folder);
}

// Other tools than those of Node.js fetch what they need when they build.
std::string commandBelow(const fs::path& worktree, bool mayWriteLists) {
  constexpr std::array locks = {"package-lock.json", "pnpm-lock.yaml", "yarn.lock"};
  std::vector<std::string> lines;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(worktree, unreadable)) {
    const auto& folder = entry.path();
    auto has = [&](const char* name) { return fileExists(folder / name); };
    if (entry.is_symlink(unreadable) || !has("package.json") || std::ranges::none_of(locks, has)) continue;
    auto name = shellQuoted(folder.filename().native());
    lines.push_back(fmt::format("(cd {} && {})", name, commandIn(folder, mayWriteLists)));
  }
  std::ranges::sort(lines);
  return text::join(lines, " && ");
}

}  // namespace

bool leadsOut(const fs::path& worktree, const fs::path& below) {
  std::error_code unreadable;
  auto place = fs::weakly_canonical(worktree, unreadable) / below / "";
  return fs::weakly_canonical(worktree / below, unreadable) / "" != place.lexically_normal();
}

bool copyFolder(const Context& context, const Copy& checkout, const Copy& folder) {
  constexpr std::uintmax_t roomLeft = 1 << 30;
  std::vector<Copy> folders{checkout, folder}, files;
  for (std::size_t i = 1; i < folders.size(); ++i) {
    const auto [original, own] = folders[i];
    std::error_code failed;
    fs::recursive_directory_iterator entry(original, fs::directory_options::skip_permission_denied, failed);
    for (; entry != end(entry); entry.increment(failed)) {
      const auto& path = entry->path();
      fs::path place = own.native() + path.native().substr(original.native().size());
      auto name = path.filename();
      if (name == ".cache" || (name == ".git" && entry.depth() == 0)) {  // another project's repository
        entry.disable_recursion_pending();
      } else if (entry->is_symlink(failed)) {
        copyLink(path, place, folders, files);
      } else if (entry->is_regular_file(failed)) {
        files.push_back({path, std::move(place)});
      } else if (entry->is_directory(failed)) {
        fs::create_directory(place, failed);
      }
    }
  }
  std::atomic<std::size_t> next = 0;
  std::atomic<bool> isWhole = true;
  auto copyRest = [&](const Context& context) {
    for (std::size_t i; (i = next++) < files.size() && isWhole;) {
      bool hasRoom = i % 100 != 0 || files::freeDiskBytesAt(folder.own) > roomLeft;
      if (!hasRoom || context.ended() || !copyFile(files[i].original, files[i].own)) isWhole = false;
    }
  };
  Tasks beside(context);
  for (int i = 0; i < 3; ++i) (void)beside.start("copy packages", copyRest);  // fewer do, too
  copyRest(context);
  return beside.finish(context) && isWhole;
}

Result<std::vector<fs::path>> ignoredWorkIn(const Context& context, const fs::path& worktree) {
  const auto listed = listIgnored(context, worktree);
  TRY(successOf(listed));
  // Ignored hooks were put there by an installation.
  auto hooks = gitAnswer(context, worktree, {"config", "--get", "core.hooksPath"}).value_or("") + "/";
  auto ignored = listedNames(listed.output);
  std::erase_if(ignored, [&](std::string_view path) {
    return hooks.starts_with(path) || path.starts_with(hooks) || isPythonEnvironment(worktree / path) ||
           std::ranges::any_of(text::split(path, "/"), isMadeAgain);
  });
  return std::vector<fs::path>(ignored.begin(), ignored.end());
}

GitFiles gitFilesIn(const fs::path& folder) {
  GitFiles found;
  findGitFiles(folder, {}, found);
  return found;
}

fs::path projectIn(const Context& context, const fs::path& workspace, const fs::path& worktree) {
  std::error_code unreadable;
  auto part = fs::relative(workspace, checkoutOf(context, workspace), unreadable);
  if (unreadable || part.empty() || *part.begin() == "." || *part.begin() == "..") return worktree;
  return fs::is_directory(fs::symlink_status(worktree / part, unreadable)) ? worktree / part : worktree;
}

PackageFolders ignoredDepsOf(const Context& context, const fs::path& workspace) {
  PackageFolders users{checkoutOf(context, workspace), {}, {}, activePythonEnvironment()};
  std::error_code unreadable;
  const auto home = fs::weakly_canonical(product::homeFolder(), unreadable);
  if (isWithin(home, users.checkout)) return {};  // all but the dotfiles are keys and other projects
  const auto ignored = listIgnored(context, users.checkout).output;
  for (const fs::path path : listedNames(ignored)) {
    const auto folder = path.has_filename() ? path : path.parent_path();  // or a link to one
    bool isOfPackages =
        text::isOneOf(folder.filename().native(), dependencyFolders) || isPythonEnvironment(users.checkout / folder);
    if (isOfPackages && dirExists(users.checkout / folder)) users.folders.push_back(folder);
  }
  users.others = ignoredWorkIn(context, users.checkout).value_or(std::vector<fs::path>());
  return users;
}

std::vector<fs::path> copyIgnoredDeps(const Context& context, const PackageFolders& users, const fs::path& worktree) {
  if (users.checkout.empty()) return {};
  auto missing = copyOthers(context, users, worktree);
  for (const auto& folder : users.folders) {
    if (!copyPackages(context, users.checkout, worktree, folder)) missing.push_back(folder);
  }
  for (const auto& [part, python] : users.parts) {
    const auto own = worktree / part / ".venv";
    if (!dirExists(worktree / part) || isThere(own) || leadsOut(worktree, part)) continue;
    makePythonEnvironment({users.checkout, python}, {worktree, own});
  }
  const auto python = worktree / ".venv";  // where an agent may have put a link
  bool needsIt = !users.python.empty() && pythonEnvironmentOf(worktree).empty() && !isThere(python);
  if (needsIt && usesPip(worktree)) makePythonEnvironment({users.checkout, users.python}, {worktree, python});
  return missing;
}

bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base) {
  return manifestsDiffer(context, openFolder(context, source), baseRevision(context, source, base)).value_or(true);
}

InstallCommand installCommandFor(const Context& context, const fs::path& source, const fs::path& worktree,
                                 bool mayWriteLists) {
  auto project = projectIn(context, source, worktree);
  auto line = commandIn(project, mayWriteLists);
  if (!line.empty()) return {std::move(line), std::move(project)};
  line = commandIn(worktree, mayWriteLists);
  return {line.empty() ? commandBelow(worktree, mayWriteLists) : std::move(line), worktree};
}

ShellOutcome install(const Context& context, const InstallCommand& command) {
  const std::string_view line = command.line;
  const auto program = text::split(line.substr(line.starts_with('(')), " ").front();
  return runShellCommand(context, command.folder, fmt::format("command -v {} >/dev/null || exit 0\n{}", program, line));
}

bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base) {
  return manifestsDiffer(context, {worktree}, base + "...HEAD").value_or(false);
}

}  // namespace pelora::agents
