#pragma once

#include <array>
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
}  // namespace cloud

// "$HOME/Library/Application Support/Pelora", on every system.
fs::path supportFolder();
fs::path configFile();
fs::path dataFolder();

}  // namespace pelora::product
