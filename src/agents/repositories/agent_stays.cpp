#include "agents/repositories/agent_stays.h"

#include <unistd.h>

#include <limits>

#include "agents/repositories/git_settings.h"
#include "agents/repositories/revisions.h"
#include "agents/repositories/user_programs.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr auto setting = "pelora.agentSince", branches = "pelora.agentbranch";

// By the clock that also gives files their times, but for those that somebody has just looked at: these get exact ones,
// which may be later.
std::string now() {
  timespec time{};
  (void)::clock_gettime(CLOCK_REALTIME_COARSE, &time);
  return std::to_string(millisecondsOf(time));
}

}  // namespace

AgentStay newStay(const Context& context, const fs::path& checkout) {
  AgentStay stay{.since = now()};
  for (const auto& part : programsIn(context, checkout)) {
    if (auto digest = digestOf(context, part)) stay.programs[part] = *digest;
  }
  return stay;
}

Result<> noteAgentIn(const Context& context, const fs::path& checkout, const AgentStay& stay) {
  return changeSettings(context, checkout, {"--add", setting, stay.since});
}

Result<> noteAgentGone(const Context& context, const fs::path& checkout, const AgentStay& stay, Time end) {
  constexpr auto harmless = "0 0";  // of all that have changed nothing, one remains
  const Stay since{text::toNumber<std::int64_t>(stay.since).value_or(0), std::numeric_limits<std::int64_t>::max()};
  // Installations write files anew without changing them.
  auto isSame = [&](const fs::path& part) {
    auto before = stay.programs.find(part);
    return checkPart(part, {since}) ||
           (before != stay.programs.end() && before->second == digestOf(context, part).value_or(""));
  };
  const auto programs = programsIn(context, checkout);
  auto left = std::all_of(programs.begin(), programs.end(), isSame)
                  ? harmless
                  : fmt::format("{} {}", stay.since, end.nanoseconds() / 1'000'000);
  return changeSettings(context, checkout,
                        {"--replace-all", setting, left, fmt::format("^({}|{})$", stay.since, harmless)});
}

Result<> noteSwitch(const Context& context, const fs::path& checkout, const std::string& before,
                    const std::string& base) {
  const auto top = checkoutOf(context, checkout);
  auto changedSince = [&](const std::string& commit, const std::vector<fs::path>& files) {
    if (files.empty()) return files;
    std::vector<std::string> compare{"diff", "--name-only", "-z", commit, "HEAD", "--"};
    compare.insert(compare.end(), files.begin(), files.end());
    auto changed = gitRun(context, GitFolder{top}, std::move(compare), {{"GIT_LITERAL_PATHSPECS", "1"}});
    auto names = listedNames(changed.output);
    return std::vector<fs::path>(names.begin(), names.end());
  };
  // What the user's branches have had since they parted isn't an agent's.
  auto common = gitAnswer(context, top, {"merge-base", "HEAD", before, base}).value_or(before);
  auto changed = changedSince(common, changedSince(before, programsIn(context, top)));
  if (changed.empty()) return {};
  auto since = now();
  for (const auto& file : changed) {
    (void)::lchown((top / file).c_str(), uid_t(-1), gid_t(-1));  // changes nothing but the time
  }
  return changeSettings(context, checkout,
                        {"--add", setting, fmt::format("{} {}", since, Time::now().nanoseconds() / 1'000'000)});
}

void noteAgentsBranch(const Context& context, const fs::path& repository, const std::string& branch) {
  (void)changeSettings(context, repository, {"--fixed-value", "--replace-all", branches, branch, branch});
}

bool mayBeOfAgent(const Context& context, const fs::path& repository, const std::string& base) {
  constexpr std::string_view remote = "origin/";
  auto name = base.starts_with(remote) ? base.substr(remote.size()) : base;
  return gitRun(context, repository, {"config", "--fixed-value", "--get", branches, name}).succeeded() ||
         !resolveStartPoint(context, repository, name);
}

bool hasHadAgent(const Context& context, const fs::path& checkout) {
  return gitRun(context, checkout, {"config", "--get", setting}).succeeded().has_value();
}

}  // namespace pelora::agents
