#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/result.h"

// JSON that arrives in pieces, taken apart as it comes: only the current value is ever in memory. One that
// grows beyond the limit fails with errors::tooLarge. Where somebody wants its beginning, it may be four times as
// large.
namespace pelora::json {

inline constexpr std::size_t usualLimit = 64 << 20;

using ValueHandler = std::function<Result<>(std::string_view value)>;

// The text of one value. Only its brackets and quotes are looked at: whoever reads it finds other faults.
class ArrivingValue {
 public:
  explicit ArrivingValue(std::size_t limit, bool mayBeCut = false) : limit_(limit), mayBeCut_(mayBeCut) {}

  // Takes what belongs to the value off the front of `piece`. True when it is whole, which a number or a
  // word only is when something follows.
  Result<bool> take(std::string_view& piece);

  const std::string& text() const { return text_; }
  bool isCut() const { return isCut_; }  // then the text is only the beginning
  void clear() {
    text_.clear();
    size_ = 0;
    isCut_ = false;
  }

 private:
  bool passWord(std::string_view piece, std::size_t& size) const;
  bool passBrackets(std::string_view piece, std::size_t& size);

  std::size_t limit_;
  bool mayBeCut_ = false, isCut_ = false;
  std::size_t size_ = 0;  // also of what is cut off
  std::string text_;
  int depth_ = 0;
  bool word_ = false, inText_ = false, escaped_ = false;
};

// Values one after another, with blanks between them or without, as programs write them to a pipe.
class Values {
 public:
  explicit Values(ValueHandler handler, std::size_t limit = usualLimit) : handler_(std::move(handler)), value_(limit) {}

  Result<> feed(std::string_view piece);

 private:
  ValueHandler handler_;
  ArrivingValue value_;
};

// The items of one list. `tooLarge` gets the beginnings of those beyond the limit.
class Items {
 public:
  explicit Items(ValueHandler handler, std::size_t limit = usualLimit, ValueHandler tooLarge = {})
      : handler_(std::move(handler)), tooLarge_(std::move(tooLarge)), value_(limit, bool(tooLarge_)) {}

  Result<> feed(std::string_view piece);

  // Fails unless the list has come to its end. Null counts as an empty list.
  Result<> finish() const;

 private:
  Result<> takeOutside(std::string_view& piece);

  ValueHandler handler_, tooLarge_;
  ArrivingValue value_;
  enum { start, firstItem, item, separator, end } next_ = start;
  int lettersOfNull_ = 0;
};

}  // namespace pelora::json
