#pragma once

#include <string>
#include <vector>

#include "base/json_value.h"

namespace pelora::markup {

// A document as the service's editor keeps it: a tree of nodes as JSON. The root is a "doc" of blocks:
// paragraph, heading {level}, bulletList and orderedList of listItem, blockquote, codeBlock {language},
// horizontalRule. Within these stand text and hardBreak.
struct EditorNode {
  struct Mark {  // bold, italic, strike, code, link {href}
    std::string type;
    json::Value attrs;

    void members(auto&& json) {
      json("type", type);
      json("attrs", attrs, json::OmitEmpty);
    }
  };

  std::string type;
  json::Value attrs;
  std::vector<EditorNode> content;
  std::vector<Mark> marks;
  std::string text;

  void members(auto&& json) {
    json("type", type);
    json("attrs", attrs, json::OmitEmpty);
    json("content", content, json::OmitEmpty);
    json("marks", marks, json::OmitEmpty);
    json("text", text, json::OmitEmpty);
  }
};

}  // namespace pelora::markup
