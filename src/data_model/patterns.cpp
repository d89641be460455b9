/*
 * Hands out one shared set of patterns, compiled once.
 */
#include "data_model/patterns.h"

namespace pelora::data_model {

const Patterns& patterns() {
  static const Patterns all;
  return all;
}

}  // namespace pelora::data_model
