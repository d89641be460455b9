#include "agents/adapters/codex/codex_diagnostics.h"

#include "base/crypto.h"
#include "base/json_at.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using text::quote;

using Members = std::map<std::string, json::Raw>;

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

}  // namespace

std::string codexNewsLine(const RPCMessage& message, const CodexNews& news, bool accepted) {
  auto item = [&](auto member) { return json::at(news.item.text, member); };
  auto text = item("text");
  return fmt::format(
      "codex_rpc_route result={} method={} thread={} turn={} item={} item_id={} delta_chars={} delta_hash={} "
      "item_text_chars={} item_text_hash={}",
      accepted ? "accepted" : "dropped", quote(message.method), quote(news.threadID), quote(news.idOfTurn()),
      quote(item("type")), quote(firstNonBlank({news.itemID, item("id")})), news.delta.size(),
      quote(hashOf(news.delta)), text.size(), quote(hashOf(text)));
}

std::string codexStrayRequestLine(const RPCMessage& message, const CodexNews& news) {
  return fmt::format("codex_server_request_route result=dropped method={} thread={} turn={} fields={}",
                     quote(message.method), quote(firstNonBlank({news.threadID, news.conversationID})),
                     quote(news.turnID), quote(namesOf(json::at<Members>(message.params.text))));
}

std::string codexApprovalLine(const RPCMessage& message, const runtime::ApprovalEvent& approval) {
  auto members = json::at<Members>(message.params.text);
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
