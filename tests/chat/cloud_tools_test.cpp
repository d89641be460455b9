/*
 * Checks how a toolbox offers and runs tools that the service lists. A sync brings the list into
 * the bridge, a watching task turns it into tools of the toolbox, and a call then goes to the fake
 * cloud, whose reply is swapped between steps to see what the caller is told.
 */
#include "chat/cloud_tools.h"

#include <gtest/gtest.h>

#include "base/product_settings.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "fakes/patience.h"
#include "wiki/schema.h"
#include "wiki/sync.h"

namespace pelora::chat {
namespace {

TEST(CloudTools, AreRunByTheService) {
  const Context context = fakes::patience();
  fakes::Cloud cloud;
  fakes::TestBridge bridge({wiki::schema()}, [&](Config& config) { config.apiBase = cloud.apiBase(); });
  Toolbox toolbox(*bridge);
  toolbox.add(cloudTools(*bridge));
  ASSERT_TRUE(
      toolbox.add({{.name = "own", .run = [](const Context&, const json::Raw&) { return textResult("here"); }}}));
  auto call = [&](std::string_view tool) {
    auto result = toolbox.invokeTool(context, tool, {R"({"day":"today"})"});
    return result ? result->text : result.error().text();
  };
  EXPECT_EQ(call("weather"), "unknown tool: weather");
  Tasks watch(context);
  ASSERT_TRUE(watch.start("watch", [&](const Context& context) { watchCloudTools(toolbox, *bridge, context, 1ms); }));

  // Only the first entry can be offered: "own" is already a tool of the toolbox, 5 is no object
  // and {} has no name.
  cloud.setConfiguration(product::cloud::commandLineTools, 1, R"([{"name":"weather"},{"name":"own"},{"name":5},{}])");
  ASSERT_TRUE(wiki::syncCLITools(*bridge, context));
  // The watcher works on its own task, so the list may still be empty; the loop waits until the
  // toolbox changes or patience ends.
  auto listed = toolbox.list(context, {ToolGroup::synced});
  while (listed.empty() && toolbox.awaitChange(context)) listed = toolbox.list(context, {ToolGroup::synced});
  ASSERT_EQ(listed.size(), 1u) << "an agent would refuse the whole list";
  EXPECT_EQ(listed[0].text, R"({"name":"weather"})");
  EXPECT_EQ(call("own"), textResult("here").text);

  const std::string path(product::cloud::toolCalls);
  cloud.replace(path, fakes::answers(200, R"({"content":[]})"));
  EXPECT_EQ(call("weather"), R"({"content":[]})");
  EXPECT_EQ(cloud.calls(path).back().body, R"({"name":"weather","arguments":{"day":"today"}})");
  // The service's words are passed on for a 422 but left out for a 500. After a 502 nobody knows
  // whether the tool ran, hence the advice to look first.
  cloud.replace(path, fakes::answers(422, R"({"error":"no such day"})"));
  EXPECT_EQ(call("weather"), R"(cloud tool "weather" failed: HTTP 422: no such day)");
  cloud.replace(path, fakes::answers(500, R"({"error":"a stack trace"})"));
  EXPECT_EQ(call("weather"), R"(cloud tool "weather" failed: HTTP 500)");
  cloud.replace(path, fakes::answers(502));
  EXPECT_EQ(call("weather"), R"(cloud tool "weather": HTTP 502 - it may have been done all the same, so look before )"
                             "you try again");
  cloud.replace(path, fakes::answers(200, "[]"));
  EXPECT_EQ(call("weather"), R"(cloud tool "weather": bad response)");
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.accessToken.clear(); }));
  EXPECT_EQ(call("weather"), "cloud tools need an authenticated session");
}

}  // namespace
}  // namespace pelora::chat
