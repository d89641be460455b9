#include "http/public_address.h"

#include <gtest/gtest.h>
#include <netdb.h>

#include "http/client.h"
#include "names.h"
#include "peer.h"

namespace pelora::http {
namespace {

bool isPublic(const char* text) {
  addrinfo hints{}, *found = nullptr;
  hints.ai_flags = AI_NUMERICHOST;
  if (::getaddrinfo(text, nullptr, &hints, &found) != 0) ADD_FAILURE() << text;
  bool result = isPublicAddress(found->ai_addr);
  ::freeaddrinfo(found);
  return result;
}

TEST(PublicAddress, KnowsWhatIsNotPublic) {
  for (auto address : {"0.0.0.0",
                       "10.0.0.1",
                       "127.255.255.255",
                       "169.254.169.254",
                       "172.16.0.0",
                       "172.31.255.255",
                       "192.168.1.1",
                       "224.0.0.1",
                       "239.255.255.255",
                       "::",
                       "::1",
                       "fc00::1",
                       "fdff::1",
                       "fe80::1",
                       "febf::1",
                       "ff02::1",
                       "::ffff:127.0.0.1",
                       "::ffff:10.1.2.3",
                       "64:ff9b::192.168.0.1",
                       "2002:7f00:1::",
                       "2002:c0a8:101::1"}) {
    EXPECT_FALSE(isPublic(address)) << address;
  }
  for (auto address : {"1.1.1.1", "11.0.0.0", "100.64.0.1", "126.255.255.255", "128.0.0.1", "169.253.0.1",
                       "172.15.255.255", "172.32.0.0", "192.167.0.1", "223.255.255.255", "2606:4700::1111", "fbff::1",
                       "fec0::1", "::ffff:8.8.8.8", "64:ff9b::8.8.8.8", "2002:808:808::1"}) {
    EXPECT_TRUE(isPublic(address)) << address;
  }
}

TEST(PublicAddress, ChecksURLs) {
  const std::pair<const char*, const char*> cases[] = {
      {"https://example.com/a", ""},
      {"http://[2606:4700::1111]:8080/", ""},
      {"ftp://example.com/", "unsupported URL scheme \"ftp\""},
      {"http://me:secret@example.com/", "refusing an address with a login"},
      {"http://LOCALHOST/", "refusing to download from localhost"},
      {"http://a.localhost./", "refusing to download from localhost"},
      {"http://127.0.0.1/", "refusing to download from a private address"},
      {"http://0x7f.1/", "refusing to download from a private address"},
      {"http://2130706433/", "refusing to download from a private address"},
      {"http://[::1]/", "refusing to download from a private address"},
      {"http://[::ffff:a00:1]/", "refusing to download from a private address"},
  };
  for (auto [url, expected] : cases) {
    auto checked = checkPublicURL(url);
    EXPECT_EQ(checked ? "" : checked.error().text(), expected) << url;
  }
}

TEST(PublicAddress, TheClientLooksAtWhatANameResolvesTo) {
  Peer peer([](const Context&, SocketStream&) {});
  auto reply = fetch(Context(), {.url = fmt::format("http://inside.test:{}/", peer.port()), .publicOnly = true});
  ASSERT_FALSE(reply);
  EXPECT_EQ(reply.error().text(), "refusing to connect to blocked address 127.0.0.1");
  EXPECT_EQ(peer.connections(), 0);
}

}  // namespace
}  // namespace pelora::http
