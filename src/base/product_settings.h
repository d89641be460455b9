#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/files.h"

// Names and addresses under which the product and its service are known. Everything that depends on
// how the service is set up stands here.
namespace pelora::product {

inline constexpr std::string_view bridgeName = "pelora-bridge";

inline constexpr std::string_view serviceOrigin = "https://pelora.tovrin.com";
inline constexpr std::string_view defaultAPIBase = "https://pelora.tovrin.com/api";
inline constexpr std::string_view searchPage = "https://html.duckduckgo.com/html/";
inline constexpr std::string_view modelCatalogue = "https://pelora.tovrin.com/local-models/manifest.json";
inline constexpr std::string_view videoToolManifest = "https://pelora.tovrin.com/video-tools/manifest.json";

// Below this domain lies whatever users publish.
inline constexpr std::string_view objectStorageDomain = ".storage.pelora.tovrin.com";

// Who has made the commits of agents.
inline constexpr std::string_view agentName = "Pelora Agent";
inline constexpr std::string_view agentAddress = "agent@pelora.tovrin.com";

// Has a shell, git, a user "agent" and the programs of claude, codex and opencode.
inline constexpr std::string_view sandboxImage = "pelora.tovrin.com/sandbox:1";

// The hosts under which the desktop shell's web view can show the web application.
inline constexpr std::string_view webViewHost = "pelora-app.localhost";
inline constexpr std::string_view frameworkHost = "webview.localhost";
inline constexpr std::string_view developmentHost = "localhost:3001";
inline constexpr std::string_view serviceHost = "pelora.tovrin.com";

// The origins of all pages that may call the bridge, in lower case.
inline constexpr std::array<std::string_view, 8> pageOrigins = {
    "http://pelora-app.localhost", "https://pelora-app.localhost", "pelora-app://localhost", "http://webview.localhost",
    "https://webview.localhost",   "webview://localhost",          "http://localhost:3001",  serviceOrigin,
};

// Paths of the service's API that nothing else names.
namespace cloud {
inline constexpr std::string_view documents = "/document/";
inline constexpr std::string_view spaces = "/document-space/";
inline constexpr std::string_view systemPrompt = "/system-prompt/cli/config";
inline constexpr std::string_view permissionRuleset = "/permission-ruleset/cli/config";
inline constexpr std::string_view commandLineTools = "/cli-tools/cli/config";
inline constexpr std::string_view deviceKey = "/device/pubkey";
inline constexpr std::string_view toolCalls = "/cli-tools/invoke";
inline constexpr std::string_view skillList = "/ai-skill/cli/manifest";
inline constexpr std::string_view skills = "/ai-skill/cli/skill/";
inline constexpr std::string_view skillEvents = "/ai-skill/sse";
inline constexpr std::string_view skillDeliveries = "/ai-skill/cli/sync-event";
inline constexpr std::string_view runtimeAuthorization = "/ai-runtime/desktop/authorize";
inline constexpr std::string_view runtimeSessions = "/ai-runtime/desktop/session";
inline constexpr std::string_view lifecycleProfiles = "/ai-agent-profile/resolve";
inline constexpr std::string_view builderToolList = "/chat/local-tools/catalog";
inline constexpr std::string_view builderToolCalls = "/chat/local-tools/invoke";
inline constexpr std::string_view editedSkills = "/ai-skill/";
inline constexpr std::string_view documentSearch = "/search/documents";
inline constexpr std::string_view videoProjects = "/video-project/";
inline constexpr std::string_view videoBrand = "/video-brand";
inline constexpr std::string_view videoPreferences = "/user-memory/video-block";
inline constexpr std::string_view videoPreference = "/user-memory/video-preference";
inline constexpr std::string_view videoMusic = "/video-music/search";
}  // namespace cloud

fs::path homeFolder();  // of the user who runs this, also without HOME

// "$HOME/Library/Application Support/Pelora", on every system.
fs::path supportFolder();
fs::path configFile();
fs::path dataFolder();

}  // namespace pelora::product
