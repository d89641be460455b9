/*
 * Fetches the service's manifest of tools and environments and decodes it, giving up at the first
 * step that fails: the request, the status, the JSON or the format version. Entries whose key
 * can't name a folder are then dropped without an error, so that callers can join a key to a path.
 */
#include "studio/toolchain/tool_manifest.h"

#include "base/product_settings.h"
#include "http/client.h"

namespace pelora::studio {

namespace {

// A folder of that name is written to, or removed with all it holds.
bool isPlainName(std::string_view key) {
  // The length is given because the text holds a NUL, at which a view made from the literal alone
  // would end.
  constexpr std::string_view leadElsewhere("/\\\0", 3);
  return !key.empty() && !key.starts_with('.') && key.find_first_of(leadElsewhere) == key.npos;
}

void dropUnsafe(auto& entries) {
  std::erase_if(entries, [](const auto& entry) { return !isPlainName(entry.key); });
}

}  // namespace

Result<VideoToolsManifest> fetchVideoToolsManifest(const Context& context, const std::string& url) {
  constexpr std::size_t longest = 1 << 20;
  auto address = url.empty() ? std::string(product::videoToolManifest) : url;
  auto answer = http::fetch(context, {.url = address, .time = 15s, .longestBody = longest, .redirects = 10});
  if (!answer && answer.error().is(errors::tooLarge)) return fail("manifest {} exceeds {} bytes", address, longest);
  if (!answer) return fail(answer.error().in("fetch " + address));
  if (!answer->succeeded()) return fail("manifest {}: status {}", address, answer->status);
  auto manifest = TRY_IN("parse manifest", json::decode<VideoToolsManifest>(answer->body));
  if (manifest.version != 1) return fail("unsupported manifest version {}", manifest.version);
  dropUnsafe(manifest.tools);
  dropUnsafe(manifest.environments);
  return manifest;
}

}  // namespace pelora::studio
