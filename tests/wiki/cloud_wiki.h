#pragma once

#include <gtest/gtest.h>

#include "base/product_settings.h"
#include "bridge/toolbox.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "wiki/schema.h"
#include "wiki/tools.h"

namespace pelora::wiki {

// A wiki with three documents in the cloud, and its tools.
class CloudWikiTest : public testing::Test {
 protected:
  CloudWikiTest() {
    cloud.setDocuments({{.id = 1, .title = "Release plan", .body = "The release is on Friday."},
                        {.id = 2, .title = "Holidays", .body = "Ask Mara.", .spaceID = 5},
                        {.id = 3, .title = "Old news", .body = "Nothing.", .isArchived = true}});
    cloud.setSpaces({{.id = 5, .name = "People", .slug = "people"}});
    EXPECT_TRUE(toolbox.add(tools(wiki)));
  }
  void TearDown() override { bridge->tasks().stop(); }

  // What a model reads.
  std::string tool(std::string_view name, const json::Value& arguments) {
    auto result = toolbox.invokeTool(Context(), name, {json::encode(arguments)});
    if (!result) return "error: " + result.error().text();
    auto answer = json::Value::parse(result->text);
    std::vector<std::string> texts;
    for (const auto& part : answer["content"]) texts.push_back(part["text"]);
    return text::join(texts, "\n");
  }

  // What a page reads.
  json::Value document(std::int64_t id) {
    auto result = toolbox.invokeTool(Context(), "pelora_read_doc", {fmt::format(R"({{"id":{}}})", id)});
    return result ? json::Value::parse(result->text)["_meta"] : json::Value();
  }

  // Of the offline copy, the last changed one first.
  std::string titles() {
    std::string titles;
    auto rows = listRecent(*bridge, Context(), 100);
    for (const auto& row : *rows) titles += row.title + ";";
    return titles;
  }

  fakes::Cloud cloud;
  fakes::TestBridge bridge{{schema()}, [&](Config& config) {
                             config.apiBase = cloud.apiBase() + "/";
                             config.writeEnabled = true;
                           }};
  Wiki wiki{*bridge, {}};
  Toolbox toolbox{*bridge};
  Context context;
};

}  // namespace pelora::wiki
