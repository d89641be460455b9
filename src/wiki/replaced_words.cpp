#include "wiki/replaced_words.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"

namespace pelora::wiki {

namespace {

// How the first line begins that isn't empty: with blanks and "> ", and then with the sign of an item or a row.
struct Beginning {
  explicit Beginning(std::string_view text) {
    static const RE2 line(R"(^(?:[ >]*\n)*([ >]*)((?:(?:[-+*]|\d+[.)]) +|\|)?))");
    RE2::PartialMatch(text, line, &margin, &sign);
  }
  std::string margin, sign;
};

// Where a text belongs below a line: in its item or, where a list ends there, in what holds the next line as well.
std::string marginBelow(const Beginning& line, std::string_view behind) {
  static const RE2 nextItem(R"(^.*\n[ >]*(?:[-+*]|\d+[.)]) )");
  auto margin = line.margin + std::string(line.sign.size(), ' ');
  if (RE2::PartialMatch(behind, nextItem)) return margin;
  const Beginning next(behind.substr(std::min(behind.find('\n'), behind.size())));
  return {margin.begin(), std::ranges::mismatch(margin, next.margin).in1};
}

// The end of the line in `written` that has most of an item at the ends of its text, or at its end alone where more
// words follow the item; of all, where none is like it.
std::size_t lineMostLike(std::string_view item, std::string_view written, bool isWhole) {
  auto textOf = [](std::string_view line) {
    const Beginning beginning(line);
    return line.substr(beginning.margin.size() + beginning.sign.size());
  };
  const auto text = textOf(item);
  std::size_t end = 0, found = written.size();
  auto most = isWhole ? std::ssize(text) / 2 : 0;
  for (auto line : text::split(written, "\n")) {
    const auto other = textOf(line);
    auto first = isWhole ? std::ranges::mismatch(text, other).in1 - text.begin() : 0;
    auto last = std::mismatch(text.rbegin(), text.rend(), other.rbegin(), other.rend()).first - text.rbegin();
    end += line.size();
    if (first + last > most) most = first + last, found = end;
    ++end;
  }
  return found;
}

// Lines that are added to a cell, an item, a quote or code have to begin as those around do, or they tear it apart. Few
// write them so. They stay together: all go where the first one belongs.
std::string addedTo(std::string_view text, std::string_view found, std::string written) {
  const auto place = std::size_t(found.data() - text.data()), begin = text.rfind('\n', place) + 1;
  const auto behind = text.substr(place + found.size());
  const Beginning line(text.substr(begin)), added(std::string_view(written).substr(written.find('\n')));
  bool isCell =
      line.sign == "|" && written.find('|') == written.npos && behind.substr(0, behind.find('\n')).ends_with('|');
  if (isCell) return text::replaceAll(text::trimmed(written), "\n", "<br>");

  bool isBeside = !line.sign.empty() && !added.sign.empty();
  auto margin = isBeside || !added.margin.empty() ? line.margin : marginBelow(line, behind);
  bool isComplete = place < begin + line.margin.size() || added.margin.starts_with(margin);
  if (isComplete) return written;
  static const RE2 emptyLine(R"((?m)^([ >]*?) +$)");
  written = text::replaceAll(std::move(written), "\n", "\n" + margin);
  RE2::GlobalReplace(&written, emptyLine, "\\1");
  return written;
}

bool isInCode(std::string_view before) {
  bool inCode = false;
  for (auto line : text::split(before, "\n")) inCode ^= text::trim(line).starts_with("```");
  return inCode;
}

// What to write in the place of `found`. Where lines are added behind an item, `found` grows by what stands below that,
// and this is written with it: else it would belong to the last of them, or to none.
std::string writtenAt(std::string_view text, std::string_view& found, std::string written) {
  if (written.find('\n') == written.npos) return written;
  if (found.find('\n') == found.npos) written = addedTo(text, found, std::move(written));
  const auto place = std::size_t(found.data() - text.data());
  const auto behind = text.substr(place + found.size()), last = found.substr(found.rfind('\n') + 1);
  bool endsLine = text::isBlank(behind.substr(0, behind.find('\n')));
  const auto same = std::size_t(std::ranges::mismatch(found, written).in1 - found.begin());
  const auto changed = written.substr(0, same).rfind('\n') + 1;  // an earlier line may have the same words
  const auto own = changed + lineMostLike(last, std::string_view(written).substr(changed), endsLine);
  const Beginning next(std::string_view(written).substr(own));
  if (next.sign.empty() && (!endsLine || isInCode(text.substr(0, place)))) return written;
  const RE2 within(fmt::format(R"(^(.*(?:\n(?:[ >]*\n)*{} .*)*))", RE2::QuoteMeta(next.margin)));
  std::string rest;  // of the line, and all that is further in than what was added
  RE2::PartialMatch(behind, within, &rest);
  found = {found.data(), found.size() + rest.size()};
  return written.insert(own, rest);
}

// What to replace where a part is named, of which `written` may lose its end. Models mind neither the sign before it
// nor the line feed behind it: in the place of "Call Ana" they write "- [x] Call Ana", one line feed more would cut a
// table in two, and so would what is left of a line that goes.
std::string_view placeOf(std::string_view text, std::string_view part, std::string& written) {
  static const RE2 beginning(R"([ >]*((?:(?:#+|[-+*]|\d+[.)]) +)?)((?:\[[ x]\] +)?))"),
      sign(R"(^(?:#+|[-+*]|\d+[.)]|\[[ x]\]) )"), loose(R"(^[ \n]|(?m:^[ >]*\* ))"), star(R"((?m)^([ >]*)\* )");
  auto place = std::size_t(part.data() - text.data()), end = place + part.size();
  const auto line = text.substr(0, place).rfind('\n') + 1;
  const auto next = part.ends_with('\n') ? end - 1 : text.find_first_not_of(' ', end);
  const auto lineEnd = std::min(next, text.size() - 1) + 1;  // if no words follow
  std::string own, box;
  bool isFirst = RE2::FullMatch(text.substr(line, place - line), beginning, &own, &box);
  // Line feeds and blanks before the words would take them out of their item or table, and "*" for each item would cut
  // a list in two.
  if (isFirst && part[0] != '\n' && RE2::PartialMatch(written, loose) && !isInCode(text.substr(0, line))) {
    written.erase(0, written.find_first_not_of('\n'));
    const auto margin = part.starts_with(' ') ? "" : written.substr(0, written.find_first_not_of(' '));
    written = text::replaceAll('\n' + written, '\n' + margin, "\n").substr(1);
    const auto first = text.substr(std::min(text.find_first_not_of(" >", line), text.size()), 2);
    if (written.find("```") == written.npos) RE2::GlobalReplace(&written, star, first == "+ " ? "\\1+ " : "\\1- ");
  }
  if (isFirst && RE2::PartialMatch(written, sign)) {
    const auto twice = written[0] == '[' ? box : own + box;
    bool isSame = std::isdigit(twice[0]) == std::isdigit(written[0]);  // "13. May" may be written behind "- "
    if (isSame) place -= twice.size();
  }
  bool endsLine = !text::isBlank(part) && text::isBlank(text.substr(end, lineEnd - end));
  if (endsLine) {
    written.erase(written.find_last_not_of('\n') + 1);
    if (isFirst && written.empty()) return text.substr(line, lineEnd - line);
    end = text.find_last_not_of('\n', end - 1) + 1;
  }
  return text.substr(place, end - place);
}

// Replaces all that `next` finds in its second group. The first one is for longer words.
Replaced replaceEach(std::string& text, const RE2& next, const std::string& written) {
  std::string edited;
  std::size_t copied = 0;
  Replaced result;
  re2::StringPiece rest(text), longer, found;
  while (RE2::FindAndConsume(&rest, next, &longer, &found)) {
    if (!longer.empty()) result.longer.insert(longer.as_string());
    if (found.empty()) continue;
    ++result.places;
    auto lines = written;
    auto place = placeOf(text, {found.data(), found.size()}, lines);
    auto begin = std::size_t(place.data() - text.data());
    if (begin < copied) continue;
    edited.append(text, copied, begin - copied).append(writtenAt(text, place, std::move(lines)));
    copied = begin + place.size();
  }
  text = edited.append(text, copied);
  return result;
}

// Finds the longer words and numbers that a text is a part of. Not in languages whose words have no blanks between
// them, or take on others.
std::string longerThan(const std::string& text, const std::string& pattern) {
  std::vector<std::string> longer;
  for (const char* sign : {R"([\p{Latin}\p{Greek}\p{Cyrillic}])", R"((?:\pN|\b,\b))"}) {
    if (RE2::PartialMatch(text, fmt::format("^{}", sign))) longer.push_back(fmt::format("{0}+{1}{0}*", sign, pattern));
    if (RE2::PartialMatch(text, fmt::format("{}$", sign))) longer.push_back(fmt::format("{1}{0}+", sign, pattern));
  }
  return text::join(longer, "|");
}

}  // namespace

Replaced replaceWords(std::string& text, const std::string& replaced, const std::string& written, bool isEverywhere,
                      const markup::EditorStyle& style) {
  std::string address =
      R"(\]\((?:<[^>\n]*>|[^\s()]|\([^\s()]*\))*|(?:https?://|www\.)[!-;=?-~]*|[\w.+-]{1,64}@[\w.-]+)";
  for (const auto& [name, whom] : style.mentions) address.insert(0, RE2::QuoteMeta(name) + '|');  // "@Ana Li" first
  static const RE2 partOfAddress(R"([/=?&#%@_]|\.\pL)");
  // Models write the signs of their keyboard for blanks that don't break, quotation marks and dashes, "12. May" as
  // people see it, and no blanks at the ends of lines.
  static constexpr std::pair<const char*, const char*> signs[] = {
      {"’", "\\'"},     {"\\\n", "\\x20*\\n"}, {"\\-", "[-‑–—]"},  {"\\ ", "[ \u00A0\u202F]"},
      {"\\'", "['‘’]"}, {"\\\"", "[\"“”„]"},   {"\\.", "\\\\?\\."}};
  auto words = RE2::QuoteMeta(replaced);
  for (auto [plain, any] : signs) words = text::replaceAll(std::move(words), plain, any);

  std::vector<std::string> patterns;  // until one finds something
  bool isOfAddress = RE2::PartialMatch(replaced, partOfAddress);
  if (!isOfAddress) {
    const auto longer = longerThan(replaced, words);
    if (!longer.empty()) patterns.push_back(fmt::format("{}|({})|({})", address, longer, words));
    patterns.push_back(fmt::format("{}|()({})", address, words));
  }
  if (isOfAddress || !isEverywhere) patterns.push_back(fmt::format("()({})", words));
  Replaced result;
  for (auto pattern = patterns.begin(); pattern != patterns.end() && result.places == 0; ++pattern) {
    result = replaceEach(text, *pattern, written);
  }
  return result;
}

}  // namespace pelora::wiki
