// pack_site SITE OUTPUT: packs the files of a folder into OUTPUT.blob, and writes OUTPUT.cpp, which
// puts them into the program as its built-in web content.

#include <brotli/encode.h>

#include <algorithm>
#include <set>

#include "base/files.h"
#include "shell/web/built_in_content.h"

namespace pelora {
namespace {

struct Site {
  std::vector<std::string> keys;
  std::vector<shell::ContentEntry> entries;
  std::string bodies;
};

Result<std::string> compress(const std::string& content) {
  std::string body(::BrotliEncoderMaxCompressedSize(content.size()), '\0');
  auto size = body.size();
  if (!::BrotliEncoderCompress(BROTLI_MAX_QUALITY, 22, BROTLI_MODE_GENERIC, content.size(),
                               reinterpret_cast<const std::uint8_t*>(content.data()), &size,
                               reinterpret_cast<std::uint8_t*>(body.data()))) {
    return fail("can't be compressed");
  }
  body.resize(size);
  return body;
}

Result<Site> readSite(const fs::path& folder) {
  Site site;
  for (const auto& file : fs::recursive_directory_iterator(folder)) {
    if (file.is_regular_file()) site.keys.push_back("/" + file.path().lexically_relative(folder).generic_string());
  }
  std::sort(site.keys.begin(), site.keys.end());
  for (const auto& key : site.keys) {
    auto content = TRY(files::read(folder / key.substr(1)));
    auto body = TRY_IN(key, compress(content));
    site.entries.push_back({key, site.bodies.size(), body.size(), content.size()});
    site.bodies += body;
  }
  return site;
}

struct Index {
  std::uint64_t seed;
  std::vector<std::uint16_t> places;
};

// With so many places, some ten seeds are tried until each key has one for itself.
Index buildIndex(const std::vector<std::string>& keys) {
  for (std::uint64_t seed = 1;; ++seed) {
    Index index{seed, std::vector<std::uint16_t>(keys.size() * keys.size() / 4 + 1)};
    std::set<std::size_t> taken;
    for (const auto& key : keys) {
      auto place = shell::placeOf(key, seed, index.places.size());
      index.places[place] = std::uint16_t(taken.size());
      if (!taken.insert(place).second) break;
    }
    if (taken.size() == keys.size()) return index;
  }
}

std::string sourceText(const fs::path& blob, const Site& site) {
  auto [seed, places] = buildIndex(site.keys);
  std::string entries;
  for (const auto& entry : site.entries) {
    entries += fmt::format("    {{R\"({})\", {}, {}, {}}},\n", entry.key, entry.offset, entry.storedSize, entry.size);
  }
  return fmt::format(R"(#include "shell/web/built_in_content.h"

extern "C" const char peloraWebContent[];
__asm__(
    ".pushsection .rodata\n"
    ".global peloraWebContent\n"
    "peloraWebContent: .incbin \"{}\"\n"
    ".popsection\n");

namespace pelora::shell {{

const BuiltInContent& builtInContent() {{
  static constexpr ContentEntry entries[] = {{
{}  }};
  static constexpr std::uint16_t places[] = {{{}}};
  static constexpr BuiltInContent content{{entries, places, {}, peloraWebContent}};
  return content;
}}

}}  // namespace pelora::shell
)",
                     blob.string(), entries, fmt::join(places, ", "), seed);
}

Result<> pack(const fs::path& folder, const std::string& output) {
  auto site = TRY(readSite(folder));
  if (site.entries.empty()) return fail("{}: no files", folder.string());
  auto blob = fs::absolute(output + ".blob");
  TRY(files::replace(blob, site.bodies));
  return files::replace(output + ".cpp", sourceText(blob, site));
}

}  // namespace
}  // namespace pelora

int main(int count, char** arguments) {
  if (count != 3) return fmt::print(stderr, "usage: pack_site SITE OUTPUT\n"), 2;
  auto packed = pelora::pack(arguments[1], arguments[2]);
  if (!packed) return fmt::print(stderr, "pack_site: {}\n", packed.error().text()), 1;
}
