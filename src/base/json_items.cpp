#include "base/json_items.h"

#include <algorithm>

#include "base/text.h"

namespace pelora::json {

Result<> Items::feed(std::string_view piece) {
  for (std::size_t i = 0; i < piece.size(); ++i) {
    if (place_ != inside) {
      TRY(takeOutside(piece[i]));
    } else if (!inText_) {
      TRY(takeInside(piece[i]));
    } else if (escaped_) {
      item_ += piece[i];
      escaped_ = false;
    } else {
      // Texts make up most of a list: what needs no look at each character is taken at once.
      auto end = std::min(piece.find_first_of("\"\\", i), piece.size());
      item_.append(piece.substr(i, end + 1 - i));
      i = end;
      escaped_ = end < piece.size() && piece[end] == '\\';
      inText_ = end == piece.size() || escaped_;
    }
  }
  return {};
}

Result<> Items::takeOutside(char c) {
  if (c == ' ' || c == '\n' || c == '\r' || c == '\t') return {};
  if (place_ == before && c == '[' && item_.empty()) {
    place_ = inside;
  } else if (place_ == before && item_.size() < 4) {
    item_ += c;  // of "null"
  } else {
    return fail("a list expected");
  }
  return {};
}

Result<> Items::takeInside(char c) {
  bool closes = c == ']' || c == '}';
  if (depth_ > 0 || (c != ',' && !closes)) {
    inText_ = c == '"';
    depth_ += (c == '[' || c == '{') - closes;
    item_ += c;
    return {};
  }
  if (c == '}') return fail("a list expected");
  if (closes) place_ = after;
  return closes && first_ && text::isBlank(item_) ? Result<>() : handOut();
}

Result<> Items::finish() const {
  if (place_ == after || (place_ == before && item_ == "null")) return {};
  return fail("{}", place_ == before ? "a list expected" : "the list is cut off");
}

Result<> Items::handOut() {
  first_ = false;
  auto result = handler_(item_);
  item_.clear();
  return result;
}

}  // namespace pelora::json
