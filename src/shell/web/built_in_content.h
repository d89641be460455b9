#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace pelora::shell {

// A file of the built-in web application: where its compressed content stands.
struct ContentEntry {
  std::string_view key;  // its path in the site, with "/" in front
  std::size_t offset = 0, storedSize = 0, size = 0;
};

// The web application that is built into the program, so that there is something to show before any
// release has been downloaded. Constant data, made from the site's folder when the program is built.
// Any thread may look up at any time.
struct BuiltInContent {
  std::span<const ContentEntry> entries;         // each at the position given by its key's hash
  std::span<const std::uint32_t> displacements;  // one for each bucket of keys
  const char* bodies = nullptr;                  // one Brotli stream after the other

  // The whole file under exactly this key.
  std::optional<std::string> lookup(std::string_view key) const;
};

const BuiltInContent& builtInContent();

// The index needs no search: a key's hash picks a bucket, and with that bucket's displacement it
// gives a position that no other key has. The displacements are found when the site is packed.
namespace content_index {

constexpr std::uint64_t scatter(std::uint64_t value) {
  value = (value ^ (value >> 33)) * 0xFF51AFD7ED558CCD;
  value = (value ^ (value >> 33)) * 0xC4CEB9FE1A85EC53;
  return value ^ (value >> 33);
}

constexpr std::uint64_t hash(std::string_view key) {
  std::uint64_t value = 0xCBF29CE484222325;
  for (unsigned char c : key) value = (value ^ c) * 0x100000001B3;
  return scatter(value);
}

constexpr std::size_t position(std::uint64_t hash, std::uint32_t displacement, std::size_t entries) {
  return scatter(hash + displacement) % entries;
}

}  // namespace content_index
}  // namespace pelora::shell
