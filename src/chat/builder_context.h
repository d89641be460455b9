#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "bridge/process_context.h"

// Whether an agent builds something, and how its MCP server learns of it.
namespace pelora::chat {

// Whether the scope is a site or a design system, which agents build with tools of the service.
bool isBuilding(const ToolScope& scope);

// The instructions for that; empty unless isBuilding().
std::string_view builderInstruction(const ToolScope& scope);

// Environment variables that carry conversation, scope and nonce through an agent to its MCP server. None unless
// isBuilding() and there is a nonce.
std::vector<std::pair<std::string, std::string>> localBuilderContextEnv(std::string_view conversationID,
                                                                        const ToolScope& scope,
                                                                        const std::string& nonce);

// The same as this process got them. None when something is missing.
std::optional<ToolContext> localBuilderContextFromEnv();

}  // namespace pelora::chat
