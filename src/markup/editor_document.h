#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/json_value.h"

namespace pelora::markup {

// A document as the service's editor keeps it: a tree of nodes as JSON. The root is a "doc" of blocks:
// paragraph, heading {level}, bulletList and orderedList {start} of listItem, taskList of taskItem {checked},
// blockquote, codeBlock {language}, horizontalRule, table of tableRow of tableHeader and tableCell. Within
// these stand text and hardBreak, and in either place image {src, alt, title}. There are more; Markdown can
// say just these.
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

inline std::string codeOf(const EditorNode& block) {
  std::string code = block.text;
  for (const auto& part : block.content) code += part.type == "hardBreak" ? "\n" : codeOf(part);
  return code;
}

// What a mention shows; empty for anything else.
inline std::string mentionedIn(const EditorNode& node) {
  if (node.type != "mention") return {};
  for (const char* name : {"label", "id"}) {
    auto value = node.attrs.find(name);
    if (value != node.attrs.end() && value->is_string() && *value != "") return '@' + value->get<std::string>();
  }
  return "@";
}

inline int numberAt(const json::Value& attrs, const char* name, int otherwise) {
  auto value = attrs.find(name);
  return value != attrs.end() && value->is_number_integer() ? value->get<int>() : otherwise;
}

// Nothing when the body is no such document: older ones are plain text.
inline std::optional<EditorNode> readEditorDocument(std::string_view body) {
  auto document = json::decode<EditorNode>(body);
  bool isDocument = document && (document->type == "doc" || (!document->type.empty() && !document->content.empty()));
  return isDocument ? std::optional(std::move(*document)) : std::nullopt;
}

// What a document has of its editor and its people, and Markdown doesn't tell.
struct EditorStyle {
  EditorStyle() = default;
  explicit EditorStyle(const EditorNode& document);

  bool imagesInText = false;                    // or between the paragraphs
  std::map<std::string, json::Value> mentions;  // the attributes by what is shown; null where two show the same
};

}  // namespace pelora::markup
