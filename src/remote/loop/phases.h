#pragma once

#include "agents/builds/builds.h"
#include "remote/host/capabilities.h"
#include "remote/loop/loop_records.h"

namespace pelora::remote {

// Hears of each iteration as it begins, with a line about it.
using LocalLoopProgress = std::function<void(std::int64_t iteration, const std::string& status)>;

// Carries out phases, one at a time. Each call returns when its agent has ended, soon after the context at the latest.
// The errors are told to the service; mayPass() tells which may pass. Any thread may call.
class LocalLoopEngine {
 public:
  virtual ~LocalLoopEngine() = default;

  virtual std::vector<std::string> localLoopEngines(const Context& context) = 0;  // the agents that can work now
  virtual Result<LocalLoopScopeOutcome> scope(const Context& context, const CodeAgentLocalLoopRun& phase) = 0;

  // A result that the service hasn't got yet is given again, rather than made anew.
  virtual Result<LocalLoopBuildOutcome> build(const Context& context, const CodeAgentLocalLoopRun& phase,
                                              const LocalLoopProgress& progress) = 0;
  virtual Result<LocalLoopBuildOutcome> review(const Context& context, const CodeAgentLocalLoopRun& phase,
                                               const LocalLoopProgress& progress) = 0;

  // Brings a result to the phase's work branch.
  virtual Result<> push(const Context& context, const CodeAgentLocalLoopRun& phase,
                        const LocalLoopBuildOutcome& outcome) = 0;
  // The service has got the result.
  virtual void noteDelivered(const LocalLoopBuildOutcome& outcome) = 0;
  // Somebody decides how a phase goes on that was stopped. Its workspace is kept until then.
  virtual void notePaused(const CodeAgentLocalLoopRun& phase) = 0;

  // How things stand in the workspace of such a phase, for the service.
  virtual CodeAgentLocalLoopEventRequest inspect(const Context& context, const CodeAgentLocalLoopInspection& asked) = 0;
};

// With the builds and roles of this machine.
class Phases : public LocalLoopEngine {
 public:
  Phases(Bridge& bridge, Capabilities& capabilities, agents::Runs& runs, agents::Repositories& repositories,
         agents::Builds& builds, agents::Roles& roles, models::Models& models)
      : bridge_(bridge),
        capabilities_(capabilities),
        runs_(runs),
        repositories_(repositories),
        builds_(builds),
        roles_(roles),
        models_(models) {}

  std::vector<std::string> localLoopEngines(const Context& context) override;
  Result<LocalLoopScopeOutcome> scope(const Context& context, const CodeAgentLocalLoopRun& phase) override;
  Result<LocalLoopBuildOutcome> build(const Context& context, const CodeAgentLocalLoopRun& phase,
                                      const LocalLoopProgress& progress) override;
  Result<LocalLoopBuildOutcome> review(const Context& context, const CodeAgentLocalLoopRun& phase,
                                       const LocalLoopProgress& progress) override;
  Result<> push(const Context& context, const CodeAgentLocalLoopRun& phase,
                const LocalLoopBuildOutcome& outcome) override;
  void noteDelivered(const LocalLoopBuildOutcome& outcome) override;
  void notePaused(const CodeAgentLocalLoopRun& phase) override;
  CodeAgentLocalLoopEventRequest inspect(const Context& context, const CodeAgentLocalLoopInspection& asked) override;

 private:
  std::string localLoopPlanner(const std::string& engine);
  Result<fs::path> prepare(const Context& context, const CodeAgentLocalLoopRun& phase, std::string& branch);
  agents::BuildRequest baseRequest(const CodeAgentLocalLoopRun& phase, std::string baseBranch);

  Result<LocalLoopBuildOutcome> runPhase(const Context& context, const CodeAgentLocalLoopRun& phase,
                                         agents::BuildRequest request, const LocalLoopProgress& progress);
  std::optional<agents::RunRecord> undeliveredResult(const Context& context, const CodeAgentLocalLoopRun& phase,
                                                     const agents::BuildRequest& request);
  Result<agents::RunRecord> finishedRun(const Context& context, const CodeAgentLocalLoopRun& phase,
                                        agents::BuildRequest request, const LocalLoopProgress& progress);
  Result<std::shared_ptr<agents::AgentRun>> resume(const Context& context, const CodeAgentLocalLoopRun& phase,
                                                   agents::BuildRequest request, agents::BuildHooks hooks);

  Bridge& bridge_;
  Capabilities& capabilities_;
  agents::Runs& runs_;
  agents::Repositories& repositories_;
  agents::Builds& builds_;
  agents::Roles& roles_;
  models::Models& models_;
};

}  // namespace pelora::remote
