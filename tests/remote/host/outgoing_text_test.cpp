#include "remote/host/outgoing_text.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace pelora::remote {
namespace {

using namespace std::string_literals;

TEST(OutgoingText, TellsNeitherSecretsNorPlaces) {
  const std::pair<std::string, std::string> cases[] = {
      {"  Done. ", "Done."},
      {"\0 \0"s, ""},
      {"see /Users/me/plan.md and C:\\Users\\me\\x", "see [local path] and [local path]"},
      {"https://example.test/api is up", "https://example.test/api is up"},
      {"token=abc, done", "[redacted] done"},
      {"tok\0en=abc"s, "[redacted]"},
      {"Authorization: Bearer abc.def", "[redacted]"},
      {"curl -H 'Authorization: Basic dXNlcjpw' x", "curl -H '[redacted] x"},
      {"GITHUB_TOKEN=ghp_1 make", "[redacted] make"},
      {"export AWS_SECRET_ACCESS_KEY=abc", "export [redacted]"},
      {R"(say {"password": "two words", "name": "x"})", R"(say {"[redacted], "name": "x"})"},
      {R"({"files": {"/home/me/a": "It's in\n/home/me/b\n"}, "token": "a1", "max_tokens": 2})",
       R"({"files":{"[local path]":"It's in\n[local path]\n"},"max_tokens":2,"token":"[redacted]"})"},
      {R"([{"token": ""}, "/api/users/1"])", R"([{"token": ""}, "/api/users/1"])"},
      {R"({"secret":["a1"],"words":["b"]})", R"({"secret":["[redacted]"],"words":["b"]})"},
      {R"({\"apiKey\": \"two words\"})", R"({\"[redacted]})"},
      {"password: password: abc", "[redacted]"},
      {"bearer bearer abc", "[redacted]"},
      {"The tokens were counted.", "The tokens were counted."},
      {"see https://ann:hunter22@git.test/x", "see https://[redacted]@git.test/x"},
      {"ghp_0123456789abcdefghijklmnop is it", "[redacted] is it"},
      {"mysql --password hunter22 app", "mysql --password [redacted] app"},
      {"-----BEGIN OPENSSH PRIVATE KEY-----\nb3BlbnNzaC1rZXktdjEAAAAABG5vbmU\nAAA=\n-----END OPENSSH PRIVATE "
       "KEY-----\nDone",
       "[redacted]\nDone"},
      {"b3BlbnNzaC1rZXktdjEAAAAABG5vbmU\nAAA=\n-----END PRIVATE KEY-----", "[redacted]"},  // the rest of one
      {"in /mnt/c/Users/me/plan.md, [a](/home/me/a).", "in [local path], [a]([local path])."},
      {"gcc -I/home/me/include /mnt/data/home/me/a.c", "gcc -I[local path] [local path]"},
      {"scp host:/home/me/a <b href='file:///home/me'>", "scp host:[local path] <b href='file://[local path]'>"},
      // Code has to arrive whole.
      {"app.get(\"/api/users/:id\", show);", "app.get(\"/api/users/:id\", show);"},
      {"const token = await getToken(user);", "const token = await getToken(user);"},
      {"if (token == null) return login(password: string);", "if (token == null) return login(password: string);"},
      {"Password:\n\nThe field is empty.", "Password:\n\nThe field is empty."},
  };
  for (const auto& [said, told] : cases) {
    EXPECT_EQ(sanitiseRemoteAssistantOutput(said), told);
    EXPECT_EQ(sanitiseRemoteAssistantOutput(told), told);
  }
}

TEST(OutgoingText, IsCutBetweenCharacters) {
  std::string umlauts;
  while (umlauts.size() < 20000) umlauts += "ü";
  for (const auto& text : {umlauts, umlauts + "\xff", "  " + umlauts}) {
    auto told = sanitiseRemoteAssistantOutput(text);
    EXPECT_EQ(told.size(), 15999u);
    EXPECT_TRUE(told.ends_with("ü…"));
    EXPECT_TRUE(text::isValid(told));
    EXPECT_EQ(sanitiseRemoteAssistantOutput(told), told);
  }
  EXPECT_EQ(sanitiseRemoteRunOutput(umlauts).size(), 3499u);
}

}  // namespace
}  // namespace pelora::remote
