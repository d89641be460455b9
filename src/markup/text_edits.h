#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace pelora::markup {

// What to change in a source, all of it by its places there.
struct Edit {
  std::size_t offset, removed;
  std::string_view inserted;
};

inline std::string edited(std::string_view source, std::vector<Edit> edits) {
  auto place = [](const Edit& edit) { return std::pair(edit.offset, edit.removed); };  // what is put in comes first
  std::stable_sort(edits.begin(), edits.end(), [&](auto& a, auto& b) { return place(a) < place(b); });
  std::string result;
  std::size_t copied = 0;
  for (const auto& edit : edits) {
    result += source.substr(copied, edit.offset - copied);
    result += edit.inserted;
    copied = edit.offset + edit.removed;
  }
  return result += source.substr(copied);
}

}  // namespace pelora::markup
