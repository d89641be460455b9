#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

// Files in a video project's folder that are kept up for its agent. The folder is the user's, and others write there
// at the same time: only what carries a marker of ours is changed.
namespace pelora::studio {

// For changes of what several write: turns, the agents' tools, windows. Lasts as long as the descriptor.
Result<Descriptor> lockVideoWorkspace(const Context& context, const fs::path& workspace);

// Leaves a file alone that has this content already.
Result<> writeFileIfChanged(const fs::path& file, std::string_view content);

// `existing` with `block`, which begins and ends with its markers, in the place of the last one, else at the end.
// Whatever else the user has written there stays.
std::string upsertMarkerBlock(std::string_view existing, std::string_view start, std::string_view end,
                              std::string_view block);

// The same for the workspace's AGENTS.md, which is made when missing. `text` goes between the markers.
Result<> updateAgentsFile(const Context& context, const fs::path& workspace, std::string_view start,
                          std::string_view end, std::string text);

// For files that are ours as a whole as long as the marker stands somewhere in them. Another one of that name is the
// user's: writing fails, removing leaves it.
Result<> writeManagedVideoFile(const fs::path& file, std::string_view marker, std::string_view content);
Result<> removeManagedVideoFile(const fs::path& file, std::string_view marker);

// Puts a line before what such a file holds, once.
void annotateManagedVideoFile(const fs::path& file, std::string_view marker, std::string_view warning);

// For files that are written one by one, so that one that fails holds back no other: all their failures as one.
Result<> allOf(const std::vector<Result<>>& written);

}  // namespace pelora::studio
