#include "remote/host/identity.h"

#include <gtest/gtest.h>
#include <sodium.h>
#include <sys/stat.h>

#include "fakes/bridge.h"
#include "fakes/recorder.h"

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
    EXPECT_EQ(loadOrCreateRemoteHostIdentity(config).error().text(),
              fmt::format("invalid remote host identity length: {}", size));
    EXPECT_EQ(files::read(file)->size(), size);
  }
}

TEST(RemoteHostIdentity, IsToldOverHTTPOnceItIsThere) {
  http::RouteTable routes;
  auto ask = [&] {
    http::Request request{.method = "GET", .path = {}, .query = {}, .headers = {}, .context = {}};
    http::Recorder reply;
    routes.find("/remote-host/identity")->handler(request, reply);
    return reply.body;
  };
  fakes::TestBridge without, with;
  registerRoutes(routes, *without);
  keepRemoteHostIdentity(*without, {});
  EXPECT_EQ(ask(), "{\"error\":\"remote desktop identity unavailable\"}\n");
  registerRoutes(routes, *with);
  keepRemoteHostIdentity(*with, *loadOrCreateRemoteHostIdentity(*with->config()));
  EXPECT_EQ(ask(), fmt::format("{{\"install_id\":\"{}\",\"signing_public_key\":\"{}\"}}\n", with->device().installID(),
                               remoteHostIdentity(*with)->publicBase64()));
}

TEST(RemoteHostIdentity, ComparesAWholeAuthorization) {
  EXPECT_TRUE(sameRemoteHostAccessToken("Bearer token", "token"));
  for (auto other : {"bearer token", "Bearer  token", "Bearer token ", "Bearer tokem", "token", ""}) {
    EXPECT_FALSE(sameRemoteHostAccessToken(other, "token")) << other;
  }
}

}  // namespace
}  // namespace pelora::remote
