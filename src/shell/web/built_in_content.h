#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace pelora::shell {

// A file of the built-in web application: where its compressed content stands.
struct ContentEntry {
  std::string_view key;  // its path in the site, with "/" in front
  std::size_t offset = 0, storedSize = 0, size = 0;
};

// The web application that is built into the program, so that there is something to show before any
// release has been downloaded. Constant data, made from the site's folder when the program is built.
// Any thread may look up at any time.
struct BuiltInContent {
  std::span<const ContentEntry> entries;
  const char* bodies = nullptr;  // one Brotli stream after the other

  // The whole file under exactly this key.
  std::optional<std::string> lookup(std::string_view key) const;
};

const BuiltInContent& builtInContent();

}  // namespace pelora::shell
