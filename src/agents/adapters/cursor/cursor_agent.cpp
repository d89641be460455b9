#include "agents/adapters/coding_agent.h"

namespace pelora::agents {

namespace {

class CursorAgent : public CodingAgent {
 public:
  CLIInvocation invocation(const CLITurn& turn) const override {
    constexpr std::size_t longestArgument = 120'000;  // Linux takes none of 128 KiB or more
    CLIInvocation call{.arguments = {"-p"}};
    if (turn.access >= CLIAccess::edit) call.add({"--force"});
    call.add({"--output-format", "text"});
    call.addModel(turn);
    auto prompt = turn.plainPrompt();
    bool isLong = prompt.size() >= longestArgument;
    (isLong ? call.input : call.arguments.emplace_back()).swap(prompt);
    return call;
  }
};

}  // namespace

std::shared_ptr<const CodingAgent> cursorAgent() { return std::make_shared<CursorAgent>(); }

}  // namespace pelora::agents
