#include "agents/providers/attachment_loader.h"

#include "agents/turns/conversation_folders.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "http/replies.h"

namespace pelora::agents {
namespace {

using fakes::need;

class AttachmentLoader : public testing::Test {
 protected:
  void SetUp() override {
    need(storage.listen());
    need(bridge->configuration().update([&](Config& config) { config.apiBase = cloud.apiBase(); }));
    tell("/file");
  }

  // What the service says about file 5.
  void tell(std::string_view path, std::string_view mediaType = "image/png", int id = 5) {
    auto url = path.starts_with('/') ? fmt::format("http://127.0.0.1:{}{}", storage.port(), path) : std::string(path);
    cloud.replace("/file/5/url",
                  fakes::answers(200, fmt::format(R"({{"ID":{},"Name":"plan","ContentType":"{}","URL":"{}"}})", id,
                                                  mediaType, url)));
  }

  Result<TurnFile> load(const runtime::AttachmentRef& attachment) {
    return loadAttachment(context, *bridge, bridge.folder(), accountOf(*bridge->config()), attachment);
  }
  std::string errorOf(const runtime::AttachmentRef& attachment) {
    auto loaded = load(attachment);
    return loaded ? "" : loaded.error().text();
  }

  Context context;
  fakes::TestBridge bridge;
  fakes::Cloud cloud;
  std::string file = "\x89PNG\r\n\x1a\nplan";
  http::Server storage{[this](http::Request& request, http::ResponseWriter& reply) {
    if (request.path != "/file") return http::writeText(reply, request.path == "/moved" ? 302 : 404, "elsewhere");
    (void)reply.write(file);  // the test sees whether it arrived
  }};
};

TEST_F(AttachmentLoader, KeepsOnePrivateCopyOfAFileHoweverItIsNamed) {
  auto first = need(load({.id = "file:5", .kind = "image", .contentType = "IMAGE/PNG"}));
  EXPECT_EQ(first.mediaType, "image/png");
  EXPECT_EQ(first.bytes, file);
  EXPECT_EQ(first.path.extension(), ".png");
  file += " changed";
  for (auto id : {"5", "file-005", " asset:5 "}) EXPECT_EQ(need(load({.id = id})).path, first.path);
  EXPECT_EQ(need(files::read(first.path)), file);
  EXPECT_EQ(fs::status(first.path).permissions(), fs::perms(0600));
}

TEST_F(AttachmentLoader, ForgetsCopiesAfterADay) {
  auto path = need(load({.id = "5"})).path;
  removeOld(path.parent_path());
  EXPECT_TRUE(fs::exists(path));
  fs::last_write_time(path, fs::last_write_time(path) - 25h);
  removeOld(path.parent_path());
  EXPECT_FALSE(fs::exists(path));
}

TEST_F(AttachmentLoader, FindsOutWhatAFileIsWhenTheServiceDoesNotSay) {
  tell("/file", "");
  EXPECT_EQ(need(load({.id = "5", .kind = "image"})).mediaType, "image/png");
  EXPECT_EQ(errorOf({.id = "5", .kind = "pdf"}), "attachment content type is invalid");
  file = "%PDF-1.7";
  EXPECT_EQ(need(load({.id = "5", .kind = "pdf"})).path.extension(), ".pdf");
}

TEST_F(AttachmentLoader, TakesOnlyPicturesThatModelsCanRead) {
  tell("/file", "image/jpeg");  // though it isn't
  EXPECT_EQ(need(load({.id = "5", .kind = "image"})).mediaType, "image/png");
  for (std::string content : {"<svg/>", "no picture", "BM6", "\x18 ftypheic"}) {
    file = content;
    EXPECT_EQ(errorOf({.id = "5", .kind = "image"}), "This picture can't be read. Use PNG, JPEG, GIF or WebP.");
    EXPECT_EQ(errorOf({.id = "5"}), "");
  }
}

TEST_F(AttachmentLoader, RefusesWhatIsNotTheFileThatWasMeant) {
  for (auto id : {"", "asset:0", "file:five", "5/../6"})
    EXPECT_EQ(errorOf({.id = id}), "attachment reference is invalid");
  EXPECT_EQ(errorOf({.id = "6"}), "attachment metadata was rejected");
  EXPECT_EQ(errorOf({.id = "5", .contentType = "image/gif"}), "attachment metadata changed");

  const std::pair<const char*, const char*> places[] = {
      {"http://files.example.com/5", "attachment URL must use HTTPS"},
      {"http://localhost/5", "attachment URL must use HTTPS"},  // the service is at another name
      {"file:///etc/passwd", "attachment URL is invalid"},
      {"https://user:password@files.example.com/5", "attachment URL is invalid"},
      {" ", "attachment metadata is invalid"},
      {"/moved", "attachment download was rejected"},
      {"/missing", "attachment download was rejected"},
  };
  for (const auto& [place, error] : places) {
    tell(place);
    EXPECT_EQ(errorOf({.id = "5"}), error) << place;
  }
  tell("/file", "image/png", 6);
  EXPECT_EQ(errorOf({.id = "5"}), "attachment metadata is invalid");

  tell("/file");
  for (std::size_t size : {std::size_t(0), std::size_t(32 << 20) + 1}) {
    file.resize(size);
    EXPECT_EQ(errorOf({.id = "5"}), "attachment exceeds the supported size");
  }
  file.resize(32 << 20);
  EXPECT_EQ(errorOf({.id = "5"}), "");
}

TEST_F(AttachmentLoader, NeedsTheSignInOfWhoseTurnItIs) {
  const auto account = accountOf(*bridge->config());
  need(bridge->configuration().update([](Config& config) { config.tenantID += 1; }));
  auto loaded = loadAttachment(context, *bridge, bridge.folder(), account, {.id = "5"});
  EXPECT_EQ(loaded.error().text(), "somebody else has signed in");
  need(bridge->configuration().update([](Config& config) { config.accessToken.clear(); }));
  EXPECT_EQ(errorOf({.id = "5"}), "sign in to Pelora before using cloud attachments");
}

}  // namespace
}  // namespace pelora::agents
