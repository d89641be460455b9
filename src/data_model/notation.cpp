/*
 * Parses the short notations from left to right. The helpers cut views off the front of the text,
 * and listOf() and entriesOf() go on until nothing is left; only listOf() makes strings of its
 * own.
 */
#include "data_model/notation.h"

#include <fmt/format.h>

#include <stdexcept>

#include "base/text.h"

namespace pelora::data_model {

namespace {

std::string_view takeUntil(std::string_view& text, std::string_view ends) {
  auto end = std::min(text.find_first_of(ends), text.size());
  auto taken = text.substr(0, end);
  // Drops the separator too; at the end of the text there is none, hence the limit.
  text.remove_prefix(std::min(end + 1, text.size()));
  return taken;
}

bool take(std::string_view& text, char next) {
  text = text::trim(text);
  if (!text.starts_with(next)) return false;
  text.remove_prefix(1);
  return true;
}

std::string_view takeWord(std::string_view& text) {
  text = text::trim(text);
  auto word = text.substr(0, text.find_first_of(" \n,"));
  text.remove_prefix(word.size());
  return word;
}

}  // namespace

std::vector<std::string> listOf(std::string_view notation) {
  std::vector<std::string> list;
  std::string start;  // what stands before the brace
  while (!notation.empty()) {
    auto before = notation;
    auto part = takeUntil(notation, "{,}");
    // takeUntil() has dropped the separator, so it is read from the earlier view. The end of the
    // text counts as a comma.
    char end = part.size() < before.size() ? before[part.size()] : ',';
    part = text::trim(part);
    if (end == '{') {
      start = part;
      continue;
    }
    // The part is empty where a comma follows a closing brace, as in "user.{view}, note.list".
    if (!part.empty()) list.push_back(start + std::string(part));
    if (end == '}') start.clear();
  }
  return list;
}

std::vector<Entry> entriesOf(std::string_view notation) {
  std::vector<Entry> entries;
  while (!text::isBlank(notation)) {
    auto& entry = entries.emplace_back();
    entry.name = takeWord(notation);
    for (std::size_t words = 0; !take(notation, ',') && !notation.empty();) {
      if (take(notation, '`')) {
        entry.text = takeUntil(notation, "`");
      } else if (words < entry.words.size()) {
        entry.words[words++] = takeWord(notation);
      } else {
        throw std::logic_error(fmt::format("comma missing in a table after {}", entry.name));
      }
    }
  }
  return entries;
}

}  // namespace pelora::data_model
