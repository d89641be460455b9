#pragma once

#include <functional>
#include <map>
#include <set>

#include "agents/worktrees/run_record.h"
#include "bridge/bridge.h"

// Agents may delete or reset the user's branches and stashes. Commits that would be lost with them are kept for two
// weeks (keepCommit). Branches that are checked out elsewhere don't count: git lets only those change them who work
// there.
namespace pelora::agents {

// Where that is written down which was there before a run.
inline constexpr std::string_view referenceNote = ".references";
fs::path referenceNoteOf(const Config& config, std::string_view runID);

void noteReferences(const Config& config, const Context& context, const RunRecord& run);

// What such a note tells of the repository. Without a note, nothing.
struct RepositoryBefore {
  std::set<std::string, std::less<>> branches;
  std::map<fs::path, std::string> movedSubmodules;  // that stood at another commit than the user's checkout names
};
RepositoryBefore readReferences(const fs::path& note);

// Once the run has ended: keeps what has gone since, and removes the note. `tell` gets how the user has each back.
using TellLoss = std::function<void(std::string_view text)>;
void keepLostReferences(const Context& context, const fs::path& note, const TellLoss& tell = {});

}  // namespace pelora::agents
