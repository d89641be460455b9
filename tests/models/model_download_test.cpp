/*
 * Checks how installModel brings a model file, and the projector of a vision model, into a folder,
 * with a scripted HTTP host answering the downloads. A test sets the entry and the host's answers,
 * calls install() and compares the error text, the progress reports and the files left behind.
 * Answers are used up in order across installs, and the host's record of requests shows whether
 * anything was fetched.
 */
#include "models/model_download.h"

#include <gmock/gmock.h>

#include "base/crypto.h"
#include "base/secrets.h"
#include "fakes/folder.h"
#include "fakes/patience.h"
#include "http/file_host.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace pelora::models {
namespace {

// 25 bytes long, the number that the expected progress lines repeat.
const std::string content = "all that this model knows";

std::string answer(std::string_view head, std::string_view body = {}) { return http::fileAnswer(head, body); }

class ModelDownloadTest : public testing::Test {
 protected:
  fs::path fileOf(const std::string& name) const { return folder.path() / name; }
  void put(const std::string& name, std::string_view text) { ASSERT_TRUE(files::replace(fileOf(name), text)); }
  // A file that can't be read comes back as "none", so no test should store that text.
  std::string read(const std::string& name) const { return files::read(fileOf(name)).value_or("none"); }

  // The error; empty when there is none.
  std::string install(const ManifestModel& entry) {
    // The error follows the percent sign directly, as in "0%vision model wise missing…".
    auto report = [this](const Progress& progress) {
      reports.push_back(fmt::format("{} {} {}/{} {}%{}", progress.file, progress.phase, progress.bytes, progress.total,
                                    progress.percent, progress.error));
    };
    auto installed = installModel(patience, folder.path(), entry, report);
    // The host's address is replaced by a fixed word so that expected messages don't depend on it.
    return installed ? "" : text::replaceAll(installed.error().text(), host.url(), "URL");
  }

  const Context patience = fakes::patience();
  fakes::Folder folder;
  http::FileHost host;
  // Uses host.url(), so host must stay declared above it: members are initialized in order of
  // declaration.
  ManifestModel model{.id = "wise", .sizeBytes = 1, .modelURL = host.url(), .modelSHA256 = toHex(sha256(content))};
  std::vector<std::string> reports;
};

TEST_F(ModelDownloadTest, TellsHowFarItIs) {
  model.vision = true;
  model.mmprojURL = host.url();
  model.mmprojSHA256 = toHex(sha256("eyes"));
  // Five bytes are already there, so the 206 answer brings only the other 20 and progress still
  // counts to 25. The second answer states no length, hence 4/-1 and 0% until the file is
  // complete.
  put("wise.gguf.partial", content.substr(0, 5));
  host.answers = {answer("206 Partial Content", content.substr(5)), "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\neyes"};
  EXPECT_EQ(install(model), "");
  EXPECT_THAT(std::exchange(reports, {}),
              ElementsAre("model downloading 25/25 100%", "model verifying 25/25 100%", "model done 25/25 100%",
                          "mmproj downloading 4/-1 0%", "mmproj verifying 4/4 100%", "mmproj done 4/4 100%",
                          "model done 0/0 100%"));
  EXPECT_EQ(install(model), "");
  EXPECT_THAT(std::exchange(reports, {}),
              ElementsAre("model done 25/25 100%", "mmproj done 4/4 100%", "model done 0/0 100%"));
  // Still two requests: the second install found both files in place.
  EXPECT_EQ(host.ranges().size(), 2u);
}

TEST_F(ModelDownloadTest, NoneIsMuchLargerThanTheCatalogueTells) {
  // The entry lists a size of 1 byte, yet the endless body is cut off only after 64 MiB, so the
  // limit leaves room above the listed size.
  host.answers = {"HTTP/1.1 200 OK\r\n\r\n" + std::string(http::forever)};
  EXPECT_EQ(install(model), "download URL: no end after 64 MiB");
}

TEST_F(ModelDownloadTest, ANewModelNeverMeetsTheProjectorOfTheOldOne) {
  put("wise.gguf", "old");
  put("wise.mmproj.gguf", "old eyes");
  // The failed download leaves the old projector alone. The next install puts the new model in
  // place and removes that projector before it fails for want of a new one.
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
  // The same id in another format isn't the model this projector belongs to, so the projector
  // stays.
  EXPECT_EQ(install({.id = "wise", .format = "bin", .modelURL = host.url(), .modelSHA256 = model.modelSHA256}), "");
  EXPECT_EQ(read("wise.mmproj.gguf"), "eyes of the chat model");
}

TEST_F(ModelDownloadTest, NamesFromOutsideStayInTheFolder) {
  // Pairs of id and format that must be refused before any request. For instance, seeing.mmproj
  // would become seeing.mmproj.gguf, the projector's name for a model called seeing.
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
  // The digest is judged before the download, as the host has still seen no request.
  EXPECT_EQ(install(model), "sha mismatch for no digest.gguf");
  EXPECT_THAT(host.ranges(), IsEmpty());
}

}  // namespace
}  // namespace pelora::models
