#include <gmock/gmock.h>
#include <sodium.h>
#include <sys/stat.h>

#include "fakes/bridge.h"
#include "fakes/call.h"
#include "remote/host/host.h"

namespace pelora::remote {
namespace {

TEST(RemoteHostIdentity, SignsWithTheKeyOfItsFile) {
  fakes::Folder folder;
  Config config;
  config.localDataDir = folder.path() / "data";
  auto file = config.dataFolder() / "remote_host.key";
  auto identity = loadOrCreateRemoteHostIdentity(config);
  ASSERT_TRUE(identity) << identity.error().text();
  auto key = *files::read(file);
  ASSERT_EQ(key.size(), 64u);
  EXPECT_EQ(identity->publicBase64(), toBase64(key.substr(32)));
  struct stat status {};
  ::stat(file.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  auto signature = *fromBase64(loadOrCreateRemoteHostIdentity(config)->signBase64("text"));
  auto bytes = [](const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); };
  EXPECT_EQ(::crypto_sign_verify_detached(bytes(signature), bytes("text"), 4, bytes(key) + 32), 0);

  for (std::size_t size : {63, 65}) {
    ASSERT_TRUE(files::replace(file, std::string(size, 'k')));
    EXPECT_THAT(loadOrCreateRemoteHostIdentity(config).error().text(),
                testing::StartsWith(fmt::format("invalid remote host identity length: {}", size)));
    EXPECT_EQ(files::read(file)->size(), size);
  }
}

TEST(RemoteHostIdentity, IsToldOverHTTPOnceItIsThere) {
  fakes::TestBridge bridge;
  auto ask = [&](std::optional<RemoteHostIdentity> identity) {
    Host host(*bridge, std::move(identity));
    return fakes::call(host.room(), "GET", "/remote-host/identity").body;
  };
  EXPECT_EQ(ask({}), "{\"error\":\"remote desktop identity unavailable\"}\n");
  auto identity = *loadOrCreateRemoteHostIdentity(*bridge->config());
  EXPECT_EQ(ask(identity), fmt::format("{{\"install_id\":\"{}\",\"signing_public_key\":\"{}\"}}\n",
                                       bridge->device().installID(), identity.publicBase64()));
}

}  // namespace
}  // namespace pelora::remote
