#pragma once

#include <stdexcept>

#include "base/result.h"

namespace pelora::fakes {

// The value of something that a test only prepares. A failure ends the test.
template <class T>
T need(Result<T> result) {
  if (!result) throw std::runtime_error(result.error().text());
  return detail::takeValue(std::move(result));
}

// Why something failed, or nothing.
template <class T>
std::string reasonOf(const Result<T>& result) {
  return result ? "" : result.error().text();
}

}  // namespace pelora::fakes
