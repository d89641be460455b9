#include "markup/entities.h"

#include <md4c-html.h>

#include "base/text.h"

namespace pelora::markup {

namespace {

// From U+00A0 on.
constexpr std::string_view westernNames[] = {
    "nbsp",   "iexcl",  "cent",   "pound",  "curren", "yen",    "brvbar", "sect",   "uml",    "copy",   "ordf",
    "laquo",  "not",    "shy",    "reg",    "macr",   "deg",    "plusmn", "sup2",   "sup3",   "acute",  "micro",
    "para",   "middot", "cedil",  "sup1",   "ordm",   "raquo",  "frac14", "frac12", "frac34", "iquest", "Agrave",
    "Aacute", "Acirc",  "Atilde", "Auml",   "Aring",  "AElig",  "Ccedil", "Egrave", "Eacute", "Ecirc",  "Euml",
    "Igrave", "Iacute", "Icirc",  "Iuml",   "ETH",    "Ntilde", "Ograve", "Oacute", "Ocirc",  "Otilde", "Ouml",
    "times",  "Oslash", "Ugrave", "Uacute", "Ucirc",  "Uuml",   "Yacute", "THORN",  "szlig",  "agrave", "aacute",
    "acirc",  "atilde", "auml",   "aring",  "aelig",  "ccedil", "egrave", "eacute", "ecirc",  "euml",   "igrave",
    "iacute", "icirc",  "iuml",   "eth",    "ntilde", "ograve", "oacute", "ocirc",  "otilde", "ouml",   "divide",
    "oslash", "ugrave", "uacute", "ucirc",  "uuml",   "yacute", "thorn",  "yuml"};
static_assert(std::size(westernNames) == 0x60);

constexpr std::pair<std::string_view, char32_t> signNames[] = {{"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"quot", '"'},
                                                               {"AMP", '&'}, {"LT", '<'}, {"GT", '>'}, {"QUOT", '"'}};

// From 0x80 on: control characters by right, but pages mean what Windows has there.
constexpr char32_t windowsCharacters[] = {U'€', 0x81, U'‚', U'ƒ', U'„', U'…', U'†', U'‡', U'ˆ', U'‰', U'Š',
                                          U'‹', U'Œ', 0x8D, U'Ž', 0x8F, 0x90, U'‘', U'’', U'“', U'”', U'•',
                                          U'–', U'—', U'˜', U'™', U'š', U'›', U'œ', 0x9D, U'ž', U'Ÿ'};

struct Entity {
  std::string characters;
  std::size_t size = 0;  // in the text; 0 when nothing is named there
};

// "&#233;" or "&#xE9;".
Entity numberedAt(std::string_view text) {
  bool hexadecimal = text.substr(2, 1) == "x" || text.substr(2, 1) == "X";
  auto begin = text.data() + 2 + hexadecimal, end = text.data() + text.size();
  std::uint32_t number = 0;
  auto [after, error] = std::from_chars(std::min(begin, end), end, number, hexadecimal ? 16 : 10);
  if (error == std::errc::invalid_argument) return {};
  if (number >= 0x80 && number < 0xA0) number = windowsCharacters[number - 0x80];
  bool exists = error == std::errc() && number > 0 && number <= 0x10FFFF && (number < 0xD800 || number > 0xDFFF);
  std::size_t size = after - text.data();
  return {text::toText(exists ? number : text::replacement), size + text.substr(size).starts_with(';')};
}

// One of the older names, where `word` begins with it.
Entity commonIn(std::string_view word) {
  for (const auto& [name, character] : signNames) {
    if (word.starts_with(name)) return {text::toText(character), name.size()};
  }
  for (const auto& name : westernNames) {
    if (word.starts_with(name)) return {text::toText(0xA0 + (&name - westernNames)), name.size()};
  }
  return {};
}

// What one of the two thousand other names stands for. The Markdown library knows them all, but tells
// them only in a paragraph of HTML.
std::string rare(std::string_view entity) {
  std::string paragraph;
  auto append = [](const char* part, MD_SIZE size, void* to) { static_cast<std::string*>(to)->append(part, size); };
  ::md_html(entity.data(), MD_SIZE(entity.size()), append, &paragraph, 0, 0);
  constexpr std::string_view begin = "<p>", end = "</p>\n";
  bool known = paragraph.size() > begin.size() + end.size() && paragraph[begin.size()] != '&';
  return known ? paragraph.substr(begin.size(), paragraph.size() - begin.size() - end.size()) : std::string();
}

// What is named at the start of `text`, an "&".
Entity entityAt(std::string_view text, bool inAttribute) {
  if (text.substr(1).starts_with('#')) return numberedAt(text);
  constexpr std::size_t longest = 33;  // "&CounterClockwiseContourIntegral;"
  auto isPart = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); };
  std::size_t end = 1;
  while (end < std::min(text.size(), longest) && isPart(text[end])) ++end;
  auto common = commonIn(text.substr(1, end - 1));
  bool whole = common.size == end - 1;
  char next = end < text.size() ? text[end] : ' ';
  if (next == ';' && !whole) {
    auto characters = rare(text.substr(0, end + 1));
    if (!characters.empty()) return {characters, end + 1};
  }
  if (common.size == 0 || (inAttribute && (!whole || next == '='))) return {};
  return {common.characters, 1 + common.size + (whole && next == ';')};
}

}  // namespace

std::string decodeEntities(std::string_view text, bool inAttribute) {
  std::string result;
  while (true) {
    auto sign = text.find('&');
    result += text.substr(0, sign);
    if (sign == text.npos) return result;
    text.remove_prefix(sign);
    auto [characters, size] = entityAt(text, inAttribute);
    result += size > 0 ? characters : "&";
    text.remove_prefix(std::max<std::size_t>(size, 1));
  }
}

}  // namespace pelora::markup
