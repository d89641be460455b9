#pragma once

#include <functional>
#include <map>
#include <set>

#include "agents/run_record.h"
#include "bridge/bridge.h"

// Agents may delete or reset the user's branches and stashes. Commits that would be lost with them are kept for two
// weeks (keepCommit). Branches that are checked out elsewhere don't count: git lets only those change them who work
// there.
namespace pelora::agents {

// The file that lists the branches and stashes before a run.
inline constexpr std::string_view referenceNote = ".references";
fs::path referenceNoteOf(const Config& config, std::string_view runID);

void noteReferences(const Config& config, const Context& context, const RunRecord& run);

// What such a note says of the repository; empty without one.
struct RepositoryBefore {
  std::set<std::string, std::less<>> branches;
  std::map<fs::path, std::string> movedSubmodules;  // that stood at another commit than the user's checkout names
};
RepositoryBefore readReferences(const fs::path& note);

// After the run: keeps the commits of lost branches and stashes, and removes the note. `report` gets the commands by
// which the user can restore them.
using ReportLoss = std::function<void(std::string_view text)>;
void keepLostReferences(const Context& context, const fs::path& note, const ReportLoss& report = {});

}  // namespace pelora::agents
