#pragma once

#include <functional>
#include <map>
#include <set>

#include "agents/worktrees/run_record.h"
#include "bridge/bridge.h"

// Agents tidy up, and the user's branches and stashes may be gone after a run, or begin elsewhere. The commits that
// nothing else has stay for two weeks (keepCommit). Git lets nobody change a branch
// that is checked out elsewhere: what happens to such a one is the doing of whoever works there.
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

// Once the run has ended. The note goes. `tell` gets how the user has each back.
using TellLoss = std::function<void(std::string_view text)>;
Result<> keepLostReferences(const Context& context, const fs::path& note, const TellLoss& tell = {});

}  // namespace pelora::agents
