#include "agents/turns/chat_images.h"

#include <map>

#include "base/secrets.h"
#include "base/text.h"
#include "http/file_serving.h"

namespace pelora::agents {

namespace {

constexpr std::size_t largestImage = 5 << 20;

const std::map<std::string, std::string_view> extensions = {
    {"image/png", ".png"}, {"image/jpeg", ".jpg"}, {"image/webp", ".webp"}, {"image/gif", ".gif"}};

Result<fs::path> writeImage(const fs::path& folder, const ChatImage& image) {
  auto declared = text::lower(text::trim(image.contentType));
  auto extension = extensions.find(declared);
  if (extension == extensions.end()) return fail("unsupported image type {}", text::quote(image.contentType));
  auto name = text::quote(image.name);
  auto bytes = TRY_IN("decode " + name, fromBase64(image.data));
  if (bytes.empty() || bytes.size() > largestImage) return fail("image {} decoded to {} bytes", name, bytes.size());
  auto detected = http::mediaTypeOf({}, bytes);
  if (detected != declared) return fail("image {} content is {}, not {}", name, detected, declared);
  auto file = folder / fmt::format("image-{}{}", randomHex(8), extension->second);
  TRY(files::create(file, bytes));
  return file;
}

}  // namespace

Result<std::vector<fs::path>> writeImages(const fs::path& folder, const std::vector<ChatImage>& images) {
  std::vector<fs::path> written;
  for (const auto& image : images) written.push_back(TRY(writeImage(folder, image)));
  return written;
}

}  // namespace pelora::agents
