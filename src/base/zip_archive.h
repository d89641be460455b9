#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

struct zip;
struct zip_error;
struct zip_file;
struct zip_source;

namespace pelora {

// Reads a zip archive from a file or from memory. Nothing in it is trusted: a broken directory, a
// wrong checksum or content that is longer than announced are errors. Stored and deflated entries
// only. One thread at a time.
class ZipArchive {
 public:
  struct Entry {
    std::string name;        // as it stands in the archive; may be anything but a safe path
    std::uint64_t size = 0;  // unpacked
  };

  static Result<ZipArchive> open(const fs::path& file);
  static Result<ZipArchive> inMemory(std::string_view bytes);  // which must stay as long as the archive

  // In the order of the archive's directory.
  const std::vector<Entry>& entries() const { return entries_; }

  // What an entry holds, piece by piece. Not for longer than the archive lives.
  class Content {
   public:
    Result<std::size_t> read(char* buffer, std::size_t size);  // 0 at the end, when the checksum was right

   private:
    friend class ZipArchive;
    Content(zip_file* file, std::uint64_t size) : file_(file), left_(size) {}
    struct Close {
      void operator()(zip_file* file) const;
    };
    std::unique_ptr<zip_file, Close> file_;
    std::uint64_t left_;
  };
  Result<Content> content(std::size_t entry) const;

 private:
  struct Close {
    void operator()(zip* archive) const;
  };
  static Result<ZipArchive> read(zip_source* source, zip_error& error);

  std::unique_ptr<zip, Close> archive_;
  std::vector<Entry> entries_;
};

}  // namespace pelora
