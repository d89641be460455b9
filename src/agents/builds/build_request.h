#pragma once

#include "agents/access/model_access.h"
#include "agents/roles/role_skills.h"
#include "agents/run_record.h"
#include "bridge/cloud.h"

namespace pelora::agents {

struct BuildCaps {
  std::int64_t maxIterations = 0, maxWallClockSecs = 0, maxReviewRemediations = 0;

  void members(auto&& json) {
    json("MaxIterations", maxIterations);
    json("MaxWallClockSecs", maxWallClockSecs);
    json("MaxReviewRemediations", maxReviewRemediations);
  }
};

// What a client sends to have something built.
struct BuildRequest {
  ModelAccess access;
  PlannerChoice planner;
  std::string plannerRequested = {};  // if another one plans instead; not in the message
  ModelAccess plannerAccess = {};     // with the planner's key; not in the message either
  CloudSession asker = {};            // whoever has asked for the build; nor is this
  std::string workspace, repoURL, baseBranch, expectedBaseSHA;
  std::string spec;
  std::vector<AcceptanceCriterion> criteria;
  std::string testCmd, buildCmd;
  BuildCaps caps;
  std::uint64_t conversationID = 0;
  std::string lifecycleProfileTenantCode, lifecycleProfileURL, lifecycleProfileToken;
  std::vector<std::uint64_t> reviewSkillIDs, checkSkillIDs;
  std::optional<std::vector<Instruction>> gateSkillSnapshots;  // an empty list approves none, a missing one all
  std::string runtimeSessionID, runtimeSegmentID, posture;
  std::string needsInputCallbackURL, needsInputToken, terminalResultCallbackURL, terminalResultToken;
  std::string transport;

  WorkPhase phase = {};     // that the build carries out, where it is one; not in the message
  bool unattended = false;  // nobody will answer its agent, as of an Asker; nor is this

  void members(auto&& json) {
    access.members(json);
    planner.members(json);
    json("Workspace", workspace);
    json("RepoURL", repoURL);
    json("BaseBranch", baseBranch);
    json("ExpectedBaseSHA", expectedBaseSHA, json::OmitEmpty);
    json("Spec", spec);
    json("Criteria", criteria);
    json("TestCmd", testCmd);
    json("BuildCmd", buildCmd);
    json("Caps", caps);
    json("ConversationID", conversationID);
    json("LifecycleProfileTenantCode", lifecycleProfileTenantCode, json::OmitEmpty);
    json("LifecycleProfileURL", lifecycleProfileURL, json::OmitEmpty);
    json("LifecycleProfileToken", lifecycleProfileToken, json::OmitEmpty);
    json("ReviewSkillIDs", reviewSkillIDs, json::OmitEmpty);
    json("GateSkillSnapshots", gateSkillSnapshots, json::OmitEmpty);
    json("CheckSkillIDs", checkSkillIDs, json::OmitEmpty);
    json("RuntimeSessionID", runtimeSessionID, json::OmitEmpty);
    json("RuntimeSegmentID", runtimeSegmentID, json::OmitEmpty);
    json("Posture", posture);
    json("NeedsInputCallbackURL", needsInputCallbackURL);
    json("NeedsInputToken", needsInputToken);
    json("TerminalResultCallbackURL", terminalResultCallbackURL);
    json("TerminalResultToken", terminalResultToken);
    json("Transport", transport);
  }
};

// What a client sends to have a build that has ended go on, on the same branch.
struct ResumeRequest {
  std::string runID;
  bool automationReview = false;             // only after a build that was done
  std::string expectedWorkspaceFingerprint;  // what the service has seen of its workspace
  std::string continuationContext;           // goes behind the specification
  std::uint64_t continuationAttemptID = 0;   // the same one is carried out once
  std::optional<BuildRequest> runtime;       // limits, model, skills, callbacks and criteria

  void members(auto&& json) {
    json("RunID", runID);
    json("AutomationReview", automationReview);
    json("ExpectedWorkspaceFingerprint", expectedWorkspaceFingerprint);
    json("ContinuationContext", continuationContext);
    json("ContinuationAttemptID", continuationAttemptID);
    json("Runtime", runtime, json::OmitEmpty);
  }
};

// Why a build is refused, where it isn't the request's own fault. For the user, all of them.
inline constexpr ErrorKind cloneFailed{"clone failed"};  // the only one that may pass by itself
inline constexpr ErrorKind notPrepared{"not prepared"};  // a machine that gets its repositories from elsewhere
inline constexpr ErrorKind conflict{"conflict"};         // as it stands, the run can't go on

}  // namespace pelora::agents
