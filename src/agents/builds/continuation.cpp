#include "agents/builds/continuation.h"

#include <fmt/format.h>

namespace pelora::agents {

std::string Continuation::prompt() const {
  constexpr std::string_view form =
      "\n\nResume the interrupted {} step in its existing workspace. Inspect the saved state before acting and "
      "preserve "
      "completed work. Do not repeat external effects unless the recorded decision explicitly authorizes them.\n"
      "Saved checkpoint: {}\nProgress: {}\nInterrupted action: {}\nNext action: {}\nUncertainty: {}\nUser decision: {}"
      "\nCurrent observed state: {}";
  return fmt::format(form, role, checkpointID, progressJSON, interruptedAction, nextAction, uncertainty, decision,
                     liveProgressJSON);
}

}  // namespace pelora::agents
