#pragma once

#include "agents/adapters/approvals.h"
#include "agents/adapters/turn_needs.h"
#include "runtime/protocol/adapter.h"

namespace pelora::agents {

// The agent's program had ended before the turn began: a new adapter can do it.
inline constexpr ErrorKind programEnded{"program ended"};

struct AdapterOptions {
  runtime::ProviderInstance instance;  // as the agent shall describe itself
  std::string workingDirectory;        // for turns that name none; as the agent sees it

  LoadFile attachment = [](auto&&...) { return fail("attachments are unavailable"); };
  GiveTools tools = [](auto&&...) { return TurnTools(); };
  std::shared_ptr<Approvals> approvals = std::make_shared<Approvals>();

  // The request's attachments.
  Result<std::vector<TurnFile>> filesOf(const Context& context, const runtime::ExecutionRequest& request) const {
    std::vector<TurnFile> files;
    for (const auto& reference : request.attachments) files.push_back(TRY(attachment(context, request, reference)));
    return files;
  }
};

// One of the user's agent programs as a provider of AI turns. Nobody may call its turns after it has gone.
class AgentAdapter : public runtime::Adapter {
 public:
  // False once the program has ended, or never came to answer: a new adapter is worth trying then. One that
  // refuses to work, such as a program that is too new, stays usable and says why.
  virtual bool usable() const { return true; }

  // Whether a model service has refused the sign-in that the program has. It may keep that one until it ends, whatever
  // the user does, so the next turns are for a new program.
  virtual bool refused() const { return false; }

  Result<runtime::SessionHandle> start(const Context& context, const runtime::ExecutionRequest& request) override {
    return begin(context, request, false);
  }
  Result<runtime::SessionHandle> resume(const Context& context, const runtime::ExecutionRequest& request) override {
    return begin(context, request, true);
  }

 protected:
  virtual Result<runtime::SessionHandle> begin(const Context& context, const runtime::ExecutionRequest& request,
                                               bool resumed) = 0;
};

}  // namespace pelora::agents
