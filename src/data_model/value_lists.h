#pragma once

#include <array>
#include <span>
#include <string_view>

// What fields of the service's records may hold.
namespace pelora::data_model {

inline constexpr std::string_view aiFeatures[] = {
    "general", "prototype", "document", "workflow",        "reporting",       "connector",          "embeddings",
    "site",    "design",    "video",    "meeting-minutes", "meeting-extract", "assistant-priority", "speaker-naming",
};
inline constexpr std::string_view aiPreferenceSurfaces[] = {"web", "desktop", "mobile"};
inline constexpr std::string_view aiProviders[] = {
    "openai", "anthropic", "openrouter", "voyage", "cursor", "opencode", "local",
};

// Where a stage's gate is set, from the widest scope to the narrowest. The platform's can't be written.
inline constexpr std::array<std::string_view, 5> stageGateScopeOrder = {
    "platform", "tenant", "type", "project", "project-type",
};
inline constexpr auto stageGateWritableScopes = std::span(stageGateScopeOrder).subspan<1>();

inline constexpr std::string_view ticketPurposes[] = {"capture", "discovery", "delivery", "service"};
inline constexpr std::string_view ticketCapabilities[] = {"capture", "discovery", "planning", "development", "service"};
inline constexpr std::string_view ticketFieldModes[] = {"required", "optional", "hidden", "read-only"};
inline constexpr std::string_view ticketSeverities[] = {"success", "warning", "danger", "info"};

// Columns of the development details that stand in a table of their own.
inline constexpr std::string_view developmentDetailsSatelliteOnlyColumns[] = {
    "origin_messaging_thread_id",
    "milestone_posted_state",
};

}  // namespace pelora::data_model
