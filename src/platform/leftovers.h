#pragma once

#include <string>
#include <vector>

#include "base/context.h"

namespace pelora::platform {

// A program that an earlier run of this one may have left behind. What another user runs, or this
// one with another home folder, never counts.
struct Leftover {
  std::string path;                    // of the program's file, or of a folder above it
  std::string name;                    // of the file; empty: any
  std::vector<std::string> arguments;  // stand next to each other among its own, in this order
};

// [any] Asks all that are found to end, waits for them, and kills those that are still there after
// `grace`. Once the context has ended they are left to themselves.
void endLeftovers(const Context& context, const std::vector<Leftover>& leftovers, Duration grace = 5s);

}  // namespace pelora::platform
