/*
 * Checks the text that a command's signature covers, and that verifyCommand accepts nothing but a
 * full signature over it. Commands are decoded from JSON, because the payload has to keep the
 * exact bytes in which it arrived.
 */
#include "remote/host/relay_records.h"

#include <gtest/gtest.h>

#include "base/crypto.h"
#include "base/secrets.h"

namespace pelora::remote {
namespace {

CommandEnvelope commandWith(const std::string& payload) {
  return json::decode<CommandEnvelope>(
             fmt::format(R"({{"Version":1,"CommandID":9,"EnvelopeID":"e","TenantID":3,"OwnerUserID":7,"RemoteHostID":12,
                           "SessionID":5,"Sequence":4,"Action":"stop","ExpiresAt":"2026-03-04T07:06:07.5+02:00",
                           "IdempotencyKey":"k"{}}})",
                         payload))
      .value();
}

TEST(Command, IsSignedAsItWasReceived) {
  // 07:06:07.5 at +02:00 is 05:06:07.5 UTC, written here as nanoseconds since 1970. An absent
  // payload leaves nothing after the last colon, while null is hashed like other text.
  const std::string start = "pelora-remote-command:v1:9:e:3:7:12:5:4:stop:1772600767500000000:k:";
  const std::pair<std::string, std::string> payloads[] = {
      {"", ""},
      {R"(,"Payload":{"b": 1,"a":2})", toHex(sha256(R"({"b": 1,"a":2})"))},
      {R"(,"Payload":{"b":1,"a":2})", toHex(sha256(R"({"b":1,"a":2})"))},
      {R"(,"Payload":null)", toHex(sha256("null"))},
  };
  for (const auto& [payload, digest] : payloads) EXPECT_EQ(commandPayload(commandWith(payload)), start + digest);
}

TEST(Command, CountsOnlyWithItsWholeSignature) {
  auto key = newSigningKey();
  auto command = commandWith("");
  auto signature = sign(commandPayload(command), key);
  auto isGood = [&](const std::string& publicKey, const std::string& text) {
    command.signature = text;
    return verifyCommand(command, publicKey);
  };
  // The public key is the part of the key from byte 32 on. Whitespace around its encoded form is
  // tolerated, an extra byte within it is not.
  auto publicKey = key.substr(32);
  EXPECT_TRUE(isGood(" " + toBase64(publicKey) + "\n", toBase64(signature)));
  EXPECT_FALSE(isGood(toBase64(publicKey + "x"), toBase64(signature)));
  EXPECT_FALSE(isGood(toBase64(publicKey), toBase64(signature.substr(1))));
  // Cut at the first padding character, the text still holds all the bytes but is refused.
  auto unpadded = toBase64(signature);
  unpadded.resize(unpadded.find('='));
  EXPECT_FALSE(isGood(toBase64(publicKey), unpadded));
  // The signature was made over sequence 4.
  command.sequence = 5;
  EXPECT_FALSE(isGood(toBase64(publicKey), toBase64(signature)));
}

}  // namespace
}  // namespace pelora::remote
