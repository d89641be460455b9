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

// Text for a model about the user's wiki, which may be empty, and the documents in it.
struct Grounding {
  std::string text;
  std::vector<GroundSource> sources;
};

// An overview of the wiki, and the documents that it has on the user's question; nothing where the user has switched
// this off. `lean`, for a model that can read them by itself: only the places that match. What can't be read is left
// out. `contextSize` is that of a local model, in tokens; 0 for one that has room for all. `before`: what the user has
// asked before, the last question first, without which "and by when?" finds nothing.
Grounding buildGroundingFloor(wiki::Wiki& wiki, const Context& context, std::string_view question, bool lean,
                              int contextSize = 0, const std::string& before = {});

// Stands between that text and the question. Both belong behind the conversation: what a model's server has read, it
// reads anew from the first place on that has changed.
inline constexpr std::string_view questionHeading = "\n\n---\n\nThe user's message:\n\n";

}  // namespace pelora::chat
