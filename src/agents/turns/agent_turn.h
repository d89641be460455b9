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

// What somebody asked for beside the record. It never leaves memory.
struct RunInputs {
  struct Callback {
    std::string url, token, tenantCode;
  };
  ModelAccess access, plannerAccess;  // keys and sign-ins still sealed
  std::vector<ChatImage> images;
  Callback needsInput, terminalResult, lifecycleProfile;
  bool unattended = false;                              // as of an Asker
  std::vector<std::string> neverUnasked = {};           // the same
  std::function<void(std::string_view line)> onOutput;  // from several threads

  // Called once, when all else has ended. The run's `lifecycle` is held, so this only hands over. Where `saved` has
  // failed, the next process takes the run for one that was killed.
  std::function<void(const RunRecord& finished, const Result<>& saved)> onFinished;
};

// What opens the way to the models, for the length of one turn. The files of a sign-in go with it.
struct RunCredentials {
  SubscriptionEnvironment subscription;
  ModelService service, planner;
};

// What a run's agent is to do now, and with what.
struct TurnTask {
  RunRecord run;  // as it is when the turn begins
  std::shared_ptr<const RunInputs> inputs;
  std::shared_ptr<const RunCredentials> credentials;
  fs::path folder;  // in which the agent works
  std::string prompt;
  std::vector<fs::path> images = {};       // they lie elsewhere
  std::shared_ptr<Generation> generation;  // which all see who follow the run

  // What the agent says, as text for people. From any thread.
  std::function<void(std::string_view text)> output;
  // What else is to be said when the run is done, after its changes.
  std::function<void(std::string text)> lastWords = {};

  // In a container the agent is called until it says that the task is done. Whoever looks for themselves how far it has
  // come has it called once.
  bool once = false;

  // Hears whether the agent's container is still there though the turn is over. Nobody may touch the folder until then.
  std::function<void(bool isLeft)> onContainerLeft = [](bool) {};

  // Where an adapter does the turn: changes what this is asked, and hears all that it tells, as it came.
  std::function<void(runtime::ExecutionRequest& request)> shape = {};
  std::function<void(const runtime::EventEnvelope& event)> onEvent = {};

  // How people are told of such a turn: "Launching Codex in the video workspace" (by default the thread's worktree or
  // checkout), "This thread's agent session expired", "the coding runtime stopped".
  std::string place = {}, thread = "thread", runtime = "coding runtime";

  bool isReadOnly() const { return run.mode == "ask"; }
};

// In whose name the agent of a run asks the user.
Asker askerOf(const RunRecord& run, const RunInputs& inputs);

// For the programs that work for the run, beside what their invocations need.
Variables buildAgentEnv(const RunRecord& run, const RunCredentials& credentials);

// The error of a turn in which the agent has done nothing yet.
inline constexpr ErrorKind notBegun{"not begun"};

// That of one whose agent may go on after it, since nobody could end it. It counts also when the turn was stopped.
inline constexpr ErrorKind stillWorks{"still works"};

// A way to do the turns of runs: with the adapter of an agent, its program, in a container. Any thread may call.
class AgentTurn {
 public:
  virtual ~AgentTurn() = default;

  // Whether this is the way for such a run. The first that says so gets its turns.
  virtual bool takes(const RunRecord& run) const = 0;

  // Fails for a run whose turn would be refused, before any place is made for it.
  virtual Result<> check(const RunRecord&) const { return {}; }

  // Does a turn to its end, or until the context ends. Nothing that the agent has started may go on after this, in a
  // container neither: what lies in its folder is committed next, however the turn ended. Errors are for the user.
  virtual Result<> run(const Context& context, const TurnTask& task) = 0;

  // Ends what agents still do in containers for a process of the bridge that was killed. Fails while that isn't
  // certain.
  virtual Result<> endLeftTurns(const Context&) { return {}; }
};

}  // namespace pelora::agents
