#pragma once

#include "agents/builds/build_report.h"
#include "agents/roles/role_skills.h"
#include "base/times.h"

// What this machine and the service tell each other about phases of the service's work. Of what the service sends, only
// what is used here is read.
namespace pelora::remote {

// The service wants to know how things stand in the workspace of a phase that was stopped.
struct CodeAgentLocalLoopInspection {
  std::uint64_t tenantID = 0, runID = 0, checkpointID = 0;
  std::string requestToken;  // to be told with the answer

  Account account;  // as of a run

  void members(auto&& json) {
    json("TenantID", tenantID);
    json("RunID", runID);
    json("CheckpointID", checkpointID);
    json("RequestToken", requestToken);
  }
};

// A phase that was interrupted and goes on in the folder that it left.
struct Continuation {
  std::uint64_t attemptID = 0, checkpointID = 0;
  std::string decision, liveStateFingerprint, liveProgressJSON, progressJSON, interruptedAction, nextAction,
      uncertainty, role;

  void members(auto&& json) {
    json("AttemptID", attemptID);
    json("CheckpointID", checkpointID);
    json("Decision", decision);
    json("LiveStateFingerprint", liveStateFingerprint);
    json("LiveProgressJSON", liveProgressJSON);
    json("ProgressJSON", progressJSON);
    json("InterruptedAction", interruptedAction);
    json("NextAction", nextAction);
    json("Uncertainty", uncertainty);
    json("Role", role);
  }
};

// What the result of a phase has to meet.
struct CodeAgentLocalLoopGate {
  std::optional<std::vector<agents::Instruction>> skillSnapshots;  // an empty list approves none, a missing one all
  std::int64_t maxRemediationCycles = 0;
  std::vector<std::uint64_t> checkSkillIDs, reviewSkillIDs;

  void members(auto&& json) {
    json("SkillSnapshots", skillSnapshots);
    json("MaxRemediationCycles", maxRemediationCycles);
    json("CheckSkillIDs", checkSkillIDs);
    json("ReviewSkillIDs", reviewSkillIDs);
  }
};

// A phase that this machine is to carry out, and has for as long as it renews its lease. For the service, the phases of
// one piece of work are a run.
struct CodeAgentLocalLoopRun {
  std::string lifecycleProfileTenantCode, lifecycleProfileURL, lifecycleProfileToken;
  std::uint64_t conversationID = 0, tenantID = 0;
  std::optional<Continuation> continuation;
  std::uint64_t runID = 0;
  std::string kind;    // "scope", "build" or "review"
  std::string engine;  // "claude", "codex" or "opencode"
  std::string repoURL, baseBranch, workBranch;
  std::string goal;  // what somebody asked for
  std::string spec;  // how that was approved
  std::vector<std::string> criteria;
  std::string scopeAnswers, testCommand, buildCommand;
  std::int64_t maxIterations = 0, wallClockSeconds = 0;
  std::int64_t reviewRound = 0, reviewRoundsMax = 0;
  std::string prURL;
  std::optional<CodeAgentLocalLoopGate> gate;

  Account account;  // for which it was claimed; not of the message

  agents::WorkPhase id() const { return {tenantID, runID, kind}; }  // by which runs name it

  void members(auto&& json) {
    json("LifecycleProfileTenantCode", lifecycleProfileTenantCode);
    json("ConversationID", conversationID);
    json("LifecycleProfileURL", lifecycleProfileURL);
    json("LifecycleProfileToken", lifecycleProfileToken);
    json("TenantID", tenantID);
    json("Continuation", continuation);
    json("RunID", runID);
    json("Phase", kind);
    json("Engine", engine);
    json("RepoURL", repoURL);
    json("BaseBranch", baseBranch);
    json("WorkBranch", workBranch);
    json("Goal", goal);
    json("Spec", spec);
    json("Criteria", criteria);
    json("ScopeAnswers", scopeAnswers);
    json("TestCommand", testCommand);
    json("BuildCommand", buildCommand);
    json("MaxIterations", maxIterations);
    json("WallClockSeconds", wallClockSeconds);
    json("ReviewRound", reviewRound);
    json("ReviewRoundsMax", reviewRoundsMax);
    json("PRURL", prURL);
    json("Gate", gate);
  }
};

struct LocalLoopClaimResult {
  std::optional<CodeAgentLocalLoopInspection> inspection;
  std::optional<CodeAgentLocalLoopRun> phase;
  std::int64_t retryAfterSeconds = 0;

  void members(auto&& json) {
    json("Inspection", inspection);
    json("Run", phase);
    json("RetryAfterSeconds", retryAfterSeconds);
  }
};

// What the service wants of a phase that is being carried out. It says so in all its answers about one.
struct LocalLoopOrders {
  std::uint64_t stopCheckpointID = 0;  // a stop to be acknowledged once the phase has ended
  bool cancelled = false;

  void members(auto&& json) {
    json("StopCheckpointID", stopCheckpointID);
    json("Cancelled", cancelled);
  }
};

struct CodeAgentLocalLoopEventRequest {
  std::uint64_t inspectionCheckpointID = 0;
  std::string inspectionToken = {}, inspectionProgressJSON = {}, inspectionFingerprint = {}, inspectionError = {};
  std::uint64_t stopCheckpointID = 0;
  bool stopAcknowledged = false;
  std::string installID = {};  // set by the one who posts it
  std::string state = {};      // "building", "in-review", "blocked" or "failed"; empty as long as it stays the same
  std::string status = {}, detail = {};
  std::int64_t iteration = 0;
  bool transient = false;  // another try may go well

  void members(auto&& json) {
    json("InspectionCheckpointID", inspectionCheckpointID, json::OmitEmpty);
    json("InspectionToken", inspectionToken, json::OmitEmpty);
    json("InspectionProgressJSON", inspectionProgressJSON, json::OmitEmpty);
    json("InspectionFingerprint", inspectionFingerprint, json::OmitEmpty);
    json("InspectionError", inspectionError, json::OmitEmpty);
    json("StopCheckpointID", stopCheckpointID, json::OmitEmpty);
    json("StopAcknowledged", stopAcknowledged, json::OmitEmpty);
    json("InstallID", installID);
    json("State", state, json::OmitEmpty);
    json("Status", status, json::OmitEmpty);
    json("Detail", detail, json::OmitEmpty);
    json("Iteration", iteration, json::OmitEmpty);
    json("Transient", transient, json::OmitEmpty);
  }
};

struct LocalLoopScopeOutcome {
  std::string question;  // somebody has to answer it first; else the rest
  std::string spec;
  std::vector<std::string> criteria;
};

// What a build or a review has come to.
struct LocalLoopBuildOutcome {
  std::string localRun = {};  // "run-7", which did the work
  std::string headSHA = {};   // its last commit; empty when there is nothing to push
  std::string title = {}, summary = {};
  agents::BuildReport report = {};
};

struct LocalLoopPromoteResult {
  std::string state, reason;  // "blocked" when the gate refuses it

  void members(auto&& json) {
    json("State", state);
    json("Reason", reason);
  }
};

}  // namespace pelora::remote
