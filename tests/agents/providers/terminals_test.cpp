#include "agents/providers/terminals.h"

#include <gmock/gmock.h>
#include <sys/syscall.h>

#include "agents/machine.h"
#include "agents/turns/conversation_folders.h"
#include "base/text.h"
#include "fakes/call.h"
#include "http/server.h"
#include "http/web_socket.h"

using testing::AllOf;
using testing::HasSubstr;

namespace pelora::agents {
namespace {

class TerminalsTest : public testing::Test, public Machine {
 protected:
  TerminalsTest() {
    program("path/claude", "");
    for (const auto& route : terminals.room().routes) fakes::need(routes.add(route));
    fakes::need(server.listen());
  }

  fs::path folderOf(const std::string& conversation) {
    return fakes::need(conversationFolder(*bridge->config(), accountOf(*bridge->config()), conversation));
  }
  std::unique_ptr<http::WebSocket> open(const std::string& cli) {
    return fakes::need(http::WebSocket::connect(
        patience, fmt::format("ws://127.0.0.1:{}/code-agent/terminal?cli={}", server.port(), cli)));
  }
  // What the terminal shows between "<" and ">", once.
  std::string read(http::WebSocket& page) {
    while (true) {
      auto end = shown.find('>'), begin = shown.rfind('<', end);
      if (end != shown.npos && begin != shown.npos) {
        auto text = shown.substr(begin + 1, end - begin - 1);
        shown.erase(0, end + 1);
        return text;
      }
      if (end != shown.npos) shown.erase(0, end + 1);
      shown += fakes::need(page.read(patience)).data;
    }
  }
  std::string last(http::WebSocket& page) {
    std::string text;
    while (auto message = page.read(patience)) text = message->data;
    return text + " " + page.read(patience).error().text();
  }

  Terminals terminals{launcher};
  http::RouteTable routes;
  http::Server server{http::guarded(routes)};
  std::string shown;
};

TEST_F(TerminalsTest, GiveAPageTheUsersShell) {
  auto page = open("Claude");
  auto type = [&](std::string_view line) { fakes::need(page->writeBinary(patience, line)); };
  auto show = [&](std::string_view what) {
    type(fmt::format("printf '\\x3c%s\\x3e' \"{}\"\n", what));  // so that the typed line looks different
    return read(*page);
  };
  EXPECT_EQ(show("$TERM $PWD"), fmt::format("xterm-256color {}", (bridge.folder() / "data/chat-cli").string()));
  EXPECT_EQ(show("$(stty size)"), "30 120");
  for (auto control : {R"({"type":"resize","cols":5000,"rows":40})", R"({"type":"resize","cols":5000,"rows":0})",
                       R"({"type":"resize","cols":70000,"rows":9})", R"({"type":"other","cols":9,"rows":9})", "{"}) {
    fakes::need(page->writeText(patience, control));
  }
  EXPECT_EQ(show("$(stty size)"), "40 1000");
  type("exit 3\n");
  EXPECT_EQ(last(*page), R"({"type":"exit","code":3} closed with 1000 "exited")");
}

TEST_F(TerminalsTest, TakeAllOfAPaste) {
  auto page = open("claude");
  constexpr auto count =
      R"(stty -echo; printf '\x3c%s\x3e' now; sleep 0.3; printf '\x3c%s\x3e' $(head -c 400000 | wc -c))";
  fakes::need(page->writeBinary(patience, std::string(count) + "\n"));
  EXPECT_EQ(read(*page), "now");
  for (int i = 0; i < 400; ++i) fakes::need(page->writeBinary(patience, std::string(999, 'x') + "\n"));
  EXPECT_EQ(read(*page), "400000");
}

TEST_F(TerminalsTest, EndWithTheirPage) {
  auto page = open("claude");
  fakes::need(page->writeBinary(patience, "sleep 1000 & printf '\\x3c%s\\x3e' $!; fg\n"));
  Descriptor sleeper(int(::syscall(SYS_pidfd_open, std::stoi(read(*page)), 0)));
  ASSERT_TRUE(sleeper);
  for (int i = 0; i < 9; ++i) fakes::need(page->writeBinary(patience, std::string(9000, '\n')));  // which nobody reads
  page.reset();
  EXPECT_TRUE(patience.waitReadable(sleeper.number()));
}

TEST_F(TerminalsTest, TellWhyThereIsNone) {
  auto ask = [&](const std::string& method, const std::string& path, const http::Headers& headers = {}) {
    auto reply = fakes::call(terminals.room(), method, "/code-agent/" + path, "", headers);
    return fmt::format("{} {}", reply.status, text::trim(reply.body));
  };
  const std::string unsupported = R"-(400 {"error":"unsupported cli: cursor (expected claude or codex)"})-";
  EXPECT_EQ(ask("GET", "terminal?cli=Cursor"), unsupported);
  EXPECT_EQ(ask("POST", "terminal"), R"(405 {"error":"GET only"})");
  EXPECT_EQ(last(*open("codex")),
            R"({"type":"error","message":"codex CLI not found on PATH. Install it and ensure it is signed in."} )"
            R"(closed with 1000 "cli not found")");
  shell.set("/none");
  EXPECT_EQ(last(*open("claude")), R"({"type":"error","message":"could not start a terminal for claude: )"
                                   R"(/none: executable file not found"} closed with 1011 "spawn")");

  EXPECT_EQ(ask("POST", "open-terminal?cli=cursor"), unsupported);
  for (auto site : {"cross-site", "same-site"}) {
    EXPECT_EQ(ask("GET", "open-terminal", {{"Sec-Fetch-Site", site}}), "403 origin not allowed");
  }
  path.set((home() / "path").string());
  EXPECT_EQ(
      ask("POST", "open-terminal"),
      R"(500 {"error":"no terminal program was found to open a window; install one that provides x-terminal-emulator"})");
}

TEST_F(TerminalsTest, OpenAsWindowsOfTheSystem) {
  const fakes::Variable display("DISPLAY", ":1");
  program("path/x-terminal-emulator",
          R"(shift; PATH=/usr/bin:/bin SHELL=/bin/pwd "$@" > "$HOME/new"; mv "$HOME/new" "$HOME/window")");
  for (const auto& [conversation, folder] :
       {std::pair("", bridge.folder() / "data/chat-cli"), std::pair("42", folderOf("42"))}) {
    auto reply = fakes::call(terminals.room(), "POST",
                             fmt::format("/code-agent/open-terminal?cli=codex&conversationId={}", conversation));
    EXPECT_EQ(reply.body, "{\"ok\":true}\n");
    while (!fs::exists(home() / "window")) ASSERT_TRUE(patience.sleep(1ms));
    EXPECT_EQ(files::read(home() / "window").value(), folder.string() + "\n");
    fs::remove(home() / "window");
  }
}

}  // namespace
}  // namespace pelora::agents
