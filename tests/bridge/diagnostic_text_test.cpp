#include "bridge/diagnostic_text.h"

#include <gtest/gtest.h>

namespace pelora {
namespace {

TEST(DiagnosticText, HoldsNoSecretsAndPlaces) {
  const std::pair<std::string, std::string> cases[] = {
      {"Token: abc, then api-key=x;y", "Token=[redacted], then api-key=[redacted];y"},
      {R"({"access_token":"a b","user":3})", R"({"access_token=[redacted],"user":3})"},
      {R"("{\"password\": \"abc\"}")", R"("{\"password=[redacted])"},
      {"Authorization: Bearer eyJhbGciOiJIUzI1NiJ9.e30", "Authorization: Bearer [redacted]"},
      {"Bad key sk-or-v1-0123456789abcdef, says task-manager-of-the-service",
       "Bad key [redacted], says task-manager-of-the-service"},
      {"fatal: unable to access 'https://ann:pw@git.test/app': no",
       "fatal: unable to access 'https://[redacted]@git.test/app': no"},
      {"ghp_0123456789abcdefghij and glpat-0123456789abcdef are wrong", "[redacted] and [redacted] are wrong"},
      {"in -----BEGIN PRIVATE KEY-----\nMIIEvQIBADANBgkqhkiG9w0B\nAAA=\n-----END PRIVATE KEY-----", "in [redacted]"},
      {"open /home/ann/x.txt: gone (/tmp/a//b/)", "open local path gone (local path"},
      {R"(C:\Users\ann and d:/x but not http://host/a or 1 / 2)",
       "local path and local path but not http://host/a or 1 / 2"},
      {std::string(" a\0b \n", 6), "ab"},
      {std::string(2000, 'x'), std::string(1000, 'x') + "..."},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(sanitizeManagedDiagnostic(text), expected);
}

}  // namespace
}  // namespace pelora
