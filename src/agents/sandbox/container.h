#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "agents/sandbox/container_engine.h"
#include "base/output_tail.h"
#include "base/process.h"
#include "base/queue.h"

namespace pelora::agents {

// A file or folder of this machine within a container.
struct Mount {
  fs::path source;
  std::string target;
  bool readOnly = false;
};

struct ContainerPlan {
  std::string name;    // whatever bears it already is removed
  std::string owner;   // the bridge, by a name that it keeps
  std::string folder;  // in the container; its commands work there
  std::vector<Mount> mounts;
  std::map<std::string, std::string> variables;  // everybody on this machine can read them
};

// A running container. Commands work there as the user who owns its folder, so that what they make belongs to the same
// one as the rest. It is removed soon after this object, also when the process is killed. Any thread may call.
class Container {
 public:
  static Result<std::unique_ptr<Container>> start(const Context& context, const ContainerEngine& engine,
                                                  const ContainerPlan& plan);
  ~Container();

  // A command that runs `words` in the container. Ending the command doesn't end them: only stop() does. Other users of
  // this machine can't see the values of its variables.
  struct Task {
    std::vector<std::string> words;
    std::map<std::string, std::string> variables = {};
    bool hasInput = false;
  };
  Command command(const Task& task) const;

  // The name of this machine for programs in the container, and its address there; empty if that is unknown.
  const std::string& hostName() const { return hostName_; }
  std::string hostAddress(const Context& context) const;

  // False after it has ended by itself or was ended by the engine.
  bool isRunning(const Context& context) const;

  // Ends and removes the container. Fails when it may still be there, as with an engine that hangs. It is still removed
  // as soon as possible, and this can be called again.
  Result<> stop(Duration patience);

 private:
  Container(const ContainerEngine& engine, const ContainerPlan& plan);
  Result<> begin(const Context& context, const Command& caretaker);

  const std::string program_, name_, folder_, hostName_;
  std::string user_;  // empty: the image's own
  Queue<bool> running_{1};
  OutputTail trouble_;
  std::unique_ptr<Child> caretaker_;
};

// Removes containers that earlier processes of this bridge have left. Returns the names of those that can't be removed
// yet, and fails when the engine doesn't answer.
Result<std::vector<std::string>> removeLeftContainers(const Context& context, const std::string& engine,
                                                      const std::string& owner);

}  // namespace pelora::agents
