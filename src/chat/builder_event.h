#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace pelora::chat {

// Something that an agent has changed or made with a builder tool, for those who watch its conversation.
struct BuilderEvent {
  std::string name;  // "site_updated"
  json::Raw data;
};

// One on its way from an agent's MCP server to the daemon.
struct BuilderMessage {
  std::string conversationID, nonce;
  BuilderEvent event;

  void members(auto&& json) {
    json("ConversationID", conversationID);
    json("Data", event.data);
    json("Event", event.name);
    json("Nonce", nonce);
  }
};

// What the result of a builder tool tells.
std::optional<BuilderEvent> builderEvent(const json::Value& result);

bool isBuilderEvent(std::string_view name);

// The result, as far as the event tells it, for the record of an AI turn.
std::string resultOf(const BuilderEvent& event);

}  // namespace pelora::chat
