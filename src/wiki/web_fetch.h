#pragma once

#include <string>

#include "base/context.h"
#include "base/product_settings.h"

namespace pelora::wiki {

// Where the web tools may go.
struct WebAccess {
  bool publicOnly = true;  // not to this machine and its network, whatever a page or an agent asks for
  std::string searchPage = std::string(product::searchPage);
};

struct WebPage {
  std::string address;  // after redirects
  std::string text;     // UTF-8, at most 2 MiB of it
  bool cut = false;     // there is more
  bool isHTML = false;
};

// Fails for an error of the server and for what is no text.
Result<WebPage> readWebPage(const Context& context, const std::string& address, const WebAccess& access = {});

// The page as an agent reads it: Markdown, or the text itself when it is no page; at most 50,000
// characters, and a line that says so when there are more.
Result<std::string> webFetch(const Context& context, const std::string& address, const WebAccess& access = {});

}  // namespace pelora::wiki
