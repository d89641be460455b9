#include <re2/re2.h>

#include "agents/access/ruleset.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using Rules = std::vector<PermissionRule>;
using Tools = std::vector<std::string>;
using enum PathScope;
using enum PermissionVerdict;

std::shared_ptr<const re2::RE2> pattern(const std::string& text) { return std::make_shared<const re2::RE2>(text); }

const Tools shell = {"Bash"};
const Tools readOnlyTools = {"Read", "Glob", "Grep", "LS", "NotebookRead"};
const Tools editTools = {"Write", "Edit", "MultiEdit", "NotebookEdit", "Delete"};

// Of this program, also under the names that agents give them.
const Tools videoAutoAllowTools = {"video_search_documents", "mcp__pelora__video_search_documents",
                                   "video_link_script",      "mcp__pelora__video_link_script",
                                   "video_draft_script",     "mcp__pelora__video_draft_script",
                                   "video_transcribe",       "mcp__pelora__video_transcribe"};

Rules safetyFloor() {
  // Both are for single commands, as they are judged, where no options stand behind "git".
  auto push = pattern(R"(^git\s+(?:push|send-pack|(?:lfs|subtree)\s+push)\b)");
  const std::string branch =
      R"((?:refs/heads/|heads/|origin/|upstream/)?(?:main|master|trunk|develop|production|prod)(?:[~^@:]\S*)?)";
  const std::string end = R"((?:\s|$))";
  // But not "main -- file", which only takes a file from there.
  const std::string whole = R"((?:$|\s+(?:[^-\s]|-[^-]|--\S)))";
  const std::string changes[] = {
      R"((?:checkout|switch)(?:\s+-\S+)*\s+)" + branch + whole,
      R"((?:reset|rebase)(?:\s[^;&|]*)?\s)" + branch + whole,
      R"(branch(?:\s+-\S+)*\s+(?:-[fdDmMC]+|--force|--delete|--move)(?:\s+-\S+)*\s+)" + branch + end,
      R"((?:fetch|pull)\s.*:)" + branch + end,
      R"((?:update-ref|symbolic-ref\s+HEAD)(?:\s+-\S+)*\s+)" + branch + end,
  };
  auto protectedBranch = pattern(fmt::format(R"(^git\s+(?:{}))", fmt::join(changes, "|")));
  return {
      {{.tools = shell, .command = push}, deny, "The agent never pushes; promote via a reviewed pull request instead."},
      {{.tools = shell, .command = protectedBranch}, deny, "Never operate on a protected branch (main, master, ...)."},
      {{.tools = shell, .changesOutside = OutsideChange::remove},
       ask,
       "Destructive delete outside the worktree needs your confirmation."},
      {{.pathScope = secrets}, ask, "Touching credentials (.env, ~/.ssh, ~/.aws, tokens) always asks."},
      {{.tools = editTools, .pathScope = outside},
       ask,
       "Writing outside the isolated worktree needs your confirmation."},
      {{.tools = shell, .changesOutside = OutsideChange::write},
       ask,
       "Writing outside the isolated worktree needs your confirmation."},
  };
}

Rules askRules() {
  return {
      {{.tools = readOnlyTools, .pathScope = inside}, allow, "Reading files in the worktree is safe."},
      {{.network = true}, ask, "Network access is outward-facing."},
      {{}, ask, "Ask for everything is on for this session."},
  };
}

Rules acceptEditsRules() {
  return {
      {{.tools = readOnlyTools, .pathScope = inside}, allow, "Reading files in the worktree is safe."},
      {{.tools = editTools, .pathScope = inside}, allow, "Edit contained to the worktree."},
      {{}, ask, "Only edits proceed automatically; confirm to continue."},
  };
}

Rules autoRules() {
  return {
      {{.tools = readOnlyTools}, allow, "Read-only."},
      {{.tools = videoAutoAllowTools}, allow, "Video Studio action within your Pelora workspace."},
      {{.tools = editTools, .pathScope = inside}, allow, "Edit contained to the worktree."},
      {{.network = true}, ask, "Network/web access is outward-facing."},
      {{.tools = shell, .isEveryday = true}, allow, "Common build/test/dev command."},
      {{.tools = shell}, ask, "Unrecognised command; confirm to run it."},
      {{}, ask, "Outward-facing action; confirm to proceed."},
  };
}

Rules outwardRules() {
  return {
      {{.tools = readOnlyTools}, allow, "Read-only."},
      {{.tools = editTools, .pathScope = inside}, allow, "Edit contained to the worktree."},
      {{.network = true}, allow, "Outward action - surfaced as a notice."},
      {{}, allow, "Auto-approved; surfaced as a notice."},
  };
}

}  // namespace

const PermissionRuleset& defaultRuleset() {
  static const PermissionRuleset ruleset = {.safetyFloor = safetyFloor(),
                                            .postures = {{PermissionPosture::ask, askRules()},
                                                         {PermissionPosture::acceptEdits, acceptEditsRules()},
                                                         {PermissionPosture::automatic, autoRules()},
                                                         {PermissionPosture::outward, outwardRules()}}};
  return ruleset;
}

bool isReadOnlyTool(std::string_view tool) {
  return std::any_of(readOnlyTools.begin(), readOnlyTools.end(),
                     [&](const auto& known) { return text::sameIgnoringCase(known, text::trim(tool)); });
}

}  // namespace pelora::agents
