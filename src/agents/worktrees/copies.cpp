#include "agents/worktrees/copies.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>

#include <atomic>
#include <cstring>

#include "agents/access/project_python.h"
#include "agents/worktrees/python_environment.h"
#include "base/paths.h"
#include "base/tasks.h"

namespace pelora::agents {

namespace {

// Where the copy of `path` is; empty if it isn't copied.
fs::path placeOf(const std::vector<Copy>& copied, const fs::path& path) {
  fs::path place;
  for (const auto& [original, own] : copied) {
    const fs::path known = place.empty() ? path : place;
    if (!isWithin(known, original)) continue;
    place = known == original ? own : (own / known.lexically_relative(original)).lexically_normal();
  }
  return place;
}

// Whether a path before this was the beginning of another folder's name.
bool goesOn(std::string_view text) {
  const unsigned char next = text.empty() ? ' ' : text.front();
  return next >= 0x80 || std::isalnum(next) != 0 || std::string_view("-_.+~@").find(char(next)) != text.npos;
}

// False when the disk is full.
bool copyContent(int from, int to, std::size_t size, const std::vector<Copy>& places) {
  constexpr std::size_t longestText = 64 << 20;
  std::string text(size <= longestText ? size : 0, '\0');
  const auto length = text.empty() ? 0 : ::pread(from, text.data(), text.size(), 0);
  const auto& checkout = places.front().original.native();
  if (length == ssize_t(size) && ::memmem(text.data(), text.size(), checkout.data(), checkout.size())) {
    for (const auto& place : places) text = withOwnPaths(text, place);
    return files::writeAll(to, text).has_value();
  }
  if (::ioctl(to, FICLONE, from) == 0) return true;  // both share the content until one changes it
  ssize_t sent = 1;
  while (sent > 0) sent = ::sendfile(to, from, nullptr, 1 << 30);
  return sent == 0;
}

// False when the disk is full. The copy is as old as the original, so that nothing passes for just built.
bool copyFile(const Copy& file, const std::vector<Copy>& places) {
  Descriptor from(::open(file.original.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status {};
  if (!from || ::fstat(from.number(), &status) != 0) return true;  // the user can't use it either
  Descriptor to(::open(file.own.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, status.st_mode & 0777));
  if (!to) return errno == EEXIST;
  if (!copyContent(from.number(), to.number(), std::size_t(status.st_size), places)) {
    ::unlink(file.own.c_str());
    return false;
  }
  const timespec times[] = {status.st_atim, status.st_mtim};
  ::futimens(to.number(), times);
  return true;
}

// Links to packages of the same workspace lead to the worktree's own ones afterwards, so that tests run the agent's
// code. Other projects that links lead to are copied, too: they are added to `chosen`.
void copyLink(const fs::path& link, const fs::path& own, const std::vector<Copy>& places, std::vector<Copy>& chosen) {
  std::error_code failed;
  auto placeOfTarget = [&](const fs::path& target) {
    auto place = placeOf(places, target);
    return place.empty() ? placeOf(chosen, target) : place;
  };
  auto target = (link.parent_path() / fs::read_symlink(link, failed)).lexically_normal();
  auto place = placeOfTarget(target);
  if (place.empty()) {
    target = fs::canonical(link, failed);
    place = placeOfTarget(target);
  }
  if (!place.empty()) {
    fs::create_symlink(place.lexically_relative(own.parent_path()), own, failed);
  } else if (!failed) {
    chosen.push_back({target, own});
  }
}

}  // namespace

std::string withOwnPaths(std::string_view text, const Copy& copy) {
  const std::string_view from = copy.original.native(), to = copy.own.native();
  std::string moved;
  if (text.find('\0') != text.npos) return std::string(text);
  for (auto at = text.find(from); at != text.npos; at = text.find(from)) {
    moved.append(text.substr(0, at)).append(goesOn(text.substr(at + from.size())) ? from : to);
    text.remove_prefix(at + from.size());
  }
  return moved.append(text);
}

bool copyFiles(const Context& context, const std::vector<Copy>& places, std::vector<Copy> chosen) {
  constexpr std::uintmax_t roomLeft = 1 << 30;
  constexpr std::size_t few = 100;
  std::vector<Copy> files;
  std::error_code failed;
  for (std::size_t i = 0; i < chosen.size(); ++i) {
    const auto root = chosen[i].original;
    std::vector<std::pair<fs::directory_entry, fs::path>> found{{fs::directory_entry(root, failed), chosen[i].own}};
    while (!found.empty()) {
      const auto [entry, own] = std::move(found.back());
      found.pop_back();
      const auto& original = entry.path();
      if (entry.is_symlink(failed) && !dirExists(own)) {  // else a folder of packages that is a link itself
        copyLink(original, own, places, chosen);
      } else if (entry.is_regular_file(failed)) {
        files.push_back({original, own});
      } else if (entry.is_directory(failed) && isPythonEnvironment(original)) {
        makePythonEnvironment(places.front(), {original, own});
      } else if (entry.is_directory(failed)) {
        fs::create_directory(own, failed);
        for (fs::directory_iterator child(original, failed), end; child != end; child.increment(failed)) {
          const auto name = child->path().filename();
          // Another project's repository, or the way to that of another worktree.
          bool isRepository = name == ".git" && (original == root || !fs::is_directory(child->symlink_status(failed)));
          if (!isRepository && name != ".cache") found.emplace_back(*child, own / name);
        }
      }
    }
  }
  std::atomic<std::size_t> next = 0;
  std::atomic<bool> isWhole = true;
  auto copyRest = [&](const Context& context) {
    for (std::size_t i; (i = next++) < files.size() && isWhole;) {
      bool hasRoom = i % few != few - 1 || files::freeDiskBytesAt(files[i].own.parent_path()) > roomLeft;
      if (!hasRoom || context.ended() || !copyFile(files[i], places)) isWhole = false;
    }
  };
  Tasks beside(context);
  const std::size_t helpers = files.size() < few ? 0 : 3;
  for (std::size_t i = 0; i < helpers; ++i) (void)beside.start("copy packages", copyRest);  // fewer do, too
  copyRest(context);
  return beside.finish(context) && isWhole;
}

}  // namespace pelora::agents
