#include "data_model/notation.h"

#include "base/text.h"

namespace pelora::data_model {

namespace {

std::string_view takeUntil(std::string_view& text, std::string_view ends) {
  auto end = std::min(text.find_first_of(ends), text.size());
  auto taken = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return taken;
}

}  // namespace

std::vector<std::string> listOf(std::string_view notation) {
  std::vector<std::string> list;
  std::string start;  // what stands before the brace
  while (!notation.empty()) {
    auto before = notation;
    auto part = takeUntil(notation, "{,}");
    char end = part.size() < before.size() ? before[part.size()] : ',';
    part = text::trim(part);
    if (end == '{') {
      start = part;
      continue;
    }
    if (!part.empty()) list.push_back(start + std::string(part));
    if (end == '}') start.clear();
  }
  return list;
}

std::vector<Entry> entriesOf(std::string_view notation) {
  std::vector<Entry> entries;
  while (!notation.empty()) {
    auto rest = text::trim(takeUntil(notation, ";"));
    auto& entry = entries.emplace_back();
    entry.name = takeUntil(rest, " ");
    if (rest.starts_with('\'')) {
      rest.remove_prefix(1);
      entry.text = takeUntil(rest, "'");
      rest = text::trim(rest);
    }
    for (auto& word : entry.words) word = takeUntil(rest, " ");
  }
  return entries;
}

}  // namespace pelora::data_model
