/*
 * Finds a file of the built-in web application by its exact key and unpacks it into a new string;
 * a failed unpacking gives the same empty result as an unknown key.
 */
#include "shell/web/built_in_content.h"

#include <brotli/decode.h>

#include <algorithm>

namespace pelora::shell {

std::optional<std::string> BuiltInContent::lookup(std::string_view key) const {
  auto entry = std::ranges::find(entries, key, &ContentEntry::key);
  if (entry == entries.end()) return {};

  std::string content(entry->size, '\0');
  // Goes in as the room there is and comes back as the bytes written, so a short result is
  // noticed.
  auto size = content.size();
  auto result =
      ::BrotliDecoderDecompress(entry->storedSize, reinterpret_cast<const std::uint8_t*>(bodies + entry->offset), &size,
                                reinterpret_cast<std::uint8_t*>(content.data()));
  if (result != BROTLI_DECODER_RESULT_SUCCESS || size != content.size()) return {};
  return content;
}

}  // namespace pelora::shell
