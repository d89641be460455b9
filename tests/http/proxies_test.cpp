#include "http/proxies.h"

#include <gtest/gtest.h>

#include "base/queue.h"
#include "fakes/folder.h"
#include "fakes/patience.h"
#include "fakes/variable.h"
#include "http/peer.h"

namespace pelora::http {
namespace {

// The desktop of this program, whose settings are read from a file. From the start, as they are looked for only once.
class Desktop {
 public:
  Desktop() {
    ::setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
    ::setenv("GSETTINGS_BACKEND", "keyfile", 1);
    ::setenv("XDG_CONFIG_HOME", folder_.path().c_str(), 1);
    set("mode='none'");
    startBus();
  }
  void set(const std::string& settings) {
    auto file = folder_.path() / "glib-2.0/settings/keyfile";
    (void)files::makeFolders(file.parent_path());
    (void)files::replace(file, "[system/proxy]\n" + settings + "\n");
  }

 private:
  // By which the program is reached that runs a company's script.
  void startBus() {
    Queue<std::string> addresses{1};
    auto tell = [&](std::string_view line) { addresses.offer(std::string(line)); };
    const Command command{.program = "dbus-daemon", .arguments = {"--session", "--nofork", "--print-address"}};
    bus_ = Child::start(command, {byLine(tell), {}}).value();
    ::setenv("DBUS_SESSION_BUS_ADDRESS", addresses.pop(fakes::patience()).value().c_str(), 1);
  }

  fakes::Folder folder_;
  std::unique_ptr<Child> bus_;
} desktop;

const std::string thisMachine = "localhost,127.0.0.1,host.containers.internal,host.docker.internal";

// Waits for the settings to be noticed.
std::string proxyOnceIs(const std::string& expected, const std::string& url) {
  auto patience = fakes::patience();
  std::string proxy;
  while ((proxy = proxyFor(patience, url)) != expected && patience.sleep(10ms)) {
  }
  return proxy;
}

TEST(Proxies, FollowTheDesktopWhileTheProgramRuns) {
  EXPECT_EQ(proxyFor(Context(), "https://far.test/"), "");
  desktop.set(
      "mode='manual'\nignore-hosts=['*.corp', '10.0.0.0/8']\n"
      "[system/proxy/http]\nhost='office'\nport=3128\n"
      "use-authentication=true\nauthentication-user='me'\nauthentication-password='p@ss'\n"
      "[system/proxy/https]\nhost='office'\nport=3128");
  const std::string office = "http://me:p%40ss@office:3128";
  EXPECT_EQ(proxyOnceIs(office, "https://far.test/"), office);
  EXPECT_EQ(proxyFor(Context(), "http://far.test/"), office);
  EXPECT_EQ(proxyFor(Context(), "https://git.corp/"), "");
  fakes::Variable direct("no_proxy", "near.test");
  auto variables = proxyVariables();
  EXPECT_EQ(variables["https_proxy"], office);
  EXPECT_EQ(variables["NO_PROXY"], "near.test," + thisMachine + ",.corp,10.0.0.0/8");

  desktop.set("mode='none'");
  EXPECT_EQ(proxyOnceIs("", "https://far.test/"), "");
}

// As outside of the company's network.
TEST(Proxies, AreNoneWhereTheScriptThatNamesThemIsSilent) {
  Peer silent([](const Context& context, SocketStream&) { (void)context.sleep(1min); });
  desktop.set(fmt::format("mode='auto'\nautoconfig-url='{}'", silent.url("/proxy.pac")));
  const auto patience = fakes::patience();
  while (!areProxiesSilent(patience)) ASSERT_TRUE(patience.sleep(10ms));  // the settings haven't been noticed yet
  const auto asked = Clock::now();
  EXPECT_EQ(proxyFor(patience, "https://far.test/"), "");
  EXPECT_LT(Clock::now() - asked, 5s) << "each call would wait";

  const auto changed = Clock::now();
  desktop.set("mode='manual'\n[system/proxy/https]\nhost='office'\nport=3128");
  EXPECT_EQ(proxyOnceIs("http://office:3128", "https://far.test/"), "http://office:3128");
  EXPECT_LT(Clock::now() - changed, 30s) << "what is silent no longer counts";
  desktop.set("mode='none'");
  EXPECT_EQ(proxyOnceIs("", "https://far.test/"), "");
}

TEST(Proxies, AreThoseOfTheVariablesWhereTheyNameAny) {
  fakes::Variable plain("http_proxy", "http://plain:1"), secure("HTTPS_PROXY", "http://secure:2"),
      direct("no_proxy", "near.test, 10.0.0.0/8");
  const fakes::Variable settled[] = {fakes::Variable("NO_PROXY"), fakes::Variable("GIO_USE_PROXY_RESOLVER"),
                                     fakes::Variable("PX_MODULE_PATH")};
  const std::pair<const char*, const char*> cases[] = {{"http://far.test/", "http://plain:1"},
                                                       {"https://far.test/", "http://secure:2"},
                                                       {"https://a.near.test:8443/", ""},
                                                       {"https://10.1.2.3/", ""}};
  for (auto [url, proxy] : cases) EXPECT_EQ(proxyFor(Context(), url), proxy) << url;
  EXPECT_FALSE(areProxiesSilent(Context()));
  settleProxies();
  EXPECT_EQ(environmentVariable("NO_PROXY"), "near.test, 10.0.0.0/8," + thisMachine);
  direct.set("*");
  EXPECT_EQ(proxyFor(Context(), "https://far.test/"), "");
}

}  // namespace
}  // namespace pelora::http
