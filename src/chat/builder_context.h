#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "bridge/process_context.h"

// Whether an agent builds something, and how its MCP server learns of it.
namespace pelora::chat {

// Whether somebody who works on this builds a site or a design system.
bool isBuilding(const ToolScope& scope);

// How to build what the scope is about; empty when it's about nothing of the kind.
std::string_view builderInstruction(const ToolScope& scope);

// The variables for an agent, in which its MCP server finds them again. None unless it builds and has a nonce.
std::vector<std::pair<std::string, std::string>> localBuilderContextEnv(std::string_view conversationID,
                                                                        const ToolScope& scope,
                                                                        const std::string& nonce);

// What this process has been told. None when that is not enough to build.
std::optional<ToolContext> localBuilderContextFromEnv();

}  // namespace pelora::chat
