/*
 * Checks the form of the built-in settings and which addresses count as links that lead out of the
 * application.
 */
#include "shell/settings.h"

#include <gtest/gtest.h>

#include "base/secrets.h"

namespace pelora::shell {
namespace {

// A slip in what is built in would show only when the first update fails.
TEST(ShellSettings, AreUsable) {
  auto settings = builtInSettings();
  EXPECT_EQ(settings.version, "1.0.80");
  EXPECT_TRUE(settings.updateEndpoint.starts_with("https://"));
  EXPECT_TRUE(settings.updateEndpoint.ends_with("/desktop/latest/updater.json"));
  // In base64, 152 characters are 38 groups of four and stand for 112 to 114 bytes.
  EXPECT_EQ(settings.updatePublicKey.size(), 152u);
  EXPECT_TRUE(fromBase64(settings.updatePublicKey).value().starts_with("untrusted comment: minisign public key"));
}

TEST(ShellSettings, LetPagesOpenLinksThatLeadOutside) {
  // HTTPS in capitals is refused, as is a telephone link of one digit. The byte C3 opens a
  // two-byte UTF-8 character that never ends, unlike the whole ü above it.
  const std::pair<std::string_view, bool> cases[] = {
      {"https://example.com", true},
      {"http://a/", true},
      {"mailto:a@example.com", true},
      {"tel:12", true},
      {"tel:1", false},
      {"tel:+49 30 1234", true},
      {"https://über.example", true},
      {"https://\xC3", false},
      {"https:///etc", false},
      {"HTTPS://example.com", false},
      {" https://example.com", false},
      {"file:///etc/hosts", false},
      {"/etc/hosts", false},
      {"ftp://example.com", false},
      {"javascript:alert(1)", false},
      {"", false},
  };
  for (auto [address, outside] : cases) EXPECT_EQ(isOutsideLink(address), outside) << address;
}

}  // namespace
}  // namespace pelora::shell
