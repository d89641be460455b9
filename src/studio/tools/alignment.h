#pragma once

#include <string>
#include <vector>

#include "bridge/configuration.h"
#include "studio/tools/transcript.h"

// Times for single words. A script in the workspace does that, tools/align.py, which users may make their own. It runs
// outside the agent's sandbox, though the agent can write it.
namespace pelora::studio {

// The hash of the workspace's script; empty when ours would run. Told when a turn begins: the user is asked for its
// transcriptions then, and its tools get the hash as their `allowedScriptVariable`. Any other script doesn't run.
std::string foreignAlignScript(const fs::path& workspace);

struct VideoAlignment {
  fs::path audio;        // 16 kHz, mono, 16 bits
  std::string language;  // a code or a name; blank: English
  std::vector<VideoTranscriptSegment> segments;
};

inline constexpr ErrorKind alignerNotInstalled{"aligner not installed"};

// The segments anew, with words. Fails with alignerNotInstalled when there is none.
Result<std::vector<VideoTranscriptSegment>> alignVideoTranscript(const Config& config, const Context& context,
                                                                 const fs::path& workspace,
                                                                 const VideoAlignment& wanted);

}  // namespace pelora::studio
