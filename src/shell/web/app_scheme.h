#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/pages.h"
#include "shell/web/bundles.h"

namespace pelora::shell {

// Answers the pages' requests for the shell's own scheme: with the files of the web application in
// use, and with its entry page for the routes that only the application knows. Any thread.
platform::SchemeResponse serveAppScheme(WebBundles& bundles, const Drafts& drafts, std::string_view path);

// The files that may answer for a path without its leading "/", in this order. A path with an
// extension names one file; others fall back to the index.html of their folder and those above.
std::vector<std::string> bundlePathCandidates(std::string_view relative);

}  // namespace pelora::shell
