#pragma once

#include "agents/access/broker.h"
#include "agents/access/model_access.h"
#include "agents/access/model_service.h"
#include "agents/access/subscription.h"
#include "agents/run_record.h"
#include "agents/turns/chat_images.h"
#include "base/process.h"
#include "bridge/generations.h"
#include "runtime/protocol/execution_request.h"
#include "runtime/protocol/runtime_event.h"

namespace pelora::agents {

// The parts of a request that aren't in the run's record. They are never stored.
struct RunInputs {
  struct Callback {
    std::string url, token, tenantCode;
  };
  ModelAccess access, plannerAccess;  // keys and sign-ins still sealed
  std::vector<ChatImage> images;
  std::string earlier = {};  // begins the prompt of an agent that doesn't know the conversation, or has forgotten it
  Callback needsInput, terminalResult, lifecycleProfile;
  std::shared_ptr<OpenQuestions> questions = std::make_shared<OpenQuestions>();
  bool unattended = false;                              // as of an Asker
  std::vector<std::string> neverUnasked = {};           // the same
  std::function<void(std::string_view line)> onOutput;  // from several threads

  // Called once, as the last step, with the run's `lifecycle` held: so it must not wait for the run. If `saved` has
  // failed, the next process takes the run for one that was killed.
  std::function<void(const RunRecord& finished, const Result<>& saved)> onFinished;
};

// Opened keys and sign-ins, for one turn. The files of a sign-in are deleted with this.
struct RunCredentials {
  SubscriptionEnvironment subscription;
  ModelService service;
};

// One turn of a run's agent.
struct TurnTask {
  RunRecord run;  // as it is when the turn begins
  std::shared_ptr<const RunInputs> inputs;
  std::shared_ptr<const RunCredentials> credentials;
  fs::path folder;  // the agent's working folder
  std::string prompt;
  std::vector<fs::path> images = {};       // outside of that folder
  std::shared_ptr<Generation> generation;  // of the run, for its followers

  // Gets the agent's text, on any thread.
  std::function<void(std::string_view text)> output;
  // Gets text that is to be shown after the report of the changes.
  std::function<void(std::string text)> lastWords = {};

  // In a container the agent is called again until it says that the task is done, or with this only once: builds judge
  // that themselves.
  bool once = false;

  // Told true when the turn is over but its container couldn't be removed, and false once it is gone. Until then nobody
  // may touch the folder.
  std::function<void(bool isLeft)> onContainerLeft = [](bool) {};

  // Only for turns by adapters: `shape` may change the request, and `onEvent` gets each event unchanged.
  std::function<void(runtime::ExecutionRequest& request)> shape = {};
  std::function<void(const runtime::EventEnvelope& event)> onEvent = {};

  // Words for messages: "Launching Codex in the video workspace" (by default the thread's worktree or checkout), "This
  // thread's agent session expired", "the coding runtime stopped".
  std::string place = {}, thread = "thread", runtime = "coding runtime";
};

// For questions of a run's agent, which works in `folder`, to the user.
Asker askerOf(const RunRecord& run, const RunInputs& inputs, const fs::path& folder);

// Variables for the agent's program, in addition to those of its invocation.
Variables buildAgentEnv(const RunRecord& run, const RunCredentials& credentials);

// The error of a turn in which the agent has done nothing yet.
inline constexpr ErrorKind notBegun{"not begun"};

// The error of a turn whose agent couldn't be ended, and may still be at work. It is reported even if the user has
// stopped the turn.
inline constexpr ErrorKind stillWorks{"still works"};

// Has an agent do the turns of runs: by its adapter, its program or server, in a container. Any thread may call.
class AgentDriver {
 public:
  virtual ~AgentDriver() = default;

  // Whether it can do the turns of this run. The first that can does them.
  virtual bool takes(const RunRecord& run) const = 0;

  // Fails for a run whose turn would be refused. Called before its workspace is made.
  virtual Result<> check(const RunRecord&) const { return {}; }

  // Returns at the end of the turn, or soon after the context's. Everything that the agent has started must have ended
  // by then, also in a container, since its folder is committed next. Errors are for the user.
  virtual Result<> run(const Context& context, const TurnTask& task) = 0;

  // Removes containers of earlier processes. Returns the ids of runs whose container is still there, and fails as long
  // as that can't be told.
  virtual Result<std::vector<std::string>> endLeftTurns(const Context&) { return {}; }
};

}  // namespace pelora::agents
