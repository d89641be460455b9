#pragma once

#include "agents/run_record.h"
#include "remote/loop/loop_records.h"

// The branch on which the phases of a piece of work bring their results together, at the repository's origin. What has
// been done with them stands in references of the clone, so that the next process knows it, too.
namespace pelora::remote {

// Whether phases may push to a branch of that name.
Result<> localLoopValidBranch(std::string_view branch);

// The revision of the base branch that was last fetched.
std::string publishedBase(const CodeAgentLocalLoopRun& phase);

// Whether a build could bring a result there: else its agent would work for nothing. The error is for the user.
Result<> checkWorkBranchIsFree(const Context& context, const fs::path& clone, const CodeAgentLocalLoopRun& phase);

// The last commit of a run that has ended; empty when it has added none to its base. A review that has found nothing to
// mend is done all the same, and gives the commit that it has looked at.
Result<std::string> resultOf(const Context& context, const agents::RunRecord& run);

// Pushes it there. A build that was done anew takes the place of what earlier phases of the same work have pushed, but
// of nobody else's commits. Errors are for the user.
Result<> pushToWorkBranch(const Context& context, const agents::RunRecord& run, const std::string& commit,
                          const CodeAgentLocalLoopRun& phase);

// Whether the service has got this result.
void noteDelivered(const Context& context, const agents::RunRecord& run, const std::string& commit);
bool isDelivered(const Context& context, const agents::RunRecord& run, const std::string& commit);

}  // namespace pelora::remote
