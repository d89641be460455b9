#include <vector>

#include "agents/adapters/coding_agent.h"

namespace pelora::agents {
namespace {

constexpr auto thread = "0190c1a2-1111-7222-8333-444455556666";

struct Heard {
  std::string text, session, answer;
  std::vector<std::string> progress;
};

Heard hear(std::string_view agent, const std::vector<std::string>& lines) {
  Heard heard;
  auto output = codingAgent(agent).output();
  for (const auto& line : lines) {
    auto said = output->read(line);
    heard.text += said.text;
    heard.session += said.session;
    heard.answer += said.answer;
    if (!said.progress.empty()) heard.progress.push_back(said.progress);
  }
  return heard;
}

std::string piece(const std::string& kind, const std::string& text, const std::string& parent = "null") {
  return R"({"type":"stream_event","event":{"type":"content_block_delta","index":0,"delta":{"type":")" + kind +
         R"(","text":")" + text + R"("}},"session_id":"S","parent_tool_use_id":)" + parent + "}";
}

std::string whole(const std::string& text) {
  return R"({"type":"assistant","message":{"content":[{"type":"text","text":")" + text +
         R"("}]},"parent_tool_use_id":null,"session_id":"S"})";
}

TEST(AgentOutput, ShowsTheAnswerOfClaudeAsItComes) {
  auto heard = hear("claude", {"A warning", R"({"type":"system","subtype":"init","session_id":"S","tools":["Bash"]})",
                               R"({"type":"system","subtype":"status","status":"requesting","session_id":"S"})",
                               R"({"type":"system","subtype":"api_retry","attempt":2,"max_retries":4,"error":"x"})",
                               piece("thinking_delta", "hmm"), piece("text_delta", "I "), piece("text_delta", "look."),
                               whole("I look."), piece("text_delta", "a helper's words", R"("toolu_1")"),
                               R"({"type":"user","message":{"role":"user","content":"a tool's result"}})",
                               piece("text_delta", "Hel"), piece("text_delta", "lo"), whole("Hello"),
                               R"({"is_error":false,"type":"result","result":"Hello","session_id":"S"})"});
  EXPECT_EQ(heard.text, "A warning\nI look.\n\nHello");
  EXPECT_EQ(heard.session, "S");
  EXPECT_EQ(heard.progress.at(0), "The model service refuses or fails, trying again (2 of 4)...");

  EXPECT_EQ(hear("claude", {whole("Not logged in"), R"({"type":"result","result":"Not logged in"})"}).text,
            "Not logged in");
  EXPECT_EQ(hear("claude", {R"({"type":"result","result":"Hello"})"}).text, "Hello");
  EXPECT_EQ(hear("claude", {piece("text_delta", ""), piece("text_delta", "Hello"), whole("Hello"),
                            R"({"type":"result","result":"Hello"})"})
                .text,
            "Hello");
}

TEST(AgentOutput, GoesOnWithClaudesAnswerAfterItsConnectionBroke) {
  const auto half = piece("text_delta", "Half an "), begins = piece("text_delta", "Anew");
  const auto next = R"({"type":"stream_event","event":{"type":"content_block_start","index":0}})";
  const struct {
    std::vector<std::string> lines;
    std::string text;
  } cases[] = {
      {{half, whole("Half an answer")}, "Half an answer"},
      {{half, whole("Other words")}, "Half an \n\nOther words"},
      {{half, next, begins, whole("Anew")}, "Half an \n\nAnew"},
      {{half, whole("Half an "), next, whole("Half an ")}, "Half an "},  // it broke in the call of a tool behind it
  };
  for (const auto& [lines, text] : cases) EXPECT_EQ(hear("claude", lines).text, text);
}

TEST(AgentOutput, TellsWhatCodexIsDoing) {
  auto call = [](const std::string& tool) {
    return R"({"type":"item.started","item":{"type":"mcp_tool_call","server":"pelora","tool":")" + tool + R"("}})";
  };
  auto started = [](const std::string& id) { return R"({"type":"thread.started","thread_id":")" + id + R"("})"; };
  auto heard = hear(
      "codex", {started("--last"), started(thread), R"({"type":"turn.started"})", call("get_site_snapshot"),
                call("ask_user"), R"({"type":"item.started","item":{"type":"command_execution","command":"ls"}})",
                R"({"type":"item.completed","item":{"type":"error","message":"No such tier"}})",
                R"({"type":"item.completed","item":{"type":"agent_message","text":"One."}})",
                R"({"type":"item.completed","item":{"type":"agent_message","text":"Two."}})",
                R"({"type":"turn.completed"})", R"({"type":"turn.failed","error":{"message":"Too many requests"}})"});
  EXPECT_EQ(heard.text, "One.\n\nTwo.\n\nToo many requests");
  EXPECT_EQ(heard.answer, "Two.");
  EXPECT_EQ(heard.session, thread);
  EXPECT_EQ(heard.progress,
            (std::vector<std::string>{"Reviewing the request and current context...", "Saving a restore point...",
                                      "Using Pelora tools...", "Using local tools...", "Verifying the result..."}));
}

TEST(AgentOutput, TellsThatCodexCannotRunCommands) {
  auto ran = [](const std::string& said) {
    return R"({"type":"item.completed","item":{"type":"command_execution","aggregated_output":")" + said + R"("}})";
  };
  for (const auto& [first, next] : {std::pair("bwrap: No permissions\\n", "ls"), {"ls", "bwrap: No permissions"}}) {
    auto output = codingAgent("codex").output();
    output->read(ran(first));
    output->read(ran(next));
    bool isLocked = first != std::string("ls");
    EXPECT_EQ(output->brokenOff(), isLocked ? "Codex can't run commands here: bwrap: No permissions" : "");
  }
}

TEST(AgentOutput, KnowsWhenAnAnswerOfOpencodeHasNoEnd) {
  auto step = [](const std::string& reason) {
    return R"({"type":"step_finish","sessionID":"ses_1","part":{"type":"step-finish","reason":")" + reason + R"("}})";
  };
  auto text = [](const std::string& said) {
    return R"({"type":"text","sessionID":"ses_1","part":{"type":"text","text":")" + said + R"("}})";
  };
  auto output = codingAgent("opencode").output();
  std::string said;
  for (const auto& [line, isWhole] : {std::pair(text("I look."), true),
                                      {step("unknown"), false},
                                      {text("Half"), false},
                                      {step("length"), false},
                                      {text("Done"), false},
                                      {step("stop"), true}}) {
    said += output->read(line).text;
    EXPECT_EQ(output->brokenOff().empty(), isWhole) << line;
  }
  EXPECT_EQ(said, "I look.\n\nHalf\n\nDone");

  auto heard = hear("opencode", {R"({"type":"tool_use","part":{"type":"tool","tool":"bash","state":{"input":)"
                                 R"({"command":"npm test"}}}})",
                                 R"({"type":"error","error":{"name":"APIError","data":{"message":"No credit"}}})"});
  EXPECT_EQ(heard.progress, std::vector<std::string>{"run: npm test"});
  EXPECT_EQ(heard.text, "No credit");
}

}  // namespace
}  // namespace pelora::agents
