#include "base/json_items.h"

#include <algorithm>

namespace pelora::json {

namespace {

bool isWordPart(char c) {
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || c == '-' || c == '+' || c == '.' || c == 'E';
}

void skipBlanks(std::string_view& piece) {
  piece.remove_prefix(std::min(piece.find_first_not_of(" \t\r\n"), piece.size()));
}

}  // namespace

Result<bool> ArrivingValue::take(std::string_view& piece) {
  if (text_.empty()) {
    skipBlanks(piece);
    if (piece.empty()) return false;
    word_ = isWordPart(piece.front());
    if (!word_ && std::string_view("\"[{").find(piece.front()) == std::string_view::npos) {
      return fail("a value expected");
    }
  }
  std::size_t size = 0;
  bool whole = word_ ? passWord(piece, size) : passBrackets(piece, size);
  size_ += size;
  isCut_ = size_ > limit_;
  auto most = mayBeCut_ ? 4 * limit_ : limit_;
  if (size_ > most) return fail(errors::tooLarge, "a value of more than {} bytes", most);
  text_.append(piece, 0, std::min(size, limit_ - text_.size()));
  piece.remove_prefix(size);
  return whole;
}

bool ArrivingValue::passWord(std::string_view piece, std::size_t& size) const {
  size = std::size_t(std::find_if_not(piece.begin(), piece.end(), isWordPart) - piece.begin());
  return size < piece.size();
}

bool ArrivingValue::passBrackets(std::string_view piece, std::size_t& size) {
  auto counts = [&](char c) {
    return c == '"' || (inText_ ? c == '\\' : c == '{' || c == '}' || c == '[' || c == ']');
  };
  while (size < piece.size()) {
    if (std::exchange(escaped_, false)) {
      ++size;
      continue;
    }
    size = std::size_t(std::find_if(piece.begin() + size, piece.end(), counts) - piece.begin());
    if (size == piece.size()) return false;
    char c = piece[size++];
    if (c == '\\') {
      escaped_ = true;
    } else if (c == '"') {
      inText_ = !inText_;
    } else {
      depth_ += c == '{' || c == '[' ? 1 : -1;
    }
    if (depth_ == 0 && !inText_) return true;
  }
  return false;
}

Result<> Values::feed(std::string_view piece) {
  while (TRY(value_.take(piece))) {
    auto handled = handler_(value_.text());
    value_.clear();
    TRY(std::move(handled));
  }
  return {};
}

Result<> Items::feed(std::string_view piece) {
  while (!piece.empty()) {
    if (next_ != item) {
      TRY(takeOutside(piece));
    } else if (TRY(value_.take(piece))) {
      TRY(value_.isCut() ? tooLarge_(value_.text()) : handler_(value_.text()));
      value_.clear();
      next_ = separator;
    }
  }
  return {};
}

// What stands around the items.
Result<> Items::takeOutside(std::string_view& piece) {
  skipBlanks(piece);
  if (piece.empty()) return {};
  char c = piece.front();
  if (next_ == firstItem && c != ']') {
    next_ = item;
    return {};
  }
  if (next_ == start && c == '[' && lettersOfNull_ == 0) {
    next_ = firstItem;
  } else if (next_ == start && lettersOfNull_ < 4 && c == "null"[lettersOfNull_]) {
    ++lettersOfNull_;
  } else if (next_ == separator && c == ',') {
    next_ = item;
  } else if ((next_ == separator || next_ == firstItem) && c == ']') {
    next_ = end;
  } else {
    return fail("{}", next_ == separator ? "\",\" or \"]\" expected" : "a list expected");
  }
  piece.remove_prefix(1);
  return {};
}

Result<> Items::finish() const {
  if (next_ == end || lettersOfNull_ == 4) return {};
  return fail("{}", next_ == start ? "a list expected" : "the list is cut off");
}

}  // namespace pelora::json
