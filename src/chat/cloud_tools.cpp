#include "chat/cloud_tools.h"

#include "base/json_object.h"
#include "base/product_settings.h"
#include "chat/builder_cloud.h"
#include "wiki/sync.h"

namespace pelora::chat {

namespace {

Result<std::vector<json::Raw>> syncedCLITools(Bridge& bridge, const Context& context, const Account& account) {
  auto list = TRY(wiki::commandLineToolsOf(bridge.database(), context, account));
  if (text::isBlank(list)) return {};
  return json::decode<std::vector<json::Raw>>(list);
}

Result<json::Raw> proxyCloudTool(const Context& context, const CloudSession& session, std::string_view name,
                                 const json::Raw& arguments) {
  auto tool = "cloud tool " + text::quote(name);
  auto call = json::encode(json::object("name", name, "arguments", arguments));
  auto request = session.post(product::cloud::toolCalls, std::move(call), 60s);
  auto reply = TRY_IN(tool, orMayBeDone(session.fetch(context, request)));
  if (!reply.succeeded()) {
    return fail("{} failed: {}", tool, reply.status < 500 ? refusalText(reply) : fmt::format("HTTP {}", reply.status));
  }
  auto result = json::decode<json::Raw>(reply.body);
  if (!result || !result->text.starts_with('{')) return fail("{}: bad response", tool);
  return result;
}

}  // namespace

ToolSource cloudTools(Bridge& bridge) {
  auto list = [&](const Context& context) { return syncedCLITools(bridge, context, accountOf(*bridge.config())); };
  auto run = [&](const Context& context, std::string_view name,
                 const json::Raw& arguments) -> std::optional<Result<json::Raw>> {
    auto session = signedIn(bridge);
    auto account = session ? session->account : accountOf(*bridge.config());
    auto tools = syncedCLITools(bridge, context, account).value_or(std::vector<json::Raw>());
    auto isMeant = [&](const auto& tool) { return toolNameOf(tool) == name; };
    if (std::none_of(tools.begin(), tools.end(), isMeant)) return {};
    if (!session) return fail("cloud tools need an authenticated session");
    return proxyCloudTool(context, *session, name, arguments);
  };
  return {.group = ToolGroup::synced, .list = list, .run = run};
}

void watchCloudTools(Toolbox& toolbox, Bridge& bridge, const Context& context, Duration pause) {
  std::optional<std::string> known;
  do {
    auto now = wiki::commandLineToolsOf(bridge.database(), context, accountOf(*bridge.config()));
    if (!now || *now == known) continue;
    if (known) toolbox.listChanged();
    known = std::move(*now);
  } while (context.sleep(pause));
}

}  // namespace pelora::chat
