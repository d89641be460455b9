#include "agents/worktrees/dependencies.h"

#include <array>
#include <set>

#include "agents/access/path_scope.h"
#include "agents/access/project_python.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// Folders of packages come however large they are, never reach a commit, and go when the run has ended. So does what
// Cargo and Maven build, but none of that comes along.
constexpr auto buildFolder = "target";
constexpr std::array packageFolders = {"node_modules", "vendor", "deps", "_opam",
                                       ".pixi",        ".venv",  "venv", buildFolder};
// What is built from the project's own code, and by which tools know that it is, doesn't come at all.
constexpr std::array builtFolders = {"build",         "dist",        "out",    "coverage", "__pycache__",
                                     ".pytest_cache", ".mypy_cache", ".cache", ".gradle",  ".next",
                                     ".ruff_cache",   ".tox",        ".turbo", ".direnv",  shellFolder};
constexpr auto builtNote = ".tsbuildinfo";

bool isOfPackages(const fs::path& path) {
  return std::ranges::any_of(path, [](const fs::path& part) { return text::isOneOf(part.native(), packageFolders); });
}
bool isBuilt(const fs::path& path) {
  return path.extension() == builtNote ||
         std::ranges::any_of(path, [](const fs::path& part) { return text::isOneOf(part.native(), builtFolders); });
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

// False when there is too little room.
bool copyPackages(const Context& context, const Copy& checkout, const fs::path& folder) {
  const auto original = checkout.original / folder, own = checkout.own / folder;
  bool isHalfMade = files::read(own / hidingFile).value_or("") == hidesHalfMade;
  if ((isThere(own) && !isHalfMade) || leadsOut(checkout.own, folder.parent_path())) return true;
  std::error_code failed;  // then the agent installs what it needs
  fs::remove_all(own, failed);
  fs::create_directories(own, failed);
  if (!files::replace(own / hidingFile, hidesHalfMade, 0644)) return false;
  // What an agent builds would take the place of what the user has built, and pass for it.
  bool isWhole = own.filename() == buildFolder || copyFiles(context, placesOf(checkout), {{original, own}});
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
  std::vector<std::string> secrets = {};
};
constexpr std::uintmax_t mostBytes = 500 << 20;  // of all parts

// What git ignores in the checkout besides packages.
struct Others {
  const fs::path& checkout;
  std::vector<Part> parts = {};     // of ignored folders each entry; the smallest first
  std::size_t filesLeft = 100'000;  // to look at

  explicit Others(const PackageFolders& users) : checkout(users.checkout) {
    for (const auto& path : users.others) addFrom(path);
    std::ranges::sort(parts, {}, &Part::bytes);
  }

 private:
  void addFrom(const fs::path& path) {
    constexpr std::size_t most = 10'000;
    std::error_code failed;
    const fs::directory_entry original(checkout / path, failed);
    if (original.is_symlink(failed) || !original.is_directory(failed) || isPythonEnvironment(original) ||
        isOtherWorktree(original))
      return add(path);
    std::vector<fs::path> names;
    fs::directory_iterator entry(original, failed), end;
    for (; entry != end && names.size() < most; entry.increment(failed)) names.push_back(entry->path().filename());
    if (entry != end) return parts.push_back({path.parent_path(), mostBytes + 1});  // without its "/"
    for (const auto& name : names) add(path / name);
  }

  // Counts all that a copy would have, also behind links that lead out of the checkout. A folder elsewhere that the
  // part itself links to doesn't come, such as what Bazel has built, or a disk of data.
  void add(const fs::path& path) {
    Part part{path};
    if (isOfPackages(path)) return parts.push_back(std::move(part));  // as Rush has them in "common/temp"
    std::vector<fs::path> found{checkout / path};
    std::error_code failed;
    bool isElsewhere = fs::is_symlink(found.front(), failed) && dirExists(found.front()) &&
                       !isWithin(fs::canonical(found.front(), failed), checkout);
    if (isElsewhere) part.bytes = mostBytes + 1;
    if (looksSecret(path.string())) part.secrets.push_back("/" + path.string());
    for (std::size_t i = 0; i < found.size() && part.bytes <= mostBytes; ++i) {
      const fs::directory_entry entry(fs::path(found[i]), failed);
      const auto below = entry.path().lexically_relative(checkout);
      if (entry.is_symlink(failed)) {
        auto target = fs::canonical(entry, failed);
        if (!failed && !isWithin(target, checkout)) found.push_back(std::move(target));
      } else if (entry.is_regular_file(failed)) {
        part.bytes += entry.file_size(failed);
        bool isBelow = i > 0 && *below.begin() != "..";  // rather than behind a link
        if (isBelow && looksSecret(below.string())) part.secrets.push_back("/" + below.string());
      } else if (entry.is_directory(failed) && !isPythonEnvironment(entry) && !isOtherWorktree(entry)) {
        fs::directory_iterator child(entry, failed), end;
        for (; child != end && filesLeft > 0; child.increment(failed), --filesLeft) found.push_back(child->path());
        if (child != end) part.bytes = mostBytes + 1;
      }
    }
    parts.push_back(std::move(part));
  }
};

// Copies files such as ".env" or "data/sample.csv", without which many projects don't run. Returns what is too large.
std::vector<fs::path> copyOthers(const Context& context, const PackageFolders& users, const fs::path& worktree) {
  const Others others(users);
  const auto places = placesOf({users.checkout, worktree});
  std::vector<fs::path> fitting, missing;
  std::vector<std::string> secrets;
  std::uintmax_t bytes = 0;
  for (const auto& part : others.parts) {
    bytes += part.bytes;
    if (!isThere(worktree / part.path)) (bytes <= mostBytes ? fitting : missing).push_back(part.path);
  }
  // The worktree's branch may ignore fewer files, and would commit the others.
  const auto ignored = ignoredAmong(context, worktree, fitting);
  // Folders get their names when they are whole: git ignores all beside them.
  auto draftOf = [&](const fs::path& original) {
    const auto own = worktree / original.lexically_relative(users.checkout);
    return dirExists(original) ? own.parent_path() / (std::string(Draft::prefix) += own.filename()) : own;
  };
  std::error_code failed;
  for (const auto& part : others.parts) {
    const auto& path = part.path;
    if (!ignored.contains(path) || leadsOut(worktree, path.parent_path())) continue;
    const Copy copy{users.checkout / path, draftOf(users.checkout / path)};
    fs::remove_all(copy.own, failed);
    fs::create_directories(worktree / path.parent_path(), failed);
    secrets.insert(secrets.end(), part.secrets.begin(), part.secrets.end());
    if (copyFiles(context, places, {copy})) {  // each by itself: links between drafts would lead nowhere afterwards
      noteCopies(copy.own);
      fs::rename(copy.own, worktree / path, failed);
    } else {
      fs::remove_all(copy.own, failed);
      missing.push_back(path);
    }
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

// The folders in a project that are projects of their own, by name. Other tools than those of Node.js fetch what they
// need when they build. A new one may have no lock file yet, as the parts of a larger project of Node.js have none.
std::vector<fs::path> projectsBelow(const fs::path& project, const fs::path& original) {
  constexpr std::array locks = {"package-lock.json", "pnpm-lock.yaml", "yarn.lock"};
  constexpr auto list = "package.json";
  const bool mayBeParts = fileExists(project / list);
  std::vector<fs::path> found;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(project, unreadable)) {
    const auto& folder = entry.path();
    if (entry.is_symlink(unreadable) || !fileExists(folder / list)) continue;
    auto listIn = [&](const fs::path& place) { return files::read(place / folder.filename() / list).value_or(""); };
    bool hasLock = std::ranges::any_of(locks, [&](const char* name) { return fileExists(folder / name); });
    if (hasLock || (!mayBeParts && listIn(project) != listIn(original))) found.push_back(folder.filename());
  }
  std::ranges::sort(found);
  return found;
}

}  // namespace

bool leadsOut(const fs::path& worktree, const fs::path& below) {
  std::error_code unreadable;
  auto place = fs::weakly_canonical(worktree, unreadable) / below / "";
  return fs::weakly_canonical(worktree / below, unreadable) / "" != place.lexically_normal();
}

Result<std::vector<fs::path>> ignoredWorkIn(const Context& context, const fs::path& worktree) {
  const auto listed = listIgnored(context, worktree);
  TRY(successOf(listed));
  // Ignored hooks were put there by an installation.
  auto hooks = gitAnswer(context, worktree, {"config", "--get", "core.hooksPath"}).value_or("") + "/";
  auto ignored = listedNames(listed.output);
  std::erase_if(ignored, [&](std::string_view path) {
    return hooks.starts_with(path) || path.starts_with(hooks) || isPythonEnvironment(worktree / path) ||
           isOfPackages(path) || isBuilt(path);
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

PackageFolders ignoredDepsOf(const Context& context, const fs::path& workspace, const fs::path& activePython) {
  PackageFolders users{checkoutOf(context, workspace), {}, {}};
  std::error_code unreadable;
  const auto home = fs::weakly_canonical(product::homeFolder(), unreadable);
  if (isWithin(home, users.checkout)) return {};  // all but the dotfiles are keys and other projects
  const auto ignored = listIgnored(context, users.checkout).output;
  for (const fs::path path : listedNames(ignored)) {
    const auto folder = path.has_filename() ? path : path.parent_path();  // or a link to one
    bool isWanted =
        isPythonEnvironment(users.checkout / folder) || (isOfPackages(folder) && !isBuilt(folder.filename()));
    if (isWanted && dirExists(users.checkout / folder)) users.folders.push_back(folder);
  }
  bool needsIt = !activePython.empty() && pythonEnvironmentOf(users.checkout).empty() && usesPip(users.checkout);
  if (needsIt) users.environments.push_back({activePython, ""});
  users.others = ignoredWorkIn(context, users.checkout).value_or(std::vector<fs::path>());
  return users;
}

std::vector<fs::path> copyIgnoredDeps(const Context& context, const PackageFolders& users, const fs::path& worktree) {
  if (users.checkout.empty()) return {};
  auto missing = copyOthers(context, users, worktree);
  for (const auto& folder : users.folders) {
    if (!copyPackages(context, {users.checkout, worktree}, folder)) missing.push_back(folder);
  }
  for (const auto& [python, part] : users.environments) {
    const auto own = worktree / part / ".venv";  // where an agent may have put a link
    if (!dirExists(own.parent_path()) || isThere(own) || leadsOut(worktree, part)) continue;
    makePythonEnvironment(placesOf({users.checkout, worktree}), {python, own});
  }
  return missing;
}

bool dependencyManifestsDifferFromBase(const Context& context, const fs::path& source, const std::string& base) {
  return manifestsDiffer(context, openFolder(context, source), baseRevision(context, source, base)).value_or(true);
}

InstallCommand installCommandFor(const Context& context, const fs::path& source, const fs::path& worktree,
                                 bool mayWriteLists) {
  InstallCommand all;
  auto add = [&](std::string_view line, const std::string& way) {
    if (line.empty()) return;
    const auto joint = all.line.empty() ? "" : " && ";
    const auto program = text::split(line.substr(line.starts_with('(')), " ").front();
    all.line += fmt::format("{}{}", joint, way.empty() ? std::string(line) : fmt::format("({}{})", way, line));
    all.script += fmt::format("{}(command -v {} >/dev/null || exit 0; {}{})", joint, program, way, line);
  };
  const auto checkout = checkoutOf(context, source), project = projectIn(context, source, worktree);
  for (const auto& folder : {project, worktree}) {
    if (!all.line.empty()) break;
    all.folder = folder;
    add(commandIn(folder, mayWriteLists), "");
    for (const auto& name : projectsBelow(folder, checkout / folder.lexically_relative(worktree)))
      add(commandIn(folder / name, mayWriteLists), fmt::format("cd {} && ", shellQuoted(name.native())));
  }
  return all;
}

ShellOutcome install(const Context& context, const InstallCommand& command) {
  return runShellCommand(context, command.folder, command.script);
}

bool manifestChangedOnBranch(const Context& context, const fs::path& worktree, const std::string& base) {
  return manifestsDiffer(context, {worktree}, base + "...HEAD").value_or(false);
}

}  // namespace pelora::agents
