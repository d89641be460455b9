#pragma once

#include "bridge/toolbox.h"
#include "chat/skills.h"

namespace pelora::chat {

// Gives the skills to agents: those for every conversation as instructions, unless they are installed already, and
// the others by the tool `load_skill` and as prompts. The service learns of each that was given.
void addSkills(Toolbox& toolbox, Skills& skills);

// The former, to stand before what agents are told that the daemon starts: few of them read what a tool server says of
// itself, and files with skills only when they think of it. `known` says which of them the agent's session has had: it
// gets them once, and anew when they have changed.
std::string alwaysOnInstructions(Skills& skills, const Context& context, std::string& known);

// For a model that has no session, and gets all of them with each question. May be empty.
std::string alwaysOnText(Skills& skills);

}  // namespace pelora::chat
