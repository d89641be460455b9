/*
 * Checks who may run a turn on this machine: the service is asked first, and what it allowed
 * earlier stands in while it can't be reached. The fixture signs grants with a key of its own,
 * sets what the fake service answers, and turns the outcome of authorizeExecution into the name of
 * a refusal. Permission is kept from one call to the next, so the order of steps within a test
 * matters. A separate test covers the text that is signed and its verification.
 */
#include <gtest/gtest.h>

#include "base/crypto.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "runtime/execution_authorization.h"

namespace pelora::runtime {
namespace {

using fakes::need;

constexpr auto path = "/ai-runtime/desktop/authorize";

class AuthorizationTest : public testing::Test {
 protected:
  // What the service answers with a grant for this machine.
  std::string answer(const std::function<void(OfflineRuntimeGrant&)>& change = {}) {
    auto now = Time::now();
    OfflineRuntimeGrant grant{.version = 1,
                              .tenantID = 3,
                              .ownerUserID = 7,
                              .installID = bridge->device().installID(),
                              .issuedAt = now - 1h,
                              .expiresAt = now + 24h};
    // The change comes before the signing, so an altered grant still has a matching signature and
    // is turned down for the altered field.
    if (change) change(grant);
    grant.signature = toBase64(sign(offlineRuntimeGrantPayload(grant), key));
    return fmt::format(R"({{"Grant":{},"SigningPublicKey":"{}"}})", json::encode(grant),
                       toBase64(std::string_view(key).substr(32)));
  }

  // Why a turn may not run; empty when it may.
  std::string refusal(std::string_view posture = "auto") {
    auto allowed = authorizeExecution(context, *bridge, accountOf(*bridge->config()), posture, 5min, 5min);
    return allowed ? "" : allowed.error().kind().name;
  }

  void serviceAnswers(int status, std::string body) { cloud.replace(path, fakes::answers(status, std::move(body))); }

  // The 503 stays in place after the call, until a test sets another answer.
  std::string refusalOffline(std::string_view posture = "auto") {
    serviceAnswers(503, "{}");
    return refusal(posture);
  }

  const Context context;
  const std::string key = newSigningKey();
  fakes::Cloud cloud;
  // The cloud is declared before the bridge because its address is read while the bridge is built.
  fakes::TestBridge bridge{{}, [this](Config& config) { config.apiBase = cloud.apiBase() + "/"; }};
};

TEST_F(AuthorizationTest, TheServiceDecidesAndItsLastWordHoldsWhileItIsAway) {
  struct Case {
    std::string what;
    int status;
    std::string body, refusal, later;
  };
  // The rows run in order and share what is kept. The grant of the second row carries the next
  // four, and outlasts the 422, which refuses only the turn at hand. A 403 with a JSON body takes
  // it away, unlike the proxy's 403 with a page. The 404 then allows turns again, also for later,
  // until the unchecked answer allows one turn and leaves nothing behind.
  const Case cases[] = {
      {"never asked before", 503, "", "service unreachable", "service unreachable"},
      {"granted", 200, answer(), "", ""},
      {"no word from the service", 403, "<html>The proxy forbids this.</html>", "", ""},
      {"nor this one", 200, "<html>Sign in to the hotel's network</html>", "", ""},
      {"nor this", 302, "", "", ""},
      {"too many questions", 429, "{}", "", ""},
      {"not understood", 422, R"({"error":"InstallID is unknown"})", "authorization failed", ""},
      {"forbidden", 403, R"({"error":"no"})", "not authorized", "service unreachable"},
      {"not checked here", 404, "<html>There is no such page.</html>", "", ""},
      {"checked again, with nothing for later", 200, R"({"Unchecked":true})", "", "service unreachable"},
  };
  for (const auto& [what, status, body, refused, later] : cases) {
    serviceAnswers(status, body);
    EXPECT_EQ(refusal(), refused) << what;
    EXPECT_EQ(refusalOffline(), later) << what;
  }
  EXPECT_EQ(cloud.calls(path).front().body, fmt::format(R"({{"InstallID":"{}"}})", bridge->device().installID()));
}

TEST_F(AuthorizationTest, LeavesNothingWhereADiskWasLocked) {  // some can't be unlocked then
  const auto data = bridge->config()->dataFolder(), locked = fs::path(data.string() + "-locked");
  serviceAnswers(200, answer());
  // The data folder is moved away under a running bridge and an empty one put in its place. The
  // turn must still be allowed, without anything being written there.
  fs::rename(data, locked);
  need(files::makeFolders(data));
  EXPECT_EQ(refusal(), "");
  EXPECT_TRUE(fs::is_empty(data));
}

TEST_F(AuthorizationTest, AGrantServesOnlyWhomItIsFor) {
  using Grant = OfflineRuntimeGrant;
  const std::tuple<std::string, std::function<void(Grant&)>, std::string> cases[] = {
      {"the right one", {}, ""},
      {"of a later format", [](Grant& grant) { grant.version = 2; }, "service unreachable"},
      {"another tenant's", [](Grant& grant) { grant.tenantID = 4; }, "service unreachable"},
      {"another user's", [](Grant& grant) { grant.ownerUserID = 8; }, "service unreachable"},
      {"another machine's", [](Grant& grant) { grant.installID = "x"; }, "service unreachable"},
      {"expired", [](Grant& grant) { grant.expiresAt = Time::now(); }, "service unreachable"},
      {"issued before this computer's clock was set back", [](Grant& grant) { grant.issuedAt = Time::now() + 1h; }, ""},
  };
  for (const auto& [what, change, refused] : cases) {
    // The 403 clears what the row before left behind. Otherwise an older grant could answer for
    // the one under test.
    serviceAnswers(403, "{}");
    EXPECT_EQ(refusal(), "not authorized") << what;
    serviceAnswers(200, answer(change));
    // While the service answers, a grant that is useless offline doesn't stop the turn; it shows
    // only in the offline check that follows.
    EXPECT_EQ(refusal(), "") << what;
    EXPECT_EQ(refusalOffline(), refused) << what;
  }

  serviceAnswers(200, answer());
  EXPECT_EQ(refusal("auto-outward"), "");
  // The grant was made without allowOutward, so this posture passes only while the service itself
  // answers.
  EXPECT_EQ(refusalOffline("auto-outward"), "service unreachable");
  // No 403 comes in between here, so the good grant from above is still kept, and an answer
  // without a usable one must not displace it.
  for (const auto& worthless : {std::string("{}"), answer([](Grant& grant) { grant.ownerUserID = 8; })}) {
    serviceAnswers(200, worthless);
    EXPECT_EQ(refusal(), "");
    EXPECT_EQ(refusalOffline(), "");  // as granted before
  }
  serviceAnswers(200, answer([](Grant& grant) { grant.allowOutward = true; }));
  EXPECT_EQ(refusal("auto-outward"), "");
  EXPECT_EQ(refusalOffline("auto-outward"), "");
}

TEST_F(AuthorizationTest, NothingPassesToWhoeverSignsInNext) {
  // The same steps run once with a signed grant and once with the 404 that allows turns without
  // one.
  for (auto [status, body] : {std::pair(200, answer()), std::pair(404, std::string("{}"))}) {
    serviceAnswers(status, body);
    EXPECT_EQ(refusal(), "");
    auto before = accountOf(*bridge->config());

    need(bridge->configuration().update([](Config& config) { config.userID = 8; }));
    EXPECT_EQ(refusalOffline(), "service unreachable");
    // The account was taken for user 7 while user 8 is signed in, so the turn is refused for its
    // sign-in before any kept permission counts.
    auto earlier = authorizeExecution(context, *bridge, before, "auto");  // a turn that goes on from before
    ASSERT_FALSE(earlier);
    EXPECT_TRUE(earlier.error().is(errors::signInExpired));
    need(bridge->configuration().update([](Config& config) { config.userID = 7; }));

    fakes::Cloud another;  // where the same numbers are somebody else
    another.replace(path, fakes::answers(503));
    need(bridge->configuration().update([&](Config& config) { config.apiBase = another.apiBase(); }));
    EXPECT_EQ(refusal(), "service unreachable");
    // The address comes back without the slash that the fixture put after it, and the service
    // still answers 503. What was kept in the first pass must be found under either spelling.
    need(bridge->configuration().update([&](Config& config) { config.apiBase = cloud.apiBase(); }));
    EXPECT_EQ(refusal(), "");

    need(bridge->configuration().update([](Config& config) { config.userID = 9; }));
    serviceAnswers(404, "{}");
    EXPECT_EQ(refusal(), "");
    need(bridge->configuration().update([](Config& config) { config.userID = 7; }));
    // The text is printed on failure: the answer given for user 9 must leave the one kept for user
    // 7 in place.
    EXPECT_EQ(refusalOffline(), "") << "what the service said of another has taken its place";
  }

  // User 7 was allowed offline just above, but kept permission doesn't replace a valid sign-in.
  need(bridge->configuration().update([](Config& config) { config.accessToken = "expired"; }));
  EXPECT_EQ(refusal(), "sign-in expired");
  need(bridge->configuration().update([](Config& config) { config.accessToken.clear(); }));
  EXPECT_EQ(refusal(), "sign-in expired");
}

TEST_F(AuthorizationTest, AServiceThatHangsCountsAsAway) {
  auto account = accountOf(*bridge->config());
  cloud.replace(path, fakes::hangs());
  // Nothing is kept yet, so the fifth argument, 20ms, limits the wait for the service.
  auto refused = authorizeExecution(context, *bridge, account, "auto", 20ms);
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().is(serviceUnreachable));
  serviceAnswers(200, answer());
  EXPECT_EQ(refusal(), "");
  cloud.replace(path, fakes::hangs());
  // Now there is a grant to fall back on, and the sixth argument is the short wait instead.
  EXPECT_TRUE(authorizeExecution(context, *bridge, account, "auto", 5min, 20ms));  // its last word will do

  // The caller's own time runs out here. That is reported as a timeout and not taken for an absent
  // service, although a grant is kept.
  auto left = authorizeExecution(context.within(20ms), *bridge, account, "auto");  // by whoever asked
  ASSERT_FALSE(left);
  EXPECT_TRUE(left.error().is(errors::timedOut));
}

TEST(OfflineGrant, IsSignedAsAWhole) {
  OfflineRuntimeGrant grant{.tenantID = 3,
                            .ownerUserID = 7,
                            .installID = "i",
                            .issuedAt = Time::at(1'700'000'000, 900'000'000),
                            .expiresAt = Time::at(1'700'086'400)};
  // Times are signed as whole seconds: the 0.9 s of issuedAt is dropped, leaving 1700000000.
  EXPECT_EQ(offlineRuntimeGrantPayload(grant), "pelora-ai-runtime-offline-grant:v1:3:7:i:1700000000:1700086400:false");

  auto key = newSigningKey();
  auto publicKey = toBase64(std::string_view(key).substr(32));
  auto signature = toBase64(sign(offlineRuntimeGrantPayload(grant), key));
  // White space around the signature or the key must not matter.
  grant.signature = " " + signature + "\n";
  EXPECT_TRUE(verifyOfflineRuntimeGrant(grant, publicKey + "\n"));
  // The 32 bytes of a public key take 44 characters in Base64, the last being padding, so 43 are
  // one too few.
  EXPECT_FALSE(verifyOfflineRuntimeGrant(grant, publicKey.substr(0, 43)));  // without its padding
  EXPECT_FALSE(verifyOfflineRuntimeGrant(grant, ""));
  // The signed text ended in "false"; with the flag changed it ends in "true", and the old
  // signature no longer matches.
  grant.allowOutward = true;
  EXPECT_FALSE(verifyOfflineRuntimeGrant(grant, publicKey));
}

}  // namespace
}  // namespace pelora::runtime
