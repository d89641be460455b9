/*
 * Starts from one valid manifest and changes it as text, a member at a time. Reading is tested
 * first, for form: which members must be there, of what type, and how they are written back.
 * Validation comes second, for meaning, and needs a manifest that could be read as well as the
 * settings from shellOf() to compare it with.
 */
#include <gmock/gmock.h>

#include "base/text.h"
#include "shell/web/manifest.h"

using testing::StartsWith;

namespace pelora::shell {
namespace {

// Written without spaces and in the order in which the encoder writes members, because one test
// compares the two texts. The size is 2^32, one more than 32 bits can hold.
constexpr std::string_view published =
    R"({"schemaVersion":2,"version":"2026.01.15-rc_1","url":"https://pelora.example/desktop-bundle/v2/web.zip",)"
    R"("released":"2026-01-15","sourceRevision":"3f2a","sha256":)"
    R"("00112233445566778899aabbccddeeff00112233445566778899aabbccddeeff","sizeBytes":4294967296,"requirements":)"
    R"({"minimumShellVersion":"1.0.80-beta.1","minimumShellProtocol":1,"maximumShellProtocol":9,)"
    R"("requiredNativeCapabilities":["desktop.pdf-save.v1"]}})";

// Replaces the text wherever it occurs, so "aabbccddeeff" changes in both halves of the hash. A
// member that isn't found fails the test, since the manifest would otherwise be checked unchanged.
std::string with(std::string_view member, std::string_view replacement) {
  EXPECT_NE(published.find(member), published.npos) << member;
  return text::replaceAll(std::string(published), member, replacement);
}

ShellSettings shellOf(std::string version) {
  ShellSettings settings;
  settings.version = std::move(version);
  // The bundle's URL is held against this one: https, the same host and a path under
  // /desktop-bundle/v2/.
  settings.bundleManifestURL = "https://pelora.example/desktop-bundle/v2/manifest.json";
  return settings;
}

TEST(BundleManifest, IsWrittenAsItWasRead) {
  auto manifest = readBundleManifest(published);
  ASSERT_TRUE(manifest) << manifest.error().text();
  EXPECT_EQ(json::encode(*manifest), published);

  auto relaxed = readBundleManifest(" " + with(R"(,"requiredNativeCapabilities":["desktop.pdf-save.v1"])", "") + "\n");
  ASSERT_TRUE(relaxed) << relaxed.error().text();
  // A missing list of capabilities is read as an empty one, and is written as [].
  EXPECT_EQ(json::encode(*relaxed), with(R"(["desktop.pdf-save.v1"])", "[]"));
  // Members that aren't known are passed over, whatever is nested in them.
  EXPECT_TRUE(readBundleManifest(with("{\"schema", R"({"channel":[{"a":null}],"schema)")));
}

TEST(BundleManifest, IsReadStrictly) {
  // Missing, repeated, null and differently capitalised members are refused, as is text after the
  // end. 4294967298 is 2^32 + 2 and would pass for schema 2 if it were cut to 32 bits.
  const std::pair<const char*, const char*> changes[] = {
      {R"("released":"2026-01-15",)", ""},
      {R"("minimumShellProtocol":1,)", ""},
      {R"("released")", R"("Released")"},
      {R"("released":"2026-01-15")", R"("released":null)"},
      {R"("released":)", R"("released":"earlier","released":)"},
      {R"("maximumShellProtocol":9)", R"("maximumShellProtocol":9,"maximumShellProtocol":9)"},
      {R"("schemaVersion":2)", R"("schemaVersion":"2")"},
      {R"("schemaVersion":2)", R"("schemaVersion":2.0)"},
      {R"("schemaVersion":2)", R"("schemaVersion":-2)"},
      {R"("schemaVersion":2)", R"("schemaVersion":4294967298)"},
      {"]}}", "]}} x"},
      {"]}}", "]}"},
  };
  for (auto [member, replacement] : changes) EXPECT_FALSE(readBundleManifest(with(member, replacement))) << replacement;
}

TEST(BundleManifest, TellsWhyAReleaseDoesNotFit) {
  // An empty member leaves the manifest as it is, and an empty reason means that it fits. The
  // second case spoils both schema and version, which shows that the schema is judged first. A
  // minimum of 1.0.80-beta.1 admits 1.0.80, as a beta comes before its release. A minimum protocol
  // of 10 lies above the maximum of 9, while 3 gives a proper range that this shell's 2 is outside
  // of. The last case passes because neither the host's capitals nor its port count.
  struct {
    const char *member, *replacement, *reason;
  } cases[] = {
      {"", "", ""},
      {":2,\"version\":\"2", ":3,\"version\":\"/", "unsupported bundle manifest schema 3"},
      {"2026.01.15-rc_1", "..", "bundle version is not a safe cache identifier"},
      {"2026.01.15-rc_1", "a/b", "bundle version is not a safe cache identifier"},
      {"2026.01.15-rc_1", "1.2.3+build", "bundle version is not a safe cache identifier"},
      {"1.0.80-beta.1", "1.0.81", "desktop 1.0.81 or newer is required"},
      {"1.0.80-beta.1", "1.0", "invalid minimum shell version: "},
      {"Protocol\":1", "Protocol\":0", "bundle shell protocol range is invalid"},
      {"Protocol\":1", "Protocol\":10", "bundle shell protocol range is invalid"},
      {"Protocol\":1", "Protocol\":3", "desktop shell protocol 2-2 does not overlap required 3-9"},
      {"pdf-save.v1", "pdf-save.v9", "desktop capability is unavailable: desktop.pdf-save.v9"},
      {"3f2a", " ", "bundle release metadata is incomplete"},
      {"4294967296", "0", "bundle size must be positive"},
      {"aabbccddeeff", "AABBCCDDEEFF", "bundle SHA-256 must be 64 lower-case hexadecimal characters"},
      {"00112233", "0011223", "bundle SHA-256 must be 64 lower-case hexadecimal characters"},
      {"https:", "http:", "bundle URL is outside the trusted v2 channel"},
      {"pelora.example", "pelora.example.org", "bundle URL is outside the trusted v2 channel"},
      {"/v2/web.zip", "/v1/web.zip", "bundle URL is outside the trusted v2 channel"},
      {"/v2/web.zip", "/v2/../v1/web.zip", "bundle URL is outside the trusted v2 channel"},
      {"https://pelora.example", "", "bundle URL: "},
      {"https://pelora.example", "https://PELORA.example:8443", ""},
  };
  for (auto [member, replacement, reason] : cases) {
    auto manifest = readBundleManifest(*member ? with(member, replacement) : std::string(published));
    ASSERT_TRUE(manifest) << manifest.error().text();
    auto valid = validateBundleManifest(*manifest, shellOf("1.0.80"));
    EXPECT_EQ(valid.has_value(), !*reason) << replacement;
    // Each text starts with an empty reason, so for manifests that should fit it is the line above
    // that decides.
    EXPECT_THAT(valid ? "" : valid.error().text(), StartsWith(reason));
  }
}

}  // namespace
}  // namespace pelora::shell
