#pragma once

#include <string>
#include <string_view>

#include "base/process.h"

namespace pelora {

// Ends all processes that were started with this variable: "NAME=value". They are killed when they haven't ended within
// `patience`. Agents put their commands into sessions of their own, where the end of the agent doesn't reach them.
void endProcessesWith(std::string_view variable, Duration patience = 1s);

// Ends what has outlived a killed process of this program that had started it.
void endLeftProcesses();

// For as long as this is kept, all programs with a ProcessMark of this process end when it is killed. The time of that
// is the time of the file `note`, unless there is one already.
Result<std::unique_ptr<Child>> guardAgainstKill(const fs::path& note);

// A variable of its own for a program, by which all that the program starts can be found.
class ProcessMark {
 public:
  ProcessMark();

  void putOn(Command& command) const;
  std::pair<std::string, std::string> variable() const;  // its name and value, for whoever else starts the program
  void endAll() const;
  // Those that don't belong to `program` any more, such as commands in the background whose shell has ended.
  void endLeftBy(pid_t program) const;

 private:
  const std::string value_;
};

}  // namespace pelora
