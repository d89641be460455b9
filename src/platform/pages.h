#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"

namespace pelora::platform {

struct SchemeResponse {
  int status = 200;
  std::vector<std::pair<std::string, std::string>> headers;
  std::string body;
};

// What a page asked the program to do: a text made by the page client. Frames within the page, also
// those of strangers, call in its name; what tells them apart is a secret in a start script, which
// frames don't get.
struct PageCall {
  std::string window, pageURL, message;
};
using PageReply = std::function<void(Result<std::string> json)>;  // [any] exactly once

// How pages reach the program. Set up before the first window.
class Pages {
 public:
  virtual ~Pages() = default;

  // Answers the pages' requests for `scheme`, on threads of its own. The path is the one that was sent, not decoded.
  virtual void serveScheme(std::string scheme, std::function<SchemeResponse(const std::string& path)> answer) = 0;

  // Runs in the top frame of the pages whose address matches a pattern ("http://localhost:3001/*"),
  // before their own scripts. These pages may also show notifications.
  virtual void setStartScript(std::string script, std::vector<std::string> pagePatterns) = 0;

  // A page calls through `window.webkit.messageHandlers.pelora.postMessage(text)`, which gives a
  // promise of the reply's JSON text.
  virtual void onCall(std::function<void(PageCall, PageReply)> handler) = 0;

  // A link that its window doesn't follow: it wants a window of its own, or leads to no page
  // ("mailto:").
  virtual void onNewWindowLink(std::function<void(std::string url)> handler) = 0;

  // A page has given the user a file: where it is now, or why it isn't anywhere.
  virtual void onDownload(std::function<void(Result<std::string> path)> handler) = 0;

  // Whether pages call without the system's proxies. After the first window. A change ends their calls under way.
  virtual void bypassProxies(bool bypass) = 0;
};

}  // namespace pelora::platform
