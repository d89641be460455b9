#pragma once

#include "agents/cli/launcher.h"
#include "agents/runs/run_registry.h"

namespace pelora::agents {

// The request to have an agent work on a repository.
struct RunRequest {
  ModelAccess access;
  std::string workspace, task, baseBranch, branch, mode, location, posture, runtimeSessionID, runtimeSegmentID,
      transport;
  std::uint64_t conversationID = 0;
  std::vector<ChatImage> images;

  void members(auto&& json) {
    access.members(json);
    json("Workspace", workspace);
    json("Task", task);
    json("BaseBranch", baseBranch);
    json("Branch", branch);
    json("Mode", mode);
    json("Location", location);
    json("Posture", posture);
    json("RuntimeSessionID", runtimeSessionID);
    json("RuntimeSegmentID", runtimeSegmentID);
    json("Transport", transport);
    json("ConversationID", conversationID);
    json("Images", images);
  }

  bool isAsk() const;  // for an answer alone: nothing may be changed
};

// Runs in containers: those at work, and the most that may be.
long activeSandboxRuns(const RunRegistry& runs);
long mostRunsInContainers(const Config& config);

inline constexpr ErrorKind tooManyRuns{"too many runs"};

// Checks before a run begins or is resumed. The errors are for the user.
Result<> checkModel(const ModelAccess& access);  // opencode has to be told one
// For runs on this machine: whether the agent's program is installed.
Result<> checkProgram(Launcher& launcher, const Context& context, const ModelAccess& access);

// The model access of a run that is resumed. After a restart, sealed keys are missing.
ModelAccess accessOf(const AgentRun& run);

// Makes the run that is asked for, with its number and credentials. The errors are for the user; after `tooManyRuns`
// the client may try again.
Result<std::shared_ptr<AgentRun>> newRun(Launcher& launcher, const Context& context, RunRegistry& runs,
                                         RunRequest request);

}  // namespace pelora::agents
