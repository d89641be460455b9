/*
 * Exercises the MCP message handling at three levels: dispatch called directly, the HTTP route,
 * once behind a listening server, and serveLines talking over pipes. The fixture fills one toolbox
 * with small tools, and a test adds more before its calls need them. A waiting tool and its three
 * queues let a test hold a call open, know that it has begun and learn how it ended. Tests that
 * cut a call short first wait for it to start, since otherwise there would be nothing to end.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

#include "base/queue.h"
#include "bridge/cloud.h"
#include "bridge/toolbox.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/patience.h"
#include "http/plain_client.h"
#include "http/server.h"
#include "mcp/methods.h"
#include "mcp/stdio_loop.h"

namespace pelora::mcp {
namespace {

// Reaches a tool only where addWaiting() ran first. It leaves out jsonrpc, which the decoder
// accepts.
constexpr auto callWait = R"({"id":1,"method":"tools/call","params":{"name":"wait"}})";

struct Echo {
  std::string text;
  void members(auto&& json) { json("text", text); }
};

class MCP : public testing::Test {
 protected:
  MCP() {
    auto echo = [](const Context&, const json::Raw& arguments) -> Result<json::Raw> {
      return textResult(TRY(readArguments<Echo>(arguments)).text);
    };
    add("echo", echo, true);
    add("broken", [](const Context&, const json::Raw&) -> Result<json::Raw> { return fail("no luck"); });
    // Doesn't go through add() because it has two more fields: needs points at the Config flag
    // that must be on, and refusal is what a caller reads while it is off. The flag starts off on
    // the test bridge, so tools/list leaves the tool out until a test switches it on.
    EXPECT_TRUE(toolbox.add({{.group = ToolGroup::writing,
                              .name = "write",
                              .description = "",
                              .inputSchema = {"{}"},
                              .run = [](const Context&, const json::Raw&) { return textResult("written"); },
                              .needs = &Config::writeEnabled,
                              .refusal = "write tools are disabled on this device"}}));
  }

  void add(std::string name, ToolRun run, bool onlyReads = false) {
    EXPECT_TRUE(toolbox.add({{.name = std::move(name),
                              .description = "",
                              .inputSchema = {"{}"},
                              .run = std::move(run),
                              .onlyReads = onlyReads}}));
  }

  // A tool that works until somebody ends it, or lets it finish.
  void addWaiting() {
    // The call leaves pop either with a value from mayFinish or, once its context ends, with none.
    // So ended receives true for a call allowed to finish and false for one cut short. The ints
    // mean nothing; only their arrival counts.
    add("wait", [this](const Context& context, const json::Raw&) -> Result<json::Raw> {
      started.offer(0);
      bool finished = mayFinish.pop(context).has_value();
      ended.offer(finished);
      return textResult(finished ? "done" : "given up");
    });
  }

  fakes::TestBridge bridge;
  Toolbox toolbox{*bridge};
  Queue<int> started{10}, mayFinish{10};
  Queue<bool> ended{10};
  const Context patience = fakes::patience();
};

TEST_F(MCP, AnswersEachMethodInItsForm) {
  const Prompt greeting{"greet", "Says hello", "Hello!"};
  // Both lambdas refer to greeting on this test's stack, so prompts may be asked for only until
  // the test returns.
  toolbox.add(PromptSource{
      .list = [&] { return std::vector{greeting}; },
      .find = [&](const Context&,
                  std::string_view name) { return name == greeting.name ? std::optional(greeting) : std::nullopt; }});
  // Each pair is a request and its exact reply. Ids come back as written, so 1.50 doesn't become
  // 1.5, and < is escaped while é stays. A failing, unknown or refused tool gives a result with
  // isError; bad params, an unknown prompt or an unknown method give an error with a code.
  // Position 8 counts from zero within {"name":5}, where the 5 stands.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"jsonrpc":"2.0","method":"notifications/initialized"})", ""},
      {R"({"jsonrpc":"2.0","id":"a b","method":"ping"})", R"({"jsonrpc":"2.0","id":"a b","result":{}})"},
      {R"({"id":1,"method":"tools/list"})",
       R"({"jsonrpc":"2.0","id":1,"result":{"tools":[{"name":"echo","description":"","inputSchema":{},"annotations":{"readOnlyHint":true}},{"name":"broken","description":"","inputSchema":{}}]}})"},
      {R"({"id":1.50,"method":"tools/call","params":{"name":"echo","arguments":{"text":"<é>"}}})",
       R"({"jsonrpc":"2.0","id":1.50,"result":{"content":[{"type":"text","text":"\u003cé\u003e"}]}})"},
      {R"({"id":2,"method":"tools/call","params":{"name":"broken"}})",
       R"({"jsonrpc":"2.0","id":2,"result":{"content":[{"type":"text","text":"no luck"}],"isError":true}})"},
      {R"({"id":3,"method":"tools/call","params":{"name":"none"}})",
       R"({"jsonrpc":"2.0","id":3,"result":{"content":[{"type":"text","text":"unknown tool: none"}],"isError":true}})"},
      {R"({"id":4,"method":"tools/call","params":{"name":"write"}})",
       R"({"jsonrpc":"2.0","id":4,"result":{"content":[{"type":"text","text":"write tools are disabled on this device"}],"isError":true}})"},
      {R"({"id":5,"method":"tools/call","params":{"name":5}})",
       R"({"jsonrpc":"2.0","id":5,"error":{"code":-32602,"message":"Invalid params: name: a text expected at position 8"}})"},
      {R"({"id":6,"method":"prompts/list"})",
       R"({"jsonrpc":"2.0","id":6,"result":{"prompts":[{"name":"greet","description":"Says hello"}]}})"},
      {R"({"id":6,"method":"prompts/get","params":{"name":"greet"}})",
       R"({"jsonrpc":"2.0","id":6,"result":{"description":"Says hello","messages":[{"role":"user","content":{"type":"text","text":"Hello!"}}]}})"},
      {R"({"id":6,"method":"prompts/get","params":{"name":"x"}})",
       R"({"jsonrpc":"2.0","id":6,"error":{"code":-32602,"message":"unknown prompt: \"x\""}})"},
      {R"({"id":6,"method":"Ping"})",
       R"({"jsonrpc":"2.0","id":6,"error":{"code":-32601,"message":"Method not found: Ping"}})"},
  };
  for (auto [text, expected] : cases) {
    // The * needs a text that decodes to a request, so malformed JSON is tried through the route
    // and the pipes instead.
    auto response = dispatch(Context(), toolbox, *json::decode<RPCRequest>(text));
    EXPECT_EQ(response ? json::encode(*response) : "", expected) << text;
  }
}

TEST_F(MCP, TheRouteAnswersMessagesAndTakesNotifications) {
  auto send = [&](std::string method, std::string body) {
    auto reply = fakes::call(room(toolbox), std::move(method), "/mcp/messages", std::move(body));
    return std::pair(reply.status, reply.body);
  };
  // The route ends its answer with a newline, which the encoded response alone doesn't have.
  EXPECT_EQ(send("POST", R"({"id":1,"method":"ping"})"),
            std::pair(200, std::string("{\"jsonrpc\":\"2.0\",\"id\":1,\"result\":{}}\n")));
  EXPECT_EQ(send("POST", R"({"method":"notifications/initialized"})"), std::pair(202, std::string()));
  EXPECT_EQ(send("GET", "").first, 405);
  EXPECT_EQ(send("POST", "{").first, 400);
}

// A call keeps the account it began with. The tool stores another one halfway through, yet
// signedIn() inside the same call still gives the earlier token; asked again after the call, it
// gives token-4.
TEST_F(MCP, WhatSomebodyAskedForIsDoneForThem) {
  add("create", [this](const Context&, const json::Raw&) -> Result<json::Raw> {
    fakes::need(bridge->configuration().update([](Config& config) {
      config.tenantID = 4;
      config.accessToken = "token-4";
    }));
    return textResult(fakes::need(signedIn(*bridge)).token);
  });
  constexpr auto call = R"({"id":1,"method":"tools/call","params":{"name":"create"}})";
  auto reply = fakes::call(room(toolbox), "POST", "/mcp/messages", call);
  // "token-4" doesn't contain "access-token", so the new account can't satisfy this search.
  EXPECT_NE(reply.body.find("access-token"), reply.body.npos) << reply.body;
  EXPECT_EQ(fakes::need(signedIn(*bridge)).token, "token-4");
}

TEST_F(MCP, ACallEndsWhenItsPageHangsUp) {
  addWaiting();
  http::RouteTable routes;
  for (const auto& route : room(toolbox).routes) ASSERT_TRUE(routes.add(route));
  http::Server server(http::guarded(routes));
  // Port 0 lets the system pick a free port, which the client then learns from server.port().
  ASSERT_TRUE(server.listen("127.0.0.1", 0));
  http::PlainClient page(server.port());
  page.send(fmt::format("POST /mcp/messages HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n{}",
                        std::string_view(callWait).size(), callWait));
  // Hanging up before this could end the connection before the tool runs, and ended would stay
  // empty.
  ASSERT_TRUE(started.pop(patience));
  page.hangUp();
  EXPECT_EQ(ended.pop(patience), false);
}

// Both ends of a conversation over pipes, as an agent would have it.
class Conversation {
 public:
  // The input pipe carries lines to the server and the output pipe brings replies back; each side
  // keeps one end of both. The thread refers to bridge and toolbox, so they must outlive this
  // object, as the fixture's members do.
  Conversation(Bridge& bridge, const Toolbox& toolbox) {
    int input[2], output[2];
    if (::pipe2(input, O_CLOEXEC) != 0 || ::pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("no pipes");
    toServer_ = Descriptor(input[1]);
    fromServer_ = Descriptor(output[0]);
    // The server's two ends travel as plain numbers and get their owners inside the thread. The
    // writing end goes to serveLines, so hear() meets the end of the stream once the loop is over.
    server_ = std::thread([&bridge, &toolbox, reading = input[0], writing = output[1]] {
      Descriptor owned(reading);
      serveLines(bridge, toolbox, reading, Descriptor(writing));
    });
  }
  // Closing the input comes first because the loop may be waiting for another line, and join()
  // would then wait with it. The join can't be left out: destroying a thread that is still
  // joinable terminates the process.
  ~Conversation() {
    hangUp();
    server_.join();
  }

  // An empty end leaves the line unfinished. A failed ASSERT_TRUE returns only from say(), so the
  // test itself goes on.
  void say(std::string line, std::string_view end = "\n") {
    ASSERT_TRUE(files::writeAll(toServer_.number(), line.append(end)));
  }
  // Runs a second time from the destructor when a test has already hung up.
  void hangUp() { toServer_.close(); }
  void stopReading() { fromServer_.close(); }
  // Returns what a single read finds, up to 1 MiB, without collecting the rest, so a line that
  // arrives in pieces shows up cut off. A failed read gives -1, which max() turns into an empty
  // string.
  std::string hearAtOnce() {
    std::string line(1 << 20, '\0');
    (void)fakes::patience().waitReadable(fromServer_.number());
    line.resize(std::size_t(std::max<ssize_t>(0, ::read(fromServer_.number(), line.data(), line.size()))));
    return line;
  }
  std::string hear() {
    std::string line;
    // Reading byte by byte leaves the following line in the pipe for the next call. End of stream
    // stops the loop too, so an empty result after the last reply means that the server closed its
    // end.
    for (char c; ::read(fromServer_.number(), &c, 1) == 1 && c != '\n';) line += c;
    return line;
  }

 private:
  Descriptor toServer_, fromServer_;
  std::thread server_;
};

TEST_F(MCP, APingIsNotStuckBehindAToolThatWaits) {
  addWaiting();
  Conversation agent(*bridge, toolbox);
  agent.say(callWait);
  // Sends a blank line and then a lone brace. The blank one gets no reply, and the brace fails at
  // position 1, just past its only character. Its id is null because none could be read.
  agent.say("\n{");
  EXPECT_EQ(
      agent.hear(),
      R"({"jsonrpc":"2.0","id":null,"error":{"code":-32700,"message":"Parse error: unexpected end at position 1"}})");
  agent.say(R"({"id":2,"method":"ping"})");
  EXPECT_EQ(agent.hear(), R"({"jsonrpc":"2.0","id":2,"result":{}})");
  agent.hangUp();  // as in `printf … | pelora-bridge`
  // The input is closed by now, yet the call is still allowed to finish and its reply must arrive
  // before the stream ends. The queue keeps the permission, so it doesn't matter whether the tool
  // is already waiting.
  mayFinish.offer(0);
  EXPECT_EQ(agent.hear(), R"({"jsonrpc":"2.0","id":1,"result":{"content":[{"type":"text","text":"done"}]}})");
  EXPECT_EQ(agent.hear(), "");
}

TEST_F(MCP, AnAgentHearsOnlyWhatIsForItsModel) {
  constexpr auto result = R"({"content":[{"type":"text","text":"Proposed."}],)"
                          R"("structuredContent":{"document":"…"},"_meta":{"document":"…"}})";
  add("propose", [&](const Context&, const json::Raw&) -> Result<json::Raw> { return json::Raw{result}; });
  Queue<std::string> seen(1);
  // The hook gets the full result, while the agent's copy has lost structuredContent and _meta. It
  // must run before the reply is written, since the test looks into seen right after hearing it.
  toolbox.afterCall([&](const Context&, std::string_view, const json::Raw& result) -> Result<> {
    seen.offer(result.text);
    return {};
  });
  Conversation agent(*bridge, toolbox);
  agent.say(R"({"id":1,"method":"tools/call","params":{"name":"propose"}})");
  EXPECT_EQ(agent.hear(), R"({"jsonrpc":"2.0","id":1,"result":{"content":[{"type":"text","text":"Proposed."}]}})");
  EXPECT_NE(seen.poll().value().find(R"("_meta":{"document":"…"})"), std::string::npos);
}

TEST_F(MCP, ACallThatThrowsIsAnswered) {
  // An exception becomes a protocol error, unlike a returned failure, which becomes a result with
  // isError.
  add("throw", [](const Context&, const json::Raw&) -> Result<json::Raw> { throw std::bad_alloc(); });
  Conversation agent(*bridge, toolbox);
  agent.say(R"({"id":1,"method":"tools/call","params":{"name":"throw"}})");
  EXPECT_EQ(agent.hear(), R"({"jsonrpc":"2.0","id":1,"error":{"code":-32603,"message":"internal error"}})");
}

TEST_F(MCP, ACancelledCallEndsWithoutAReply) {
  addWaiting();
  Conversation agent(*bridge, toolbox);
  for (auto id : {"7", "\"a b\""}) {
    // The id goes in as raw JSON, so the string form keeps its quotes here and in requestId below.
    // Doubled braces are fmt's way to write single ones.
    agent.say(fmt::format(R"({{"id":{},"method":"tools/call","params":{{"name":"wait"}}}})", id));
    ASSERT_TRUE(started.pop(patience));
    agent.say(R"({"method":"notifications/cancelled","params":{"requestId":"another"}})");
    agent.say(fmt::format(R"({{"method":"notifications/cancelled","params":{{"requestId":{}}}}})", id));
    EXPECT_EQ(ended.pop(patience), false);
  }
  agent.hangUp();
  // The stream ends without a line, so neither the cancelled calls nor the notifications,
  // including the one for an unknown id, were answered.
  EXPECT_EQ(agent.hear(), "");
}

TEST_F(MCP, CallsEndWithTheClient) {
  addWaiting();
  Conversation agent(*bridge, toolbox);
  agent.say(callWait);
  ASSERT_TRUE(started.pop(patience));
  // With the only reading end closed, no reply could be delivered any more, and that alone must
  // end the call; the input stays open.
  agent.stopReading();
  EXPECT_EQ(ended.pop(patience), false);
}

// Some agents lose what they have read of a line when the rest isn't there yet.
TEST_F(MCP, AnAgentGetsEachLineAtOnce) {
  // 262144 characters, four times the 64 KiB that a Linux pipe holds by default, so the whole line
  // can't be waiting in a pipe of that size.
  const std::string text(1 << 18, 'x');
  add("long", [&](const Context&, const json::Raw&) { return textResult(text); });
  Conversation agent(*bridge, toolbox);
  agent.say(R"({"id":1,"method":"tools/call","params":{"name":"long"}})");
  EXPECT_TRUE(agent.hearAtOnce().ends_with("}\n"));
}

TEST_F(MCP, AClientThatReadsNothingDoesNotHoldUpTheEnd) {
  add("long", [](const Context&, const json::Raw&) { return textResult(std::string(1 << 18, 'x')); });
  Conversation agent(*bridge, toolbox);
  for (int i = 0; i < 3; ++i) agent.say(R"({"id":1,"method":"tools/call","params":{"name":"long"}})");
  EXPECT_GT(agent.hear().size(), 1u << 18);
  // Two replies of more than 256 KiB each are still unread. Cancelling must free a loop stuck in
  // writing them, or the join in the destructor would never return.
  bridge->context().cancel();
}

TEST_F(MCP, WhatIsSwitchedOnMeanwhileCounts) {
  Conversation agent(*bridge, toolbox);
  auto ask = [&] { agent.say(R"({"id":4,"method":"tools/call","params":{"name":"write"}})"); };
  agent.say(R"({"id":3,"method":"tools/list"})");
  EXPECT_EQ(agent.hear().find("write"), std::string::npos);
  ask();
  EXPECT_NE(agent.hear().find("write tools are disabled"), std::string::npos);

  // A second Configuration on the same file stands for another process. The running loop has to
  // notice the change by itself and announce it, after which the same call succeeds without a
  // restart.
  auto others = Configuration::load(bridge->configuration().file()).value();  // of the daemon, say
  ASSERT_TRUE(others->update([](Config& config) { config.writeEnabled = true; }));
  EXPECT_EQ(agent.hear(), R"({"jsonrpc":"2.0","method":"notifications/tools/list_changed"})");
  ask();
  EXPECT_NE(agent.hear().find("written"), std::string::npos);
}

TEST_F(MCP, AnAgentThatKnowsTheToolsLearnsOfLaterOnes) {
  Conversation agent(*bridge, toolbox);
  // Taken before the request, so the second checked below covers the list's reply as well.
  // listChanged() is called right after that reply, which means the loop has to hold the notice
  // back.
  const auto asked = Clock::now();
  agent.say(R"({"id":1,"method":"tools/list"})");
  EXPECT_NE(agent.hear().find("echo"), std::string::npos);
  toolbox.listChanged();
  EXPECT_EQ(agent.hear(), R"({"jsonrpc":"2.0","method":"notifications/tools/list_changed"})");
  EXPECT_GT(Clock::now() - asked, 1s) << "Claude doesn't listen yet";
}

TEST_F(MCP, TheLoopEndsWithTheProcess) {
  Conversation agent(*bridge, toolbox);
  // Without a newline this isn't a message yet. Cancelling must end the loop although the input is
  // still open, and the fragment gets no parse error.
  agent.say(R"({"id":1,"met)", "");
  bridge->context().cancel();
  EXPECT_EQ(agent.hear(), "");
}

}  // namespace
}  // namespace pelora::mcp
