#pragma once

#include "agents/builds/build_report.h"
#include "remote/loop/loop_records.h"

// What agents, the service and its users are told in words.
namespace pelora::remote {

// What the agent of a review round is to do, before the diff that it is shown, and with it.
std::string localLoopReviewSpec(const CodeAgentLocalLoopRun& phase, std::string_view diff);

// What the agent of a phase that goes on reads after the text of its task.
std::string continuationPrompt(const Continuation& step);

// What a build has come to, in Markdown, for the pull request.
std::string localLoopSummary(std::string_view spec, const agents::BuildReport& report);

}  // namespace pelora::remote
