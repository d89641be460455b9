#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/tasks.h"

namespace pelora::platform::posix {

// A later start of the program, as it is sent to the instance that runs already.
struct Start {
  std::vector<std::string> arguments;
  std::string activation;  // lets the desktop see that the user asked for the window

  void members(auto&& json) {
    json("arguments", arguments);
    json("activation", activation);
  }
};

// The one instance of the program that runs on a data folder. What proves it is a socket that it
// listens on; a socket of a program that has died refuses, and the next start takes its place.
class FirstInstance {
 public:
  // Gets later starts, on a thread of the instance's own. `taken` lets the other program end. As
  // long as nobody calls it that program waits, and takes over when this one ends first.
  using Handler = std::function<void(Start start, std::function<void()> taken)>;

  // Null when the program runs already and has taken this start. One that runs on another screen, where the user may
  // not see it, ends first if `mayMoveHere` says so.
  static Result<std::unique_ptr<FirstInstance>> claim(const fs::path& folder, const Start& start, Handler onStart,
                                                      const std::function<bool()>& mayMoveHere);

 private:
  FirstInstance(Descriptor listener, Handler onStart);
  void listen(const Context& context);
  Result<> receive(const Context& context, Descriptor connection);

  const Descriptor listener_;
  const Handler onStart_;
  std::vector<std::shared_ptr<Descriptor>> waiting_;
  Tasks tasks_;
};

}  // namespace pelora::platform::posix
