#include "agents/chat/chat_prompt.h"

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "chat/builder_context.h"
#include "chat/installed_skills.h"
#include "chat/system_prompt.h"
#include "wiki/wiki.h"

namespace pelora::agents {

namespace {

constexpr std::string_view groundingHeader = "Relevant wiki context retrieved from Pelora before this CLI turn:\n\n";
constexpr std::string_view groundingFooter =
    "\n\nFor recent/latest/last document questions, use the first item in the most-recently updated documents list "
    "unless the user asks for a different scope.";
constexpr std::string_view resumePreamble =
    "Continue with the existing Pelora context from this session. Reuse the known site and page, follow the bounded "
    "tool sequence below, and stop after one verification.\n\n";
constexpr std::string_view newContext = "Each \"Context:\" given before is out of date.\n\n";

std::string renderCLIChatGrounding(wiki::Wiki& wiki, const Context& context, std::string_view question) {
  if (text::isBlank(question)) return {};
  auto grounding = chat::buildGroundingFloor(wiki, context, question, false);
  if (grounding.text.empty()) return {};
  return fmt::format("{}{}{}", groundingHeader, grounding.text, groundingFooter);
}

// Skills that are in every conversation.
struct AlwaysOn {
  std::size_t bytes = 0;
  std::vector<std::string> names = {};

  void add(const chat::Skill& skill) {
    bytes += skill.body.size();
    names.push_back(text::quote(skill.displayName()));
  }
  std::string text(std::string_view kind) const {
    return fmt::format("{0}_count={1} {0}_body_bytes={2} {0}_names=[{3}]", kind, names.size(), bytes,
                       fmt::join(names, " "));
  }
};

CLIChatPrompt renderCLIChatPromptWithDiagnostics(wiki::Wiki& wiki, const Context& context,
                                                 const std::vector<AgentChatMessage>& messages, bool disableGrounding) {
  CLIChatPrompt prompt;
  auto& numbers = prompt.diagnostics;
  numbers.messageCount = messages.size();
  std::string transcript;
  std::string_view question;
  auto add = [&](std::string_view speaker, std::string_view content, std::size_t& bytes) {
    transcript += fmt::format("{}: {}\n\n", speaker, content);
    bytes += content.size();
  };
  for (const auto& message : messages) {
    auto content = text::trim(message.content);
    if (content.empty()) continue;
    ++numbers.includedMessages;
    auto role = text::lower(text::trim(message.role));
    if (role == "system") {
      add("Context", content, numbers.systemBytes);
    } else if (role == "assistant") {
      add("Assistant", content, numbers.assistantBytes);
    } else {
      add("User", content, numbers.userBytes);
      question = content;
    }
  }

  auto identity = chat::resolveLocalChatBase(wiki.bridge(), context);
  numbers.identityBytes = identity.size();
  numbers.transcriptBytes = transcript.size();
  prompt.text = identity + "\n\n";
  if (!transcript.empty()) {
    auto grounding = disableGrounding ? std::string() : renderCLIChatGrounding(wiki, context, question);
    numbers.groundingBytes = grounding.size();
    if (!grounding.empty()) prompt.text += grounding + "\n\n";
    prompt.text += "Conversation so far:\n\n" + transcript;
  }
  prompt.text += "Respond to the most recent user message above.\n";
  return prompt;
}

std::string cliChatResumePrompt(const AgentChatRequest& request, bool knowsContext) {
  auto question = latestCLIChatUserMessage(request.messages);
  auto instruction = chat::builderInstruction(request.scope);
  std::string first;
  if (!knowsContext) first = fmt::format("{}{}", newContext, contextIn(request.messages));
  if (!instruction.empty()) first += fmt::format("{}{}\n\n", resumePreamble, instruction);
  return first.empty() ? std::string(question) : fmt::format("{}User request:\n{}", first, question);
}

}  // namespace

CLIChatPrompt promptFor(wiki::Wiki& wiki, const Context& context, const AgentChatRequest& request, Known known) {
  bool resumed = known != Known::nothing;
  bool ungrounded = resumed || request.disableGrounding;  // an agent with a session has had it
  auto prompt = renderCLIChatPromptWithDiagnostics(wiki, context, request.messages, ungrounded);
  auto instruction = chat::builderInstruction(request.scope);
  if (resumed) {
    prompt.text = cliChatResumePrompt(request, known == Known::context);
  } else if (!instruction.empty()) {
    prompt.text = fmt::format("{}\n\n{}", instruction, prompt.text);
  }
  prompt.diagnostics.promptBytes = prompt.text.size();
  prompt.diagnostics.promptSHA256 = toHex(sha256(prompt.text));
  return prompt;
}

std::string formatCLIChatPromptDiagnostics(std::string_view cli, std::string_view conversationID,
                                           const CLIChatPromptDiagnostics& diagnostics, chat::Skills& skills) {
  auto& bridge = skills.bridge();
  auto installed = chat::installedSkills(bridge.context(), accountOf(*bridge.config()));
  AlwaysOn total, byTools, byAgent;
  for (const auto& [key, skill] : skills.all()) {
    if (!skill->alwaysOn()) continue;
    total.add(*skill);
    (chat::isInstalled(*skill, installed) ? byAgent : byTools).add(*skill);
  }
  const auto& d = diagnostics;
  return fmt::format(
      "cli={} conversation={} transport=stdin prompt_bytes={} prompt_sha256={} messages={} included={} user_bytes={} "
      "assistant_bytes={} system_bytes={} identity_bytes={} grounding_bytes={} transcript_bytes={} {} {} {} "
      "skills_in_process_prompt={}",
      cli, conversationID, d.promptBytes, d.promptSHA256, d.messageCount, d.includedMessages, d.userBytes,
      d.assistantBytes, d.systemBytes, d.identityBytes, d.groundingBytes, d.transcriptBytes,
      total.text("always_on_total"), byTools.text("mcp_always_on"), byAgent.text("cli_managed_always_on"),
      !total.names.empty());
}

}  // namespace pelora::agents
