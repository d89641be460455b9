#pragma once

#include <functional>
#include <string>

#include "base/context.h"

namespace pelora::agents {

// Tells the service that a run waits for its user while nobody watches it here, so that it can call them.
struct NeedsInputNotice {
  std::string url, token;
  std::string body;                // JSON
  std::function<bool()> attended;  // whether somebody watches

  struct Waits {
    Duration first = 25s, again = 600s;
  };

  // Waits, and tells twice at most, until the question is `answered`. Who watches at the first look knows.
  void watch(const Context& answered, const Waits& waits) const;
};

}  // namespace pelora::agents
