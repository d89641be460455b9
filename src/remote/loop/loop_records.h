#pragma once

#include "agents/builds/continuation.h"
#include "agents/roles/role_skills.h"
#include "base/times.h"

// What this machine and the service tell each other about phases of the service's work. Of what the service sends, only
// what is used here is read.
namespace pelora::remote {

inline constexpr std::string_view localLoopCapability = "desktop.local-loop.v1";

struct CodeAgentLocalLoopClaimRequest {
  std::string installID;
  std::vector<std::string> engines, capabilities;

  void members(auto&& json) {
    json("InstallID", installID);
    json("Engines", engines, json::OmitEmpty);
    json("Capabilities", capabilities, json::OmitEmpty);
  }
};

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

// A phase that this machine is to carry out, and has for as long as it renews its lease.
struct CodeAgentLocalLoopRun {
  std::string lifecycleProfileTenantCode, lifecycleProfileURL, lifecycleProfileToken;
  std::uint64_t conversationID = 0, tenantID = 0;
  std::optional<agents::Continuation> continuation;  // of a phase that was stopped
  std::uint64_t runID = 0;
  std::string phase;   // "scope", "build" or "review"
  std::string engine;  // "claude", "codex" or "opencode"
  std::string repoURL, baseBranch, workBranch;
  std::string goal;  // what somebody asked for
  std::string spec;  // how that was approved
  std::vector<std::string> criteria;
  std::string scopeAnswers, testCommand, buildCommand;
  std::int64_t maxIterations = 0, wallClockSeconds = 0;
  std::int64_t reviewRound = 0, reviewRoundsMax = 0;
  std::string prURL;
  Time leaseUntil;
  std::optional<CodeAgentLocalLoopGate> gate;

  Account account;  // for which it was claimed; not of the message

  void members(auto&& json) {
    json("LifecycleProfileTenantCode", lifecycleProfileTenantCode);
    json("ConversationID", conversationID);
    json("LifecycleProfileURL", lifecycleProfileURL);
    json("LifecycleProfileToken", lifecycleProfileToken);
    json("TenantID", tenantID);
    json("Continuation", continuation);
    json("RunID", runID);
    json("Phase", phase);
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
    json("LeaseUntil", leaseUntil);
    json("Gate", gate);
  }
};

struct LocalLoopClaimResult {
  std::optional<CodeAgentLocalLoopInspection> inspection;
  std::optional<CodeAgentLocalLoopRun> run;
  std::int64_t retryAfterSeconds = 0;

  void members(auto&& json) {
    json("Inspection", inspection);
    json("Run", run);
    json("RetryAfterSeconds", retryAfterSeconds);
  }
};

struct CodeAgentLocalLoopLease {
  std::uint64_t stopCheckpointID = 0;  // a stop to be acknowledged once the phase has ended
  Time leaseUntil;
  bool cancelled = false;

  void members(auto&& json) {
    json("StopCheckpointID", stopCheckpointID);
    json("LeaseUntil", leaseUntil);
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

struct LocalLoopEventResult {
  std::uint64_t stopCheckpointID = 0;
  bool cancelled = false;

  void members(auto&& json) {
    json("StopCheckpointID", stopCheckpointID);
    json("Cancelled", cancelled);
  }
};

struct CodeAgentLocalLoopScopeRequest {
  std::string installID = {}, spec = {};
  std::vector<std::string> criteria = {}, useCases = {};
  std::string question = {};

  void members(auto&& json) {
    json("InstallID", installID);
    json("Spec", spec, json::OmitEmpty);
    json("Criteria", criteria, json::OmitEmpty);
    json("UseCases", useCases, json::OmitEmpty);
    json("Question", question, json::OmitEmpty);
  }
};

struct CodeAgentLocalLoopCheckOutcome {
  std::uint64_t skillID = 0;
  bool passed = false;
  std::string reason;

  void members(auto&& json) {
    json("SkillID", skillID);
    json("Passed", passed);
    json("Reason", reason, json::OmitEmpty);
  }
};

// What a phase has pushed, for the service to judge.
struct CodeAgentLocalLoopPromoteRequest {
  std::string installID = {}, workBranch = {}, headSHA = {}, title = {}, summary = {};
  bool testsPassed = false, buildPassed = false;
  std::vector<std::string> criteriaMet = {};
  std::int64_t findingsOpen = 0;
  bool allCriteriaMet = false;
  std::string gateVerdict = {};
  bool gateDegraded = false;
  std::string gateReviewer = {};
  std::vector<std::string> gateFindings = {};
  std::int64_t reviewRemediations = 0;
  std::vector<CodeAgentLocalLoopCheckOutcome> checkSkillOutcomes = {};

  void members(auto&& json) {
    json("InstallID", installID);
    json("WorkBranch", workBranch);
    json("HeadSHA", headSHA, json::OmitEmpty);
    json("Title", title, json::OmitEmpty);
    json("Summary", summary, json::OmitEmpty);
    json("TestsPassed", testsPassed);
    json("BuildPassed", buildPassed);
    json("CriteriaMet", criteriaMet, json::OmitEmpty);
    json("FindingsOpen", findingsOpen, json::OmitEmpty);
    json("AllCriteriaMet", allCriteriaMet, json::OmitEmpty);
    json("GateVerdict", gateVerdict, json::OmitEmpty);
    json("GateDegraded", gateDegraded, json::OmitEmpty);
    json("GateReviewer", gateReviewer, json::OmitEmpty);
    json("GateFindings", gateFindings, json::OmitEmpty);
    json("ReviewRemediations", reviewRemediations, json::OmitEmpty);
    json("CheckSkillOutcomes", checkSkillOutcomes, json::OmitEmpty);
  }
};

struct LocalLoopPromoteResult {
  std::string state, reason;  // "blocked" when the gate refuses it

  void members(auto&& json) {
    json("State", state);
    json("Reason", reason);
  }
};

struct LocalLoopBudget {
  bool cancelled = false;
  void members(auto&& json) { json("Cancelled", cancelled); }
};

}  // namespace pelora::remote
