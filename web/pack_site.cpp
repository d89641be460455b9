// pack_site SITE OUTPUT: packs the files of a folder into OUTPUT.blob, and writes OUTPUT.cpp, which
// puts them into the program as its built-in web content.

#include <brotli/encode.h>

#include <algorithm>

#include "base/files.h"
#include "shell/web/built_in_content.h"

namespace pelora {
namespace {

// The entries follow the sorted order of the keys, and each one marks a slice of bodies:
// compressed files of 120 and 80 bytes get offsets 0 and 120.
struct Site {
  std::vector<std::string> keys;
  std::vector<shell::ContentEntry> entries;
  std::string bodies;
};

Result<std::string> compress(const std::string& content) {
  std::string body(::BrotliEncoderMaxCompressedSize(content.size()), '\0');
  // Brotli reads size as the room in body and overwrites it with the length it wrote, to which
  // body is then cut.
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
    // The key is the path below the folder with forward slashes, so SITE/css/a.css becomes
    // /css/a.css.
    if (file.is_regular_file()) site.keys.push_back("/" + file.path().lexically_relative(folder).generic_string());
  }
  // Directory iteration has no set order; sorting makes the same files give the same output.
  std::sort(site.keys.begin(), site.keys.end());
  for (const auto& key : site.keys) {
    // The leading slash has to go, as joining an absolute path would discard the folder.
    auto content = TRY(files::read(folder / key.substr(1)));
    auto body = TRY_IN(key, compress(content));
    // The offset is the length of bodies so far, so this must come before the append.
    site.entries.push_back({key, site.bodies.size(), body.size(), content.size()});
    site.bodies += body;
  }
  return site;
}

std::string sourceText(const fs::path& blob, const Site& site) {
  std::string entries;
  for (const auto& entry : site.entries) {
    entries += fmt::format("    {{R\"({})\", {}, {}, {}}},\n", entry.key, entry.offset, entry.storedSize, entry.size);
  }
  // The assembler pulls the blob in by its path when the generated source is compiled; doubled
  // braces come out as single ones.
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
  static constexpr BuiltInContent content{{entries, peloraWebContent}};
  return content;
}}

}}  // namespace pelora::shell
)",
                     blob.string(), entries);
}

Result<> pack(const fs::path& folder, const std::string& output) {
  auto site = TRY(readSite(folder));
  // An empty site would generate a zero-length array, which isn't valid C++.
  if (site.entries.empty()) return fail("{}: no files", folder.string());
  // An absolute path lets the generated source compile from any working directory.
  auto blob = fs::absolute(output + ".blob");
  // If the blob can't be written, the source that names it is left alone.
  TRY(files::replace(blob, site.bodies));
  return files::replace(output + ".cpp", sourceText(blob, site));
}

}  // namespace
}  // namespace pelora

int main(int count, char** arguments) {
  // The exit status is 2 for wrong usage, 1 for failed packing and 0 otherwise.
  if (count != 3) return fmt::print(stderr, "usage: pack_site SITE OUTPUT\n"), 2;
  auto packed = pelora::pack(arguments[1], arguments[2]);
  if (!packed) return fmt::print(stderr, "pack_site: {}\n", packed.error().text()), 1;
}
