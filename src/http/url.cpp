/*
 * Splits and resolves web addresses with curl's URL functions. Each call fills a Parser of its own
 * through read(), which reports what curl rejects, and then takes the parts out with get().
 */
#include "http/url.h"

#include <curl/curl.h>

#include <memory>

#include "base/text.h"

namespace pelora::http {

namespace {

// curl's own parser, so that what is checked here is what gets called.
class Parser {
 public:
  Result<> read(std::string_view text, unsigned flags) {
    // curl takes a C string and would silently ignore what follows a null byte.
    if (text.find('\0') != text.npos) return fail("malformed URL");
    auto code = ::curl_url_set(parts_.get(), CURLUPART_URL, std::string(text).c_str(), flags);
    if (code != CURLUE_OK) return fail("malformed URL: {}", text::lower(::curl_url_strerror(code)));
    return {};
  }

  std::string get(CURLUPart part) const {
    char* value = nullptr;
    // A part that is absent comes back as an empty string.
    if (::curl_url_get(parts_.get(), part, &value, 0) != CURLUE_OK) return {};
    std::string text(value);
    ::curl_free(value);
    return text;
  }

 private:
  std::unique_ptr<CURLU, decltype(&::curl_url_cleanup)> parts_{::curl_url(), ::curl_url_cleanup};
};

}  // namespace

Result<URL> parseURL(std::string_view text) {
  Parser parser;
  // Lets schemes pass that curl itself doesn't speak, so a caller has to look at `scheme`.
  TRY(parser.read(text, CURLU_NON_SUPPORT_SCHEME));
  URL url;
  url.scheme = text::lower(parser.get(CURLUPART_SCHEME));
  url.hasLogin = !parser.get(CURLUPART_USER).empty() || !parser.get(CURLUPART_PASSWORD).empty();
  url.host = text::lower(parser.get(CURLUPART_HOST));
  auto port = parser.get(CURLUPART_PORT);
  url.port = port.empty() ? (url.scheme == "https" || url.scheme == "wss" ? 443 : 80)
                          : text::toNumber<std::uint16_t>(port).value_or(0);
  url.target = parser.get(CURLUPART_PATH);
  if (auto query = parser.get(CURLUPART_QUERY); !query.empty()) url.target += "?" + query;
  return url;
}

Result<std::string> resolveURL(std::string_view base, std::string_view reference) {
  Parser parser;
  TRY(parser.read(base, 0));
  // Must follow the base: curl resolves a relative reference against what the handle already
  // holds, so "z" after the path "/x/y" gives "/x/z".
  TRY(parser.read(reference, CURLU_URLENCODE | CURLU_ALLOW_SPACE));
  return parser.get(CURLUPART_URL);
}

}  // namespace pelora::http
