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
  std::string folder;  // in the container; its commands work there
  std::vector<Mount> mounts;
  std::map<std::string, std::string> variables;  // everybody on this machine can read them
};

// A running container, in which the owner of its folder works: what a command makes there belongs to the same user as
// the rest. It is gone with its owner, also when this process is killed. Any thread may call.
class Container {
 public:
  static Result<std::unique_ptr<Container>> start(const Context& context, const ContainerEngine& engine,
                                                  const ContainerPlan& plan);
  ~Container();  // as stop()

  // Runs `words` in the container. Ending this command doesn't end them: only stop() does. The values of its variables
  // are seen by nobody else.
  struct Task {
    std::vector<std::string> words;
    std::map<std::string, std::string> variables = {};
    bool hasInput = false;
  };
  Command command(const Task& task) const;

  // The name under which its programs reach this machine, and the address that the name has there; empty when it isn't
  // told.
  const std::string& hostName() const { return hostName_; }
  std::string hostAddress(const Context& context) const;

  // Ends all that runs in it and removes it. Fails when it may still be there.
  Result<> stop();

 private:
  Container(const ContainerEngine& engine, const ContainerPlan& plan, TemporaryFolder mark);
  Result<> begin(const Context& context, const Command& caretaker);

  const TemporaryFolder mark_;  // by which removeLeftContainers() finds it
  const std::string program_, name_, folder_, hostName_;
  std::string user_;  // empty: the image's own
  Queue<bool> running_{1};
  OutputTail trouble_;
  std::unique_ptr<Child> caretaker_;
};

// Begins the names of temporary folders that are there for containers.
inline constexpr std::string_view containerFolderPrefix = "pelora-container-";

// Removes at once the containers that killed processes of this program have left, also those on their way out, and
// their folders.
void removeLeftContainers(const Context& context);

}  // namespace pelora::agents
