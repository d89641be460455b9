#pragma once

#include <string_view>

// Instructions for agents about the tools that Pelora gives them.
namespace pelora::chat {

// For one that works on a site.
extern const std::string_view siteInstruction;

// For one that works on a design system.
extern const std::string_view designInstruction;

// For a model that has nothing but the wiki's tools.
extern const std::string_view wikiToolInstruction;

// For an agent with them. Empty unless the profile is "general" or "document", perhaps behind "chat:".
std::string_view localRuntimeToolInstruction(std::string_view toolProfile);

}  // namespace pelora::chat
