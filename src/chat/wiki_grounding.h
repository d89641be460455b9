#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/json.h"

namespace pelora::wiki {
class Wiki;
}

namespace pelora::chat {

// A document on which an answer rests, for the client.
struct GroundSource {
  std::int64_t id = 0;
  std::string title, route, reason;

  void members(auto&& json) {
    json("ID", id);
    json("Title", title);
    json("Route", route);
    json("Reason", reason, json::OmitEmpty);
  }
};

// What a model is told of the user's wiki; the text may be empty.
struct Grounding {
  std::string text;
  std::vector<GroundSource> sources;
};

// An overview of the wiki, and what it has on the user's question. `lean`, for a model that can look further by
// itself: the places that match instead of the documents. Whatever can't be read is left out. `contextSize` is that of
// the model, in tokens; 0 where nobody knows yet which one it will be.
Grounding buildGroundingFloor(wiki::Wiki& wiki, const Context& context, std::string_view question, bool lean,
                              int contextSize = 0);

}  // namespace pelora::chat
