#pragma once

#include <zip.h>

#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace pelora::fakes {

using Files = std::vector<std::pair<std::string, std::string>>;  // names and contents

// A zip archive of these entries, whatever their names; a name that ends in "/" is a folder.
inline std::string zipOf(const Files& files) {
  auto check = [](bool ok) {
    if (!ok) throw std::runtime_error("can't make a zip archive");
  };
  zip_error_t error;
  auto source = ::zip_source_buffer_create(nullptr, 0, 0, &error);
  ::zip_source_keep(source);
  auto archive = ::zip_open_from_source(source, ZIP_TRUNCATE, &error);
  check(archive);
  for (const auto& [name, content] : files) {
    auto body = ::zip_source_buffer(archive, content.data(), content.size(), 0);
    check(::zip_file_add(archive, name.c_str(), body, 0) >= 0);
  }
  check(::zip_close(archive) == 0 && ::zip_source_open(source) == 0);
  zip_stat_t status;
  ::zip_source_stat(source, &status);
  std::string bytes(status.size, '\0');
  check(::zip_source_read(source, bytes.data(), bytes.size()) == zip_int64_t(bytes.size()));
  ::zip_source_close(source);
  ::zip_source_free(source);
  return bytes;
}

}  // namespace pelora::fakes
