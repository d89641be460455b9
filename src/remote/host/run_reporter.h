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

  // Posts whole lines until finish(), or until the context ends. One without an end goes out when the agent says no
  // more, as before a long test. If the agent writes more than can be posted, the oldest lines are left out. Returns
  // what the service doesn't have yet, for tellRunEnd().
  std::vector<CommandEvent> work(const Context& context);

 private:
  std::string takeLines(bool isLast);

  Host& host_;
  const CommandReference command_;
  const Duration pause_;
  std::mutex mutex_;
  std::string waiting_;
  Clock::time_point lastSaid_;
  Event finished_;
};

// How a run has ended, for the service. One without a record counts as failed. One that began before `since`, when this
// process did, was cut off with the process before rather than stopped by its user.
CommandResult resultOf(const agents::RunRecord* finished, const std::string& runID, Time since);

// Tells it behind the agent's last words, with a checkpoint unless the run was cancelled. Goes on until the service
// knows it; false when the context ended before.
bool tellRunEnd(const Context& context, const Host& host, const AcceptedCommand& accepted, const CommandResult& result);

}  // namespace pelora::remote
