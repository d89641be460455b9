#include "markup/charset.h"

#include <iconv.h>
#include <re2/re2.h>

#include <memory>

#include "base/text.h"

namespace pelora::markup {

namespace {

std::string charsetOf(std::string_view page, std::string_view contentType) {
  static const re2::RE2 named("(?i)charset\\s*=\\s*[\"']?([\\w.:-]+)");
  std::string name;
  if (page.starts_with("\xEF\xBB\xBF")) return "utf-8";
  if (page.starts_with("\xFF\xFE")) return "utf-16le";
  if (page.starts_with("\xFE\xFF")) return "utf-16be";
  if (!re2::RE2::PartialMatch(contentType, named, &name)) {
    auto head = page.substr(0, 1024);  // where a page must name it
    re2::RE2::PartialMatch(re2::StringPiece(head.data(), head.size()), named, &name);
  }
  return text::lower(name);
}

std::string convert(std::string_view page, iconv_t converter) {
  std::string result;
  auto from = const_cast<char*>(page.data());  // iconv changes nothing there
  auto left = page.size();
  while (left > 0) {
    char buffer[4096];
    char* to = buffer;
    auto room = sizeof buffer;
    bool whole = ::iconv(converter, &from, &left, &to, &room) != std::size_t(-1);
    bool full = !whole && errno == E2BIG;
    result.append(buffer, to);
    if (whole || full) continue;
    text::append(result, text::replacement);
    ++from, --left;
  }
  return result;
}

}  // namespace

std::string toUTF8(std::string_view page, std::string_view contentType) {
  auto charset = charsetOf(page, contentType);
  // Browsers take the first two for the last, and so do those who write pages.
  bool western = charset == "iso-8859-1" || charset == "us-ascii" || (charset.empty() && !text::isValid(page));
  if (western) charset = "windows-1252";
  if (charset.empty() || charset == "utf-8" || charset == "utf8") return text::repair(page);
  std::unique_ptr<void, int (*)(iconv_t)> converter(::iconv_open("UTF-8", charset.c_str()), ::iconv_close);
  if (converter.get() == iconv_t(-1)) {
    converter.release();
    return text::repair(page);
  }
  return convert(page, converter.get());
}

}  // namespace pelora::markup
