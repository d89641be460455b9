// pack_site SITE OUTPUT: packs the files of a folder into OUTPUT.blob, and writes OUTPUT.cpp, which
// puts them into the program as its built-in web content.

#include <brotli/encode.h>

#include <algorithm>

#include "base/files.h"
#include "shell/web/built_in_content.h"

namespace pelora {
namespace {

using shell::ContentEntry;
namespace content_index = shell::content_index;

struct Site {
  std::vector<std::string> keys;
  std::vector<ContentEntry> entries;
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

// Moves every entry to the position that its hash tells, and gives the displacements that make these
// positions distinct. Full buckets come first, while there is room.
Result<std::vector<std::uint32_t>> buildIndex(std::vector<ContentEntry>& entries) {
  std::vector<std::vector<ContentEntry>> buckets((entries.size() + 4) / 5);
  for (const auto& entry : entries) buckets[content_index::hash(entry.key) % buckets.size()].push_back(entry);
  std::vector<std::size_t> order(buckets.size());
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::stable_sort(order.begin(), order.end(), [&](auto a, auto b) { return buckets[a].size() > buckets[b].size(); });

  std::vector<std::uint32_t> displacements(buckets.size());
  std::vector<bool> taken(entries.size());
  for (auto bucket : order) {
    std::vector<std::size_t> positions;
    auto fits = [&](std::uint32_t displacement) {
      positions.clear();
      for (const auto& entry : buckets[bucket]) {
        auto position = content_index::position(content_index::hash(entry.key), displacement, entries.size());
        if (taken[position] || std::find(positions.begin(), positions.end(), position) != positions.end()) return false;
        positions.push_back(position);
      }
      return true;
    };
    std::uint32_t displacement = 0;
    while (!fits(displacement)) {
      if (++displacement == 0) return fail("no index for these names");
    }
    displacements[bucket] = displacement;
    for (std::size_t i = 0; i < positions.size(); ++i) {
      taken[positions[i]] = true;
      entries[positions[i]] = buckets[bucket][i];
    }
  }
  return displacements;
}

std::string sourceText(const fs::path& blob, const Site& site, const std::vector<std::uint32_t>& displacements) {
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
  static constexpr std::uint32_t displacements[] = {{{}}};
  static constexpr BuiltInContent content{{entries, displacements, peloraWebContent}};
  return content;
}}

}}  // namespace pelora::shell
)",
                     blob.string(), entries, fmt::join(displacements, ", "));
}

Result<> pack(const fs::path& folder, const std::string& output) {
  auto site = TRY(readSite(folder));
  if (site.entries.empty()) return fail("{}: no files", folder.string());
  auto displacements = TRY(buildIndex(site.entries));
  auto blob = fs::absolute(output + ".blob");
  TRY(files::replace(blob, site.bodies));
  return files::replace(output + ".cpp", sourceText(blob, site, displacements));
}

}  // namespace
}  // namespace pelora

int main(int count, char** arguments) {
  if (count != 3) return fmt::print(stderr, "usage: pack_site SITE OUTPUT\n"), 2;
  auto packed = pelora::pack(arguments[1], arguments[2]);
  if (!packed) return fmt::print(stderr, "pack_site: {}\n", packed.error().text()), 1;
}
