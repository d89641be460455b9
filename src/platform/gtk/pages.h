#pragma once

#include <webkit2/webkit2.h>

#include <string>
#include <vector>

#include "platform/gtk/loop.h"
#include "platform/pages.h"

namespace pelora::platform::gtk {

class Pages final : public platform::Pages {
 public:
  // Pages keep their data in `folder`.
  Pages(Loop& loop, std::string folder) : loop_(loop), folder_(std::move(folder)) {}

  void serveScheme(std::string scheme, std::function<SchemeResponse(const std::string& path)> answer) override {
    scheme_ = std::move(scheme);
    answer_ = std::move(answer);
  }
  void setStartScript(std::string script, std::vector<std::string> pagePatterns) override {
    startScript_ = std::move(script);
    ownPages_ = std::move(pagePatterns);
  }
  void onCall(std::function<void(PageCall, PageReply)> handler) override { onCall_ = std::move(handler); }
  void onNewWindowLink(std::function<void(std::string url)> handler) override { onLink_ = std::move(handler); }
  void onDownload(std::function<void(Result<std::string> path)> handler) override { onDownload_ = std::move(handler); }
  void bypassProxies(bool bypass) override;

  // A web view for the window `label`, with nothing loaded yet.
  WebKitWebView* newView(const std::string& label);

 private:
  WebKitWebContext* newContext();
  void serve(WebKitURISchemeRequest* request);
  void allowNotifications(WebKitWebContext* context);
  WebKitUserContentManager* newContentManager();
  void connectCalls(WebKitWebView* view, const std::string& label);
  void followLinks(WebKitWebView* view);
  bool mayOpenLinks(WebKitWebView* view, WebKitNavigationAction* action) const;
  bool canShow(const std::string& scheme) const;

  Loop& loop_;
  const std::string folder_;
  std::string scheme_, startScript_;
  std::function<SchemeResponse(const std::string& path)> answer_;
  std::vector<std::string> ownPages_;  // patterns of their addresses
  std::function<void(PageCall, PageReply)> onCall_;
  std::function<void(std::string url)> onLink_;
  std::function<void(Result<std::string> path)> onDownload_;
  WebKitWebContext* context_ = nullptr;
};

}  // namespace pelora::platform::gtk
