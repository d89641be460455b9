#include "agents/runs/promote.h"

#include "agents/repositories/branch_names.h"
#include "agents/repositories/git_command.h"
#include "base/text.h"
#include "bridge/diagnostic_text.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

struct PromoteReply {
  bool pushed = false;
  std::string error, branch, prURL;
  std::optional<std::string> compareURL;

  void members(auto&& json) {
    json("pushed", pushed);
    json("error", error, json::OmitEmpty);
    json("branch", branch, json::OmitEmpty);
    json("prURL", prURL, json::OmitEmpty);
    json("compareURL", compareURL, json::OmitEmpty);
  }
};

std::string firstHTTPURL(std::string_view text) {
  auto line = text::onOneLine(text);
  for (auto word : text::split(line, " ")) {
    if (word.starts_with("http://") || word.starts_with("https://")) return std::string(word);
  }
  return {};
}

// The address of the new pull request; empty when there is none.
std::string ghPRCreate(const Context& context, const fs::path& folder, const RunRecord& run) {
  std::vector<std::string> arguments{"pr", "create", "--head", run.branch, "--fill"};
  if (!text::isBlank(run.baseBranch)) arguments.insert(arguments.end(), {"--base", run.baseBranch});
  auto finished = pelora::run(context, {.program = "gh", .arguments = std::move(arguments), .folder = folder});
  return finished.succeeded() ? firstHTTPURL(finished.output) : "";
}

PromoteReply promote(const Context& context, const RunRecord& run) {
  const fs::path folder = run.worktreeDir;
  auto origin = gitAnswer(context, folder, {"remote", "get-url", "origin"});
  if (!origin && !gitAnswer(context, folder, {"rev-parse", "--git-dir"})) {
    return {.error = fmt::format("the run's repository isn't at {} any more", run.workspace)};
  }
  if (!origin || origin->empty()) return {.error = "no 'origin' remote is configured to push to"};
  // Both names in full: "+main" is a branch, and settings of the repository could send a short one elsewhere.
  auto branch = fmt::format("refs/heads/{0}:refs/heads/{0}", run.branch);
  auto pushed = gitRun(context, folder, {"push", "-u", "origin", std::move(branch)}, {{"GIT_TERMINAL_PROMPT", "0"}});
  if (!pushed.succeeded()) return {.error = "git push failed: " + sanitizeManagedDiagnostic(gitWords(pushed))};
  PromoteReply reply{.pushed = true, .branch = run.branch, .prURL = ghPRCreate(context, folder, run)};
  if (reply.prURL.empty()) reply.compareURL = compareURL(remoteWebURL(*origin), run.baseBranch, run.branch);
  return reply;
}

void handlePromote(http::Request& request, http::ResponseWriter& reply, RunRegistry& runs) {
  auto run = findRequestedRun(request, reply, runs);
  if (!run) return;
  auto held = run->lifecycle.take(request.context);
  if (!held) return;  // the client has left
  auto record = run->record();
  if (record.running()) return http::writeError(reply, 400, "run is still in progress");
  if (record.worktreeDir.empty() || record.branch.empty()) {
    return http::writeError(reply, 400, "run has no branch to promote");
  }
  if (isProtectedBranch(record.branch)) return http::writeError(reply, 400, "refusing to push a protected branch");
  http::writeJSON(reply, 200, promote(request.context, record));
}

}  // namespace

void addPromoteRoute(Room& room, RunRegistry& runs) {
  room.answer("/code-agent/promote", http::only("POST", http::with(handlePromote, runs)));
}

std::string remoteWebURL(std::string_view remote) {
  remote = text::trim(remote);
  if (remote.ends_with(".git")) remote.remove_suffix(4);
  for (std::string_view scheme : {"ssh://", "http://", "https://"}) {
    if (!remote.starts_with(scheme)) continue;
    remote.remove_prefix(scheme.size());
    auto host = remote.substr(0, remote.find('/'));
    if (auto at = host.rfind('@'); at != host.npos) remote.remove_prefix(at + 1);
    return fmt::format("https://{}", remote);
  }
  auto at = remote.find('@'), colon = remote.find(':');
  if (at == remote.npos || at == 0 || colon == remote.npos || colon < at || remote.find('/') < colon) return {};
  auto path = remote.substr(colon + 1);
  if (path.starts_with('/')) path.remove_prefix(1);
  return fmt::format("https://{}/{}", remote.substr(at + 1, colon - at - 1), path);
}

std::string compareURL(const std::string& web, std::string_view base, std::string_view branch) {
  if (web.empty()) return {};
  if (web.find("gitlab.") != web.npos) return fmt::format("{}/-/compare/{}...{}", web, base, branch);
  return fmt::format("{}/compare/{}...{}?expand=1", web, base, branch);
}

}  // namespace pelora::agents
