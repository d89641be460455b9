#pragma once

#include "agents/cli/launcher.h"
#include "agents/runs/run_registry.h"

namespace pelora::agents {

// What a client sends to have an agent work on a repository.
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

// How many runs work in containers, and how many may do so at once.
long activeSandboxRuns(const RunRegistry& runs);
long mostRunsInContainers(const Config& config);

inline constexpr ErrorKind tooManyRuns{"too many runs"};

// What a run needs before it begins or goes on. The errors are for the user.
Result<> checkModel(const ModelAccess& access);  // opencode has to be told one
// In a container, which a personal sign-in never enters. With `tooManyRuns` it may be asked for again.
Result<> checkContainers(const Config& config, const RunRegistry& runs, const ModelAccess& access);
// On this machine: the agent's program.
Result<> checkProgram(Launcher& launcher, const Context& context, const ModelAccess& access);

// By what a run that goes on reaches its model: as it began, but after a restart without what was sealed.
ModelAccess accessOf(const AgentRun& run);

// The run that is asked for, with a number and what opens the way to its model. The errors are for the user; with
// `tooManyRuns` it may be asked for again.
Result<std::shared_ptr<AgentRun>> newRun(Launcher& launcher, const Context& context, RunRegistry& runs,
                                         RunRequest request);

}  // namespace pelora::agents
