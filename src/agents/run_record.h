#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/access/model_access.h"
#include "base/json.h"
#include "base/times.h"
#include "bridge/account.h"
#include "runtime/protocol/permission_posture.h"

namespace pelora::agents {

struct AcceptanceCriterion {
  std::string id, text;

  void members(auto&& json) {
    json("ID", id);
    json("Text", text);
  }
};

enum class RunState { running, done, error, stopped };
constexpr auto namesOf(RunState) { return names("running", "done", "error", "stopped"); }

enum class RunMode { unset, ask, simple, edit, build };  // "edit" until a run from elsewhere begins
constexpr auto namesOf(RunMode) { return names("", "ask", "simple", "edit", "autonomous"); }

// Where the turns of a conversation work, which all share that. Other runs have worktrees of their own.
enum class ThreadPlace { none, checkout, worktree };
constexpr auto namesOf(ThreadPlace) { return names("", "checkout", "worktree"); }

enum class Transport { none, container };
constexpr auto namesOf(Transport) { return names("", "local-sandbox"); }

// A phase of the service's work. For the service, the phases of one piece of work are a run.
struct WorkPhase {
  std::uint64_t tenantID = 0, runID = 0;
  std::string kind;  // "build" or "review"

  bool operator==(const WorkPhase&) const = default;
};

// What only builds have.
struct BuildRecord {
  WorkPhase phase;                          // that it carries out, where it is one
  bool isPaused = false;                    // its phase was stopped until somebody decides how it goes on
  std::uint64_t continuationAttemptID = 0;  // the last resume that the service asked for
  std::string spec;
  std::vector<AcceptanceCriterion> criteria;
  PlannerChoice planner;
  bool plannerCredentialNeeded = false;  // as RunRecord::backendCredentialNeeded
  std::string buildCmd, testCmd;
  json::Raw report, lifecycleEvidence;
};

// A run of an agent. Clients get the members that are listed for JSON; its manifest also has most of the others.
struct RunRecord {
  std::string id;         // "run-7"
  std::string workspace;  // the user's repository
  std::string task, cli, baseBranch, branch;
  RunState state = RunState::running;
  std::string error, diffStat;
  std::vector<std::string> files;  // that the run has changed
  Time startedAt, finishedAt;
  RunMode mode = RunMode::unset;
  std::string worktreeDir;  // where the agent works, once that is prepared
  ThreadPlace location = ThreadPlace::none;
  Transport transport = Transport::none;
  std::uint64_t conversationID = 0;
  std::string runtimeSessionID, runtimeSegmentID;  // where its events go, too
  PermissionPosture posture = PermissionPosture::automatic;
  std::string model;     // of the engine behind the agent
  std::string cliModel;  // as named to the agent's program
  // It began with such a credential, and can't be resumed without one.
  bool subscriptionNeeded = false, backendCredentialNeeded = false;
  std::uint64_t remoteSessionID = 0;
  BuildRecord build;

  Account account;             // of whoever had it begun: models, conversations and reports are theirs
  std::string startCommit;     // at which its base branch stood; that may be merged and deleted before the run ends
  std::string branchStart;     // where its own branch stood when it began; empty if it went to another one
  std::string checkout;        // tells the user's checkout from others, for a run that works there
  bool isLeft = false;         // the bridge was killed before the agent's work was committed; the next one does that
  std::string answer;          // what its agent said last, in a run that somebody has begun from elsewhere
  bool containerLeft = false;  // the agent may still work in it, though nobody waits for that; not in the manifest

  bool running() const { return state == RunState::running; }
  bool isBuild() const { return mode == RunMode::build; }
  bool isAsk() const { return mode == RunMode::ask; }  // for an answer alone: its agent changes nothing
  bool isInContainer() const { return transport == Transport::container; }
  const std::string& folder() const { return worktreeDir.empty() ? workspace : worktreeDir; }  // where it works

  void members(auto&& json) {
    json("localLoopTenantID", build.phase.tenantID, json::OmitEmpty);
    json("localLoopRunID", build.phase.runID, json::OmitEmpty);
    json("localLoopPhase", build.phase.kind, json::OmitEmpty);
    json("continuationAttemptID", build.continuationAttemptID, json::OmitEmpty);
    json("id", id);
    json("workspace", workspace);
    json("task", task);
    json("cli", cli);
    json("baseBranch", baseBranch);
    json("branch", branch);
    json("state", state);
    json("error", error, json::OmitEmpty);
    json("diffStat", diffStat, json::OmitEmpty);
    json("files", files, json::OmitEmpty);
    json("startedAt", startedAt);
    json("finishedAt", finishedAt);
    json("mode", mode, json::OmitEmpty);
    json("worktreeDir", worktreeDir, json::OmitEmpty);
    json("location", location, json::OmitEmpty);
    json("transport", transport, json::OmitEmpty);
    json("conversationId", conversationID, json::OmitEmpty);
    json("runtimeSessionId", runtimeSessionID, json::OmitEmpty);
    json("runtimeSegmentId", runtimeSegmentID, json::OmitEmpty);
    json("spec", build.spec, json::OmitEmpty);
    json("criteria", build.criteria, json::OmitEmpty);
    json("planner", build.planner.planner, json::OmitEmpty);
    json("plannerModel", build.planner.model, json::OmitEmpty);
    json("plannerReasoningEffort", build.planner.reasoningEffort, json::OmitEmpty);
    json("buildCmd", build.buildCmd, json::OmitEmpty);
    json("testCmd", build.testCmd, json::OmitEmpty);
    json("report", build.report, json::OmitEmpty);
    json("lifecycleEvidence", build.lifecycleEvidence, json::OmitEmpty);
    json("posture", posture);
    json("model", model, json::OmitEmpty);
    json("cliModel", cliModel, json::OmitEmpty);
    json("subscriptionNeeded", subscriptionNeeded, json::OmitEmpty);
    json("backendCredentialNeeded", backendCredentialNeeded, json::OmitEmpty);
    json("plannerBackendCredentialNeeded", build.plannerCredentialNeeded, json::OmitEmpty);
    json("remoteSessionId", remoteSessionID, json::OmitEmpty);
  }
};

// To be called before a run's worktree is touched: fails while the agent may still work there, in a container.
inline Result<> checkContainer(const RunRecord& run) {
  if (!run.containerLeft) return {};
  return fail("the run's container is still being removed; try again in a moment");
}

}  // namespace pelora::agents
