#include "remote/host/project_runs.h"

namespace pelora::remote {

Result<PreparedWork> ProjectRuns::startRemoteProjectCodeAgent(const Context&, const CommandReference&,
                                                              const ProjectCodeAgentRunPayload&) {
  return fail("not built yet");
}

Result<PreparedWork> ProjectRuns::continueRemoteProjectCodeAgent(const Context&, const CommandReference&,
                                                                 std::string_view) {
  return fail("not built yet");
}

bool ProjectRuns::stopRemoteProjectCodeAgent(const Context&, const CommandReference&) { return false; }

CommandResult ProjectRuns::discard(const Context&, const CommandReference&) {
  return {.state = "cancelled", .summary = "The isolated worktree was already unavailable."};
}

std::size_t ProjectRuns::stopAllRemoteProjectCodeAgentRuns(const Context&, const Account*) { return 0; }

void ProjectRuns::tellMissingEnd(const Context&, const AcceptedCommand&) {}

}  // namespace pelora::remote
