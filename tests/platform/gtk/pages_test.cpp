#include <gtest/gtest.h>
#include <signal.h>

#include "base/process.h"
#include "base/text.h"
#include "platform/gtk/program.h"

namespace pelora::platform {
namespace {

TEST(Pages, AreSecureAndReachTheProgram) {
  openWindow("main", "/");
  EXPECT_EQ(heard("page"), "page true,yes,,stored,granted,echo,refused,404,GET,/a%20b");
}

TEST(Pages, OpenLinksLongAfterTheClick) {
  openWindow("link", "/link");
  EXPECT_EQ(program().links.pop(limit), "https://example.com/fetched");
}

// It reaches all processes of a program.
TEST(Pages, OutliveACtrlCInTheTerminal) {
  openWindow("terminal", "/");
  ASSERT_NE(heard("page"), "nothing");
  auto run = [](const char* script) {
    EXPECT_TRUE(onMain([&] { return program().platform.windows.runScript("terminal", script); }));
  };
  run("window.written = 'all'");
  auto children = files::read(fmt::format("/proc/{0}/task/{0}/children", ::getpid())).value();
  for (auto child : text::split(text::trim(children), " ")) ::kill(*text::toNumber<pid_t>(child), SIGINT);
  run("call('saved ' + window.written)");
  EXPECT_EQ(heard("saved"), "saved all");
}

TEST(Pages, MayLeaveWhileTheyAreAnswered) {
  openWindow("hurried", "/hurried");
  ASSERT_EQ(heard("asked"), "asked");
  openWindow("other", "/");  // the main thread goes on meanwhile
  EXPECT_NE(heard("page"), "nothing");
  EXPECT_TRUE(onMain([] { return program().platform.windows.runScript("hurried", "location = '/'"); }));
  EXPECT_NE(heard("page"), "nothing");
  program().slowPage.cancel();
  EXPECT_TRUE(onMain([] { return program().platform.windows.reload("hurried"); }));
  EXPECT_NE(heard("page"), "nothing");
}

TEST(SecondStart, GoesToTheRunningProgram) {
  auto start = [](std::vector<std::string> arguments) {
    auto finished = run(limit, {"/proc/self/exe", std::move(arguments), {}, {}});
    EXPECT_TRUE(finished.succeeded()) << finished.errorOutput;
  };
  start({"--open-url", "pelora://magic-login?token"});
  EXPECT_EQ(program().openedURLs.pop(limit), std::vector<std::string>{"pelora://magic-login?token"});
  start({"argument"});
  auto arguments = program().launches.pop(limit);
  ASSERT_TRUE(arguments);
  EXPECT_EQ(arguments->back(), "argument");
}

}  // namespace
}  // namespace pelora::platform
