#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string_view>
#include <vector>

// Measurements, each beside its physical floor: the least that the machine has to do for the same
// result. Both are taken in the same run, because what else a machine does changes from hour to hour.
namespace pelora::bench {

template <class Work>
double secondsOf(Work work) {
  auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

struct Pair {
  double floor, reached;
  double ratio;  // reached / floor
};

inline double median(std::vector<double> values) {
  auto middle = values.begin() + values.size() / 2;
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// Measures both in turn, several times over, and gives the median of each and of their ratios.
template <class Floor, class Reached>
Pair alternate(Floor measureFloor, Reached measureReached, int rounds = 15) {
  std::vector<double> floors, results, ratios;
  for (int i = 0; i < rounds; ++i) {
    floors.push_back(measureFloor());
    results.push_back(measureReached());
    ratios.push_back(results.back() / floors.back());
  }
  return {median(floors), median(results), median(ratios)};
}

// Prints one line: `goal` says what is wanted, `met` whether it came true.
inline void report(std::string_view what, std::string_view floor, std::string_view reached, std::string_view goal,
                   bool met) {
  fmt::print("{:<44} floor {:>10}   reached {:>10}   {}{}\n", what, floor, reached, goal, met ? "" : ": MISSED");
  std::fflush(stdout);
}

}  // namespace pelora::bench
