#pragma once

#include <functional>
#include <memory>

#include "agents/cli/agent_executables.h"
#include "base/queue.h"
#include "base/stray_processes.h"
#include "base/tasks.h"

namespace pelora::agents {

// The one OpenCode server that all turns of that agent share. It starts with the first call, and anew when it has
// died or gone silent. Any thread may call.
class ManagedOpenCodeServer {
 public:
  struct Options {
    ManagedExecutable executable;
    fs::path folder;
    std::function<void(std::string_view line)> log;  // what the server says
  };
  ManagedOpenCodeServer(const Launcher& launcher, Options options);
  ~ManagedOpenCodeServer() { stop(); }

  // The server's address once it answers, with a login that only this process knows: a secret, then. A caller who
  // stops waiting leaves the server to the next one.
  Result<std::string> ensure(const Context& context);

  // Stops the server when the last call was `time` ago and `isUnused` agrees; the next call starts another. A server
  // with one call has only listed its models, as happens all day long, and stops sooner.
  void restWhen(std::function<bool()> isUnused, Duration time = 5min, Duration afterOneCall = 1min);

  // With all that its agents run. The next call starts another.
  void stop();

  // Ends what agents have left running in the background. Only while there is no turn.
  void endLeftCommands();

 private:
  Result<> start();
  void end();
  void awaitRest(const Context& running, const std::function<bool()>& isUnused);
  Result<> awaitAnswer(const Context& context) const;

  const Launcher& launcher_;
  const Options options_;
  const ProcessMark mark_;  // the commands of agents run in sessions of their own

  TaskLock lock_;  // taken for all that follows
  std::unique_ptr<Child> server_;
  Context running_;  // ends with the server
  std::string address_;
  bool answered_ = false;

  std::function<bool()> isUnused_;  // none: it never rests
  Duration restTime_{}, restTimeAfterOneCall_{};
  Clock::time_point calledAt_;
  int calls_ = 0;  // of this server
  Tasks tasks_;    // last: they use the rest
};

}  // namespace pelora::agents
