/*
 * Gives writeImages a chat's images as label, stated type and base64 data, and checks either the
 * error text or, by reading the written file back, that its bytes encode to the same data again.
 */
#include "agents/turns/chat_images.h"

#include "base/secrets.h"
#include "fakes/folder.h"

namespace pelora::agents {
namespace {

TEST(ChatImages, WritesWhatIsTheImageThatItSays) {
  const std::string png = "\x89PNG\r\n\x1a\n...", jpeg = "\xff\xd8\xff...";
  struct Case {
    ChatImage image;
    std::string error;
  };
  // An empty error means success. The limit includes its last byte: 5 << 20 = 5242880 bytes pass,
  // one byte more fails.
  const Case cases[] = {
      {{"a", " IMAGE/PNG ", toBase64(png)}, ""},
      {{"a", "image/png", toBase64(png + std::string((5 << 20) - png.size(), 'x'))}, ""},
      {{"a", "image/png", toBase64(png + std::string((5 << 20) - png.size() + 1, 'x'))},
       "image \"a\" decoded to 5242881 bytes"},
      {{"a", "image/png", ""}, "image \"a\" decoded to 0 bytes"},
      {{"a", "image/png", toBase64(jpeg)}, "image \"a\" content is image/jpeg, not image/png"},
      {{"a", "image/svg+xml", toBase64("<svg/>")}, "unsupported image type \"image/svg+xml\""},
  };
  fakes::Folder folder;
  for (const auto& [image, error] : cases) {
    auto written = writeImages(folder.path(), {image});
    EXPECT_EQ(written ? "" : written.error().text(), error);
    if (!written) continue;
    EXPECT_EQ(toBase64(files::read(written->front()).value_or("")), image.data);
  }
}

}  // namespace
}  // namespace pelora::agents
