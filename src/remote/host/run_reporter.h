#pragma once

#include <mutex>

#include "agents/run_record.h"
#include "base/queue.h"
#include "remote/host/accepted_commands.h"

namespace pelora::remote {

// Tells the service what an agent says that it has had started here, about once a second. Any thread may call.
class RunReporter {
 public:
  RunReporter(Host& host, CommandReference command, Duration pause = 1s)
      : host_(host), command_(std::move(command)), pause_(pause) {}

  void output(std::string_view text);  // in pieces, as they come; never waits
  void finish();                       // nothing more will come

  // Posts whole lines until all is told after finish(), or the context ends. What the service can't be told by then is
  // left out, and so is the oldest of more than it can be told in time.
  void work(const Context& context);

 private:
  std::string takeLines(bool isLast);
  void post(const Context& context, std::string text);

  Host& host_;
  const CommandReference command_;
  const Duration pause_;
  std::mutex mutex_;
  std::string waiting_;
  Context finished_;
};

// How a run has ended, for the service. Without a record nothing better is known than that it has failed. What began
// before this process, at `since`, was cut off with the one before rather than stopped by somebody.
CommandResult resultOf(const agents::RunRecord* finished, const std::string& runID, Time since);

// Tells it, with a checkpoint where there is something to look at.
Result<> postRunEnd(const Context& context, const Host& host, const AcceptedCommand& accepted,
                    const CommandResult& result);

}  // namespace pelora::remote
