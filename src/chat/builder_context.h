#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "bridge/process_context.h"

// For which conversation, and on what, an agent builds. Its MCP server, a process of this same program, learns it
// from its environment.
namespace pelora::chat {

struct BuilderContext {
  std::string conversationID, nonce;  // by the nonce the daemon knows the process
  ToolScope scope;
};

// Whether somebody who works on this builds a site or a design system.
bool isBuilding(const ToolScope& scope);

// The variables for an agent, in which its MCP server finds them again. None unless it builds and has a nonce.
std::vector<std::pair<std::string, std::string>> localBuilderContextEnv(std::string_view conversationID,
                                                                        const ToolScope& scope,
                                                                        const std::string& nonce);

// What this process has been told. None when that is not enough to build.
std::optional<BuilderContext> localBuilderContextFromEnv();

std::uint64_t parseLocalToolID(std::string_view text);                // 0 for what is no number
std::vector<std::uint64_t> parseLocalToolIDs(std::string_view text);  // "3,17"; each once

}  // namespace pelora::chat
