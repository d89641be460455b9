#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <set>

#include "base/tasks.h"
#include "runtime/protocol/adapter.h"

namespace pelora::runtime {

// A provider whose model answers with text and nothing else: it uses no tools, asks nothing back, and knows nothing of
// earlier turns.
class CompletionAdapter : public Adapter {
 public:
  using Say = std::function<void(std::string piece)>;
  // Gives the answer to `say` as it comes, and to `think` what is thought before and no part of it, both on the thread
  // of the turn. What it says after the end of the context is dropped.
  using Complete = std::function<Result<std::optional<UsageEvent>>(
      const Context& context, const ExecutionRequest& request, const Say& say, const Say& think)>;
  using Describe = std::function<ProviderInstance()>;

  static constexpr RuntimeCapabilities capabilities = {.textOutput = true, .interrupt = true};

  CompletionAdapter(Describe describe, Complete complete)
      : describe_(std::move(describe)), complete_(std::move(complete)) {}

  Result<ProviderInstance> describe(const Context&) override { return describe_(); }
  Result<SessionHandle> start(const Context& context, const ExecutionRequest& request) override;
  Result<SessionHandle> resume(const Context&, const ExecutionRequest&) override;

 private:
  class Answer;
  void run(const Context& open, Answer& answer);
  void leave(const std::string& segmentID);

  const Describe describe_;
  const Complete complete_;
  std::mutex mutex_;
  std::set<std::string> working_;  // the segments that it answers in
  Tasks tasks_;                    // one for each turn; last, since they use the rest
};

}  // namespace pelora::runtime
