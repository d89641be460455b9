#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "fakes/call.h"
#include "fakes/machine.h"
#include "http/replies.h"
#include "http/server.h"
#include "studio/workspace/media_bin.h"
#include "studio/workspace/media_routes.h"
#include "studio/workspace/publish.h"

namespace pelora::studio {
namespace {

using fakes::need;

class MediaRoutesTest : public testing::Test {
 protected:
  MediaRoutesTest() { addMediaRoutes(room, *machine.bridge); }

  fs::path file(const std::string& path, std::string_view content = "film") {
    need(files::makeFolders((machine.home() / path).parent_path()));
    need(files::replace(machine.home() / path, content));
    fs::last_write_time(machine.home() / path, fs::file_time_type::clock::now() - 1h);  // nobody writes it any more
    return machine.home() / path;
  }
  std::string ask(const std::string& method, const std::string& path, const std::string& body = {}) {
    auto reply = fakes::call(room, method, "/video-studio/" + path, body, {{"Origin", "pelora-app://localhost"}});
    return fmt::format("{} {}", reply.status, text::trim(reply.body));
  }
  std::string import(const std::vector<std::string>& paths, const std::string& mode) {
    return ask("POST", "import", fmt::format(R"({{"projectId":1,"paths":{},"mode":"{}"}})", json::encode(paths), mode));
  }
  std::string content(const std::string& name) { return need(files::read(workspace / name)); }

  fakes::Machine machine;
  Room room;
  const fs::path workspace = need(ensureVideoWorkspace(*machine.bridge, 1, "a")).folder;
};

TEST_F(MediaRoutesTest, CopyAndLinkWithoutOverwriting) {
  auto clip = file("clip.mp4").string(), other = file("other/Clip.mp4", "second").string();
  EXPECT_EQ(import({clip}, "link"), fmt::format(R"(200 [{{"source":"{}","dest":"clip.mp4"}}])", clip));
  EXPECT_EQ(import({clip}, "link"), fmt::format(R"(200 [{{"source":"{}","dest":"clip.mp4"}}])", clip));
  EXPECT_EQ(import({other, other, machine.home() / "gone"}, "copy"),
            fmt::format(R"(200 [{{"source":"{0}","dest":"Clip (2).mp4"}},{{"source":"{0}","dest":"Clip (3).mp4"}},)"
                        R"({{"source":"{1}/gone","error":"source is not reachable: no such file or directory"}}])",
                        other, machine.home().string()));
  EXPECT_EQ(content("media/Clip (3).mp4"), "second");
  EXPECT_EQ(ask("GET", "preview?projectId=1&file=media/clip.mp4"), "200 film");
  EXPECT_TRUE(content("media/.links.json")
                  .starts_with(fmt::format(
                      "[\n\t{{\n\t\t\"name\": \"clip.mp4\",\n\t\t\"source\": \"{}\",\n\t\t\"size\": 4,", clip)));

  fs::remove(clip);
  auto listed = ask("GET", "files?projectId=1&dir=media");
  EXPECT_NE(listed.find(R"([{"name":"Clip (2).mp4","sizeBytes":6,"modifiedAt":")"), listed.npos) << listed;
  EXPECT_NE(listed.find(R"({"name":"clip.mp4","sizeBytes":0,"modifiedAt":"0001-01-01T00:00:00Z","linked":true,)"
                        R"("missing":true,"source":")"),
            listed.npos)
      << listed;

  file("Movies/Pelora Video Projects/a-1/media/.links.json", "broken");
  for (const auto& answer : {import({other}, "copy"), ask("GET", "files?projectId=1&dir=media")}) {
    EXPECT_TRUE(answer.starts_with(R"(500 {"error":"the link manifest could not be read)")) << answer;
  }
  EXPECT_EQ(ask("GET", "files?projectId=1&dir=renders"), "200 []");
  EXPECT_EQ(content("media/.links.json"), "broken");
}

// Two of one make, with films of one name, are called by the order in which they are attached.
TEST_F(MediaRoutesTest, KnowLinkedFilmsWhateverTheirDisksAreCalled) {
  const auto disks = machine.home() / "disks";
  const auto flood = file("disks/USB/DCIM/1.mov", "flood"), party = file("disks/USB1/DCIM/1.mov", "party");
  fs::last_write_time(party, fs::file_time_type::clock::now() - 100s);
  import({flood, party}, "link");
  auto film = [&](const std::string& name) {
    auto found = resolveVideoMediaSource(workspace, name);
    return found ? need(files::read(*found)) : found.error().text();
  };
  fs::rename(disks / "USB", disks / "USB2");
  fs::rename(disks / "USB1", disks / "USB");
  EXPECT_EQ(film("1.mov"), "flood");
  EXPECT_EQ(film(workspace / "media/1 (2).mov"), "party");
  EXPECT_NE(import({disks / "USB2/DCIM/1.mov"}, "link").find(R"("dest":"1.mov")"), std::string::npos);

  fs::remove_all(disks / "USB2");
  fs::rename(disks / "USB", disks / "USB2");
  EXPECT_EQ(film("1.mov"),
            fmt::format("1.mov is linked from {}/USB2/DCIM/1.mov, which is not reachable right now", disks.string()))
      << "that is the other film";
  fs::rename(disks / "USB2", disks / "USB");
  file("disks/USB/DCIM/1.mov", "party, with a title");
  EXPECT_EQ(film("1 (2).mov"), "party, with a title");
}

TEST_F(MediaRoutesTest, KnowNamesByMacsAsAgentsWriteThem) {
  const std::string byMac = "Mu\u0308ller 3.45\u202FPM.mov", written = "M\u00FCller 3.45 PM.mov";
  const auto film = file(byMac).string();
  for (auto mode : {"copy", "link"}) {
    EXPECT_THAT(import({film}, mode), testing::HasSubstr(fmt::format(R"("dest":"{}")", written)));
    EXPECT_TRUE(resolveVideoMediaSource(workspace, "media/" + written)) << mode;
    fs::remove(workspace / "media" / written);
  }
  fs::remove(workspace / "media/.links.json");
  const auto asAgentsAsk = film.substr(0, film.size() - byMac.size()) + written;
  EXPECT_EQ(need(copyVideoImportFile(machine.patience, asAgentsAsk, workspace, "media")), written);
  fs::remove(workspace / "media" / written);
  fs::rename(film, workspace / "media" / byMac);  // by a file manager
  for (const auto& name : {written, "media/" + written, byMac}) {
    EXPECT_EQ(need(resolveVideoMediaSource(workspace, name)).filename(), byMac);
  }
}

TEST_F(MediaRoutesTest, ImportTheMediaOfAFolder) {
  for (auto name : {"b.MTS", "sub/a.wav", "notes.txt", ".hidden/c.mp4"}) file(std::string("shoot/") + name);
  EXPECT_EQ(need(collectVideoImportSources(machine.patience, (machine.home() / "shoot").string())),
            (std::vector<std::string>{machine.home() / "shoot/b.MTS", machine.home() / "shoot/sub/a.wav"}));
  fs::create_directory(machine.home() / "many");
  for (int i = 0; i <= 500; ++i) std::ofstream(machine.home() / fmt::format("many/{}.png", i));
  EXPECT_NE(import({machine.home() / "many"}, "link").find("more than 500 media files"), std::string::npos);
}

TEST_F(MediaRoutesTest, TakeUploadsWholeOrNotAtAll) {
  EXPECT_EQ(ask("POST", "upload?projectId=1&filename=C:%5Cfilms%5Ca.mp4", "film"),
            R"(200 {"source":"a.mp4","dest":"a.mp4"})");
  EXPECT_EQ(content("media/a.mp4"), "film");
  auto broken = writeVideoMediaFile(machine.patience, workspace, "media", "b.mp4", [](Draft& draft) -> Result<> {
    need(draft.write("half"));
    return fail("hung up");
  });
  EXPECT_EQ(broken.error().text(), "hung up");
  EXPECT_EQ(std::distance(fs::directory_iterator(workspace / "media"), fs::directory_iterator()), 1);
}

TEST_F(MediaRoutesTest, RefuseWhatLeadsElsewhere) {
  file("secret.mp4", "key");
  fs::create_symlink(machine.home() / "secret.mp4", workspace / "renders/link.mp4");
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"GET", "files?projectId=1&dir=assets",
       R"(400 {"error":"dir must be one of media, renders, intermediates, research"})"},
      {"GET", "files?projectId=2&dir=media", R"(404 {"error":"workspace not found"})"},
      {"GET", "files?projectId=4294967296&dir=media", R"(400 {"error":"projectId is required"})"},
      {"POST", "upload?projectId=1&filename=a.txt",
       R"(400 {"error":"that file type does not belong in the media bin"})"},
      {"POST", "upload?projectId=1&filename=a%2F..", R"(400 {"error":"invalid destination file name \"..\""})"},
      {"GET", "preview?projectId=1&file=renders/link.mp4", R"(400 {"error":"invalid file path"})"},
      {"GET", "preview?projectId=1&file=renders", R"(404 {"error":"file not found"})"},
      {"GET", "upload", R"(405 {"error":"POST only"})"},
  };
  for (const auto& [method, path, answer] : cases) EXPECT_EQ(ask(method, path, "film"), answer) << path;
  EXPECT_EQ(fakes::call(room, "GET", "/video-studio/files").body, "origin not allowed\n");
  EXPECT_EQ(fakes::call(room, "GET", "/video-studio/publish").body, "{\"error\":\"origin not allowed\"}\n");

  file("Movies/Pelora Video Projects/a-1/renders/a.mp4", "0123456789");
  auto part = fakes::call(room, "GET", "/video-studio/preview?projectId=1&file=renders/a.mp4", {},
                          {{"Origin", "pelora-app://localhost"}, {"Range", "bytes=2-4"}});
  EXPECT_EQ(fmt::format("{} {}", part.status, part.body), "206 234");
}

TEST_F(MediaRoutesTest, WriteNothingWhereALinkLeadsOut) {
  auto clip = file("clip.mp4").string();
  fs::create_directory(machine.home() / "autostart");
  fs::remove(workspace / "media");
  fs::create_directory_symlink(machine.home() / "autostart", workspace / "media");
  for (const auto& answer :
       {import({clip}, "copy"), import({clip}, "link"), ask("POST", "upload?projectId=1&filename=a.mp4", "film")}) {
    EXPECT_EQ(answer, R"(500 {"error":"could not prepare the media folder"})");
  }
  EXPECT_TRUE(fs::is_empty(machine.home() / "autostart"));
}

TEST_F(MediaRoutesTest, PublishOnlyRendersAndOnlyToTheStorage) {
  file("Movies/Pelora Video Projects/a-1/media/a.mp4");
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"media/a.mp4", "https://a.storage.pelora.tovrin.com/", "only files under renders/ can be published"},
      {"renders/../media/a.mp4", "https://a.storage.pelora.tovrin.com/", "only files under renders/ can be published"},
      {"renders/a.mp4", "http://a.storage.pelora.tovrin.com/", "upload URL must be https"},
      {"renders/a.mp4", "https://storage.example.com/", "upload URL must point at object storage"},
      {"renders/a.mp4", "https://a.storage.pelora.tovrin.com:1@example.com/",
       "upload URL must point at object storage"},
      {"renders/a.mp4", " https://A.Storage.Pelora.Tovrin.com:443/?key=1 ", "render not found"},
  };
  for (const auto& [path, url, error] : cases) {
    auto body = fmt::format(R"({{"ProjectID":1,"File":"{}","UploadURL":"{}","ContentType":"video/mp4"}})", path, url);
    EXPECT_NE(ask("POST", "publish", body).find(error), std::string::npos) << path << url;
  }
}

TEST_F(MediaRoutesTest, PublishAFileAsItIs) {
  std::string received;
  http::Server storage([&](http::Request& request, http::ResponseWriter& reply) {
    received = fmt::format("{} {} {}", request.method, request.headers.get("Content-Type"), need(request.body()));
    if (request.path == "/no") return http::writeText(reply, 403, std::string(600, 'x'));
    if (request.path == "/elsewhere") reply.headers().set("Location", "/");
    reply.start(request.path == "/elsewhere" ? 302 : 200);
  });
  need(storage.listen());
  auto publish = [&](const fs::path& render, std::string_view path) {
    auto sent = uploadVideoRender(machine.patience, workspace, render,
                                  fmt::format("http://127.0.0.1:{}{}?key=secret", storage.port(), path), "video/mp4");
    return sent ? std::to_string(*sent) : sent.error().text();
  };
  auto render = file("Movies/Pelora Video Projects/a-1/renders/a.mp4");
  EXPECT_EQ(publish(render, "/"), "4");
  EXPECT_EQ(received, "PUT video/mp4 film");
  EXPECT_EQ(publish(render, "/no"), "storage rejected the upload (HTTP 403): " + std::string(512, 'x'));
  EXPECT_EQ(publish(render, "/elsewhere"), "storage rejected the upload (HTTP 302): ");
  EXPECT_EQ(publish(file("Movies/Pelora Video Projects/a-1/renders/b.mp4", ""), "/"), "render is empty");
  auto secret = file("contract.pdf");
  fs::create_symlink(secret, workspace / "renders/c.mp4");
  EXPECT_EQ(publish(workspace / "renders/c.mp4", "/"), "only files under renders/ can be published");
}

}  // namespace
}  // namespace pelora::studio
