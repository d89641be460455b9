#pragma once

// For its shell, codex writes all variables that it has into a file that everybody on this machine may read, the user's
// keys among them, and leaves that when it is killed.
namespace pelora::agents {

// Keeps codex from that, behind its option "-c".
inline constexpr auto noCodexSnapshots = "features.shell_snapshot=false";

// Removes those that hold the variables of agents which this program has started.
void removeLeftCodexSnapshots();

}  // namespace pelora::agents
