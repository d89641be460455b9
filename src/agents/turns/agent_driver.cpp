#include "agents/turns/agent_driver.h"

namespace pelora::agents {

Asker askerOf(const RunRecord& run, const RunInputs& inputs, const fs::path& folder) {
  bool hasOwnStashes = run.location != ThreadPlace::checkout;
  return {.genKey = run.id,
          .sessionKey = run.conversationID == 0 ? run.id : std::to_string(run.conversationID),
          .posture = run.posture,
          .worktreeDir = run.folder(),
          .folder = folder.string(),
          .agreedCommands = {run.build.buildCmd, run.build.testCmd, hasOwnStashes ? "git stash drop" : ""},
          .needsInputURL = inputs.needsInput.url,
          .needsInputToken = inputs.needsInput.token,
          .unattended = inputs.unattended,
          .worksOn = run.isBuild(),
          .account = run.account,
          .neverUnasked = inputs.neverUnasked,
          .questions = inputs.questions};
}

Variables buildAgentEnv(const RunRecord& run, const RunCredentials& credentials) {
  auto variables = credentials.subscription.variables;
  variables["PELORA_RUN_ID"] = run.id;
  if (run.conversationID != 0) variables["PELORA_CONVERSATION_ID"] = std::to_string(run.conversationID);
  return variables;
}

}  // namespace pelora::agents
