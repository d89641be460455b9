#pragma once

#include <string>
#include <string_view>

#include "base/process.h"

namespace pelora::agents {

// Ends at once all processes that were started with this variable: "NAME=value". Agents put their commands into
// sessions of their own, where the end of the agent doesn't reach them.
void endProcessesWith(std::string_view variable);

// A variable of its own for a program, by which all that the program starts can be found.
class ProcessMark {
 public:
  ProcessMark();

  void putOn(Command& command) const;
  void endAll() const;

 private:
  const std::string value_;
};

}  // namespace pelora::agents
