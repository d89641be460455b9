#include "http/peer_owners.h"

#include "fakes/another_user.h"
#include "http/replies.h"
#include "http/sockets.h"
#include "serving.h"

namespace pelora::http {
namespace {

using fakes::AsNobody, fakes::nobody;

TEST(PeerOwners, TellWhoHasTheOtherEnd) {
  auto owners = PeerOwners::open();
  ASSERT_TRUE(owners) << owners.error().text();
  constexpr std::pair<const char*, const char*> cases[] = {
      {"127.0.0.1", "127.0.0.1"}, {"::1", "::1"}, {"::", "127.0.0.1"}, {"::ffff:127.0.0.1", "::ffff:127.0.0.1"}};
  for (auto [address, calledBy] : cases) {
    SCOPED_TRACE(address);
    auto listener = openPort(address, 0);
    if (!listener && std::string_view(address).find(':') == 0) continue;  // not every machine has IPv6
    auto connect = [&] { return connectTo(Context(), calledBy, portOf(*listener)).value(); };
    auto accept = [&] {
      EXPECT_TRUE(Context().waitReadable(listener->number()));
      return Descriptor(::accept4(listener->number(), nullptr, nullptr, SOCK_CLOEXEC));
    };
    auto caller = connect();
    auto accepted = accept();
    EXPECT_EQ(owners->ownerOf(accepted), ::geteuid());
    caller.close();
    EXPECT_FALSE(owners->ownerOf(accepted)) << "it seems to be root's now";
    if (::geteuid() != 0) continue;
    auto another = (AsNobody(), connect());
    EXPECT_EQ(owners->ownerOf(accept()), nobody);
  }
}

TEST(PeerOwners, TellWhetherAPortIsOurs) {
  auto own = openPort("127.0.0.1", 0);
  EXPECT_TRUE(isOurPort(portOf(*own)));
  auto caller = connectTo(Context(), "127.0.0.1", portOf(*own));
  EXPECT_FALSE(isOurPort(portOf(*caller))) << "nobody listens there";
  if (::geteuid() != 0) return;
  auto another = (AsNobody(), openPort("127.0.0.1", 0));
  EXPECT_FALSE(isOurPort(portOf(*another)));
}

TEST(Server, HangsUpOnOtherUsers) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can call as another user";
  Server server([](auto&, ResponseWriter& reply) { writeText(reply, 200, "done"); });
  ASSERT_TRUE(server.refuseOtherUsers());
  ASSERT_TRUE(server.listen());
  PlainClient own(server.port()), other = (AsNobody(), PlainClient(server.port()));
  for (auto* client : {&own, &other}) client->send(get("/"));
  EXPECT_EQ(own.readAnswer().body, "done\n");
  EXPECT_EQ(other.readAll(), "");
}

}  // namespace
}  // namespace pelora::http
