#include "chat/system_prompt.h"

#include "base/text.h"
#include "chat/agent_instructions.h"
#include "chat/skill_prompts.h"
#include "wiki/wiki.h"

namespace pelora::chat {

namespace {

constexpr std::string_view builtInBase =
    "You are Pelora, an AI assistant built into the user's personal and shared wiki. The wiki is the source of truth "
    "for the user's work, projects, decisions and notes. Ground your answers in its content and cite the documents "
    "you rely on as inline Markdown links: [Document Title](/documents/{ID}). When the wiki does not hold the answer, "
    "say so plainly instead of guessing, and offer to help find the right document. Never tell the user that you have "
    "no access to their files or documents: you are part of Pelora and are given their wiki content whenever it is "
    "relevant. Be concise and direct, and format answers in Markdown.";

// As far as a message is of interest here.
struct PeekedMessage {
  std::string role;
  json::Raw content;

  void members(auto&& json) {
    json("role", role);
    json("content", content);
  }

  // Empty when it isn't a text.
  std::string text() const {
    return content.text.starts_with('"') ? json::decode<std::string>(content.text).value_or("") : "";
  }
};

PeekedMessage peek(const json::Raw& message) {
  if (!message.text.starts_with('{')) return {};
  return json::decode<PeekedMessage>(message.text).value_or(PeekedMessage());
}

// The UTF-16 unit that is escaped there; 0 for anything else.
unsigned escapedUnit(std::string_view json, std::size_t place) {
  unsigned unit = 0;
  if (place + 6 > json.size() || json.substr(place, 2) != "\\u") return unit;
  std::from_chars(json.data() + place + 2, json.data() + place + 6, unit, 16);
  return unit;
}

// Replaces halves of characters, which clients leave when they cut a text within an emoji: the model's server would
// refuse the whole conversation from then on.
json::Raw withoutHalfCharacters(const json::Raw& message) {
  auto json = text::repair(message.text);
  for (auto place = json.find('\\'); place != json.npos; place = json.find('\\', place)) {
    auto half = escapedUnit(json, place) >> 10, next = escapedUnit(json, place + 6) >> 10;
    constexpr unsigned first = 0xD800 >> 10, second = 0xDC00 >> 10;
    bool whole = half == first && next == second;
    if (!whole && (half == first || half == second)) json.replace(place, 6, "\\ufffd");
    place += whole ? 12 : 2;
  }
  return {std::move(json)};
}

}  // namespace

std::string resolveLocalChatBase(Bridge& bridge, const Context& context) {
  auto body = wiki::systemPromptOf(bridge.database(), context, accountOf(*bridge.config()));
  return body && !text::isBlank(*body) ? *body : std::string(builtInBase);
}

std::string localInstructions(Skills& skills, const Context& context) {
  auto text = resolveLocalChatBase(skills.bridge(), context);
  auto always = alwaysOnText(skills);
  return always.empty() ? text : text + "\n\n" + always;
}

AssembledMessages assembleMessages(wiki::Wiki& wiki, Skills& skills, const Context& context, const Messages& messages,
                                   const PromptOptions& options) {
  auto prompt = localInstructions(skills, context);
  if (options.useTools) prompt.append("\n\n").append(wikiToolInstruction);
  Messages others;
  std::string question, before;  // the user's last message, and those before it
  std::size_t place = 0;
  for (const auto& message : messages) {
    auto peeked = peek(message);
    if (peeked.role == "user") {
      before = question + ' ' + before;
      question = text::trimmed(peeked.text());
      place = others.size();
    }
    if (peeked.role != "system") {
      others.push_back(withoutHalfCharacters(message));
    } else if (auto text = peeked.text(); !text::isBlank(text)) {
      prompt += "\n\n" + text;
    }
  }

  Grounding grounding;
  if (!options.disableGrounding) {
    grounding = buildGroundingFloor(wiki, context, question, options.useTools, options.contextSize, before);
  }
  if (!grounding.text.empty() && question.empty()) {  // a picture, perhaps
    prompt += "\n\n" + grounding.text;
  } else if (!grounding.text.empty()) {
    others[place].text = json::encode(
        ChatMessage{.role = "user", .content = fmt::format("{}{}{}", grounding.text, questionHeading, question)});
  }
  AssembledMessages assembled{{}, std::move(grounding.sources)};
  add(assembled.messages, {.role = "system", .content = std::move(prompt)});
  std::move(others.begin(), others.end(), std::back_inserter(assembled.messages));
  return assembled;
}

}  // namespace pelora::chat
