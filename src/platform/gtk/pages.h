#pragma once

#include <webkit2/webkit2.h>

#include <list>
#include <set>
#include <string>
#include <vector>

#include "platform/gtk/loop.h"
#include "platform/pages.h"

namespace pelora::platform::gtk {

class Pages final : public platform::Pages {
 public:
  // Pages keep their data in `folder`.
  Pages(Loop& loop, std::string folder) : loop_(loop), folder_(std::move(folder)) {}

  void serveScheme(std::string scheme, std::function<SchemeResponse(const SchemeRequest&)> answer) override;
  void addStartScript(std::string script, std::vector<std::string> pagePatterns) override;
  void onCall(std::function<void(PageCall, PageReply)> handler) override { onCall_ = std::move(handler); }
  void onNewWindowLink(std::function<void(std::string url)> handler) override { onLink_ = std::move(handler); }

  // A web view for the window `label`, with nothing loaded yet.
  WebKitWebView* newView(const std::string& label);

 private:
  struct Scheme {
    Loop& loop;
    std::string name;
    std::function<SchemeResponse(const SchemeRequest&)> answer;

    void serve(WebKitURISchemeRequest* request) const;
  };
  struct StartScript {
    std::string text;
    std::vector<std::string> patterns;
  };

  WebKitWebContext* newContext();
  void allowNotifications(WebKitWebContext* context);
  WebKitUserContentManager* newContentManager();
  std::set<std::string> ownPages() const;  // the patterns of all that get a start script
  void connectCalls(WebKitWebView* view, const std::string& label);
  void followLinks(WebKitWebView* view);
  bool canShow(const std::string& scheme) const;

  Loop& loop_;
  const std::string folder_;
  std::list<Scheme> schemes_;
  std::vector<StartScript> scripts_;
  std::function<void(PageCall, PageReply)> onCall_;
  std::function<void(std::string url)> onLink_;
  WebKitWebContext* context_ = nullptr;
};

}  // namespace pelora::platform::gtk
