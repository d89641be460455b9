#include "wiki/web_fetch.h"

#include "base/text.h"
#include "base/version.h"
#include "http/client.h"
#include "markup/charset.h"
#include "markup/html_to_markdown.h"

namespace pelora::wiki {

namespace {

constexpr std::size_t mostRead = 2 << 20, mostCharacters = 50'000;

std::string mediaTypeOf(const http::Headers& headers) {
  auto type = headers.get("Content-Type");
  return text::lower(text::trim(type.substr(0, type.find(';'))));
}

bool isPage(std::string_view type) { return type == "text/html" || type == "application/xhtml+xml"; }

bool isText(std::string_view type) {
  constexpr std::string_view others[] = {"application/json",         "application/xml",  "application/javascript",
                                         "application/x-javascript", "application/yaml", "application/x-yaml",
                                         "application/toml",         "application/sql",  "application/x-sh"};
  return type.empty() || type.starts_with("text/") || type.ends_with("+json") || type.ends_with("+xml") ||
         text::isOneOf(type, others);
}

// For an answer that doesn't tell what it is.
bool looksLikePage(std::string_view text) {
  auto start = text::lower(text::trim(text.substr(0, 1024)));
  return start.starts_with("<!doctype html") || start.starts_with("<html");
}

}  // namespace

Result<WebPage> readWebPage(const Context& context, const std::string& address, const WebAccess& access) {
  http::ClientRequest request;
  request.url = address;
  request.headers.set("User-Agent", fmt::format("Mozilla/5.0 (compatible; {}/{})", product::bridgeName, version));
  request.headers.set("Accept", "text/html, application/xhtml+xml, text/*;q=0.9, */*;q=0.5");
  request.time = 30s;
  request.redirects = 10;
  request.publicOnly = access.publicOnly;

  http::ClientResponse answer;
  std::string body;
  auto takeHead = [&](const http::ClientResponse& head) -> Result<> {
    answer = head;
    if (head.status >= 400) return fail("HTTP {}", head.status);
    if (auto type = mediaTypeOf(head.headers); !isText(type))
      return fail("the address leads to {}, which is no text", type);
    return {};
  };
  auto takePiece = [&](std::string_view bytes) -> Result<> {
    body += bytes.substr(0, mostRead - body.size());
    return body.size() < mostRead ? Result<>() : http::enough();
  };
  TRY(http::fetch(context, request, takeHead, takePiece));

  auto type = mediaTypeOf(answer.headers);
  WebPage page{.address = answer.url, .text = markup::toUTF8(body, answer.headers.get("Content-Type"))};
  page.cut = body.size() == mostRead;
  page.isHTML = isPage(type) || (type.empty() && looksLikePage(page.text));
  return page;
}

Result<std::string> webFetch(const Context& context, const std::string& address, const WebAccess& access) {
  auto page = TRY(readWebPage(context, address, access));
  constexpr std::size_t longestCharacter = 4;
  if (page.isHTML) page.text = markup::htmlToMarkdown(page.text, page.address, mostCharacters * longestCharacter);
  std::string text(text::cutCharacters(page.text, mostCharacters));
  if (page.cut || text.size() < page.text.size()) text += "\n\n[This is only the beginning of the page.]";
  return text;
}

}  // namespace pelora::wiki
