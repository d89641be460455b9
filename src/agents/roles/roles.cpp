#include "agents/roles/roles.h"

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "agents/roles/role_turn.h"
#include "agents/runs/run_patch.h"
#include "runtime/protocol/display_text.h"
#include "runtime/turn_request.h"

namespace pelora::agents {

namespace {

std::string lifecycleProviderInstanceID(std::string_view program) {
  auto name = text::lower(text::trim(program));
  return name.empty() ? "" : providerInstanceOf(name);
}

}  // namespace

RoleAnswer Roles::ask(const Context& context, const RoleTask& task, const RoleQuestion& question) {
  auto answer = askOnce(context, task, question);
  while (!answer.content && task.mayRetry && task.mayRetry(answer.content.error())) {
    answer = askOnce(context, task, question);
  }
  return answer;
}

RoleAnswer Roles::askOnce(const Context& context, const RoleTask& task, const RoleQuestion& question) {
  LifecycleStageEvidence evidence{.role = question.role};
  auto content = answer(context, task, question, evidence);
  // Model services repeat the key that they refuse, and this goes into reports.
  if (!content) content = fail(content.error().kind(), "{}", runtime::withoutSecrets(content.error().text()));
  if (!content && !evidence.failure) evidence.failure = {"completion", content.error().text()};
  if (evidence.failure) evidence.failure->message = runtime::withoutSecrets(evidence.failure->message);
  return {std::move(content), std::move(evidence)};
}

Result<std::string> Roles::answer(const Context& context, const RoleTask& task, const RoleQuestion& question,
                                  LifecycleStageEvidence& evidence) {
  auto at = [&](const char* stage, auto result) {
    if (!result) evidence.failure = {stage, result.error().text()};
    return result;
  };
  const auto& [account, conversation, delegation, folder, program, model, mayRetry] = task;
  const auto profile =
      TRY(at("profile_resolution",
             resolveLifecycleProfileForTask(bridge_, context, account, question.role, conversation, delegation)));
  evidence.profile = profile;
  for (auto& skill : evidence.profile.skills) skill.body.clear();
  auto skills =
      TRY(at("skill_resolution", lifecycleProfileSkills(context, skills_, account, profile.skills, question.skills)));
  const LifecycleRuntimeSelectionRequest wanted{
      .profile = profile,
      .delegation = delegation,
      .fallbackProviderInstanceID = lifecycleProviderInstanceID(program),
      .fallbackModelID = normalizeSubscriptionCLIModel(text::lower(text::trim(program)), model),
      .byAnother = question.byAnother};
  const auto selection = TRY(at("selection", selectLifecycleRuntime(adapters_, context, wanted, evidence)));

  LifecycleCompletionRequest request{.task = task,
                                     .profile = profile,
                                     .selection = selection,
                                     .role = question.role,
                                     .instructions = question.instructions,
                                     .input = question.input(skills),
                                     .schema = question.schema,
                                     .proseAs = question.proseAs};
  if (question.inputHasSkills) {
    auto required = std::span(skills).first(profile.skills.size());  // the others may be cut
    TRY(at("skill_resolution", validateRenderedLifecycleSkills(request.input, required)));
  } else {
    request.instructions = roleInstructions(question.instructions, skills);
  }
  if (question.diff) {
    auto room =
        runtime::roomFor(selection.provider.instance,
                         {.modelID = selection.modelID, .instructions = request.instructions, .input = request.input});
    request.input +=
        question.diff->empty() ? "(empty diff - the agent produced no changes)" : patchWithin(room, *question.diff);
  }
  return completeLifecycle(bridge_, store_, context, request, evidence);
}

}  // namespace pelora::agents
