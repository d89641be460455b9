#include <gtest/gtest.h>
#include <sodium.h>
#include <sys/stat.h>

#include "base/files.h"
#include "base/secrets.h"
#include "base/text.h"
#include "base/times.h"
#include "fakes/folder.h"

namespace pelora {
namespace {

TEST(Text, HandlesBrokenAndForeignText) {
  EXPECT_EQ(text::trim("\u00a0 a b\u3000\n"), "a b");
  EXPECT_EQ(text::trim(" \xE2\x80"), "\xE2\x80");
  EXPECT_EQ(text::quote("a\"\n\xff\u200b\u00e9\x01"), "\"a\\\"\\n\\xff\\u200bé\\x01\"");
  EXPECT_EQ(text::cutBytes("aé😀", 6), "aé");
  EXPECT_EQ(text::cutCharacters("aé😀b", 3), "aé😀");
  EXPECT_EQ(text::repair("a\xC0\x80z\xED\xA0\x80"), "a\uFFFD\uFFFDz\uFFFD\uFFFD\uFFFD");
  EXPECT_EQ(text::toNumber<int>("12x"), std::nullopt);
}

TEST(Times, ReadsAndWritesRFC3339) {
  const std::pair<const char*, const char*> cases[] = {
      {"2026-03-04T05:06:07Z", "2026-03-04T05:06:07Z"},
      {"2026-03-04T05:06:07.1200+02:30", "2026-03-04T02:36:07.12Z"},
      {"1969-12-31T23:59:59.5-00:00", "1969-12-31T23:59:59.5Z"},
  };
  for (auto [text, expected] : cases) {
    auto time = toTime(text);
    ASSERT_TRUE(time) << text;
    EXPECT_EQ(toText(*time), expected);
  }
  for (auto text : {"", "2026-02-30T00:00:00Z", "2026-03-04", "2026-03-04T05:06:07", "2026-03-04T05:06:07.Z",
                    "2026-03-04T05:06:07Zx"}) {
    EXPECT_FALSE(toTime(text)) << text;
  }
}

TEST(Files, ReplaceKeepsTheOldContentWhenItFails) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json", link = folder.path() / "link.json";
  ASSERT_TRUE(files::create(file, "one"));
  fs::create_symlink(file, link);
  ASSERT_TRUE(files::replace(link, "two"));
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(*files::read(file), "two");
  struct stat status {};
  ::stat(file.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  EXPECT_TRUE(files::create(file, "three").error().is(errors::exists));
  EXPECT_FALSE(files::replace(folder.path() / "missing" / "file", "x"));
  EXPECT_TRUE(files::read(file, 2).error().is(errors::tooLarge));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), fs::directory_iterator()), 2);
}

TEST(Secrets, TheSealingKeyOpensWhatOthersSealed) {
  fakes::Folder folder;
  auto file = folder.path() / "device.key";
  auto key = SealingKey::loadOrCreate(file);
  ASSERT_TRUE(key);
  auto publicKey = *fromBase64(key->publicBase64());
  std::string sealed(6 + crypto_box_SEALBYTES, '\0');
  ::crypto_box_seal(reinterpret_cast<unsigned char*>(sealed.data()), reinterpret_cast<const unsigned char*>("secret"),
                    6, reinterpret_cast<const unsigned char*>(publicKey.data()));
  EXPECT_EQ(*SealingKey::loadOrCreate(file)->open(toBase64(sealed)), "secret");
  sealed.back() ^= 1;
  EXPECT_EQ(key->open(toBase64(sealed)).error().text(), "sealedbox: open failed (wrong key or corrupt ciphertext)");
  EXPECT_EQ(key->open("?").error().text(), "sealedbox: decode sealed value: illegal base64 data");
  ASSERT_TRUE(files::replace(file, "short"));
  EXPECT_FALSE(SealingKey::loadOrCreate(file));
  EXPECT_EQ(*files::read(file), "short");
}

}  // namespace
}  // namespace pelora
