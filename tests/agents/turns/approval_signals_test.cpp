#include <gmock/gmock.h>

#include "agents/turns/adapter_driver.h"

namespace pelora::agents {
namespace {

// What is made to be shown counts only when an adapter tells nothing else.
TEST(ApprovalSignals, AreThoseOfTheCallItself) {
  struct Case {
    std::string action, command;
    runtime::AskedCall call;
    std::string tool, input;
  };
  const Case cases[] = {
      {"command execution", "rm [redacted]", {"Bash", {{"command", {R"("rm x")"}}}}, "Bash", R"({"command":"rm x"})"},
      {"file change", "", {"Write", {{"paths", {R"(["a"])"}}}}, "Write", R"({"paths":["a"]})"},
      {"command execution", " rm x ", {}, "Bash", R"({"command":" rm x "})"},
      {"mcp__shop__edit_order", "", {}, "mcp__shop__edit_order", "{}"},
      {" ", "", {}, "Runtime permission", "{}"}};
  for (const auto& [action, command, call, tool, input] : cases) {
    auto signals = codeAgentApprovalSignals({.action = action, .command = command, .call = call});
    EXPECT_EQ(signals.first, tool);
    EXPECT_EQ(json::encode(signals.second), input) << action;
  }
}

TEST(ApprovalSignals, ShowRulesWhatAToolServerGets) {
  runtime::ApprovalEvent approval{.action = "mcp__pelora__import", .reason = "…", .workingDirectory = "app"};
  approval.call = {approval.action, {{"path", {R"("/home/ann/.ssh/id_rsa")"}}, {"all", {"true"}}}};
  auto [tool, input] = codeAgentApprovalSignals(approval);
  EXPECT_EQ(tool, "mcp__pelora__import");
  EXPECT_EQ(json::encode(input), R"({"all":true,"path":"/home/ann/.ssh/id_rsa"})");
}

}  // namespace
}  // namespace pelora::agents
