/*
 * Builds a tar archive in memory: libarchive packs the entries and hands the bytes to a callback,
 * which appends them to a string. The thread's locale is replaced for that time and put back
 * before the new one is freed.
 */
#pragma once

#include <archive.h>
#include <archive_entry.h>
#include <locale.h>

#include <string>
#include <vector>

namespace pelora::fakes {

struct TarEntry {
  std::string name, content;
  unsigned type = AE_IFREG;  // of a link, of either kind, the content is its target
};
// Not a file type of libarchive's: tarOf() sets no type for it, only the target.
inline constexpr unsigned hardLink = 0;

// A packed tar archive of these entries, whatever their names.
inline std::string tarOf(const std::vector<TarEntry>& entries, int packing = ARCHIVE_FILTER_GZIP) {
  std::string bytes;
  auto write = [](archive*, void* bytes, const void* piece, std::size_t size) {
    static_cast<std::string*>(bytes)->append(static_cast<const char*>(piece), size);
    // Tells libarchive that the whole piece was taken.
    return la_ssize_t(size);
  };
  auto locale = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);  // or names beyond ASCII are written in no usual way
  auto former = ::uselocale(locale);
  auto* tar = ::archive_write_new();
  ::archive_write_set_format_pax(tar);
  ::archive_write_add_filter(tar, packing);
  ::archive_write_set_bytes_in_last_block(tar, 1);
  ::archive_write_open(tar, &bytes, nullptr, write, nullptr);
  for (const auto& [name, content, type] : entries) {
    auto* entry = ::archive_entry_new();
    ::archive_entry_set_pathname(entry, name.c_str());
    ::archive_entry_set_perm(entry, 0755);
    if (type != hardLink) ::archive_entry_set_filetype(entry, type);
    // Only regular files have a size and data; the content of links goes into the header as their
    // target.
    if (type == AE_IFREG) ::archive_entry_set_size(entry, la_int64_t(content.size()));
    if (type == AE_IFLNK) ::archive_entry_set_symlink(entry, content.c_str());
    if (type == hardLink) ::archive_entry_set_hardlink(entry, content.c_str());
    ::archive_write_header(tar, entry);
    if (type == AE_IFREG) ::archive_write_data(tar, content.data(), content.size());
    ::archive_entry_free(entry);
  }
  ::archive_write_free(tar);
  ::uselocale(former);
  ::freelocale(locale);
  // Complete only now, since freeing the writer also closes it, which writes out what the packing
  // held back.
  return bytes;
}

}  // namespace pelora::fakes
