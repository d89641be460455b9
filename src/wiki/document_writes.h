#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "bridge/account.h"

namespace pelora::wiki {

struct NewDocument {
  std::string title, markdown;
  std::int64_t spaceID = 0;  // 0: none
};

// Fingerprints of the texts that this process has read or written last: who replaces a text should know it.
// Those that read alike in Markdown have the same. Any thread may call.
class KnownTexts {
 public:
  std::size_t remember(const Account& account, std::int64_t id, std::string_view body);
  std::optional<std::size_t> find(const Account& account, std::int64_t id) const;

 private:
  mutable std::mutex mutex_;
  Account account_;  // whose documents these are; another one begins anew
  std::unordered_map<std::int64_t, std::size_t> texts_;
};

}  // namespace pelora::wiki
