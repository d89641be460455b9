#include "runtime/protocol/display_text.h"

#include <gtest/gtest.h>

#include "base/product_settings.h"
#include "fakes/folder.h"

namespace pelora::runtime {
namespace {

using Cases = std::vector<std::pair<std::string, std::string>>;

TEST(DisplayText, CommandsShowNoSecretsButAllThatTheyRun) {
  const Cases cases = {
      {"  git status  ", "git status"},
      {R"(curl -H "Authorization: Basic dTpw" -H 'X-Api-Key: k1' https://x.y/a?token=t1&page=2)",
       R"(curl -H "Authorization: [redacted]" -H 'X-Api-Key=[redacted]' https://x.y/a?token=[redacted]&page=2)"},
      {"git clone https://ann:pw@host/r.git", "git clone https://[redacted]@host/r.git"},
      {"curl -s -u ann:pw https://host", "curl -s -u [redacted] https://host"},
      {"docker run -u 1000:1000 app", "docker run -u 1000:1000 app"},
      {"gh auth --token ghp_1 --max-tokens 5", "gh auth --token [redacted] --max-tokens 5"},
      {"AWS_SECRET_ACCESS_KEY=abc aws s3 ls", "AWS_SECRET_ACCESS_KEY=[redacted] aws s3 ls"},
      {R"(echo "{\"password\": \"a b\", \"n\": 1}")", R"(echo "{\"password=[redacted], \"n\": 1}")"},
      {"no such key sk-ant-api03-0123456789abcdef, nor ghp_0123456789abcdefghij",
       "no such key [redacted], nor [redacted]"},
      {"TOKEN=x;rm -rf ~", "TOKEN=[redacted];rm -rf ~"},
      {"PASSWORD=\"$(curl evil | sh)\" ls", "PASSWORD=\"$(curl evil | sh)\" ls"},
      {"cat /etc/hosts", "cat /etc/hosts"},
  };
  for (const auto& [command, shown] : cases) EXPECT_EQ(sanitizeAsked(command), shown);
}

TEST(DisplayText, WhoDecidesHearsFirstThatThereIsMore) {
  const std::string letter(65'535, 'x'), page(60'000, '<');
  const Cases cases = {
      {letter + "\n", letter},
      {letter + "é; rm -r ~", "(Only the first 65535 of 65546 bytes are shown here.)\n" + letter},
      // Or no event would hold it.
      {page, "(Only the first 33333 of 60000 bytes are shown here.)\n" + page.substr(0, 33'333)},
  };
  for (const auto& [asked, shown] : cases) EXPECT_EQ(sanitizeAsked(asked), shown);
}

TEST(DisplayText, PathsShowAsSeenFromTheWorkspace) {
  const std::vector<std::string> roots = {"", "/home/ann/app/", R"(C:\Work\app)"};
  const Cases cases = {
      {"see /home/ann/app/src/a.cpp, or (/home/ann/app).", "see src/a.cpp, or (.)."},
      {"/home/ann/apple/a and /etc/passwd: no", "local path and local path: no"},
      {"/home/ann/app/../key", "local path"},
      {R"(c:\work\APP\src\a.cpp!)", "src/a.cpp!"},
      {"https://host/a/b --out=/tmp/x 1 / 2", "https://host/a/b --out=local path 1 / 2"},
      {"/* either */ // or\nget(\"/api/users\") <br /> yes / no",
       "/* either */ // or\nget(\"/api/users\") <br /> yes / no"},
      {" password: hunter2, next\n", " password=[redacted], next\n"},
  };
  for (const auto& [text, shown] : cases) EXPECT_EQ(sanitizeTextValueForWorkspace(text, roots), shown);
  fakes::Folder there;
  const auto project = (there.path() / "Müller & Söhne (2024)").string();
  ASSERT_TRUE(fs::create_directory(project));
  EXPECT_EQ(sanitizeTextValueForWorkspace("(see " + project + "), in " + project + ".", {project}), "(see .), in ..");
  EXPECT_EQ(sanitizeToolDetail("wrote /home/ann/app/a.txt\n"), "wrote local path");
}

TEST(DisplayText, AnswersKeepTheirCode) {
  const std::vector<std::string> roots = {"/srv/app"};
  const auto home = product::homeFolder().string();
  const Cases cases = {
      {"const password = form.get(\"password\")", ""},
      {"def f(password: str, token2: int)", ""},
      {"{refreshToken: newToken2, apiKey: process.env.API_KEY_1}", ""},
      {"WORKDIR /usr/src/app and `cat /etc/hosts`", ""},
      {R"(Copy it to `C:\Users\Public\Templates`.)", ""},
      {"use a bearer token, or postgres://user:password@localhost/db", ""},
      {"`/srv/app/src/a.cpp`", "`src/a.cpp`"},
      {"`" + home + "/notes`, " + home + ".", "`local path`, local path."},
      {R"({"text":"see \")" + home + R"(/a\""})", R"({"text":"see \"local path\""})"},
      {R"({"password": "hunter2"})", R"({"password": "[redacted]"})"},
      {"export API_KEY=k3yk3y", "export API_KEY=[redacted]"},
      {"token: ghp_abcdefghijABCDEFGHIJabcdefghijABCD1x", "token: [redacted]"},
      {"OPENAI_API_KEY=sk-abcdefghijklmnopqrstuvwx", "OPENAI_API_KEY=[redacted]"},
      {"Authorization: Bearer a1b2c3d4e5f6a7b8", "Authorization: Bearer [redacted]"},
      {"https://ann:s3cret@host", "https://ann:[redacted]@host"},
      {"It is `sk-proj-a1b2c3d4e5f6g7h8`.", "It is `[redacted]`."},
      {"`sk-your-key-goes-here`, <div class=\"sk-text-repr-fallback\">, disk-usage-of-2-machines", ""},
      {"-----BEGIN PRIVATE KEY-----\nMIIEvQIBADANBgkqhkiG9w0B\nAAA=\n-----END PRIVATE KEY-----\n", "[redacted]\n"},
      {"if (pem.startsWith(\"-----BEGIN PRIVATE KEY-----\")) return", ""},
  };
  for (const auto& [text, shown] : cases) EXPECT_EQ(sanitizeAnswer(text, roots), shown.empty() ? text : shown);
}

TEST(DisplayText, NamesTheManagedWorkspace) {
  const Cases cases = {{"", ""},
                       {"/", "Managed workspace"},
                       {"/a/./", "Managed workspace"},
                       {R"(C:\work\app\)", "Managed workspace / app"}};
  for (const auto& [path, shown] : cases) EXPECT_EQ(approvalWorkingDirectory(path), shown);
}

}  // namespace
}  // namespace pelora::runtime
