#pragma once

#include <memory>

#include "platform/desktop.h"
#include "platform/gtk/windows.h"
#include "platform/posix/first_instance.h"

namespace pelora::platform::gtk {

class Desktop final : public platform::Desktop {
 public:
  Desktop(Loop& loop, Windows& windows, Folders folders, std::string name)
      : loop_(loop), windows_(windows), folders_(std::move(folders)), name_(std::move(name)) {}

  Folders folders() const override { return folders_; }
  Result<> openLink(const std::string& url) override;
  Result<> openFolder(const std::string& path) override;
  Result<> notify(const std::string& title, const std::string& body) override;
  bool claimFirstInstance(std::vector<std::string> arguments,
                          std::function<void(std::vector<std::string>)> onSecondLaunch) override;
  void onOpenURLs(std::function<void(std::vector<std::string> urls)> handler) override;
  Result<> installUpdate(const std::string& packageFile, const std::string& version,
                         const std::function<Result<>()>& makeWay) override;

 private:
  void openURLs(std::vector<std::string> urls);

  Loop& loop_;
  Windows& windows_;
  const Folders folders_;
  const std::string name_;
  std::unique_ptr<posix::FirstInstance> instance_;
  std::function<void(std::vector<std::string> urls)> onOpenURLs_;
  std::vector<std::string> unopened_;  // links that came before anybody took them
};

}  // namespace pelora::platform::gtk
