#pragma once

#include <functional>
#include <string>

#include "base/context.h"

namespace pelora::agents {

// Notifies the service that a run waits for its user's answer while nobody watches it here, so that it can call them.
struct NeedsInputNotice {
  std::string url, token;
  std::string body;                // JSON
  std::function<bool()> attended;  // whether somebody watches

  struct Waits {
    Duration first = 25s, again = 600s;
  };

  // Sends the notice after each of these waits, until the question is `answered` or somebody watches.
  void watch(const Context& answered, const Waits& waits) const;
};

}  // namespace pelora::agents
