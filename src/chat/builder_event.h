#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace pelora::chat {

// A change that an agent has made with a builder tool, for clients that follow its conversation.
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

// The change in the result of a builder tool; none when it has changed nothing.
std::optional<BuilderEvent> builderEvent(const json::Value& result);

bool isBuilderEvent(std::string_view name);

// The result of the tool, as far as the event has it, for the events of an AI turn.
std::string resultOf(const BuilderEvent& event);

}  // namespace pelora::chat
