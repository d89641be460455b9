#include "shell/window/deep_links.h"

#include <gmock/gmock.h>

#include "shell/running_shell.h"

namespace pelora::shell {
namespace {

using testing::ElementsAre;

const std::string secretLink = "pelora://magic-login?token=secret#more";

TEST(DeepLinks, AreKeptUntilAPageTakesThem) {
  RunningShell running([](auto& desktop) { desktop.desktop.startURLs = {"pelora://notes/1", secretLink}; });
  EXPECT_EQ(running.invoke("has_pending_sign_in"), "true");
  EXPECT_EQ(running.invoke("take_pending_deep_link"), json::encode(secretLink));
  EXPECT_EQ(running.invoke("take_pending_deep_link"), "null");
  EXPECT_EQ(running.invoke("has_pending_sign_in"), "false");
}

TEST(DeepLinks, MayStartTheProgramAsPlainArguments) {
  RunningShell running({}, offlineSettings(), {"pelora-desktop", secretLink});
  EXPECT_EQ(running.invoke("take_pending_deep_link"), json::encode(secretLink));
}

TEST(DeepLinks, ReachAListeningPageAndBringTheWindowForward) {
  RunningShell running;
  running.listen("deep-link");
  running.desktop.record.take();
  running.desktop.desktop.openURLs({secretLink});
  EXPECT_EQ(running.awaitEvent("deep-link"), json::encode(secretLink));
  EXPECT_THAT(running.desktop.record.take(), ElementsAre("show main"));
}

TEST(DeepLinks, AreLoggedWithoutTheirSecrets) {
  testing::internal::CaptureStderr();
  RunningShell running;
  running.desktop.desktop.openURLs({secretLink, "pelora://notes/1#part"});
  running.stop();
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "[deep-link] pelora://magic-login\n[deep-link] pelora://notes/1\n");
}

TEST(DeepLinks, OfASecondLaunchSignInOnly) {
  const struct {
    std::vector<std::string> arguments;
    std::string link;
  } cases[] = {
      {{"pelora-desktop", secretLink, "pelora://magic-login?other"}, json::encode(secretLink)},
      {{"pelora-desktop", "pelora://magic-login?"}, R"("pelora://magic-login?")"},
      {{"pelora-desktop", "pelora://magic-login", "PELORA://magic-login?x", "pelora://notes/1"}, "null"},
      {{}, "null"},
  };
  RunningShell running;
  for (const auto& [arguments, link] : cases) {
    running.desktop.record.take();
    running.desktop.desktop.launchAgain(arguments);
    EXPECT_THAT(running.desktop.record.take(), ElementsAre("show main"));
    EXPECT_EQ(running.invoke("take_pending_deep_link"), link);
  }
}

}  // namespace
}  // namespace pelora::shell
