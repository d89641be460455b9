/*
 * Checks what LocalLoopClient sends to the service and on whose behalf. The client is bound to the
 * account it was made with: each call names this installation, and once the bridge has another
 * user, nothing is sent.
 */
#include "remote/loop/loop_client.h"

#include <gtest/gtest.h>

#include "fakes/bridge.h"
#include "fakes/cloud.h"

namespace pelora::remote {
namespace {

TEST(LocalLoopClient, NamesThisInstallationInEachCall) {
  fakes::Cloud cloud;
  fakes::TestBridge bridge{{}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  // One answer serves all four calls: claim finds no phase in the null Run, the others read
  // Cancelled.
  cloud.replace("/code-agent/local-loop/", fakes::answers(200, R"({"Run":null,"Cancelled":true})"));
  LocalLoopClient service(*bridge, accountOf(*bridge->config()));

  EXPECT_FALSE(fakes::need(service.claim(Context(), {"codex"})).phase);
  EXPECT_TRUE(fakes::need(service.renew(Context(), 8)).cancelled);
  // The caller's installID is replaced by the real one, and fields that were not set are left out
  // of the body.
  EXPECT_TRUE(fakes::need(service.event(Context(), 8, {.installID = "another", .iteration = 2})).cancelled);
  EXPECT_TRUE(fakes::need(service.budget(Context(), 8)).cancelled);

  auto install = bridge->device().installID();
  auto calls = cloud.calls();
  ASSERT_EQ(calls.size(), 4u);
  EXPECT_EQ(calls[0].body, fmt::format(R"({{"InstallID":"{}","Engines":["codex"],)"
                                       R"("Capabilities":["desktop.local-loop.v1"]}})",
                                       install));
  EXPECT_EQ(calls[1].body, fmt::format(R"({{"InstallID":"{}"}})", install));
  EXPECT_EQ(calls[2].body, fmt::format(R"({{"InstallID":"{}","Iteration":2}})", install));
  // The budget call has no body to carry the installation, so it goes in the query.
  EXPECT_EQ(calls[3].path + "?" + calls[3].query, "/code-agent/local-loop/8/budget?installId=" + install);
}

TEST(LocalLoopClient, TellsNothingInAnothersName) {
  fakes::Cloud cloud;
  fakes::TestBridge bridge{{}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  LocalLoopClient service(*bridge, accountOf(*bridge->config()));
  // The client still holds the account from before this change.
  fakes::need(bridge->configuration().update([](Config& config) { config.userID = 8; }));
  auto told = service.event(Context(), 8, {.state = "failed"});
  ASSERT_FALSE(told);
  // The error counts as one that may pass, so a caller can tell it from a final refusal.
  EXPECT_TRUE(mayPass(told.error()));
  EXPECT_TRUE(cloud.calls().empty());
}

}  // namespace
}  // namespace pelora::remote
