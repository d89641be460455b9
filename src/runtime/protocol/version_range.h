#pragma once

#include <compare>
#include <string>
#include <string_view>

#include "runtime/protocol/provider_instance.h"

// Versions of agent programs. Their first three numbers count, whatever stands between and behind them:
// "1.18.2-beta.3" is 1, 18, 2.
namespace pelora::runtime {

// A number that one side lacks counts as 0.
std::strong_ordering compareManagedVersion(std::string_view left, std::string_view right);

// Whether the program is newer than those it was tried with. That is compared as exactly as the tested version is
// given: 1.18.5 isn't beyond 1.18.
bool managedBeyondTestedMaximum(const AdapterHealth& health);

// The version in what a program prints for "--version": its last word that begins with a digit, or with a "v" before
// one. Empty when there is none.
std::string extractCLIField(std::string_view output);

}  // namespace pelora::runtime
