#pragma once

#include <mutex>

#include "agents/worktrees/run_record.h"
#include "base/queue.h"
#include "remote/host/accepted_commands.h"

namespace pelora::remote {

// Tells the service what an agent says that it has had started here, about once a second, and in the end how it went.
// Any thread may call.
class RunReporter {
 public:
  RunReporter(Host& host, CommandReference command) : host_(host), command_(std::move(command)) {}

  void output(std::string_view text);  // in pieces, as they come; never waits

  // Posts what there is until finish() was called and all is told, or the context ends.
  void work(const Context& context);
  void finish();

 private:
  Host& host_;
  const CommandReference command_;
};

// How a run has ended, for the service. Without a record nothing better is known than that it has failed.
CommandResult resultOf(const agents::RunRecord* finished, const std::string& runID);

// Tells it, with a checkpoint where there is something to look at.
Result<> tellEnd(const Context& context, const Host& host, const AcceptedCommand& accepted,
                 const CommandResult& result);

}  // namespace pelora::remote
