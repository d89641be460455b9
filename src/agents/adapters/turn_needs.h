#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/files.h"
#include "runtime/protocol/execution_request.h"

// What an agent needs for a turn that it can't have by itself.
namespace pelora::agents {

// The bridge as its tool server.
struct TurnTools {
  std::vector<std::string> command;  // as the agent sees the program; empty when the turn needs no tools of ours
  std::shared_ptr<void> held;        // what the server needs; let go when the turn has ended, before its events end

  // Its tools that the user is asked for before they run, unless the turn may do anything; all others run at once. Only
  // claude and codex can be told.
  std::vector<std::string> asked = {};

  std::vector<std::string> arguments() const { return {command.begin() + 1, command.end()}; }
};
using GiveTools = std::function<Result<TurnTools>(const Context& context, const runtime::ExecutionRequest& request)>;

// For agents that else give up a call after some minutes: a tool may have to wait for the user.
inline constexpr int longestToolCall = 7 * 24 * 60 * 60;  // seconds

// How long codex waits for our tool server, which takes its time to start on a busy computer. By itself it goes on
// after half a minute without the tools, and may tell of documents that it couldn't make. A chat gives it up after five
// minutes of silence.
inline constexpr int slowestToolServer = 4 * 60;  // seconds

// An attachment.
struct TurnFile {
  fs::path path;  // a copy that the agent may read
  std::string mediaType, bytes;
};
// For an attachment of the request, in the name of whoever it belongs to.
using LoadFile = std::function<Result<TurnFile>(const Context& context, const runtime::ExecutionRequest& request,
                                                const runtime::AttachmentRef& attachment)>;

}  // namespace pelora::agents
