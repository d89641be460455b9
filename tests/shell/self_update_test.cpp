/*
 * Checks signatures made with libsodium, then drives a running shell through whole update checks.
 * Update serves the manifest and the package from a local HTTP server; publish() sets what the
 * next check will find, and the tests start a check through a command or the menu. Buttons are
 * handed to the scripted dialogs, and what the shell asks or installs is read back from
 * desktop.record. Tests on the fixture begin after the check at start has fetched its manifest and
 * the record has been emptied.
 */
#include "shell/updates/self_update.h"

#include <gmock/gmock.h>
#include <sodium.h>

#include "base/queue.h"
#include "base/secrets.h"
#include "base/version.h"
#include "fakes/folder.h"
#include "fakes/patience.h"
#include "home.h"
#include "http/replies.h"
#include "http/server.h"
#include "shell/running_shell.h"
#include "shell/updates/minisign.h"

namespace pelora::shell {
namespace {

// Signs as the tool does that the service's releases are signed with.
class Signer {
 public:
  Signer() { ::crypto_sign_keypair(bytes(public_), bytes(secret_)); }

  std::string publicKeyFile() const {
    return toBase64("untrusted comment: key\n" + toBase64("Ed" + number_ + public_) + "\n");
  }

  // A signature file carries two signatures: one of the content, or of its 64-byte digest when
  // digested is set, and one of that signature joined with the trusted comment. The letters ED or
  // Ed tell the reader which kind the first one is.
  std::string sign(std::string_view content, bool digested = true) const {
    std::string digest(64, '\0');
    ::crypto_generichash(bytes(digest), 64, reinterpret_cast<const unsigned char*>(content.data()), content.size(),
                         nullptr, 0);
    auto own = signatureOf(digested ? digest : std::string(content));
    return toBase64(fmt::format("untrusted comment: signature\n{}\ntrusted comment: {}\n{}\n",
                                toBase64((digested ? "ED" : "Ed") + number_ + own), comment_,
                                toBase64(signatureOf(own + comment_))));
  }

 private:
  static unsigned char* bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

  std::string signatureOf(const std::string& message) const {
    std::string signature(crypto_sign_BYTES, '\0');
    ::crypto_sign_detached(bytes(signature), nullptr, reinterpret_cast<const unsigned char*>(message.data()),
                           message.size(), reinterpret_cast<const unsigned char*>(secret_.data()));
    return signature;
  }

  std::string public_ = std::string(crypto_sign_PUBLICKEYBYTES, '\0'),
              secret_ = std::string(crypto_sign_SECRETKEYBYTES, '\0');
  const std::string number_ = randomHex(4), comment_ = "file:pelora.tar.gz";
};

TEST(Minisign, AcceptsOnlyWhatTheKeySigned) {
  Signer signer, other;
  auto key = signer.publicKeyFile();
  // The inner text is 2 + 8 + 32 = 42 bytes, or 56 in base64. With the comment line of 23 and the
  // final line break that makes 80, which base64 turns into 27 groups of four, 108.
  EXPECT_EQ(key.size(), 108u);
  EXPECT_TRUE(checkSignature("release", signer.sign("release"), key));
  EXPECT_TRUE(checkSignature("release", signer.sign("release", false), key));
  EXPECT_FALSE(checkSignature("Release", signer.sign("release"), key));
  EXPECT_FALSE(checkSignature("release", other.sign("release"), key));
  EXPECT_FALSE(checkSignature("release", "", key));
  // Only the comment changes here. The signature of the content still fits, so it must be the
  // second signature, which covers the comment, that gives the change away.
  auto signature = *fromBase64(signer.sign("release"));
  EXPECT_FALSE(checkSignature("release", toBase64(text::replaceAll(signature, "file:", "File:")), key));
}

// A service that publishes releases, and a program that has found nothing new at its start.
class Update : public testing::Test {
 protected:
  // listen() comes first because address() needs the port. The manifest must stand before the
  // shell starts, since its first check fetches it; popping asked waits for that, so the fetch
  // can't be taken for one that a test causes.
  Update() {
    EXPECT_TRUE(server.listen());
    publish(version, "");
    auto settings = offlineSettings();
    settings.updateEndpoint = address("/updater.json");
    settings.updatePublicKey = signer.publicKeyFile();
    running.emplace([&](auto& desktop) { desktop.desktop.place = {.appData = folder.path()}; }, settings);
    EXPECT_TRUE(asked.pop(fakes::patience()));
    running->desktop.record.take();
  }

  std::string address(std::string_view path) { return fmt::format("http://127.0.0.1:{}{}", server.port(), path); }

  void publish(const std::string& version, const std::string& signature) {
    json::Value package{{"url", address("/pelora.tar.gz")}, {"signature", signature}};
    std::lock_guard lock(mutex);
    manifest = {{"version", version}, {"notes", "Faster."}, {"platforms", {{"linux-x86_64", package}}}};
  }

  // Also plays the bridge for a test that points bridge_port here, with one run reported as
  // running. Any path not named gets the word package, the content that the tests' fitting
  // signatures are made for.
  void answer(http::Request& request, http::ResponseWriter& reply) {
    if (request.path == "/info") return http::writeJSON(reply, 200, json::Value{{"name", "pelora-bridge"}});
    if (request.path == "/code-agent/runs") return http::writeJSONText(reply, 200, R"({"runs":[{"state":"running"}]})");
    if (request.path != "/updater.json") return (void)reply.write("package");
    std::lock_guard lock(mutex);
    http::writeJSON(reply, 200, manifest);
    asked.offer(0);
  }

  Signer signer;
  std::mutex mutex;
  json::Value manifest;
  Queue<int> asked{10};
  http::Server server{[this](auto& request, auto& reply) { answer(request, reply); }};
  fakes::Folder folder;
  // Declared last so that it is destroyed first, while the server and what answer() uses still
  // exist.
  std::optional<RunningShell> running;
};

TEST_F(Update, SaysWhenThereIsNothingNew) {
  // The button is given ahead because invoke() returns only when the command is done, and the
  // command waits for the dialog.
  running->desktop.dialogs.press(0);
  EXPECT_EQ(running->invoke("check_for_updates_now"), "null");
  EXPECT_THAT(running->desktop.record.take(),
              testing::ElementsAre(testing::HasSubstr("is the latest version.\n\nNothing to install.")));
}

TEST_F(Update, InstallsARelease) {
  publish("1.0.81", signer.sign("package"));
  running->desktop.dialogs.press(1);
  EXPECT_EQ(running->invoke("check_for_updates_now"), "null");
  EXPECT_THAT(running->desktop.record.take(),
              testing::ElementsAre(testing::HasSubstr("Pelora Desktop 1.0.81 is available")));

  // Button 0 accepts the offer, and 0 again in the second dialog turns back. The release declined
  // above is offered again, so declining doesn't hide it.
  for (int button : {0, 0}) running->desktop.dialogs.press(button);
  running->invoke("check_for_updates_now");
  EXPECT_THAT(running->desktop.record.take(),
              testing::ElementsAre(testing::HasSubstr("1.0.81 is available"), testing::HasSubstr("Save what you are")));

  for (int button : {0, 1}) running->desktop.dialogs.press(button);
  running->invoke("check_for_updates_now");
  EXPECT_THAT(running->desktop.record.take(), testing::Contains(testing::StartsWith("install 1.0.81 from ")));
  running->stop();
  EXPECT_TRUE(running->desktop.loop.restarted());
}

TEST_F(Update, LetsAgentsFinish) {
  Home home;
  home.configure(fmt::format(R"({{"bridge_port":{}}})", server.port()));
  publish("1.0.81", signer.sign("package"));
  for (int dialog = 0; dialog < 2; ++dialog) running->desktop.dialogs.press(0);
  EXPECT_EQ(running->invoke("check_for_updates_now"), "null");
  EXPECT_THAT(running->desktop.record.take(), testing::ElementsAre(testing::HasSubstr("1.0.81 is available"),
                                                                   testing::HasSubstr("Agents are still at work")));
  for (int button : {0, 1}) running->desktop.dialogs.press(button);
  running->invoke("check_for_updates_now");
  EXPECT_THAT(running->desktop.record.take(), testing::Contains(testing::StartsWith("install 1.0.81 from ")));
}

TEST_F(Update, NeverInstallsWhatTheServiceHasNotSigned) {
  // The server sends the same package either way. The first signature comes from a fresh key pair,
  // the second from the right key but for other content.
  const std::pair<std::string, const char*> cases[] = {
      {Signer().sign("package"), "signed with another key"},
      {signer.sign("another package"), "the signature doesn't fit"},
  };
  for (const auto& [signature, reason] : cases) {
    publish("2.0.0", signature);
    for (int dialog = 0; dialog < 2; ++dialog) running->desktop.dialogs.press(0);
    EXPECT_EQ(running->invoke("check_for_updates_now"), fmt::format("error: {}", reason));
    EXPECT_THAT(running->desktop.record.take(),
                testing::ElementsAre(testing::HasSubstr("2.0.0 is available"), testing::HasSubstr(reason)));
  }
  EXPECT_FALSE(running->desktop.loop.restarted());
}

TEST_F(Update, OneWaitsForTheOther) {
  publish("1.0.81", signer.sign("package"));
  auto& desktop = running->desktop;
  for (int check = 0; check < 2; ++check) desktop.menus.choose("help_check_updates");
  EXPECT_NE(desktop.record.await("ask Update available"), "");
  // The first check now waits at its dialog. One fetch has been made, and the missing second one
  // shows that the other check hasn't begun to look.
  EXPECT_TRUE(asked.pop(fakes::patience()));
  EXPECT_FALSE(asked.pop(Context().within(100ms)));
  desktop.dialogs.press(1);
  EXPECT_NE(desktop.record.await("ask Update available"), "");
  desktop.dialogs.press(1);
}

TEST_F(Update, SaysWhenItCannotLook) {
  publish("", "");
  running->desktop.dialogs.press(0);
  running->desktop.menus.choose("help_check_updates");
  EXPECT_NE(running->desktop.record.await("ask Not updated: Pelora could not look for updates."), "");
}

}  // namespace
}  // namespace pelora::shell
