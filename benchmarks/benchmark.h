#pragma once

#include <functional>
#include <string>
#include <string_view>

// Measurements, each beside its physical floor: the least that the machine has to do for the same
// result. Both are taken in the same run, because what else a machine does changes from hour to hour.
namespace pelora::bench {

// Something to measure. Defined once, in the source that bears its name:
//   const Subject subject("search", [] { ... report(...); });
// It runs in a process of its own, where no thread has started yet.
struct Subject {
  Subject(std::string name, std::function<void()> measure);
};

struct Pair {
  double floor, reached;
  double ratio;  // reached / floor
};

// Measures both in turn, several times over, and gives the median of each and of their ratios.
Pair alternate(const std::function<double()>& floor, const std::function<double()>& reached, int rounds = 15);

// Prints one line. `goal` says what is wanted, `met` whether it came true.
void report(std::string_view what, std::string_view floor, std::string_view reached, std::string_view goal, bool met);

}  // namespace pelora::bench
