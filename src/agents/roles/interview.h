#pragma once

#include "agents/roles/roles.h"
#include "agents/run_record.h"
#include "agents/worktrees/project_commands.h"

// Questions to the user before a build, until there is a specification that can be built.
namespace pelora::agents {

struct InterviewTurn {
  std::string question, answer;  // the first answer is what is wanted

  void members(auto&& json) {
    json("Q", question);
    json("A", answer);
  }
};

struct InterviewReply {
  bool done = false;
  std::string question;
  std::vector<std::string> options;
  std::string spec;
  std::vector<std::string> criteria;
  std::string testCmd, buildCmd;

  void members(auto&& json) {
    json("done", done);
    json("question", question);
    json("options", options);
    json("spec", spec);
    json("criteria", criteria);
    json("testCmd", testCmd);
    json("buildCmd", buildCmd);
  }
};

struct InterviewAnswer {
  Result<InterviewReply> reply;
  LifecycleStageEvidence evidence;
};

// The next question, or the finished draft. A model that has asked enough, or only asks again what is wanted, is told
// to finish with what it has.
InterviewAnswer askOrFinish(Roles& roles, const Context& context, const RoleTask& task,
                            const std::vector<InterviewTurn>& answers, const DetectedCommands& detected);

// "c1", "c2", …
std::vector<AcceptanceCriterion> assignCriterionIDs(const std::vector<std::string>& criteria);

}  // namespace pelora::agents
