#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/secrets.h"
#include "platform/pages.h"

// Which pages may call the program: its own and those of a development server, in the top frame of
// its two windows. Only there does the page client run, and it alone knows the key of this start.
namespace pelora::shell {

class CommandAccess {
 public:
  // To be run before a page's own scripts, where its address matches one of these.
  std::string clientScript() const;
  static std::vector<std::string> pagePatterns();

  bool admits(const platform::PageCall& call, std::string_view key) const;

 private:
  const std::string key_ = toBase64(randomBytes(15));  // 20 characters
};

// `script`, made to do nothing in other pages. A window may show one by the time it runs.
std::string forOwnPages(std::string_view script);

}  // namespace pelora::shell
