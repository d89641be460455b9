#include "models/model_download.h"

#include <gmock/gmock.h>

#include <future>

#include "base/crypto.h"
#include "base/secrets.h"
#include "fakes/folder.h"
#include "http/peer.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace pelora::models {
namespace {

const std::string content = "all that this model knows";

std::string answer(std::string_view head, std::string_view body, std::size_t told) {
  return fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n\r\n{}", head, told, body);
}
std::string answer(std::string_view head, std::string_view body = {}) { return answer(head, body, body.size()); }
std::string rest(std::size_t from) { return answer("206 Partial Content", content.substr(from)); }

constexpr std::string_view forever = "and so on";  // how an answer ends that never does

// Gives its answers one after the other, a connection each, and keeps which ranges were asked for.
class ModelHost {
 public:
  std::vector<std::string> answers;

  std::string url() const { return peer_.url("/model"); }
  std::vector<std::string> ranges() {
    std::lock_guard lock(mutex_);
    return std::exchange(ranges_, {});
  }

 private:
  void serve(const Context& context, http::SocketStream& line) {
    auto request = http::readUntil(context, line, "\r\n\r\n");
    std::string answer;
    {
      std::lock_guard lock(mutex_);
      auto at = request.find("Range: ");
      ranges_.push_back(at == request.npos ? "" : request.substr(at + 7, request.find('\r', at) - at - 7));
      if (answers.empty()) return;
      answer = answers.front();
      answers.erase(answers.begin());
    }
    auto written = line.write(context, answer);
    while (written && answer.ends_with(forever)) written = line.write(context, std::string(1 << 20, 'x'));
  }

  std::mutex mutex_;
  std::vector<std::string> ranges_;
  http::Peer peer_{[this](const Context& context, http::SocketStream& line) { serve(context, line); }};
};

class ModelDownloadTest : public testing::Test {
 protected:
  fs::path fileOf(const std::string& name) const { return folder.path() / name; }
  void put(const std::string& name, std::string_view text) { ASSERT_TRUE(files::replace(fileOf(name), text)); }
  std::string read(const std::string& name) const { return files::read(fileOf(name)).value_or("none"); }

  // The error; empty when there is none.
  std::string install(const ManifestModel& entry) {
    auto report = [this](const Progress& progress) {
      reports.push_back(fmt::format("{} {} {}/{} {}%{}", progress.file, progress.phase, progress.bytes, progress.total,
                                    progress.percent, progress.error));
    };
    auto installed = installModel(patience, folder.path(), entry, report);
    return installed ? "" : text::replaceAll(installed.error().text(), host.url(), "URL");
  }

  const Context patience = Context().within(30s);
  fakes::Folder folder;
  ModelHost host;
  ManifestModel model{.id = "wise", .sizeBytes = 1, .modelURL = host.url(), .modelSHA256 = toHex(sha256(content))};
  std::vector<std::string> reports;
};

TEST_F(ModelDownloadTest, WhateverTheServerDoesNoBrokenModelIsInstalled) {
  const std::string begun = content.substr(0, 5), old = "what worked before";
  const auto whole = answer("200 OK", content), wrong = answer("200 OK", "nothing of that");
  const struct {
    const char* what;
    std::string partial;
    std::vector<std::string> answers, ranges;
    std::string error, left = "none";
  } cases[] = {
      {"the usual", "", {whole}, {""}, ""},
      {"goes on where it was cut", begun, {rest(5)}, {"bytes=5-"}, ""},
      {"was cut before the last step", content, {}, {}, ""},
      {"knows no ranges", begun, {whole, whole}, {"bytes=5-", ""}, ""},
      {"has less than is here", content + "!", {answer("416 Too Far"), whole}, {"bytes=26-", ""}, ""},
      {"has another file by now", "xxxxx", {rest(5), whole}, {"bytes=5-", ""}, ""},
      {"has it elsewhere", begun, {answer("302 Found\r\nLocation: /else"), rest(5)}, {"bytes=5-", "bytes=5-"}, ""},
      {"without a length", "", {"HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + content}, {""}, ""},

      {"hangs up early",
       begun,
       {answer("206 Part", content.substr(5, 3), 20)},
       {"bytes=5-"},
       "read body: ",
       "all that"},
      {"hangs up at once", begun, {}, {"bytes=5-"}, "download URL: ", begun},
      {"is gone", begun, {answer("404 Not Found", "no")}, {"bytes=5-"}, "download URL: status 404", begun},
      {"has something else", "", {wrong}, {""}, "sha mismatch for wise.gguf"},
      {"still has something else", "xx", {rest(2), wrong}, {"bytes=2-", ""}, "sha mismatch for wise.gguf"},
      {"knows no ranges, ever", begun, {whole, answer("416 No")}, {"bytes=5-", ""}, "restart download fresh", ""},
      {"never ends", "", {"HTTP/1.1 200 OK\r\n\r\n" + std::string(forever)}, {""}, "download URL: no end after 64 MiB"},
      {"has too much", begun, {answer("206 Part", "", std::size_t(1) << 60)}, {"bytes=5-"}, "MiB free on the", begun},
  };
  for (const auto& each : cases) {
    put("wise.gguf", old);
    put("wise.gguf.partial", each.partial);
    host.answers = each.answers;
    auto error = install(model);
    EXPECT_THAT(error, HasSubstr(each.error)) << each.what;
    EXPECT_EQ(error.empty(), each.error.empty()) << each.what;
    EXPECT_EQ(read("wise.gguf"), each.error.empty() ? content : old) << each.what;
    EXPECT_EQ(read("wise.gguf.partial"), each.left) << each.what;
    EXPECT_EQ(host.ranges(), each.ranges) << each.what;
  }
}

TEST_F(ModelDownloadTest, TellsHowFarItIs) {
  model.vision = true;
  model.mmprojURL = host.url();
  model.mmprojSHA256 = toHex(sha256("eyes"));
  put("wise.gguf.partial", content.substr(0, 5));
  host.answers = {rest(5), "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\neyes"};
  EXPECT_EQ(install(model), "");
  EXPECT_THAT(std::exchange(reports, {}),
              ElementsAre("model downloading 25/25 100%", "model verifying 25/25 100%", "model done 25/25 100%",
                          "mmproj downloading 4/-1 0%", "mmproj verifying 4/4 100%", "mmproj done 4/4 100%",
                          "model done 0/0 100%"));
  EXPECT_EQ(install(model), "");
  EXPECT_THAT(std::exchange(reports, {}),
              ElementsAre("model done 25/25 100%", "mmproj done 4/4 100%", "model done 0/0 100%"));
  EXPECT_EQ(host.ranges().size(), 2u);
}

TEST_F(ModelDownloadTest, ANewModelNeverMeetsTheProjectorOfTheOldOne) {
  put("wise.gguf", "old");
  put("wise.mmproj.gguf", "old eyes");
  host.answers = {answer("500 Broken"), answer("200 OK", content)};
  EXPECT_EQ(install(model), "download URL: status 500");
  EXPECT_EQ(read("wise.mmproj.gguf"), "old eyes");

  model.vision = true;
  EXPECT_EQ(install(model), "vision model wise missing mmproj_url / mmproj_sha256");
  EXPECT_EQ(reports.back(), "mmproj error 0/0 0%vision model wise missing mmproj_url / mmproj_sha256");
  EXPECT_EQ(read("wise.gguf"), content);
  EXPECT_EQ(read("wise.mmproj.gguf"), "none");

  put("wise.mmproj.gguf", "eyes of the chat model");
  host.answers = {answer("200 OK", content)};
  EXPECT_EQ(install({.id = "wise", .format = "bin", .modelURL = host.url(), .modelSHA256 = model.modelSHA256}), "");
  EXPECT_EQ(read("wise.mmproj.gguf"), "eyes of the chat model");
}

TEST_F(ModelDownloadTest, NamesFromOutsideStayInTheFolder) {
  const std::pair<const char*, const char*> names[] = {
      {"", ""},      {"../wise", ""},       {"/wise", ""},  {"wise", "/../../gguf"},
      {".wise", ""}, {"seeing.mmproj", ""}, {"wise\n", ""}, {"wise", "onnx"},
  };
  for (const auto& [id, format] : names) {
    model.id = id;
    model.format = format;
    EXPECT_THAT(install(model), HasSubstr("install: ")) << id << " " << format;
  }
  model.id = "no digest";
  model.format = "";
  model.modelSHA256 = "";
  EXPECT_EQ(install(model), "sha mismatch for no digest.gguf");
  EXPECT_THAT(host.ranges(), IsEmpty());
}

TEST_F(ModelDownloadTest, TwoInstallsDownloadOnce) {
  host.answers = {answer("200 OK", content), answer("200 OK", content)};
  auto other = std::async(std::launch::async, [&] { return installModel(patience, folder.path(), model); });
  EXPECT_EQ(install(model), "");
  EXPECT_TRUE(other.get());
  EXPECT_EQ(host.ranges().size(), 1u);
  EXPECT_EQ(read("wise.gguf.partial"), "none");
}

}  // namespace
}  // namespace pelora::models
