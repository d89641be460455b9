#pragma once

#include <map>
#include <mutex>
#include <string>

#include "base/files.h"
#include "base/queue.h"
#include "platform/desktop.h"
#include "shell/pages/call.h"

namespace pelora::shell {

// What people have written in the built-in page, until the wiki has it: a small file for each draft, with the name and
// the JSON text that the page gives it, "draft/ACCOUNT/NUMBER" or "draft.NUMBER". The page hands over every change at
// once, and then asks to have them stored; what the disk refuses waits here for the next time. Any thread may call.
class Drafts {
 public:
  explicit Drafts(const platform::Folders& folders);

  // Whether there are any for who is signed in, or whose account isn't known yet.
  bool exist() const;

  // What the page begins with: a module whose default export has all by their names.
  std::string asModule() const;

  // Puts the JSON text of a draft in the place of the last one. "null" removes it.
  void keep(const std::string& name, std::string draft);

  // Stores what has changed. Whatever was kept before the call is on the disk when this succeeds.
  Result<> store();

  // keep_draft, store_drafts
  Commands commands();

 private:
  using Texts = std::map<std::string, std::string>;

  Result<> write(const Texts& changed) const;
  fs::path fileOf(const std::string& name) const;

  const fs::path data_, folder_;
  TaskLock writing_;
  mutable std::mutex mutex_;
  Texts drafts_, changed_;
};

}  // namespace pelora::shell
