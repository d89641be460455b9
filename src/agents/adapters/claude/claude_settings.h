#pragma once

#include <string>
#include <vector>

#include "base/process.h"

// What holds for the user's `claude` in each turn, whoever starts it.
namespace pelora::agents {

// What becomes of files such as ".env", which claude would else read unasked like all that lies in its folder.
enum class Secrets { hidden, asked, open };

// For its option "--settings". The user is asked for these tools, too; they are named as claude names them.
std::string claudeSettings(Secrets secrets, const std::vector<std::string>& askedTools = {});

// For its environment, beside others.
Variables claudeVariables();

// Permission rules judge each shell command as one that runs in the turn's folder. With this variable each does begin
// there, and these words tell claude.
constexpr auto claudeStaysInFolder = "CLAUDE_BASH_MAINTAIN_PROJECT_WORKING_DIR";
constexpr auto claudeStaysInFolderWords =
    "Each shell command begins in the folder at hand again, wherever the last one has gone.";

}  // namespace pelora::agents
