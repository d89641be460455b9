#pragma once

#include <exception>
#include <type_traits>

#include "base/tasks.h"

namespace pelora::wiki {

// Does work in the background, where an exception must be a failure like any other: whoever began it keeps in mind that
// it is under way, and takes that back at its end.
template <class Work>
std::invoke_result_t<Work> attempt(Work work) {
  try {
    return work();
  } catch (...) {
    return fail(errorOf(std::current_exception()));
  }
}

}  // namespace pelora::wiki
