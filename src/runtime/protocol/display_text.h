#pragma once

#include <string>
#include <string_view>
#include <vector>

// What agents write, made fit to be shown and stored: without secrets and places of this machine.
namespace pelora::runtime {

// A command that waits for the user's word. At most 1000 bytes, and "..." behind what was longer.
std::string sanitizeApprovalCommand(std::string_view command);

// What a tool was told or gave back, without absolute paths. At most 8000 bytes.
std::string sanitizeToolDetail(std::string_view detail);

// "Managed workspace / <last folder>"; empty for no path.
std::string approvalWorkingDirectory(std::string_view path);

// `path` relative to `root`: "." for the root itself, empty when it lies elsewhere. Either may be written with "\".
std::string safeRepositoryRelativePath(std::string_view root, std::string_view path);

// A path found in a text, relative to the first root that contains it, else "local path". Punctuation at its end
// stays.
std::string repositoryPathDisplay(std::string_view path, const std::vector<std::string>& roots);

}  // namespace pelora::runtime
