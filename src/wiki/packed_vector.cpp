#include "wiki/packed_vector.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>

namespace pelora::wiki {

namespace {

// A packed vector is 1 / length of its bytes as a vector, then the bytes.
constexpr std::size_t headBytes = sizeof(float);

std::int32_t dotProduct(std::string_view a, std::string_view b) {
  constexpr std::size_t block = 16;  // a fixed number lets the compiler use wide registers
  std::int32_t sum = 0;
  std::size_t at = 0;
  auto product = [&](std::size_t i) { return std::int32_t(std::int8_t(a[i])) * std::int8_t(b[i]); };
  for (; at + block <= a.size(); at += block) {
    for (std::size_t i = 0; i < block; ++i) sum += product(at + i);
  }
  for (; at < a.size(); ++at) sum += product(at);
  return sum;
}

float headOf(std::string_view packed) {
  float head;
  std::memcpy(&head, packed.data(), headBytes);
  return head;
}

}  // namespace

std::string packVector(const std::vector<float>& vector) {
  float largest = 0;
  for (float value : vector) largest = std::max(largest, std::abs(value));
  std::string packed(headBytes, 0);
  for (float value : vector) packed += char(std::int8_t(std::lround(largest > 0 ? value / largest * 127 : 0)));
  auto bytes = std::string_view(packed).substr(headBytes);
  float head = largest > 0 ? 1 / std::sqrt(float(dotProduct(bytes, bytes))) : 0;
  std::memcpy(packed.data(), &head, headBytes);
  return packed;
}

float similarity(std::string_view a, std::string_view b) {
  if (a.size() != b.size() || a.size() < headBytes) return 0;
  return float(dotProduct(a.substr(headBytes), b.substr(headBytes))) * headOf(a) * headOf(b);
}

}  // namespace pelora::wiki
