#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/files.h"

// Sends a finished video from a project's `renders` to the storage where its users see it.
namespace pelora::studio {

bool videoPublishRelativeAllowed(std::string_view file);

// An address that was signed for one upload. `domain` begins with a dot.
Result<> validateVideoPublishTarget(std::string_view url, std::string_view domain);

// The size of what was sent. Fails when the file lies elsewhere than in the workspace's `renders`, behind a link say,
// or changes on the way.
Result<std::uint64_t> uploadVideoRender(const Context& context, const fs::path& workspace, const fs::path& file,
                                        std::string_view uploadURL, std::string_view contentType);

}  // namespace pelora::studio
