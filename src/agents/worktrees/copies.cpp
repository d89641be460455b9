#include "agents/worktrees/copies.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <atomic>
#include <cstring>

#include "agents/access/project_python.h"
#include "agents/worktrees/python_environment.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "base/tasks.h"

namespace pelora::agents {

namespace {

constexpr auto copiedAs = "user.pelora.copied";  // an attribute of copies: the time of their last change

// Where the copy of `path` is; empty if it isn't copied.
fs::path placeOf(const std::vector<Copy>& copied, const fs::path& path) {
  for (const auto& [original, own] : copied) {
    if (path == original) return own;
    if (isWithin(path, original)) return (own / path.lexically_relative(original)).lexically_normal();
  }
  return {};
}

// Whether a path before this was the beginning of another folder's name.
bool goesOn(std::string_view text) {
  const unsigned char next = text.empty() ? ' ' : text.front();
  return next >= 0x80 || std::isalnum(next) != 0 || std::string_view("-_.+~@").find(char(next)) != text.npos;
}

bool isText(std::string_view content) {
  constexpr std::string_view others("\0\1\2\3\4\5\6", 7);  // also in notes of Ruby, which count the letters of a path
  return content.find_first_of(others) == content.npos;
}

// False when the disk is full.
bool copyContent(int from, int to, std::size_t size, const std::vector<Copy>& places) {
  constexpr std::size_t longestText = 64 << 20, beginning = 4 << 10;
  std::string text(std::min(size, beginning), '\0');
  auto read = [&] { return ::pread(from, text.data(), text.size(), 0) == ssize_t(text.size()); };
  bool isRead = read() && isText(text) && size <= longestText;
  if (isRead && text.size() < size) {
    text.resize(size);
    isRead = read();
  }
  bool isNamed = std::ranges::any_of(places, [&](const Copy& place) {
    const auto& checkout = place.original.native();
    return ::memmem(text.data(), text.size(), checkout.data(), checkout.size()) != nullptr;
  });
  if (isRead && isNamed) return files::writeAll(to, withOwnPaths(text, places)).has_value();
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

std::vector<Copy> placesOf(const Copy& checkout) {
  std::vector<Copy> places{checkout};
  std::error_code failed;
  auto addName = [&](const fs::path& name, const fs::path& folder) {
    if (!isWithin(checkout.original, folder)) return;
    const auto whole = (name / checkout.original.lexically_relative(folder) / "").lexically_normal().parent_path();
    if (whole != checkout.original) places.push_back({whole, checkout.own});
  };
  const auto home = product::homeFolder();
  addName(home, fs::weakly_canonical(home, failed));
  for (const auto& entry : fs::directory_iterator(home, failed)) {
    // Only the link is read: it may lead to a server that doesn't answer.
    if (entry.is_symlink(failed)) addName(entry.path(), (home / fs::read_symlink(entry, failed)).lexically_normal());
  }
  return places;
}

std::string withOwnPaths(std::string text, const std::vector<Copy>& places) {
  if (!isText(text)) return text;
  for (const auto& place : places) {
    const std::string_view from = place.original.native(), to = place.own.native();
    std::string moved;
    std::string_view rest = text;
    for (auto at = rest.find(from); at != rest.npos; at = rest.find(from)) {
      moved.append(rest.substr(0, at)).append(goesOn(rest.substr(at + from.size())) ? from : to);
      rest.remove_prefix(at + from.size());
    }
    text = moved.append(rest);
  }
  return text;
}

bool isOtherWorktree(const fs::path& folder) {
  return files::read(folder / ".git").value_or("").find("/worktrees/") != std::string::npos;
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
      } else if (entry.is_socket(failed)) {  // only there does the server answer
        fs::create_symlink(original, own, failed);
      } else if (entry.is_directory(failed) && isPythonEnvironment(original)) {
        makePythonEnvironment(places, {original, own});
      } else if (entry.is_directory(failed) && !isOtherWorktree(original)) {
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

void noteCopies(const fs::path& own) {
  auto note = [](const fs::path& file) {
    struct stat status {};
    if (::lstat(file.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return;
    ::setxattr(file.c_str(), copiedAs, &status.st_mtim, sizeof status.st_mtim, 0);
  };
  note(own);
  std::error_code failed;
  for (fs::recursive_directory_iterator entry(own, failed), end; entry != end; entry.increment(failed)) note(*entry);
}

bool isUnchangedCopy(const fs::path& file) {
  struct stat now {};
  timespec copied{};
  return ::stat(file.c_str(), &now) == 0 &&
         ::getxattr(file.c_str(), copiedAs, &copied, sizeof copied) == sizeof copied &&
         copied.tv_sec == now.st_mtim.tv_sec && copied.tv_nsec == now.st_mtim.tv_nsec;
}

}  // namespace pelora::agents
