#include "agents/worktrees/python_environment.h"

#include <fcntl.h>

#include "base/files.h"
#include "base/process.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr auto settings = "pyvenv.cfg";
constexpr auto packagesOfUser = "00-checkout.pth";  // Python reads such files by name

struct Move {
  std::string from, to;

  // The path may be the beginning of another folder's name.
  std::string operator()(std::string_view text) const {
    std::string moved;
    for (auto at = text.find(from); at != text.npos; at = text.find(from)) {
      auto next = text.substr(at + from.size()).substr(0, 1);
      bool isWhole = next.empty() || next.find_first_of("/'\"\r\n:;,) ") != next.npos;
      moved.append(text.substr(0, at)).append(isWhole ? to : from);
      text.remove_prefix(at + from.size());
    }
    return moved.append(text);
  }
};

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
  constexpr std::size_t largest = 1 << 20;
  std::error_code failed;
  fs::create_directory(own, failed);
  for (fs::directory_iterator entry(original, failed), end; entry != end; entry.increment(failed)) {
    auto name = entry->path().filename();
    auto script = entry->is_symlink(failed) ? fail("a link") : files::read(entry->path(), largest);
    bool isText = script && script->find('\0') == script->npos;
    bool isPythons = isText && script->find(original / "python") != script->npos && !name.native().starts_with("conda");
    if (isPythons || (isText && text::lower(name.native()).starts_with("activate"))) {
      addFile(own / name, withInterpreter(move(*script), own), 0755);
    } else {
      fs::create_symlink(entry->path(), own / name, failed);
    }
    failed.clear();
  }
}

void addPackages(const Move& move, const fs::path& original, const fs::path& own) {
  std::error_code failed;
  fs::create_directories(own, failed);
  addFile(own / packagesOfUser, original.string() + "\n", 0644);
  for (fs::directory_iterator entry(original, failed), end; entry != end; entry.increment(failed)) {
    auto name = entry->path().filename().string();
    bool leadsToProjects = name.ends_with(".pth") || name.find("editable") != name.npos;  // each tool names them anew
    auto content = leadsToProjects && entry->is_regular_file(failed) ? files::read(entry->path()) : fail("no text");
    if (content) addFile(own / name, move(*content), 0644);
  }
}

}  // namespace

void makePythonEnvironment(const PythonProject& users, const PythonProject& worktrees) {
  const auto& [checkout, original] = users;
  const auto& [worktree, own] = worktrees;
  const Move toOwn{original.string(), own.string()}, toWorktree{checkout.string(), worktree.string()};
  std::error_code failed;
  fs::create_directories(own, failed);
  addFile(own / ".gitignore", "*\n", 0644);
  auto home = fmt::format("home = {}\n", (original / "bin").string());  // conda's have no such file
  addFile(own / settings, files::read(original / settings).value_or(home), 0644);
  addPrograms([&](auto& text) { return toWorktree(toOwn(text)); }, original / "bin", own / "bin");
  for (fs::directory_iterator entry(original / "lib", failed), end; entry != end; entry.increment(failed)) {
    auto packages = fs::path("lib") / entry->path().filename() / "site-packages";
    if (fs::is_directory(original / packages, failed)) addPackages(toWorktree, original / packages, own / packages);
  }
  if (fs::is_symlink(original / "lib64", failed)) fs::create_directory_symlink("lib", own / "lib64", failed);
}

fs::path activePythonEnvironment() {
  auto virtualenv = environmentVariable("VIRTUAL_ENV");
  return virtualenv.empty() ? environmentVariable("CONDA_PREFIX") : virtualenv;
}

}  // namespace pelora::agents
