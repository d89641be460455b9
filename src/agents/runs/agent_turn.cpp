#include "agents/runs/agent_turn.h"

namespace pelora::agents {

Asker askerOf(const RunRecord& run, const RunOrder& order) {
  return {.genKey = run.id,
          .sessionKey = run.conversationID == 0 ? run.id : std::to_string(run.conversationID),
          .posture = normalizePosture(run.posture),
          .worktreeDir = run.worktreeDir.empty() ? run.workspace : run.worktreeDir,
          .needsInputURL = order.needsInput.url,
          .needsInputToken = order.needsInput.token};
}

}  // namespace pelora::agents
