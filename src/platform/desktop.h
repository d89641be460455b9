#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/result.h"

namespace pelora::platform {

struct Folders {
  std::string home, executable, executableFolder, resources, appData;  // empty: unknown
};

class Desktop {
 public:
  virtual ~Desktop() = default;

  virtual Folders folders() const = 0;                                             // [any]
  virtual Result<> openLink(const std::string& url) = 0;                           // [any]
  virtual Result<> openFolder(const std::string& path) = 0;                        // [any] shows it, never starts it
  virtual Result<> notify(const std::string& title, const std::string& body) = 0;  // [any]
  virtual bool notificationsAllowed() const = 0;

  // False when the program runs already: the arguments have been handed over, this one should end.
  // Else `onSecondLaunch` gets the arguments and folder of each later start.
  virtual bool claimFirstInstance(
      std::vector<std::string> arguments,
      std::function<void(std::vector<std::string> arguments, std::string folder)> onSecondLaunch) = 0;

  // Links that the system gave the program to open, those of its start included.
  virtual void onOpenURLs(std::function<void(std::vector<std::string> urls)> handler) = 0;

  // [any] Puts a verified package in the place of this installation.
  virtual Result<> installUpdate(const std::string& packageFile) = 0;
};

}  // namespace pelora::platform
