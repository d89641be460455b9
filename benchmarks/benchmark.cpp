/*
 * Runs registered measurements one after another and prints their results as a table. Constructing
 * a Subject puts its name and function into a shared list, which must happen before main walks it.
 * Main runs the entries that match its arguments, each in a forked child, so a crash in one leaves
 * the rest to run. A failed child makes the exit status 1, while a missed goal is only marked in
 * its line.
 */
#include "benchmark.h"

#include <fmt/format.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace pelora::bench {

namespace {

struct Entry {
  std::string name;
  std::function<void()> measure;
};

// A static inside a function exists from its first use, so Subjects in other sources can register
// whatever the order of initialisation.
std::vector<Entry>& entries() {
  static std::vector<Entry> all;
  return all;
}

bool wanted(const std::string& name, int count, char** words) {
  return count == 0 ||
         std::any_of(words, words + count, [&](const char* word) { return name.find(word) != name.npos; });
}

// Needs at least one value. An even count gives the upper of the middle two: 3 for 4, 1, 3, 2.
double median(std::vector<double> values) {
  auto middle = values.begin() + values.size() / 2;
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// False when it failed to come to its end.
bool runApart(const std::function<void()>& measure) {
  pid_t child = ::fork();
  if (child == 0) {
    measure();
    std::fflush(stdout);
    std::_Exit(0);
  }
  int status = 0;
  return ::waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

}  // namespace

Subject::Subject(std::string name, std::function<void()> measure) {
  entries().push_back({std::move(name), std::move(measure)});
}

Pair alternate(const std::function<double()>& floor, const std::function<double()>& reached, int rounds) {
  std::vector<double> floors, results, ratios;
  for (int i = 0; i < rounds; ++i) {
    floors.push_back(floor());
    results.push_back(reached());
    ratios.push_back(results.back() / floors.back());
  }
  return {median(floors), median(results), median(ratios)};
}

void report(std::string_view what, std::string_view floor, std::string_view reached, std::string_view goal, bool met) {
  fmt::print("{:<46} {:>14} {:>14}   {} {}\n", what, floor, reached, goal, met ? "" : "- MISSED");
  std::fflush(stdout);
}

}  // namespace pelora::bench

// pelora_bench [words…]: measures the subjects whose name contains one of the words, or all.
int main(int count, char** arguments) {
  using namespace pelora::bench;
  fmt::print("{:<46} {:>14} {:>14}   {}\n", "", "floor", "reached", "goal");
  std::fflush(stdout);
  int failures = 0;
  for (const auto& [name, measure] : entries()) {
    if (wanted(name, count - 1, arguments + 1) && !runApart(measure)) {
      fmt::print("{}: failed\n", name);
      ++failures;
    }
  }
  return failures > 0;
}
