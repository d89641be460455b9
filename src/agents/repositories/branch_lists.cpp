#include "agents/repositories/branch_lists.h"

#include <map>

#include "agents/repositories/git_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::string_view localBranches = "refs/heads/", remoteBranches = "refs/remotes/origin/";

std::string_view without(std::string_view prefix, std::string_view text) {
  return text.starts_with(prefix) ? text.substr(prefix.size()) : text;
}

}  // namespace

Result<RemoteBranches> listRemoteBranches(const Context& context, const fs::path& clone) {
  auto listed = gitRun(context, clone,
                       {"for-each-ref", "--sort=refname", "--sort=-committerdate", "--format=%(refname:strip=3)",
                        "refs/remotes/origin"});
  if (!listed.succeeded()) return fail("list branches: {}", gitWords(listed));
  RemoteBranches branches;
  for (auto line : text::split(listed.output, "\n")) {
    if (!line.empty() && line != "HEAD") branches.names.emplace_back(line);
  }
  auto head = gitAnswer(context, clone, {"symbolic-ref", "refs/remotes/origin/HEAD"}).value_or("");
  branches.defaultBranch = without(remoteBranches, head);
  return branches;
}

Result<std::vector<std::string>> listWorkspaceBranches(const Context& context, const fs::path& checkout) {
  auto listed = TRY(gitAnswer(context, checkout,
                              {"for-each-ref", "--sort=refname", "--format=%(committerdate:unix)%09%(refname)",
                               "refs/heads", "refs/remotes/origin"}));
  std::map<std::string, std::int64_t> times;
  for (auto line : text::split(listed, "\n")) {
    auto name = line.substr(line.find('\t') + 1);
    if (name.empty() || name == "refs/remotes/origin/HEAD") continue;
    auto time = text::toNumber<std::int64_t>(line.substr(0, line.find('\t'))).value_or(0);
    times.emplace(without(remoteBranches, without(localBranches, name)), time);  // "refs/heads/…" comes first
  }
  std::vector<std::string> names;
  for (const auto& [name, time] : times) names.push_back(name);
  std::stable_sort(names.begin(), names.end(), [&](const auto& a, const auto& b) { return times[a] > times[b]; });
  return names;
}

}  // namespace pelora::agents
