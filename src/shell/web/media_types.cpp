#include "shell/web/media_types.h"

#include <utility>

#include "base/text.h"
#include "http/file_serving.h"

namespace pelora::shell {

namespace {

// What web applications expect here otherwise than from a server.
constexpr std::pair<std::string_view, std::string_view> ownTypes[] = {
    {".eot", "application/vnd.ms-fontobject"},
    {".map", "text/plain"},
    {".mjs", "application/javascript"},
    {".otf", "application/font-sfnt"},
    {".webmanifest", "application/manifest+json"},
    {".woff", "application/font-woff"},
};

}  // namespace

std::string_view webMediaTypeOf(const fs::path& file) {
  auto extension = text::lower(file.extension().string());
  for (auto [name, type] : ownTypes) {
    if (name == extension) return type;
  }
  auto type = http::mediaTypeOf(file);
  return type.substr(0, type.find(';'));  // the pages name their encoding themselves
}

}  // namespace pelora::shell
