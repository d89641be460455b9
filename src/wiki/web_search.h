#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "wiki/web_fetch.h"

namespace pelora::wiki {

struct SearchHit {
  std::string title, address, snippet;

  void members(auto&& json) {
    json("title", title);
    json("url", address);
    json("snippet", snippet, json::OmitEmpty);
  }
};

// What a public search page finds, best first; at most 10. No hits only when the page says so.
Result<std::vector<SearchHit>> webSearch(const Context& context, const std::string& query, int limit = 10,
                                         const WebAccess& access = {});

}  // namespace pelora::wiki
