#pragma once

#include <string>
#include <string_view>
#include <vector>

// What agents write, made fit to be shown and stored: without secrets and, but for what the user decides on, without
// places of this machine.
namespace pelora::runtime {

// Passwords, keys and tokens become "[redacted]", but for what a shell would run within them.
std::string withoutSecrets(std::string_view text);

// What the user decides on, such as a command, a plan or a question, and the answer: whole but for secrets. What a
// command would run is never hidden, not even within a password. Of more than 64 KiB it says first that there is more.
std::string sanitizeAsked(std::string_view text);

// What a tool was told or gave back, without absolute paths. At most 8000 bytes, and "...".
std::string sanitizeToolDetail(std::string_view detail);

// Any text of an agent's, its paths shown as repositoryPathDisplay() does. Neither trimmed nor cut, so that pieces
// of a text fit together.
std::string sanitizeTextValueForWorkspace(std::string_view text, const std::vector<std::string>& roots);

// An agent's answer, which may be code: only literals that look like secrets are hidden, and only places that tell
// about this user. Those within the roots show as above. Neither trimmed nor cut.
std::string sanitizeAnswer(std::string_view text, const std::vector<std::string>& roots);

// "Managed workspace / <last folder>"; empty for no path.
std::string approvalWorkingDirectory(std::string_view path);

// `path` as seen from `root`: "." for the root itself, empty when it lies elsewhere. Either may have "\" for "/".
std::string safeRepositoryRelativePath(std::string_view root, std::string_view path);

// A path found in a text as seen from the first root that contains it, else "local path". Punctuation behind it
// stays.
std::string repositoryPathDisplay(std::string_view path, const std::vector<std::string>& roots);

}  // namespace pelora::runtime
