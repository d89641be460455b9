/*
 * Sends recordings to a server that keeps the request and gives a prepared answer, then checks
 * both the form that arrived and what the client made of the answer. transcribeWAV takes the bytes
 * from memory and transcribeFile takes them from a file.
 */
#include "models/whisper_client.h"

#include <gmock/gmock.h>

#include "fakes/folder.h"
#include "http/replies.h"
#include "http/server.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace pelora::models {
namespace {

class WhisperClientTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(server.listen()); }
  // The slashes at the end must not show up in the path of the request.
  std::string address() const { return fmt::format("http://127.0.0.1:{}//", server.port()); }

  // The form that was sent last, with "#" for what separates its parts.
  std::string form() const { return text::replaceAll(body, "--" + type.substr(type.find('=') + 1), "#"); }

  // Filled by the server while it handles a request, and read once the client's call has returned.
  // They stand before the server so that they outlive it.
  std::string path, type, body, answer = R"({"text":" Hello. "})";
  int status = 200;
  http::Server server{[this](http::Request& request, http::ResponseWriter& reply) {
    path = request.path;
    type = request.headers.get("Content-Type");
    body = request.body().value_or("cut");
    http::writeText(reply, status, answer);
  }};
};

TEST_F(WhisperClientTest, SendsWhatWasSaid) {
  // Without segments in the answer, its text becomes the one segment, spaces included.
  EXPECT_EQ(transcribeWAV(Context(), address(), "RIFF").value().at(0).text, " Hello. ");
  EXPECT_EQ(path, "/inference");
  EXPECT_EQ(form(),
            "#\r\nContent-Disposition: form-data; name=\"file\"; filename=\"audio.wav\"\r\n"
            "Content-Type: application/octet-stream\r\n\r\nRIFF\r\n"
            "#\r\nContent-Disposition: form-data; name=\"temperature\"\r\n\r\n0.0\r\n"
            "#\r\nContent-Disposition: form-data; name=\"response_format\"\r\n\r\nverbose_json\r\n"
            "#\r\nContent-Disposition: form-data; name=\"no_language_probabilities\"\r\n\r\ntrue\r\n"
            "#\r\nContent-Disposition: form-data; name=\"language\"\r\n\r\nauto\r\n"
            "#--\r\n");

  answer = R"({"text":"Ja\nNein","segments":[{"start":0,"end":1,"text":"Ja"},{"start":2.5,"end":3,"text":"Nein"}]})";
  EXPECT_EQ(transcribeWAV(Context(), address(), "").value().at(1).start, 2.5);

  status = 500;
  answer = " " + std::string(400, 'x');
  // The body is trimmed, then cut to 300 of its 400 letters.
  EXPECT_EQ(transcribeWAV(Context(), address(), "").error().text(), "inference: status 500: " + std::string(300, 'x'));
}

TEST_F(WhisperClientTest, SendsLongRecordingsAsTheyAreRead) {
  fakes::Folder folder;
  // Quotes would end the name within the form's header, so they are sent as %22.
  auto file = folder.path() / "a \"b\".wav";
  const std::string recording(1 << 20, 'x');
  ASSERT_TRUE(files::replace(file, recording));
  answer = R"({"language":"german","duration":2.5,"text":"Ja","segments":[{"id":0,"start":0.5,"end":1,"text":"Ja"}]})";

  auto said = transcribeFile(Context(), address(), file, "de");
  ASSERT_TRUE(said) << said.error().text();
  EXPECT_EQ(json::encode(*said),
            R"({"language":"german","duration":2.5,"text":"Ja","segments":[{"start":0.5,"end":1,"text":"Ja"}]})");
  EXPECT_THAT(form(), HasSubstr("name=\"language\"\r\n\r\nde\r\n#"));
  EXPECT_THAT(form(), HasSubstr("filename=\"a %22b%22.wav\"\r\n"));
  // Here the recording is the last part of the form, unlike above, and all of its 1,048,576 bytes
  // must arrive.
  EXPECT_TRUE(form().ends_with("\r\n\r\n" + recording + "\r\n#--\r\n"));

  // A blank language counts as none.
  ASSERT_TRUE(transcribeFile(Context(), address(), file, " "));
  EXPECT_THAT(form(), HasSubstr("name=\"language\"\r\n\r\nauto\r\n#"));
  EXPECT_EQ(transcribeFile(Context(), address(), folder.path() / "missing", "").error().text(),
            "open audio: no such file or directory");
}

}  // namespace
}  // namespace pelora::models
