#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "agents/access/model_access.h"
#include "agents/access/openrouter_override.h"
#include "agents/access/subscription.h"
#include "agents/managed/cli_launch.h"
#include "agents/runs/chat_images.h"
#include "base/json.h"
#include "base/queue.h"
#include "base/times.h"

namespace pelora::agents {

struct AcceptanceCriterion {
  std::string id, text;

  void members(auto&& json) {
    json("ID", id);
    json("Text", text);
  }
};

inline constexpr std::string_view sandboxTransport = "local-sandbox";

// What pages see of a run, and what its manifest keeps.
struct RunRecord {
  std::uint64_t localLoopTenantID = 0, localLoopRunID = 0;  // the phase of work that owns the run
  std::string localLoopPhase;
  std::uint64_t continuationAttemptID = 0;  // the last resume that the service asked for
  std::string id;                           // "run-7"
  std::string workspace;                    // the user's repository
  std::string task, cli, baseBranch, branch;
  std::string state = "running";  // then "done", "error" or "stopped"
  std::string error, diffStat;
  std::vector<std::string> files;  // that the run has changed
  Time startedAt, finishedAt;
  std::string mode;         // "ask", "simple", "autonomous" or "edit"
  std::string worktreeDir;  // where the agent works, once that is prepared
  std::string location;     // "checkout" or "worktree" for a turn of a conversation, which all share one
  std::string transport;    // sandboxTransport in a container, else empty
  std::uint64_t conversationID = 0;
  std::string runtimeSessionID, runtimeSegmentID;  // where its events go, too
  std::string spec;
  std::vector<AcceptanceCriterion> criteria;
  std::string planner, plannerModel, plannerReasoningEffort;
  std::string buildCmd, testCmd;
  json::Raw report, lifecycleEvidence;  // of builds
  std::string posture;
  std::string model;     // of the engine behind the agent
  std::string cliModel;  // as named to the agent's program
  // It began with such a credential, and can't be resumed without one.
  bool subscriptionNeeded = false, backendCredentialNeeded = false, plannerBackendCredentialNeeded = false;
  std::uint64_t remoteSessionID = 0;

  bool running() const { return state == "running"; }

  void members(auto&& json) {
    json("localLoopTenantID", localLoopTenantID, json::OmitEmpty);
    json("localLoopRunID", localLoopRunID, json::OmitEmpty);
    json("localLoopPhase", localLoopPhase, json::OmitEmpty);
    json("continuationAttemptID", continuationAttemptID, json::OmitEmpty);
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
    json("spec", spec, json::OmitEmpty);
    json("criteria", criteria, json::OmitEmpty);
    json("planner", planner, json::OmitEmpty);
    json("plannerModel", plannerModel, json::OmitEmpty);
    json("plannerReasoningEffort", plannerReasoningEffort, json::OmitEmpty);
    json("buildCmd", buildCmd, json::OmitEmpty);
    json("testCmd", testCmd, json::OmitEmpty);
    json("report", report, json::OmitEmpty);
    json("lifecycleEvidence", lifecycleEvidence, json::OmitEmpty);
    json("posture", posture, json::OmitEmpty);
    json("model", model, json::OmitEmpty);
    json("cliModel", cliModel, json::OmitEmpty);
    json("subscriptionNeeded", subscriptionNeeded, json::OmitEmpty);
    json("backendCredentialNeeded", backendCredentialNeeded, json::OmitEmpty);
    json("plannerBackendCredentialNeeded", plannerBackendCredentialNeeded, json::OmitEmpty);
    json("remoteSessionId", remoteSessionID, json::OmitEmpty);
  }
};

// What somebody asked for beside the record. It never leaves memory.
struct RunOrder {
  struct Callback {
    std::string url, token, tenantCode;
  };
  ModelAccess access, plannerAccess;  // keys and sign-ins still sealed
  std::vector<ChatImage> images;
  Callback needsInput, terminalResult, lifecycleProfile;
  std::function<void(std::string_view line)> onOutput;        // from several threads
  std::function<void(const RunRecord& finished)> onFinished;  // called once
};

// What opens the way to the models, for the length of one turn. The files of a sign-in go with it.
struct RunCredentials {
  SubscriptionEnvironment subscription;
  OpenRouterOverride openRouter, planner;
};

// A run that this process knows. Any thread may call.
class AgentRun {
 public:
  explicit AgentRun(RunRecord record, RunOrder order = {});

  const std::string id;

  RunRecord record() const;
  // The same without a copy, which takes its time where builds have left long reports. `check` only reads.
  bool fits(const std::function<bool(const RunRecord& record)>& check) const;
  // `change` only writes into the record: others wait for it.
  void update(const std::function<void(RunRecord& record)>& change);

  std::shared_ptr<const RunOrder> order() const;
  void setOrder(RunOrder order);

  // Its task begins, for the first time or again, and works with this context, which stop() ends.
  Context begin(const Context& parent);

  // False when the run isn't running. Its task, which may be yet to begin, sees the end and tells the new state itself;
  // what it has asked the user is to be taken back, too (Broker::cancelGen).
  bool stop();

  // Held by whoever does something that depends on whether the run is running: its task when it ends, and all who
  // resume, promote or discard it.
  Turns lifecycle;

  // Those of an earlier turn stay as they are for whoever still works with them.
  std::shared_ptr<const RunCredentials> installCredentialState(RunCredentials credentials);
  std::shared_ptr<const RunCredentials> credentials() const;  // perhaps empty, never null
  // At the end of the turn that used them. Newer ones stay, and of these the addresses and models of their services.
  void releaseCredentialState(const std::shared_ptr<const RunCredentials>& credentials);

 private:
  mutable std::mutex mutex_;
  RunRecord record_;
  std::shared_ptr<const RunOrder> order_;
  std::shared_ptr<const RunCredentials> credentials_;
  std::optional<Context> task_;
  bool stopped_ = false;  // before there was a task
};

// For the programs that work for the run, beside what their invocations need.
Variables buildAgentEnv(const RunRecord& run, const RunCredentials& credentials);

}  // namespace pelora::agents
