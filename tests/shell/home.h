#pragma once

#include <gtest/gtest.h>

#include "base/process.h"
#include "base/product_settings.h"
#include "fakes/folder.h"

namespace pelora::shell {

// A home folder of the test's own, where the bridge's configuration is looked for.
class Home {
 public:
  Home() { ::setenv("HOME", folder_.path().c_str(), 1); }
  ~Home() { ::setenv("HOME", former_.c_str(), 1); }

  void configure(const std::string& text) {
    auto file = product::configFile();
    ASSERT_TRUE(files::makeFolders(file.parent_path()));
    ASSERT_TRUE(files::replace(file, text));
  }
  const fs::path& path() const { return folder_.path(); }

 private:
  fakes::Folder folder_;
  const std::string former_ = environmentVariable("HOME");
};

}  // namespace pelora::shell
