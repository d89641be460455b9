#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/result.h"

namespace pelora::platform {

// `resources` and `appData` needn't exist yet. Empty: unknown.
struct Folders {
  std::string home, executable, executableFolder, resources, appData;
};

class Desktop {
 public:
  virtual ~Desktop() = default;

  virtual Folders folders() const = 0;  // [any]

  // [any] These wait for the system's answer, some seconds at most. A folder is shown, never started.
  virtual Result<> openLink(const std::string& url) = 0;
  virtual Result<> openFolder(const std::string& path) = 0;
  virtual Result<> notify(const std::string& title, const std::string& body) = 0;

  // `arguments` are this start's, the program first. False when the program runs already: the start
  // has been handed over, this one should end with status 0. Else `onSecondLaunch` gets the
  // arguments of each later start.
  //
  // The system opens a link by starting the program with "--open-url URL"; such a start goes to
  // onOpenURLs() alone.
  virtual bool claimFirstInstance(std::vector<std::string> arguments,
                                  std::function<void(std::vector<std::string> arguments)> onSecondLaunch) = 0;

  // Links that the system gave the program to open, those of its own start included.
  virtual void onOpenURLs(std::function<void(std::vector<std::string> urls)> handler) = 0;

  // [any] Puts a verified package in the place of this installation: a tar.gz of one folder with the
  // program, `resources` and all else, which replaces the present one whole. Loop::restart() starts it.
  // Fails when the program in it doesn't call itself `version`: older ones are signed, too. Once all is ready
  // `makeWay` ends what runs from this installation, or refuses.
  virtual Result<> installUpdate(const std::string& packageFile, const std::string& version,
                                 const std::function<Result<>()>& makeWay) = 0;
};

}  // namespace pelora::platform
