/*
 * Checks hashes, sealing, signatures, key files, sealed boxes, bearer headers, UUIDs and gzip
 * streams. Fixed values pin down the formats, since a round trip alone would still pass if both
 * directions changed together. The refusals mostly alter one thing at a time, such as the owner, a
 * length or a single bit. The helpers at the top turn hex digits into bytes and build keys with
 * predictable content.
 */
#include "base/crypto.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sodium.h>

#include <set>
#include <thread>

#include "base/gzip.h"
#include "base/secrets.h"
#include "fakes/folder.h"

namespace pelora {
namespace {

// Two digits make one byte, so "00ff" gives two bytes. The result of the conversion is not looked
// at, so the argument must be an even number of hex digits with nothing in between.
std::string fromHex(std::string_view hex) {
  std::string bytes(hex.size() / 2, '\0');
  ::sodium_hex2bin(reinterpret_cast<unsigned char*>(bytes.data()), bytes.size(), hex.data(), hex.size(), nullptr,
                   nullptr, nullptr);
  return bytes;
}

std::string ascending(std::size_t size) {
  std::string bytes(size, '\0');
  for (std::size_t i = 0; i < size; ++i) bytes[i] = char(i);
  return bytes;
}

TEST(Crypto, HashesPiecesAndFilesAlike) {
  Sha256 hash;
  hash.add("a");
  EXPECT_EQ(toHex(hash.digest()), "ca978112ca1bbdcafac231b39a23dc4da786eff8147c4e72b9807785afee48bb");
  // Asking for the digest does not finish the hash: "bc" is added to the "a" from before, which
  // gives the hash of "abc".
  hash.add("bc");
  EXPECT_EQ(toHex(hash.digest()), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(hash.digest(), sha256("abc"));

  fakes::Folder folder;
  std::string big(1'000'000, 'x');
  ASSERT_TRUE(files::create(folder.path() / "file", big));
  EXPECT_EQ(sha256OfFile(Context(), folder.path() / "file"), sha256(big));
  Context ended;
  ended.cancel();
  EXPECT_TRUE(sha256OfFile(ended, folder.path() / "file").error().is(errors::cancelled));
}

TEST(Crypto, OpensOnlyWhatWasSealedForTheSameOwner) {
  auto key = ascending(32);
  // Made elsewhere.
  auto sealed = fromHex("000102030405060708090a0b2963a272b380ef68e832e4e2de87555cdb2f29f84569eb27783eb481d5f19a56");
  EXPECT_EQ(unseal(key, sealed, "tenant 3"), "native-session-1");
  // The owner is bound to the sealed text, so the right key alone does not open it.
  EXPECT_FALSE(unseal(key, sealed, "tenant 4"));
  EXPECT_FALSE(unseal(std::string(32, 'k'), sealed, "tenant 3"));
  // A key of 31 bytes is refused, not filled up.
  EXPECT_FALSE(unseal(key.substr(1), sealed, "tenant 3"));
  // Covers every shortened form, from the empty one to the one that lacks just its last byte.
  for (std::size_t size = 0; size < sealed.size(); ++size)
    EXPECT_FALSE(unseal(key, sealed.substr(0, size), "tenant 3"));

  for (std::string text : {"", "text"}) {
    EXPECT_EQ(unseal(key, *seal(key, text)), text);
    // Sealing the same text twice must give different bytes, so a sealed value cannot be compared
    // to find equal texts.
    EXPECT_NE(*seal(key, text), *seal(key, text));
  }
}

TEST(Crypto, ChecksSignatures) {
  // Made elsewhere, with the seed 0 to 31.
  auto publicKey = fromHex("03a107bff3ce10be1d70dd18e74bc09967e4d6309ba50d5f1ddc8664125531b8");
  auto signature = fromHex(
      "422ef70e9d7a086bd170caca163fa9bcb15f1198a96be404adb773f52d943bd8"
      "7c7c96611b65e54874ac467f6e324796bcbe8942b6e0fb6f157658620401ee05");
  // The signing key is the 32 bytes of the seed followed by the 32 bytes of the public key.
  EXPECT_EQ(sign("text", ascending(32) + publicKey), signature);
  EXPECT_TRUE(isSigned("text", signature, publicKey));
  EXPECT_FALSE(isSigned("Text", signature, publicKey));
  EXPECT_FALSE(isSigned("text", signature.substr(1), publicKey));
  EXPECT_FALSE(isSigned("text", signature, publicKey.substr(1)));
  auto own = newSigningKey();
  // A new key has the same layout, so its public half starts at byte 32.
  EXPECT_TRUE(isSigned("", sign("", own), own.substr(32)));
}

TEST(Secrets, AnAuthorizationCarriesTheWholeTokenAndNothingElse) {
  EXPECT_TRUE(carriesBearer("Bearer token", "token"));
  for (auto other : {"bearer token", "Bearer  token", "Bearer token ", "Bearer tokem", "Bearer ", "token", ""}) {
    EXPECT_FALSE(carriesBearer(other, "token")) << other;
  }
  // The header equals "Bearer " plus the empty token exactly, so a plain comparison would accept
  // it. An empty token needs a refusal of its own.
  EXPECT_FALSE(carriesBearer("Bearer ", "")) << "nobody is signed in";
}

TEST(Secrets, KnowAUUID) {
  EXPECT_TRUE(isUUID(newUUID()));
  EXPECT_TRUE(isUUID("0123ABCD-0123-4567-89ab-0123456789ef"));
  // Besides the empty text: a piece of a path in front, a digit too many, missing hyphens and a
  // missing last group.
  for (auto id : {"", "../0123-0123-4567-89ab-0123456789ef", "0123abcd-0123-4567-89ab-0123456789ef0",
                  "0123abcd001230456789ab-0123456789ef", "0123abcd-0123-4567-89ab"}) {
    EXPECT_FALSE(isUUID(id)) << id;
  }
}

TEST(Crypto, ThoseWhoStartTogetherShareOneKey) {
  fakes::Folder folder;
  auto file = folder.path() / "data" / "some.key";
  std::mutex mutex;
  std::set<std::string> keys;
  std::vector<std::thread> starts;
  // The threads race to create the file, and the test leaves its folder "data" for them to make.
  for (int i = 0; i < 16; ++i) {
    starts.emplace_back([&] {
      auto key = loadOrCreateKey(file, "test key");
      // Guards only the set; the calls to loadOrCreateKey() may overlap.
      std::lock_guard lock(mutex);
      // An error text goes into the same set, so a start that failed shows up as an extra or wrong
      // entry.
      keys.insert(key ? *key : key.error().text());
    });
  }
  for (auto& start : starts) start.join();
  EXPECT_THAT(keys, testing::ElementsAre(testing::SizeIs(32)));
  // A stored key of another length is reported and left alone. The last check finds the same bytes
  // in the file.
  EXPECT_EQ(loadOrCreateKey(file, "test key", 33).error().text(),
            "invalid test key length: 32. Restore " + file.string() + ", or remove it for a new one");
  EXPECT_EQ(*files::read(file), *keys.begin());
}

TEST(Crypto, TheSealingKeyOpensWhatOthersSealed) {
  fakes::Folder folder;
  auto file = folder.path() / "device.key";
  auto key = SealingKey::loadOrCreate(file);
  ASSERT_TRUE(key);
  auto publicKey = *fromBase64(key->publicBase64());
  // A sealed box is crypto_box_SEALBYTES longer than its content, here the 6 bytes of "secret".
  std::string sealed(6 + crypto_box_SEALBYTES, '\0');
  ::crypto_box_seal(reinterpret_cast<unsigned char*>(sealed.data()), reinterpret_cast<const unsigned char*>("secret"),
                    6, reinterpret_cast<const unsigned char*>(publicKey.data()));
  // Loads the key again from the file, which shows that the stored key belongs to the public key
  // given out before.
  EXPECT_EQ(*SealingKey::loadOrCreate(file)->open(toBase64(sealed)), "secret");
  sealed.back() ^= 1;
  EXPECT_EQ(key->open(toBase64(sealed)).error().text(), "sealedbox: open failed (wrong key or corrupt ciphertext)");
  EXPECT_EQ(key->open("?").error().text(), "sealedbox: decode sealed value: illegal base64 data");
}

// What comes out of a stream that is fed byte by byte.
Result<std::string> through(Gzip::Way way, std::string_view input) {
  std::string output;
  Gzip gzip(way, [&](std::string_view piece) -> Result<> {
    output += piece;
    return {};
  });
  // Single bytes make the stream keep its state between calls, wherever a header or a block
  // happens to be split.
  for (std::size_t i = 0; i < input.size(); ++i) TRY(gzip.add(input.substr(i, 1)));
  TRY(gzip.finish());
  return output;
}

TEST(Gzip, UnpacksWholeStreamsOnly) {
  auto packed = fromHex("1f8b0800000000000003cb48cdc9c957c84090008088f9e511000000");  // by the program of that name
  EXPECT_EQ(through(Gzip::Way::unpack, packed), "hello hello hello");
  // Gzip allows several streams in a row, whose contents are joined.
  EXPECT_EQ(through(Gzip::Way::unpack, packed + packed), "hello hello hellohello hello hello");
  // A stream that just stops short can only be found out by finish(), as more input might have
  // followed.
  for (std::size_t size = 0; size < packed.size(); ++size) {
    EXPECT_FALSE(through(Gzip::Way::unpack, packed.substr(0, size))) << size;
  }
  EXPECT_FALSE(through(Gzip::Way::unpack, packed + "x"));
  // The header here takes 10 bytes, so this flips a bit in the packed data behind it.
  packed[12] ^= 1;
  EXPECT_FALSE(through(Gzip::Way::unpack, packed));

  const std::string large(1'000'000, '\0');
  auto small = through(Gzip::Way::pack, large);
  ASSERT_TRUE(small);
  // The input came in a million calls, so this also fails if the packer flushes its output at each
  // of them.
  EXPECT_LT(small->size(), 2000u);
  EXPECT_EQ(through(Gzip::Way::unpack, *small), large);
}

}  // namespace
}  // namespace pelora
