#include "agents/worktrees/python_environment.h"

#include <fcntl.h>

#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr auto settings = "pyvenv.cfg";
constexpr auto packagesOfUser = "00-checkout.pth";  // Python reads such files by name
constexpr std::size_t largestText = 1 << 20;

void addFile(const fs::path& file, std::string_view content, mode_t mode) {
  Descriptor made(::open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (made) (void)files::writeAll(made.number(), content);  // else that program is missing
}

// A "#!" line can't hold a long path or one with spaces, so the shell starts Python. To Python, that line is a string.
std::string withInterpreter(std::string script, const fs::path& programs) {
  if (!script.starts_with("#!" + programs.string())) return script;
  auto end = std::min(script.find('\n'), script.size());
  auto line = fmt::format("#!/bin/sh\n'''exec' \"{}\" \"$0\" \"$@\"\n' '''", text::trim(script.substr(2, end - 2)));
  return script.replace(0, end, line);
}

// Others than Python's find their own files beside them, and conda its environments beside its interpreter.
void addPrograms(const auto& move, const fs::path& original, const fs::path& own) {
  std::error_code failed;
  fs::create_directory(own, failed);
  for (fs::directory_iterator entry(original, failed), end; entry != end; entry.increment(failed)) {
    auto name = entry->path().filename();
    auto script = entry->is_symlink(failed) ? fail("a link") : files::read(entry->path(), largestText);
    bool isText = script && script->find('\0') == script->npos;
    const auto moved = isText ? move(*script) : "";
    bool isPythons = moved.find(own / "python") != moved.npos && !name.native().starts_with("conda");
    if (isPythons || (isText && text::lower(name.native()).starts_with("activate"))) {
      addFile(own / name, withInterpreter(moved, own), 0755);
    } else {
      fs::create_symlink(entry->path(), own / name, failed);
    }
    failed.clear();
  }
}

// Whether some of them lead to the project.
bool addPackages(const std::vector<Copy>& places, const fs::path& original, const fs::path& own) {
  const auto& checkout = places.front();
  bool leadToProject = false;
  std::error_code failed;
  fs::create_directories(own, failed);
  addFile(own / packagesOfUser, original.string() + "\n", 0644);
  for (fs::directory_iterator entry(original, failed), end; entry != end; entry.increment(failed)) {
    auto content = entry->is_regular_file(failed) ? files::read(entry->path(), largestText) : fail("no text");
    auto moved = withOwnPaths(content.value_or(""), places);  // each tool has its own way to lead to a project
    bool isNeeded = content && (moved != *content || entry->path().extension() == ".pth");
    if (isNeeded) addFile(own / entry->path().filename(), moved, 0644);
    leadToProject |= content && moved != *content;
    const auto target = entry->is_symlink(failed) ? fs::canonical(entry->path(), failed) : fs::path();
    if (!isWithin(target, checkout.original)) continue;
    fs::create_symlink(checkout.own / target.lexically_relative(checkout.original), own / entry->path().filename(),
                       failed);
    leadToProject = true;
  }
  return leadToProject;
}

}  // namespace

void makePythonEnvironment(const std::vector<Copy>& places, const Copy& environment) {
  const auto& [original, own] = environment;
  auto all = places;
  all.push_back(environment);
  auto move = [&](std::string script) { return withOwnPaths(std::move(script), all); };
  std::error_code failed;
  fs::create_directories(own, failed);
  addFile(own / ".gitignore", "*\n", 0644);
  auto home = fmt::format("home = {}\n", (original / "bin").string());  // conda's have no such file
  addFile(own / settings, files::read(original / settings).value_or(home), 0644);
  addPrograms(move, original / "bin", own / "bin");
  (void)makePythonPackages(places, environment);
  if (fs::is_symlink(original / "lib64", failed)) fs::create_directory_symlink("lib", own / "lib64", failed);
}

bool makePythonPackages(const std::vector<Copy>& places, const Copy& python) {
  bool leadToProject = false;
  std::error_code failed;
  for (fs::directory_iterator entry(python.original / "lib", failed), end; entry != end; entry.increment(failed)) {
    const auto packages = fs::path("lib") / entry->path().filename() / "site-packages";
    if (!fs::is_directory(python.original / packages, failed)) continue;
    leadToProject |= addPackages(places, python.original / packages, python.own / packages);
  }
  return leadToProject;
}

fs::path activePythonEnvironment() {
  auto virtualenv = environmentVariable("VIRTUAL_ENV");
  return virtualenv.empty() ? environmentVariable("CONDA_PREFIX") : virtualenv;
}

}  // namespace pelora::agents
