#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

#include "bridge/toolbox.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "mcp/methods.h"
#include "mcp/stdio_loop.h"

namespace pelora::mcp {
namespace {

class MCP : public testing::Test {
 protected:
  MCP() {
    add("echo", ToolGroup::wiki,
        [](const Context&, const json::Value& arguments) { return textResult(textArg(arguments, "text")); });
    add("broken", ToolGroup::wiki,
        [](const Context&, const json::Value&) -> Result<json::Value> { return fail("no luck"); });
    add(
        "write", ToolGroup::writing, [](const Context&, const json::Value&) { return textResult("written"); },
        &Config::writeEnabled);
  }

  void add(std::string name, ToolGroup group,
           std::function<Result<json::Value>(const Context&, const json::Value&)> run, bool Config::*needs = nullptr) {
    ASSERT_TRUE(toolbox.add({{.group = group,
                              .name = std::move(name),
                              .description = "",
                              .inputSchema = {"{}"},
                              .run = std::move(run),
                              .needs = needs,
                              .refusal = "write tools are disabled on this device"}}));
  }

  fakes::TestBridge bridge;
  Toolbox toolbox{*bridge};
};

TEST_F(MCP, AnswersEachMethodInItsForm) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"jsonrpc":"2.0","method":"notifications/initialized"})", ""},
      {R"({"jsonrpc":"2.0","id":"a b","method":"ping"})", R"({"jsonrpc":"2.0","id":"a b","result":{}})"},
      {R"({"id":1,"method":"tools/list"})",
       R"({"jsonrpc":"2.0","id":1,"result":{"tools":[{"name":"echo","description":"","inputSchema":{}},{"name":"broken","description":"","inputSchema":{}}]}})"},
      {R"({"id":1.50,"method":"tools/call","params":{"name":"echo","arguments":{"text":"<é>"}}})",
       R"({"jsonrpc":"2.0","id":1.50,"result":{"content":[{"text":"\u003cé\u003e","type":"text"}]}})"},
      {R"({"id":2,"method":"tools/call","params":{"name":"broken"}})",
       R"({"jsonrpc":"2.0","id":2,"result":{"content":[{"text":"no luck","type":"text"}],"isError":true}})"},
      {R"({"id":3,"method":"tools/call","params":{"name":"none"}})",
       R"({"jsonrpc":"2.0","id":3,"result":{"content":[{"text":"unknown tool: none","type":"text"}],"isError":true}})"},
      {R"({"id":4,"method":"tools/call","params":{"name":"write"}})",
       R"({"jsonrpc":"2.0","id":4,"result":{"content":[{"text":"write tools are disabled on this device","type":"text"}],"isError":true}})"},
      {R"({"id":5,"method":"tools/call","params":{"name":5}})",
       R"({"jsonrpc":"2.0","id":5,"error":{"code":-32602,"message":"Invalid params: name: a text expected at position 8"}})"},
      {R"({"id":6,"method":"Ping"})",
       R"({"jsonrpc":"2.0","id":6,"error":{"code":-32601,"message":"Method not found: Ping"}})"},
  };
  for (auto [text, expected] : cases) {
    auto response = dispatch(Context(), toolbox, *json::decode<RPCRequest>(text));
    EXPECT_EQ(response ? json::encode(*response) : "", expected) << text;
  }
}

TEST_F(MCP, TheRouteAnswersMessagesAndTakesNotifications) {
  auto send = [&](std::string method, std::string body) {
    auto reply = fakes::call(room(toolbox), std::move(method), "/mcp/messages", std::move(body));
    return std::pair(reply.status, reply.body);
  };
  EXPECT_EQ(send("POST", R"({"id":1,"method":"ping"})"),
            std::pair(200, std::string("{\"jsonrpc\":\"2.0\",\"id\":1,\"result\":{}}\n")));
  EXPECT_EQ(send("POST", R"({"method":"notifications/initialized"})"), std::pair(202, std::string()));
  EXPECT_EQ(send("GET", "").first, 405);
  EXPECT_EQ(send("POST", "{").first, 400);
}

// Both ends of a conversation over pipes, as an agent would have it.
class Conversation {
 public:
  Conversation(Bridge& bridge, const Toolbox& toolbox) {
    int input[2], output[2];
    if (::pipe2(input, O_CLOEXEC) != 0 || ::pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("no pipes");
    toServer_ = Descriptor(input[1]);
    fromServer_ = Descriptor(output[0]);
    server_ = std::thread([&bridge, &toolbox, reading = input[0], writing = output[1]] {
      Descriptor owned(reading);
      serveLines(bridge, toolbox, reading, Descriptor(writing));
    });
  }
  ~Conversation() {
    hangUp();
    server_.join();
  }

  void say(std::string_view text) { ASSERT_TRUE(files::writeAll(toServer_.number(), text)); }
  void hangUp() { toServer_.close(); }
  std::string hear() {
    std::string line;
    for (char c; ::read(fromServer_.number(), &c, 1) == 1 && c != '\n';) line += c;
    return line;
  }

 private:
  Descriptor toServer_, fromServer_;
  std::thread server_;
};

TEST_F(MCP, APingIsNotStuckBehindAToolThatWaits) {
  Context answered;
  add("wait", ToolGroup::wiki, [&](const Context& context, const json::Value&) -> Result<json::Value> {
    Waiter waiter(context);
    auto watch = answered.onCancel([&] { waiter.wake(); });
    waiter.wait();
    return textResult(answered.ended() ? "done" : "given up");
  });
  Conversation agent(*bridge, toolbox);
  agent.say(R"({"id":1,"method":"tools/call","params":{"name":"wait"}})"
            "\n\n{\n"
            R"({"id":2,"method":"ping"})"
            "\n");
  EXPECT_EQ(
      agent.hear(),
      R"({"jsonrpc":"2.0","id":null,"error":{"code":-32700,"message":"Parse error: unexpected end at position 1"}})");
  EXPECT_EQ(agent.hear(), R"({"jsonrpc":"2.0","id":2,"result":{}})");
  agent.hangUp();
  answered.cancel();
  EXPECT_EQ(agent.hear(), R"({"jsonrpc":"2.0","id":1,"result":{"content":[{"text":"done","type":"text"}]}})");
  EXPECT_EQ(agent.hear(), "");
}

TEST_F(MCP, TheLoopEndsWithTheProcess) {
  Conversation agent(*bridge, toolbox);
  agent.say(R"({"id":1,"met)");
  bridge->context().cancel();
  EXPECT_EQ(agent.hear(), "");
}

}  // namespace
}  // namespace pelora::mcp
