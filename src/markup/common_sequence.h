#pragma once

#include <algorithm>
#include <utility>
#include <vector>

namespace pelora::markup {

// What two lists have in common in the same order, as pairs of places: as much as possible, by Myers' method. Beyond a
// thousand differences it is what was found so far.
template <class IsSame>
std::vector<std::pair<int, int>> commonSequence(int first, int second, IsSame isSame) {
  constexpr int most = 1000;
  int end = -1, endLead = 0, sameEnd = 0;
  while (first > 0 && second > 0 && isSame(first - 1, second - 1)) --first, --second, ++sameEnd;
  // How far one gets in the first list with so many differences, for each lead that it can have over the second.
  std::vector<std::vector<int>> reached;
  auto reach = [&](int differences, int lead) {
    bool isThere = differences >= 0 && std::abs(lead) <= differences;
    return isThere ? reached[std::size_t(differences)][std::size_t(lead + differences)] : -1;
  };
  auto stepTo = [&](int differences, int lead) {  // past one of the second list, or one of the first
    if (differences == 0) return 0;
    return std::max(reach(differences - 1, lead + 1), reach(differences - 1, lead - 1) + 1);
  };
  for (int differences = 0; end < 0; ++differences) {
    reached.emplace_back(std::size_t(2 * differences + 1), -1);
    for (int lead = -differences; lead <= differences; lead += 2) {
      int place = stepTo(differences, lead);
      while (place < first && place - lead < second && isSame(place, place - lead)) ++place;
      reached.back()[std::size_t(lead + differences)] = place;
      bool isInside = place <= first && place - lead <= second;
      bool isEnd = (place == first && place - lead == second) || differences >= most;
      if (isInside && isEnd && place > end) end = place, endLead = lead;
    }
  }
  std::vector<std::pair<int, int>> pairs;
  for (int differences = int(reached.size()) - 1, place = end, lead = endLead; differences >= 0; --differences) {
    for (int begin = stepTo(differences, lead); place > begin;) --place, pairs.emplace_back(place, place - lead);
    bool isOfSecond = place == reach(differences - 1, lead + 1);
    lead += isOfSecond ? 1 : -1;
    place -= isOfSecond ? 0 : 1;
  }
  std::reverse(pairs.begin(), pairs.end());
  for (int i = 0; i < sameEnd; ++i) pairs.emplace_back(first + i, second + i);
  return pairs;
}

}  // namespace pelora::markup
