#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace pelora {

// From the system's secure source.
std::string randomBytes(std::size_t count);
std::string randomHex(std::size_t bytes);  // lower case, two digits a byte
std::string newUUID();
bool isUUID(std::string_view id);  // in letters of either case

std::string toBase64(std::string_view bytes);
Result<std::string> fromBase64(std::string_view text);  // standard alphabet, with padding
std::string toHex(std::string_view bytes);

// Takes the same time wherever two texts differ.
bool sameSecret(std::string_view a, std::string_view b);

// Whether an Authorization header is exactly "Bearer " and `token`. Never for an empty token.
bool carriesBearer(std::string_view authorization, std::string_view token);

// Overwrites a secret that is no longer needed.
void wipe(std::string& secret);

// As the libraries for all this take them.
inline const unsigned char* bytesOf(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}
inline unsigned char* bytesOf(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

}  // namespace pelora
