#pragma once

#include <atomic>

namespace pelora::http {

// In this program every name that ends in ".test" is this machine, but nobody ever answers for
// "slow.test". Becomes true when that one is asked for.
inline std::atomic<bool> slowNameAsked = false;

// Until then "hotel.test" is another machine.
inline std::atomic<bool> signedInAtHotel = false;

}  // namespace pelora::http
