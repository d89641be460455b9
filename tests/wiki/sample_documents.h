#pragma once

#include <gtest/gtest.h>

#include "fakes/bridge.h"
#include "wiki/document_writer.h"
#include "wiki/schema.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

// A document that says just this. Those with low numbers changed last.
inline Document page(int id, std::string title, std::string text = {}) {
  return {
      .id = id, .title = std::move(title), .body = std::move(text), .updatedAt = fmt::format("2026-03-{:02}", 30 - id)};
}

// A bridge with an empty wiki, and short ways to fill it and to look at answers.
class WikiTest : public testing::Test {
 protected:
  void TearDown() override { bridge->tasks().stop(); }

  // Replaces all that the signed-in user has.
  void sync(const std::vector<Document>& documents) { sync(accountOf(*bridge->config()), documents); }
  void sync(const Account& account, const std::vector<Document>& documents) {
    auto writer = DocumentWriter::begin(bridge->database(), context, account).value();
    for (const auto& document : documents) ASSERT_TRUE(writer.put(document));
    ASSERT_TRUE(writer.finish());
  }

  static std::vector<std::int64_t> idsOf(const std::vector<DocRow>& documents) {
    std::vector<std::int64_t> ids;
    for (const auto& document : documents) ids.push_back(document.id);
    return ids;
  }

  const Context context;
  const std::string service = "https://wiki.test/api";
  fakes::TestBridge bridge{{schema()}, [this](Config& config) { config.apiBase = service; }};
  Wiki wiki{*bridge, {}};
};

}  // namespace pelora::wiki
