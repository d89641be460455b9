#include "wiki/document_text.h"

#include <re2/re2.h>

#include <algorithm>
#include <unordered_set>

#include "base/text.h"
#include "markup/edited_document.h"
#include "markup/editor_document.h"
#include "markup/editor_to_markdown.h"

namespace pelora::wiki {

namespace {

// Agents see only so much of an answer, and would write that back as the whole: some leave out the middle of what is
// longer than 48,000 bytes in JSON, others what follows on 2,000 lines. There may be stricter ones.
std::vector<std::string_view> partsOf(std::string_view markdown) {
  constexpr std::size_t mostLines = 1'900;
  std::vector<std::string_view> parts;
  while (true) {
    std::size_t size = 0, lines = 0, read = 0, lastLine = 0;
    for (; read < markdown.size() && size < longestAnswer && lines < mostLines; ++read) {
      char c = markdown[read];
      size += c == '"' || c == '\\' || c == '\n' || c == '\t' ? 2 : 1;
      if (c == '\n') ++lines, lastLine = read + 1;
    }
    bool isLast = read == markdown.size();
    parts.push_back(isLast ? markdown : text::cutBytes(markdown, lastLine > 0 ? lastLine : read));
    if (isLast) return parts;
    markdown.remove_prefix(parts.back().size());
  }
}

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

// The end of the line in `written` that has most of an item at the ends of its text.
std::size_t lineMostLike(std::string_view item, std::string_view written) {
  auto textOf = [](std::string_view line) {
    const Beginning beginning(line);
    return line.substr(beginning.margin.size() + beginning.sign.size());
  };
  const auto text = textOf(item);
  std::size_t end = 0, found = 0;
  std::ptrdiff_t most = -1;
  for (auto line : text::split(written, "\n")) {
    const auto other = textOf(line);
    auto first = std::ranges::mismatch(text, other).in1 - text.begin();
    auto last = std::mismatch(text.rbegin(), text.rend(), other.rbegin(), other.rend()).first - text.rbegin();
    end += line.size();
    if (first + last > most) most = first + last, found = end;
    ++end;
  }
  return found;
}

// What to write in the place of `found`. Lines that are added to a cell, an item, a quote or code have to begin as
// those around do, or they tear it apart. Few write them so. They stay together: all go where the first one belongs.
std::string writtenAt(std::string_view text, std::string_view& found, std::string written) {
  const auto end = written.find('\n');
  if (end == written.npos || found.find('\n') != found.npos) return written;
  const auto place = std::size_t(found.data() - text.data()), begin = text.rfind('\n', place) + 1;
  const auto behind = text.substr(place + found.size());
  const Beginning line(text.substr(begin)), added(std::string_view(written).substr(end));
  bool isCell =
      line.sign == "|" && written.find('|') == written.npos && behind.substr(0, behind.find('\n')).ends_with('|');
  if (isCell) return text::replaceAll(text::trimmed(written), "\n", "<br>");

  bool isBeside = !line.sign.empty() && !added.sign.empty();
  auto margin = isBeside || !added.margin.empty() ? line.margin : marginBelow(line, behind);
  bool isComplete = place < begin + line.margin.size() || added.margin.starts_with(margin);
  if (!isComplete) {
    static const RE2 emptyLine(R"((?m)^([ >]*?) +$)");
    written = text::replaceAll(std::move(written), "\n", "\n" + margin);
    RE2::GlobalReplace(&written, emptyLine, "\\1");
  }
  if (!isBeside || added.margin.size() > line.margin.size()) return written;
  const RE2 within(fmt::format(R"(^(.*(?:\n(?:[ >]*\n)*{} .*)*))", RE2::QuoteMeta(line.margin)));
  std::string rest;  // of the item, which stays with it
  RE2::PartialMatch(behind, within, &rest);
  const auto own = lineMostLike(found, written);  // others may have been added before it
  found = {found.data(), found.size() + rest.size()};
  return written.insert(own, rest);
}

// What to replace where a part is named. Models mind neither the sign before it nor the line feed behind it: in the
// place of "Call Ana" they write "- [x] Call Ana", one line feed more would cut a table in two, and so would what is
// left of a line that goes.
std::string_view placeOf(std::string_view text, std::string_view part, std::string& written) {
  static const RE2 beginning(R"([ >]*((?:(?:#+|[-+*]|\d+[.)]) +)?)((?:\[[ x]\] +)?))"),
      sign(R"(^(?:#+|[-+*]|\d+[.)]|\[[ x]\]) )");
  auto place = std::size_t(part.data() - text.data()), end = place + part.size();
  const auto line = text.substr(0, place).rfind('\n') + 1;
  const auto next = part.ends_with('\n') ? end - 1 : text.find_first_not_of(' ', end);
  const auto lineEnd = std::min(next, text.size() - 1) + 1;  // if no words follow
  std::string own, box;
  bool isFirst = RE2::FullMatch(text.substr(line, place - line), beginning, &own, &box);
  if (isFirst && RE2::PartialMatch(written, sign)) {
    const auto twice = written[0] == '[' ? box : own + box;
    bool isSame = std::isdigit(twice[0]) == std::isdigit(written[0]);  // "13. May" may be written behind "- "
    if (isSame) place -= twice.size();
  }
  bool endsLine = !text::isBlank(part) && text::isBlank(text.substr(end, lineEnd - end));
  if (endsLine) {
    written.erase(written.find_last_not_of('\n') + 1);
    if (isFirst && written.empty()) return text.substr(line, lineEnd - line);
    if (!written.ends_with(' ')) end = text.find_last_not_of('\n', end - 1) + 1;  // else the next line joins this
  }
  return text.substr(place, end - place);
}

// Replaces all that `next` finds in its first group, and gives in how many places.
int replaceEach(std::string& text, const RE2& next, const std::string& written) {
  std::string edited;
  std::size_t copied = 0;
  int places = 0;
  re2::StringPiece rest(text), found;
  while (RE2::FindAndConsume(&rest, next, &found)) {
    if (found.empty()) continue;
    ++places;
    auto lines = written;
    auto place = placeOf(text, {found.data(), found.size()}, lines);
    auto begin = std::size_t(place.data() - text.data());
    if (begin < copied) continue;
    edited.append(text, copied, begin - copied).append(writtenAt(text, place, std::move(lines)));
    copied = begin + place.size();
  }
  text = edited.append(text, copied);
  return places;
}

// An address would lead nowhere with other words in it, and a mention to nobody. They stay as they are, unless a part
// of an address is named, "@" and a name, or the one place where something stands.
int replaceWords(std::string& text, const std::string& replaced, const std::string& written, bool isEverywhere,
                 const markup::EditorStyle& style) {
  std::string address =
      R"(\]\((?:<[^>\n]*>|[^\s()]|\([^\s()]*\))*|(?:https?://|www\.)[!-;=?-~]*|[\w.+-]{1,64}@[\w.-]+)";
  for (const auto& [name, whom] : style.mentions) address.insert(0, RE2::QuoteMeta(name) + '|');  // "@Ana Li" first
  static const RE2 partOfAddress(R"([/=?&#%@_]|\.\pL)");
  // Models write the signs of their keyboard for blanks that don't break and for quotation marks, and "12. May" as
  // people see it.
  static constexpr std::pair<const char*, const char*> signs[] = {
      {"\\ ", "[ \u00A0\u202F]"}, {"\\'", "['‘’]"}, {"\\\"", "[\"“”„]"}, {"\\.", "\\\\?\\."}};
  auto words = "(" + RE2::QuoteMeta(replaced) + ")";
  for (auto [plain, any] : signs) words = text::replaceAll(std::move(words), plain, any);
  bool isOfAddress = RE2::PartialMatch(replaced, partOfAddress);
  auto places = isOfAddress ? 0 : replaceEach(text, fmt::format("{}|{}", address, words), written);
  return places > 0 || (isEverywhere && !isOfAddress) ? places : replaceEach(text, words, written);
}

// That a reader sees.
std::int64_t charactersOf(std::string_view text) {
  return std::count_if(text.begin(), text.end(), [](unsigned char c) { return c > ' ' && (c & 0xC0) != 0x80; });
}

// Whether another text has two thirds of this one, wherever they stand there. Looks for pieces of a few letters, as not
// every language has blanks between its words.
bool hasMostOf(std::string_view text, std::string_view another) {
  constexpr std::size_t length = 6;
  auto lettersOf = [](std::string_view text) {
    static const RE2 signs(R"([^\pL\pN]+)");  // a table can be drawn in several ways
    std::string letters(text);
    RE2::GlobalReplace(&letters, signs, "");
    return letters;
  };
  const auto before = lettersOf(text), after = lettersOf(another);
  std::unordered_set<std::string_view> missing;
  for (std::size_t i = 0; i + length <= before.size(); i += length) missing.insert({before.data() + i, length});
  const auto all = missing.size();
  for (std::size_t i = 0; i + length <= after.size(); ++i) missing.erase({after.data() + i, length});
  return missing.size() <= (all + 1) / 3;
}

// Refuses what is only a part of a document, or was meant to be added to it, as the rest would be deleted. An agent
// that has seen less, for whatever reason, writes a shorter text.
Result<> checkWhole(std::string_view before, std::string_view markdown, bool isShorter) {
  static const RE2 cut(fmt::format(R"({}|…\d+ (?:tokens|chars) truncated…)", RE2::QuoteMeta(cutMark)));
  if (RE2::PartialMatch(markdown, cut) && !RE2::PartialMatch(before, cut)) {
    return fail("a part of the text was left out before you got it; it can't replace the whole document");
  }
  auto mostRemoved = partsOf(before).size() > 1 ? 0 : 1'000;
  bool isCut = charactersOf(before) - charactersOf(markdown) > mostRemoved;
  if (isShorter || (!isCut && hasMostOf(before, markdown))) return {};
  return fail(
      "the document would lose all that \"markdown\" lacks. To change or add something, name in \"replaces\" what "
      "stands "
      "there; only if the rest is to go, pass on \"shorter\": true");
}

// Takes a text out of the block of code that it was written as.
void takeFence(std::string& markdown) {
  static const RE2 whole(R"((?s)\s*```(?:markdown|md)\n(.*\n)```\s*)"), next(R"((?m)^```(.*)$)");
  std::string text, language = "none";  // of the next block: without one, this is the end of the first
  if (!RE2::FullMatch(markdown, whole, &text)) return;
  RE2::PartialMatch(text, next, &language);
  if (!language.empty()) markdown = std::move(text);
}

}  // namespace

Result<std::string> shownText(const Document& document, std::string_view markdown, std::int64_t part,
                              std::string_view version) {
  auto parts = partsOf(markdown);
  auto number = std::max<std::int64_t>(part, 1);
  auto present = versionOf(markdown);
  if (number > std::ssize(parts)) return fail("document {} has no part {}, but {}", document.id, number, parts.size());
  if (number > 1 && text::isBlank(version)) {
    return fail("version is required with part {}: pass on the one that part 1 tells", number);
  }
  if (number > 1 && version != present) {
    return fail("document {} has changed since part 1 was read; begin with part 1 again", document.id);
  }
  bool isLast = number == std::ssize(parts);
  auto text = fmt::format("---\nid: {}\n", document.id);
  auto add = [&](std::string_view name, const std::string& value) {
    if (!value.empty()) text += fmt::format("{}: {}\n", name, text::replaceAll(value, "\n", " "));
  };
  add("title", document.title);
  add("summary", document.summary);
  if (document.spaceID) add("space_id", std::to_string(*document.spaceID));
  add("updated", document.updatedAt);
  if (document.archived) add("archived", "yes");
  if (!document.doubt.empty()) add("note", "this text may be old, as " + document.doubt);
  if (parts.size() > 1) {
    auto next = fmt::format(R"(; read on with "part": {}, "version": "{}")", number + 1, present);
    add("part", fmt::format("{} of {}{}", number, parts.size(), isLast ? "" : next));
  }
  if (isLast) add("version", present);
  return text + "---\n\n" + std::string(parts[std::size_t(number - 1)]);
}

Result<std::string> takeHead(std::string& markdown) {
  static const RE2 lines(
      R"(\s*---\nid: \d+\n(?:[a-z_]+: .*\n)*?(?:part: (\d+ of \d+).*\n)?(?:version: (\S+)\n)?---\n\n?)");
  takeFence(markdown);
  re2::StringPiece text(markdown);
  std::string part, version;
  bool isOurs = RE2::Consume(&text, lines, &part, &version) && !(part + version).empty();
  if (isOurs) markdown.erase(0, markdown.size() - text.size());
  if (part.empty()) return version;
  return fail("by the lines above it this is only part {}; pass on what changes alone, or the whole text", part);
}

Result<std::string> editedText(const DocumentEdit& edit, std::string_view body) {
  auto text = markup::editorToMarkdown(body);
  if (edit.replaced.empty()) {
    if (versionOf(text) != edit.version) {
      return fail("document {} has changed since it was read; read it again", edit.id);
    }
    TRY(checkWhole(text, *edit.markdown, edit.isShorter));
    return *edit.markdown;
  }
  const markup::EditorStyle style(markup::readEditorDocument(body).value_or(markup::EditorNode()));
  auto places = replaceWords(text, edit.replaced, *edit.markdown, edit.isEverywhere, style);
  if (places == 0) {
    return fail("the text that \"replaces\" names isn't in document {}, unless in addresses or mentions", edit.id);
  }
  if (places == 1 || edit.isEverywhere) return text;
  return fail("that text is there {} times; name more of it, or pass on \"everywhere\": true", places);
}

Result<std::string> editedBody(const DocumentEdit& edit, std::string_view body) {
  auto edited = markup::editDocument(body, TRY(editedText(edit, body)));
  if (!edited.lost) return std::move(edited.body);
  return fail("document {} wasn't changed, because the layout of \"{}\" would be lost; leave that part as it is",
              edit.id, *edited.lost);
}

}  // namespace pelora::wiki
