#include "markup/editor_text.h"

#include <optional>

#include "base/json.h"

namespace pelora::markup {

namespace {

// Runs once for every document of a sync pass, so it builds no tree.
class TextReader {
 public:
  explicit TextReader(std::string_view body) : json_(body) {}

  // Nothing when the body is no editor document.
  std::optional<std::string> read() {
    if (json_.peek() != '{') return {};
    auto type = readNode();
    bool isDocument = type == "doc" || (!type.empty() && hasBlocks_);
    if (!isDocument || !json_.finish() || json_.peek() != 0) return {};
    if (text_.ends_with('\n')) text_.pop_back();
    return std::move(text_);
  }

 private:
  // Its type. Members may come in any order.
  std::string readNode() {
    std::string type;
    if (json_.peek() != '{') return json_.skip(), type;
    json_.readObject([&](std::string_view name) {
      char first = json_.peek();
      if (name == "type" && first == '"') {
        json_.readText(type);
      } else if (name == "text" && first == '"') {
        json_.readText(piece_);
        text_ += piece_;
      } else if (name == "attrs" && first == '{') {
        readLabel();
      } else if (name == "content" && first == '[') {
        json_.readList([&] { readNode(); });
        hasBlocks_ = true;
        endLine();
      } else {
        json_.skip();
      }
    });
    if (type == "hardBreak") endLine();
    if (type == "mention") text_ += label_;
    return type;
  }

  // Whom a mention names.
  void readLabel() {
    label_.clear();
    json_.readObject([&](std::string_view name) {
      if (name != "label" || json_.peek() != '"') return void(json_.skip());
      json_.readText(piece_);
      label_ = '@' + piece_;
    });
  }

  void endLine() {
    if (!text_.empty() && !text_.ends_with('\n')) text_ += '\n';
  }

  json::Reader json_;
  std::string text_, piece_, label_;
  bool hasBlocks_ = false;
};

}  // namespace

std::string editorText(std::string_view body) { return TextReader(body).read().value_or(std::string(body)); }

}  // namespace pelora::markup
