#include "base/zip_archive.h"

#include <zip.h>

#include "base/text.h"

namespace pelora {

namespace {

// Frees the texts that an error of the library holds.
struct ZipError : zip_error_t {
  ZipError() { ::zip_error_init(this); }
  ~ZipError() { ::zip_error_fini(this); }
  ZipError(const ZipError&) = delete;
  ZipError& operator=(const ZipError&) = delete;
};

Failure failure(zip_error_t* error) { return fail("{}", text::lower(::zip_error_strerror(error))); }

}  // namespace

void ZipArchive::Close::operator()(zip* archive) const { ::zip_discard(archive); }
void ZipArchive::Content::Close::operator()(zip_file* file) const { ::zip_fclose(file); }

Result<ZipArchive> ZipArchive::open(const fs::path& file) {
  ZipError error;
  return read(::zip_source_file_create(file.c_str(), 0, -1, &error), error);
}

Result<ZipArchive> ZipArchive::inMemory(std::string_view bytes) {
  ZipError error;
  return read(::zip_source_buffer_create(bytes.data(), bytes.size(), 0, &error), error);
}

Result<ZipArchive> ZipArchive::read(zip_source* source, zip_error& error) {
  if (!source) return failure(&error);
  ZipArchive archive;
  archive.archive_.reset(::zip_open_from_source(source, ZIP_RDONLY, &error));
  if (!archive.archive_) {
    ::zip_source_free(source);
    return failure(&error);
  }
  auto count = zip_uint64_t(::zip_get_num_entries(archive.archive_.get(), 0));
  archive.entries_.reserve(count);
  for (zip_uint64_t i = 0; i < count; ++i) {
    zip_stat_t status;
    if (::zip_stat_index(archive.archive_.get(), i, 0, &status) != 0) {
      return failure(::zip_get_error(archive.archive_.get()));
    }
    archive.entries_.push_back({status.name, status.size});
  }
  return archive;
}

Result<ZipArchive::Content> ZipArchive::content(std::size_t entry) const {
  zip_stat_t status;
  if (::zip_stat_index(archive_.get(), entry, 0, &status) != 0) return failure(::zip_get_error(archive_.get()));
  if (status.comp_method != ZIP_CM_STORE && status.comp_method != ZIP_CM_DEFLATE) {
    return fail("compression method {} not supported", status.comp_method);
  }
  auto file = ::zip_fopen_index(archive_.get(), entry, 0);
  if (!file) return failure(::zip_get_error(archive_.get()));
  return Content(file, status.size);
}

Result<std::size_t> ZipArchive::Content::read(char* buffer, std::size_t size) {
  auto count = ::zip_fread(file_.get(), buffer, size);
  if (count < 0) return failure(::zip_file_get_error(file_.get()));
  if (std::uint64_t(count) > left_) return fail("longer than the archive says");
  left_ -= std::uint64_t(count);
  return std::size_t(count);
}

}  // namespace pelora
