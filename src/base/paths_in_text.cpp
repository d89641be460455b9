#include "base/paths_in_text.h"

#include <limits.h>

#include <algorithm>
#include <optional>

#include "base/paths.h"
#include "base/product_settings.h"
#include "base/text.h"

namespace pelora {

namespace {

const std::string& home() {
  static const auto folder = product::homeFolder().string();
  return folder;
}

bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool isInWord(char c) { return isLetter(c) || c == '_' || (c >= '0' && c <= '9'); }
bool isOpener(char c) { return beforePaths.find(c) != beforePaths.npos; }

// Whether a path may follow, and how much of the text tells so beside an opener: "-I/home/ann", "file:///home/ann",
// "[a](</home/ann/My App/a>)". None for "src/a" and "https://host/a".
std::optional<std::size_t> sizeOfLead(std::string_view before) {
  if (before.empty() || isOpener(before.back())) return 0;
  if (before.ends_with("://")) return 3;
  if (before.ends_with("(<")) return 2;
  auto size = before.size();
  bool isOption = size > 1 && before[size - 2] == '-' && isLetter(before.back());
  return isOption && (size == 2 || isOpener(before[size - 3])) ? std::optional<std::size_t>(2) : std::nullopt;
}

bool beginsPath(std::string_view text, std::size_t at) {
  return text[at] == '/' && !text.substr(at + 1).starts_with('/') && sizeOfLead(text.substr(0, at));
}

bool beginsDrive(std::string_view text, std::size_t at) {
  auto behind = text.substr(at + 1);
  bool isWithinWord = at > 0 && isInWord(text[at - 1]);
  return isLetter(text[at]) && (behind.starts_with(":/") || behind.starts_with(":\\")) && !isWithinWord;
}

// What a text and a folder's name have behind their common beginning. The text may have "\ " or "%20" for " ".
struct Difference {
  std::string_view text, name;
};

Difference compare(std::string_view text, std::string_view name) {
  for (; !text.empty() && !name.empty(); name.remove_prefix(1)) {
    bool isEscaped = text.size() > 1 && text[0] == '\\' && text[1] == name[0];
    bool isCode = text.size() > 2 && text[0] == '%' &&
                  text::hexDigit(text[1]) * 16 + text::hexDigit(text[2]) == static_cast<unsigned char>(name[0]);
    if (text == "\\" || text == "%" || (text[0] == '%' && text.size() == 2)) return {{}, name};  // half of one
    if (text[0] != name[0] && !isEscaped && !isCode) break;
    text.remove_prefix(text[0] == name[0] ? 1 : isEscaped ? 2 : 3);
  }
  return {text, name};
}

constexpr std::string_view neverInNames = "\t\n\f\r\"`<>";

// Where a path ends by its text alone, from `end` on: also where the next one begins, as in "[/a/b](/a/b)".
std::size_t endOfPath(std::string_view text, std::size_t end) {
  constexpr std::string_view ends = " \t\n\f\r\"'`<>";
  for (; end < text.size() && ends.find(text[end]) == ends.npos; ++end) {
    auto rest = text.substr(end);
    if (rest.starts_with("(</") || (isOpener(rest[0]) && rest.size() > 1 && beginsPath(text, end + 1))) break;
  }
  return end;
}

// "/home/ann/My Projects/notes": looks on the disk whether a path goes on behind the blank or apostrophe at `size`.
std::size_t sizeOnDisk(std::string_view text, std::size_t size) {
  text = text.substr(0, size + PATH_MAX);
  text = text.substr(0, text.find_first_of(neverInNames, size));
  if (text.find_first_of(" '", size) != size) return size;
  for (auto end = size; end < text.size() && end - size <= NAME_MAX;) {
    end = std::min(text.find_first_of(" '/", end + 1), text.size());
    auto name = text::replaceAll(std::string(text.substr(0, end)), "\\", "");
    bool isFolder = text.substr(end).starts_with('/');
    if (isThere(name) || (!isFolder && isThere(name.substr(0, name.find_last_not_of(".,;:!?)]}") + 1)))) {
      size = end;
    } else if (isFolder) {
      break;
    }
  }
  return size;
}

struct Path {
  std::size_t size = 0;        // in the text
  std::string_view folder;     // the longest of the known ones in which it lies
  std::size_t folderSize = 0;  // in the text
};

// The one that begins with the text.
Path firstPath(std::string_view text, const Folders& folders) {
  Path path;
  auto consider = [&](std::string_view folder) {
    auto [rest, missing] = compare(text, folder);
    auto size = text.size() - rest.size();
    if (missing.empty() && size > path.folderSize) path = {.folder = folder, .folderSize = size};
  };
  for (const auto& folder : folders) consider(folder);
  consider(home());

  bool hasDrive = text[0] != '/', isElsewhere = path.folder.empty() || path.folder == home();
  path.size = endOfPath(text, std::max<std::size_t>(path.folderSize, hasDrive ? 3 : 1));
  if (hasDrive) return path;
  if (isElsewhere && path.size > 1) path.size = endOfPath(text, sizeOnDisk(text, path.size));
  while (text[path.size - 1] == '\\') --path.size;  // it belongs to the quote behind it
  return path;
}

}  // namespace

std::string replacePaths(std::string_view text, const Folders& folders,
                         const std::function<std::string(std::string_view path)>& show) {
  std::string replaced;
  for (std::size_t i = 0; i < text.size(); ++i) {
    std::size_t root = beginsPath(text, i) ? 1 : beginsDrive(text, i) ? 3 : 0;
    auto path = root == 0 ? Path() : firstPath(text.substr(i), folders);
    if (path.size <= root) {
      replaced += text[i];
    } else {
      replaced += show(std::string(path.folder).append(text.substr(i + path.folderSize, path.size - path.folderSize)));
      i += path.size - 1;
    }
  }
  return replaced;
}

std::size_t sizeOfName(std::string_view path) {
  return isThere(path) ? path.size() : path.find_last_not_of(".,;:!?)]}") + 1;
}

bool isInHome(std::string_view path) {
  if (home().size() < 2 || !path.starts_with(home())) return false;
  path.remove_prefix(home().size());
  return path.empty() || !isInWord(path[0]);
}

std::size_t unfinishedPath(std::string_view text, const Folders& folders) {
  auto lastEnd = text.size();
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (!beginsPath(text, i)) continue;
    auto rest = text.substr(i);
    auto start = lastEnd + 1 == i ? lastEnd : i - *sizeOfLead(text.substr(0, i));  // with what ends the one before
    auto mayLeadTo = [&](const auto& folder) { return compare(rest, folder).text.empty(); };
    if (mayLeadTo(home()) || std::any_of(folders.begin(), folders.end(), mayLeadTo)) return start;
    auto path = firstPath(rest, folders);
    bool mayGoOn = path.folder == home() && rest.size() - path.size <= NAME_MAX &&
                   rest.find_first_of(neverInNames, path.size) == rest.npos;
    if (mayGoOn || rest.find_first_not_of('\\', path.size) == rest.npos) return start;
    lastEnd = i + path.size;
    i = lastEnd - 1;
  }
  return text.size() - sizeOfLead(text).value_or(0);
}

}  // namespace pelora
