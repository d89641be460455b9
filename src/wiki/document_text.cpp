#include "wiki/document_text.h"

#include <re2/re2.h>

#include <algorithm>
#include <unordered_set>

#include "base/text.h"
#include "markup/edited_document.h"
#include "markup/editor_document.h"
#include "markup/editor_to_markdown.h"
#include "wiki/replaced_words.h"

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

// That a reader sees.
std::int64_t charactersOf(std::string_view text) {
  return std::count_if(text.begin(), text.end(), [](unsigned char c) { return c > ' ' && (c & 0xC0) != 0x80; });
}

// Whether another text has two thirds of this one, wherever they stand there. Looks for pieces of a few letters, as not
// every language has blanks between its words.
bool hasMostOf(std::string_view text, std::string_view another) {
  constexpr std::size_t length = 6;
  const auto before = markup::lettersOf(text), after = markup::lettersOf(another);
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
      "stands there; pass on \"shorter\": true only if the rest is to go, or this is all of it in other words");
}

// Takes a text out of the block of code that it was written as, unless that ends before the text does.
void takeFence(std::string& markdown) {
  static const RE2 whole(R"((?s)\s*(````?)(?:markdown|md)\n(.*\n)(````?)\s*)");
  std::string begin, text, end;
  if (!RE2::FullMatch(markdown, whole, &begin, &text, &end) || begin != end) return;
  bool inCode = false;
  for (auto line : text::split(text, "\n")) {
    line = text::trim(line);
    if (!line.starts_with("```")) continue;
    if (inCode && line.find_first_not_of('`') != line.npos) return;  // a second beginning: the first was the end
    inCode = !inCode;
  }
  if (!inCode) markdown = std::move(text);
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

Result<std::string> editedText(const DocumentEdit& edit, std::string_view body, std::string* note) {
  auto text = markup::editorToMarkdown(body);
  if (edit.replaced.empty()) {
    if (versionOf(text) != edit.version) {
      return fail("document {} has changed since it was read; read it again", edit.id);
    }
    TRY(checkWhole(text, *edit.markdown, edit.isShorter));
    return *edit.markdown;
  }
  const markup::EditorStyle style(markup::readEditorDocument(body).value_or(markup::EditorNode()));
  const auto before = text;
  const auto [places, longer] = replaceWords(text, edit.replaced, *edit.markdown, edit.isEverywhere, style);
  if (places == 0) {
    return fail("the text that \"replaces\" names isn't in document {}, unless in addresses or mentions", edit.id);
  }
  if (note && edit.isEverywhere && !longer.empty()) {
    *note = fmt::format("These words were left as they are: {}", fmt::join(longer, ", "));
    *note = text::cutCharacters(*note, 1'000);
  }
  if (note && text == before) *note = "Nothing in its text has changed.";
  if (places == 1 || edit.isEverywhere) return text;
  return fail("that text is there {} times; name more of it, or pass on \"everywhere\": true", places);
}

Result<std::string> editedBody(const DocumentEdit& edit, std::string_view body, std::string* note) {
  auto edited = markup::editDocument(body, TRY(editedText(edit, body, note)), edit.replaced);
  if (!edited.lost) return std::move(edited.body);
  return fail(
      "document {} wasn't changed, because the layout of \"{}\" would be lost; leave that part as it is, "
      "or name all of it in \"replaces\" if it is to go",
      edit.id, *edited.lost);
}

}  // namespace pelora::wiki
