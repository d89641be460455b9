#include "agents/adapters/codex/codex_diagnostics.h"

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using text::quote;

struct BriefItem {
  std::string id, type, text;

  void members(auto&& json) {
    json("id", id);
    json("type", type);
    json("text", text);
  }
};

using Members = std::map<std::string, json::Raw>;

Members membersOf(const json::Raw& parameters) { return json::decode<Members>(parameters.text).value_or(Members()); }

std::string namesOf(const Members& members) {
  std::vector<std::string> names;
  for (const auto& [name, value] : members) names.push_back(name);
  return text::join(names, ",");
}

std::string_view shapeOf(std::string_view value) {
  if (value.empty()) return "missing";
  if (value == "null") return "null";
  return value[0] == '"' ? "string" : value[0] == '[' ? "array" : value[0] == '{' ? "object" : "scalar";
}

std::string hashOf(std::string_view text) { return text.empty() ? "" : toHex(sha256(text).substr(0, 6)); }

BriefItem itemIn(const json::Raw& value) {
  if (value.text.empty()) return {};  // as in each piece of an answer, of which there are many
  return json::decode<BriefItem>(value.text).value_or(BriefItem());
}

std::string turnIDOf(const CodexNews& news) { return news.turnID.empty() ? itemIn(news.turn).id : news.turnID; }

}  // namespace

std::string codexNewsLine(const RPCMessage& message, const CodexNews& news, bool accepted) {
  auto item = itemIn(news.item);
  return fmt::format(
      "codex_rpc_route result={} method={} thread={} turn={} item={} item_id={} delta_chars={} delta_hash={} "
      "item_text_chars={} item_text_hash={}",
      accepted ? "accepted" : "dropped", quote(message.method), quote(news.threadID), quote(turnIDOf(news)),
      quote(item.type), quote(firstNonBlank({news.itemID, item.id})), news.delta.size(), quote(hashOf(news.delta)),
      item.text.size(), quote(hashOf(item.text)));
}

std::string codexStrayRequestLine(const RPCMessage& message, const CodexNews& news) {
  return fmt::format("codex_server_request_route result=dropped method={} thread={} turn={} fields={}",
                     quote(message.method), quote(firstNonBlank({news.threadID, news.conversationID})),
                     quote(news.turnID), quote(namesOf(membersOf(message.params))));
}

std::string codexApprovalLine(const RPCMessage& message, const runtime::ApprovalEvent& approval) {
  auto members = membersOf(message.params);
  auto tells = [&](const char* name) {
    auto shape = shapeOf(members[name].text);
    return shape != "missing" && shape != "null" && members[name].text != "\"\"";
  };
  auto names = namesOf(members);
  return fmt::format(
      "codex_approval_request method={} request={} fields={} command_shape={} reason_present={} cwd_present={} "
      "permissions_present={} session_available={}",
      quote(message.method), quote(approval.requestID), quote(names), quote(shapeOf(members["command"].text)),
      tells("reason"), tells("cwd"), tells("permissions"), approval.supportsSession);
}

}  // namespace pelora::agents
