#include "base/json_object.h"
#include "base/json_value.h"
#include "base/product_settings.h"
#include "bridge/daemon_calls.h"
#include "bridge/diagnostic_text.h"
#include "chat/builder_cloud.h"
#include "chat/builder_context.h"
#include "chat/builder_tools.h"

// BuilderTools in an agent's MCP server.
namespace pelora::chat {

namespace {

struct ToolList {
  json::Raw tools = {"[]"};
  void members(auto&& json) { json("Tools", tools); }
};

struct CallReply {
  json::Value result;
  void members(auto&& json) { json("Result", result); }
};

std::string localBuilderCatalogPath(const ToolContext& builder) {
  const auto& scope = builder.scope;
  auto path =
      fmt::format("{}?conversationId={}", product::cloud::builderToolList, http::percentEncode(builder.conversationID));
  if (scope.designSystemID != 0) path += fmt::format("&designSystemId={}", scope.designSystemID);
  path += "&feature=" + scope.feature;
  if (scope.siteID != 0) path += fmt::format("&siteId={}", scope.siteID);
  return path;
}

Result<std::string> fetchLocalBuilderTools(Bridge& bridge, const Context& context) {
  auto builder = localBuilderContextFromEnv();
  if (!builder) return "[]";
  auto reply = TRY(localBuilderRequest(bridge, context, "GET", localBuilderCatalogPath(*builder)));
  if (reply.status != 200) return fail("local tool catalog failed (HTTP {})", reply.status);
  auto list = TRY(json::decode<ToolList>(reply.body)).tools.text;
  TRY(json::decode<std::vector<json::Raw>>(list));
  return list;
}

std::vector<json::Raw> toolsIn(const std::optional<std::string>& catalogue) {
  return json::decode<std::vector<json::Raw>>(catalogue.value_or("[]")).value_or(std::vector<json::Raw>());
}

bool isIn(const std::optional<std::string>& catalogue, std::string_view name) {
  auto tools = toolsIn(catalogue);
  return std::any_of(tools.begin(), tools.end(), [&](const auto& tool) { return toolNameOf(tool) == name; });
}

Result<json::Value> call(Bridge& bridge, const Context& context, const ToolContext& builder, std::string_view name,
                         const json::Raw& arguments) {
  const auto& scope = builder.scope;
  auto call =
      json::encode(json::object("Arguments", arguments, "ConversationID", parseLocalToolID(builder.conversationID),
                                "DesignSystemID", scope.designSystemID, "Feature", scope.feature, "Name", name,
                                "SiteID", scope.siteID, "VisualReferenceFileIDs", scope.visualReferenceFileIDs));
  auto reply = TRY(localBuilderRequest(bridge, context, "POST", product::cloud::builderToolCalls, call));
  if (reply.status != 200) return fail(bridgeAPIProblemError("local tool invocation", reply));
  return TRY(json::decode<CallReply>(reply.body)).result;
}

// Reports a change to the daemon; also when the agent has given up the call, as it is made all the same.
void maybeSurfaceBuilderResult(Bridge& bridge, const ToolContext& builder, const json::Value& result) {
  auto event = builderEvent(result);
  auto log = [&](std::string_view outcome) {
    bridge.diagf("builder_event_post event={} conversation={} {}", text::quote(event ? event->name : ""),
                 text::quote(builder.conversationID), outcome);
  };
  if (!event) return log("result=\"skipped\"");
  BuilderMessage message{builder.localConversation(), builder.nonce, *event};
  auto posted = callDaemon(bridge, Context().within(3s), "/internal/builder-event", json::encode(message));
  if (posted) return log(fmt::format("result=\"complete\" status={}", posted->status));
  log(fmt::format("result=\"failed\" error={}", text::quote(sanitizeManagedDiagnostic(posted.error().text()))));
}

Result<json::Raw> invokeLocalBuilderTool(Bridge& bridge, const Context& context, const ToolContext& builder,
                                         std::string_view name, const json::Raw& arguments) {
  auto about = fmt::format("conversation={} feature={} site_id={} design_system_id={} tool={}",
                           text::quote(builder.conversationID), text::quote(builder.scope.feature),
                           builder.scope.siteID, builder.scope.designSystemID, text::quote(name));
  bridge.diagf("builder_tool_start {}", about);
  auto start = Clock::now();
  auto result = call(bridge, context, builder, name, arguments);
  auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
  bridge.diagf("builder_tool_finish {} result=\"{}\" elapsed_ms={}", about, result ? "success" : "error",
               elapsed.count());
  if (!result) return fail(result.error());
  maybeSurfaceBuilderResult(bridge, builder, *result);
  return textResult(json::show(*result));
}

}  // namespace

BuilderTools::BuilderTools(Bridge& bridge, Duration patience)
    : bridge_(bridge), patience_(patience), catalogue_(bridge.context(), "builder tools", [&](const Context& context) {
        return fetchLocalBuilderTools(bridge, context);
      }) {}

void BuilderTools::addTo(Toolbox& toolbox) {
  using Called = std::optional<Result<json::Raw>>;
  // Tools of the last list are called without waiting for another one.
  auto runListed = [this](const Context& context, std::string_view name, const json::Raw& arguments) -> Called {
    auto builder = localBuilderContextFromEnv();
    if (!builder || !isIn(catalogue_.last(), name)) return {};
    return invokeLocalBuilderTool(bridge_, context, *builder, name, arguments);
  };
  auto runOther = [this](const Context& context, std::string_view name, const json::Raw& arguments) -> Called {
    auto builder = localBuilderContextFromEnv();
    if (!builder) return {};
    auto catalogue = fetchLocalBuilderTools(bridge_, context);
    if (!catalogue) return fail(catalogue.error());
    if (!isIn(*catalogue, name)) return {};
    return invokeLocalBuilderTool(bridge_, context, *builder, name, arguments);
  };
  toolbox.add(ToolSource{.group = ToolGroup::builder,
                         .list = [this, &toolbox](const Context& context) { return listTools(context, toolbox); },
                         .run = runListed,
                         .first = true});
  toolbox.add(ToolSource{
      .group = ToolGroup::builder, .list = [](const Context&) { return std::vector<json::Raw>(); }, .run = runOther});
}

// Tools that arrive after `patience` are announced to the agent.
std::vector<json::Raw> BuilderTools::listTools(const Context& context, Toolbox& toolbox) {
  if (!localBuilderContextFromEnv()) return {};
  auto arriving = catalogue_.renew();
  bool isLate = !arriving.await(context.within(patience_));
  auto given = catalogue_.last();
  if (!isLate) return toolsIn(given);
  auto announce = [this, &toolbox, arriving, given](const Context& context) {
    if (arriving.await(context) && catalogue_.last() != given) toolbox.listChanged();
  };
  orLog("builder tools", bridge_.tasks().start("late builder tools", announce));
  return toolsIn(given);
}

}  // namespace pelora::chat
