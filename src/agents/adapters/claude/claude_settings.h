#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "base/process.h"

// What holds for the user's `claude` in each turn, whoever starts it.
namespace pelora::agents {

// What becomes of files such as ".env", which claude would else read unasked like all that lies in its folder.
enum class Secrets { hidden, asked, open };

using ClaudeSettings = std::map<std::string, json::Raw>;

// For its option "--settings", with `others` beside what is needed. The user is asked for these tools, too; they are
// named as claude names them.
std::string claudeSettings(Secrets secrets, const std::vector<std::string>& askedTools = {},
                           ClaudeSettings others = {});

// What the user's own settings say of the way to his model, as companies set it up. His rules and hooks aren't among
// it: they would allow what people are asked about here.
struct ClaudeModelAccess {
  ClaudeSettings settings;
  Variables variables;

  static ClaudeModelAccess ofUser();
  bool hasSignIn() const;
};

// His instructions for all projects, to be put before a conversation; empty when there are none.
std::string claudeMemory();

// For its environment, beside others.
Variables claudeVariables();

// Permission rules judge each shell command as one that runs in the turn's folder. With this variable each does begin
// there, and these words tell claude.
constexpr auto claudeStaysInFolder = "CLAUDE_BASH_MAINTAIN_PROJECT_WORKING_DIR";
constexpr auto claudeStaysInFolderWords =
    "Each shell command begins in the folder at hand again, wherever the last one has gone.";

}  // namespace pelora::agents
