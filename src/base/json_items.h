#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace pelora::json {

// Takes a list apart that arrives in pieces, so that it need never be in memory as a whole.
class Items {
 public:
  using Handler = std::function<Result<>(std::string_view item)>;
  explicit Items(Handler handler) : handler_(std::move(handler)) {}

  Result<> feed(std::string_view piece);

  // Fails unless the list has come to its end. Null counts as an empty list.
  Result<> finish() const;

 private:
  Result<> takeOutside(char c);
  Result<> takeInside(char c);
  Result<> handOut();

  Handler handler_;
  std::string item_;
  enum { before, inside, after } place_ = before;
  int depth_ = 0;  // within the current item
  bool first_ = true, inText_ = false, escaped_ = false;
};

}  // namespace pelora::json
