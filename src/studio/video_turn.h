#pragma once

#include "bridge/cloud.h"
#include "studio/studio.h"

namespace pelora::studio {

// One turn of a chat about a video, and what the user wants of the agent.
struct VideoAgentTurn {
  Studio& studio;
  const Context context;                         // ends when the turn is stopped
  const std::shared_ptr<Generation> generation;  // to which those attach who watch it
  fs::path workspace;
  std::uint64_t projectID = 0, conversationID = 0;
  std::string cli, model, reasoningEffort, input;
  CloudSession session;  // whose video it is, and under whose sign-in
};

// From the files that the agent shall know to the stored answer.
void runVideoStudioChat(const VideoAgentTurn& turn);

}  // namespace pelora::studio
