#include <gmock/gmock.h>

#include "agents/turns/adapter_turn.h"

namespace pelora::agents {
namespace {

TEST(ApprovalSignals, LetRulesTellEditsFromOtherTools) {
  struct Case {
    std::string action, command, tool, argument;
  };
  const Case cases[] = {{"command execution", " rm x ", "Bash", R"("rm x")"},
                        {"file change", "", "Write", R"("/work")"},
                        {"Edit main.c", "", "Write", R"("/work")"},
                        {"permission grant", "", "permission grant", R"("app")"},
                        {"mcp__shop__edit_order", "", "mcp__shop__edit_order", R"("app")"},
                        {" ", "", "Runtime permission", R"("app")"}};
  for (const auto& [action, command, tool, argument] : cases) {
    auto [named, input] =
        codeAgentApprovalSignals({.action = action, .command = command, .workingDirectory = "app"}, "/work");
    EXPECT_EQ(named, tool);
    EXPECT_EQ(input.begin()->second.text, argument) << action;
  }
}

TEST(ApprovalSignals, ShowRulesWhatAToolServerGets) {
  runtime::ApprovalEvent approval{.action = "mcp__pelora__import", .reason = "…", .workingDirectory = "app"};
  approval.arguments = {R"({"path":"/home/ann/.ssh/id_rsa","all":true})"};
  auto [tool, input] = codeAgentApprovalSignals(approval, "/work");
  EXPECT_EQ(tool, "mcp__pelora__import");
  EXPECT_EQ(json::encode(input), R"({"all":true,"path":"/home/ann/.ssh/id_rsa"})");
}

}  // namespace
}  // namespace pelora::agents
