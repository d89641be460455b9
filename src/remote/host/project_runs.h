#pragma once

#include <map>

#include "agents/cli/launcher.h"
#include "agents/runs/runs.h"
#include "remote/host/capabilities.h"
#include "remote/host/command_starts.h"
#include "remote/host/run_reporter.h"

namespace pelora::remote {

// Runs of the user's agents on the service's projects, which somebody starts from elsewhere. Each has a session there;
// later messages go on with its last run. They are runs as all others here, and known by their `remoteSessionID`. Any
// thread may call.
class ProjectRuns {
 public:
  ProjectRuns(Host& host, agents::Launcher& launcher, agents::Runs& runs, const Capabilities& capabilities,
              AcceptedCommands& accepted)
      : host_(host), launcher_(launcher), runs_(runs), capabilities_(capabilities), accepted_(accepted) {}

  // Clones the repository first, or brings it up to date. Ends soon after its context.
  Result<PreparedWork> startRemoteProjectCodeAgent(const Context& context, const CommandReference& command,
                                                   const ProjectCodeAgentRunPayload& payload);
  Result<PreparedWork> continueRemoteProjectCodeAgent(const Context& context, const CommandReference& command,
                                                      std::string_view message);

  // The newest run of the session that `command` names. False when it wasn't running.
  bool stopRemoteProjectCodeAgent(const Context& context, const CommandReference& command);

  // Removes its worktree; what isn't committed there goes.
  CommandResult discard(const Context& context, const CommandReference& command);

  // Those of every account, or of one.
  void stopAllRemoteProjectCodeAgentRuns(const Context& context, const Account* account = nullptr);

  // Tells how a run has ended of which the service hasn't heard that. Nothing for one that still runs. Returns at once;
  // the event comes when that is done.
  Event reportMissingEnd(const CommandReference& command);

 private:
  using RunPointer = std::shared_ptr<agents::AgentRun>;

  struct Backend;  // who does a run
  Result<Backend> backendOf(const ProjectCodeAgentRunPayload& payload) const;
  Result<fs::path> remoteProjectWorkspace(const Context& context, const Account& account, std::uint64_t projectID);
  std::string conversationIn(const std::string& worktree) const;
  std::string serverOf(const agents::AgentRun& run) const;
  Result<PreparedWork> prepared(const CommandReference& command, RunPointer run, std::string summary);
  void begin(const CommandReference& command, const RunPointer& run, const std::shared_ptr<RunReporter>& reporter);
  void reportEndOf(const Context& context, const AcceptedCommand& accepted);
  void awaitEndTold(const Context& context, const agents::AgentRun& run);
  Event report(const CommandReference& command, const std::shared_ptr<RunReporter>& reporter);

  RunPointer remoteProjectCodeAgentRun(const CommandReference& command) const;
  long activeRemoteProjectCodeAgentRuns() const;
  Result<> checkCapacity() const;

  Host& host_;
  agents::Launcher& launcher_;
  agents::Runs& runs_;
  const Capabilities& capabilities_;
  AcceptedCommands& accepted_;
  const Time since_ = Time::now();
  std::mutex mutex_;
  std::map<std::string, Event> reported_;  // by the digests of commands whose runs still have a reporter: its end
};

}  // namespace pelora::remote
