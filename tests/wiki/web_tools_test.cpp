/*
 * Runs the web tools against a small HTTP server on this machine, whose answer depends on the path
 * asked for. The fixture starts the server before each test, and access() lifts the ban on local
 * addresses and points the search at this server. Tests set searchPage_ before they search, and
 * afterwards read in query_ or visits_ what reached the server.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

#include "base/text.h"
#include "http/server.h"
#include "wiki/web_search.h"

namespace pelora::wiki {
namespace {

using testing::HasSubstr;

// A site on this machine, which the tools may visit here.
class WebTools : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(server_.listen()); }

  std::string address(std::string_view path) const {
    return fmt::format("http://127.0.0.1:{}{}", server_.port(), path);
  }
  WebAccess access() const { return {.publicOnly = false, .searchPage = address("/search")}; }

  Result<std::string> fetch(std::string_view path) { return webFetch(Context(), address(path), access()); }

  void serve(const http::Request& request, http::ResponseWriter& reply) {
    ++visits_;
    auto path = request.path;
    auto send = [&](const char* type, std::string_view body) {
      if (type) reply.headers().set("Content-Type", type);
      (void)reply.write(body);
    };
    // The redirect gives only a path, and the page behind it a relative link. That link must
    // become /deep/next, resolved against the address reached, not the one asked for.
    if (path == "/moved") {
      reply.headers().set("Location", "/deep/page");
      reply.start(302);
    } else if (path == "/deep/page") {
      send("text/html; charset=iso-8859-1", "<h1>Caf\xE9</h1><a href=next>on</a>");
    } else if (path == "/untyped") {
      // With no type sent and a line break before the doctype, only the content tells that this is
      // HTML.
      send(nullptr, "\n<!DOCTYPE html><p>a");
    } else if (path == "/data.json") {
      send("application/json", "{\"a\": \"<b>\"}");
    } else if (path == "/endless") {
      reply.headers().set("Content-Type", "text/plain");
      // Ends only when a write or flush fails, so the reader has to stop by itself and hang up.
      while (reply.write(std::string(1 << 16, 'x')) && reply.flush()) {
      }
    } else if (path == "/paper.pdf") {
      send("application/pdf", "%PDF");
    } else if (path == "/search") {
      send("text/html", searchPage_);
      query_ = request.parameter("q");
    } else {
      reply.start(404);
    }
  }

  std::atomic<int> visits_ = 0;
  std::string searchPage_, query_;
  // Declared last, so that the members its handler uses are made before it and destroyed after it.
  http::Server server_{[this](auto& request, auto& reply) { serve(request, reply); }};
};

TEST_F(WebTools, FetchPagesAsMarkdownAndOtherTextAsItIs) {
  EXPECT_EQ(*fetch("/moved"), fmt::format("# Café\n\n[on]({})\n", address("/deep/next")));
  EXPECT_EQ(*fetch("/untyped"), "a\n");
  EXPECT_EQ(*fetch("/data.json"), "{\"a\": \"<b>\"}");
  EXPECT_EQ(*fetch("/endless"), std::string(50'000, 'x') + "\n\n[This is only the beginning of the page.]");
}

TEST_F(WebTools, TellWhyThereIsNothingToRead) {
  EXPECT_EQ(fetch("/missing").error().text(), "HTTP 404");
  EXPECT_THAT(fetch("/paper.pdf").error().text(), HasSubstr("application/pdf"));
}

TEST_F(WebTools, StayAwayFromThisMachine) {
  // The default access is used here. The path exists, so the failure can't be a 404, and the count
  // of visits below shows that no request arrived at all.
  EXPECT_FALSE(webFetch(Context(), address("/data.json")));
  EXPECT_FALSE(webFetch(Context(), text::replaceAll(address("/data.json"), "127.0.0.1", "localhost")));
  EXPECT_FALSE(webSearch(Context(), "x", 10, {.searchPage = address("/search")}));
  EXPECT_EQ(visits_, 0);
}

TEST_F(WebTools, SearchReadsTheResultPage) {
  // The advertisement is to be left out. The second link carries its target percent-encoded in
  // uddg, from which the real address is taken, and the last result has no snippet, so its JSON
  // has no such key.
  searchPage_ = R"(
    <div class="result results_links result--ad"><a class="result__a" href="https://ads.example/">Buy</a></div>
    <div class="result"><h2><a rel="nofollow" class="result__a"
      href="//search.example/l/?uddg=https%3A%2F%2Fa.example%2Fx%3Fy%3D1&amp;rut=5f">Water <b>levels</b></a></h2>
      <a class="result__snippet" href="#">All  about
      <b>levels</b> &amp; more</a></div>
    <div class="result"><a class="result__a" href="https://b.example/">B</a></div>)";
  auto hits = webSearch(Context(), "water & levels", 10, access());
  ASSERT_TRUE(hits) << hits.error().text();
  EXPECT_EQ(json::encode(*hits),
            R"([{"title":"Water levels","url":"https://a.example/x?y=1",)"
            R"("snippet":"All about levels \u0026 more"},{"title":"B","url":"https://b.example/"}])");
  // An & left unescaped in the address would have ended the parameter after "water ".
  EXPECT_EQ(query_, "water & levels");
  EXPECT_EQ(webSearch(Context(), "x", 1, access())->size(), 1u);
}

TEST_F(WebTools, SearchKnowsNoHitsFromNoAnswer) {
  searchPage_ = "<div class='no-results'>No results.</div>";
  EXPECT_TRUE(webSearch(Context(), "x", 10, access())->empty());
  // With neither hits nor the no-results mark, the page counts as a failure rather than an empty
  // list.
  searchPage_ = "<p>Are you a robot?";
  EXPECT_EQ(webSearch(Context(), "x", 10, access()).error().text(), "web search is unavailable");
}

}  // namespace
}  // namespace pelora::wiki
