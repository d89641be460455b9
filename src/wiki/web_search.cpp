#include "wiki/web_search.h"

#include <re2/re2.h>

#include "base/text.h"
#include "http/message.h"
#include "http/url.h"
#include "markup/html_page.h"

namespace pelora::wiki {

namespace {

constexpr int mostHits = 10;

std::string lineOf(const markup::HTMLNode* node) { return text::onOneLine(markup::textOf(node)); }

// Results lead over a counting page that carries the real address.
std::string addressOf(const markup::HTMLNode* link, const std::string& pageAddress) {
  static const re2::RE2 carried("[?&]uddg=([^&#]+)");
  auto address = http::resolveURL(pageAddress, link->attribute("href")).value_or("");
  std::string real;
  return re2::RE2::PartialMatch(address, carried, &real) ? http::percentDecode(real) : address;
}

// Nothing when the page is none of results: the search engine suspects a machine, or has changed.
std::optional<std::vector<SearchHit>> hitsOf(const markup::HTMLPage& page, const std::string& pageAddress) {
  std::vector<SearchHit> hits;
  bool known = false;
  auto enter = [&](const markup::HTMLNode* node) {
    if (node->hasClass("result--ad")) return false;
    if (node->hasClass("no-results")) known = true;
    if (node->hasClass("result__a")) {
      hits.push_back({lineOf(node), addressOf(node, pageAddress), ""});
    } else if (node->hasClass("result__snippet") && !hits.empty()) {
      hits.back().snippet = lineOf(node);
    }
    return true;
  };
  markup::walk(page.root(), enter, [](auto) {});
  if (hits.empty() && !known) return {};
  return hits;
}

}  // namespace

Result<std::vector<SearchHit>> webSearch(const Context& context, const std::string& query, int limit,
                                         const WebAccess& access) {
  auto answer =
      TRY_IN("web search", readWebPage(context, access.searchPage + "?q=" + http::percentEncode(query), access));
  auto hits = hitsOf(markup::HTMLPage(answer.text), answer.address);
  if (!hits) return fail("web search is unavailable");
  auto wanted = std::size_t(std::clamp(limit, 1, mostHits));
  if (hits->size() > wanted) hits->resize(wanted);
  return std::move(*hits);
}

}  // namespace pelora::wiki
