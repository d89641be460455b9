#pragma once

#include "agents/adapters/agent_adapter.h"
#include "agents/adapters/opencode/opencode_turn.h"
#include "agents/adapters/running_turns.h"

namespace pelora::agents {

struct OpencodeOptions : AdapterOptions {
  // The address of its server, which runs by then and must leave alone what a repository tells it to do.
  std::function<Result<std::string>(const Context& context)> server;
  std::function<void()> idle = {};  // called when no turn is left

  // Before each turn, with its folder: refuses one where OpenCode would run programs that nobody has asked for.
  std::function<Result<>(const Context& context, const std::string& folder)> checkFolder = {};

  // Of the model, while neither a tool works nor the user is asked. Then its connection must be dead.
  Duration longestSilence = 5min;
};

// The user's OpenCode as a provider. All turns share one server, which may be another one the next time: it finds its
// sessions again.
class OpencodeAdapter : public AgentAdapter {
 public:
  explicit OpencodeAdapter(OpencodeOptions options) : options_(std::move(options)), turns_(options_.idle) {}

  Result<runtime::ProviderInstance> describe(const Context& context) override;

  bool hasTurns() const { return !turns_.all().empty(); }

 private:
  Result<runtime::SessionHandle> begin(const Context& context, const runtime::ExecutionRequest& request,
                                       bool resumed) override;

  const OpencodeOptions options_;
  RunningTurns<OpencodeTurn> turns_;  // last: they use the others
};

}  // namespace pelora::agents
