#include "markup/markdown_writer.h"

#include "base/text.h"

namespace pelora::markup {

namespace {

// Every line repeats the marks of all quotes and items that it stands in.
constexpr std::size_t mostContainers = 20;

std::string withoutTrailingBlanks(std::string text) {
  text.erase(text.find_last_not_of(' ') + 1);
  return text;
}

bool isSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

}  // namespace

void MarkdownWriter::text(std::string_view text, const Marks& marks) {
  bool afterSpace = line_.empty() || isSpace(line_.back().text.back());
  std::string words;
  for (char c : text) {
    bool space = isSpace(c) && !(exact_ && c == '\t');
    if (exact_ || !space || !afterSpace) words += space ? ' ' : c;
    afterSpace = space;
  }
  if (words.empty()) return;
  pending_ += words.size() + marks.link.size();
  bool joins = !line_.empty() && line_.back().marks == marks && line_.back().text != "\n";
  if (joins) {
    line_.back().text += words;
  } else {
    line_.push_back({std::move(words), marks});
  }
}

void MarkdownWriter::image(std::string_view address, std::string_view description, std::string_view title,
                           Marks marks) {
  marks.written = true;
  line_.push_back({toMarkdownImage(address, description, title), marks});
  pending_ += line_.back().text.size();
}

void MarkdownWriter::lineBreak() {
  if (line_.empty()) return;
  bool isSecond = line_.back().text == "\n", isThird = isSecond && line_[line_.size() - 2].text == "\n";
  if (isSecond && !inCell_ && !exact_) return endBlock();
  if (!isSecond || (exact_ && !isThird)) line_.push_back({"\n", {}});
}

void MarkdownWriter::endBlock() {
  if (inCell_) {
    lineBreak();
    if (exact_) lineBreak();
    return;
  }
  if (line_.empty()) return;
  auto level = std::exchange(heading_, 0);
  auto line = takeLine(level == 0);
  if (line.empty()) return;
  if (level > 0) {
    line = text::replaceAll(std::move(line), "  \n", exact_ ? "<br>" : " ");
    if (line.ends_with('#')) line.insert(line.size() - 1, 1, '\\');  // else it closes the heading
    line.insert(0, std::string(std::size_t(level), '#') + ' ');
  }
  block(line);
}

void MarkdownWriter::beginHeading(int level) {
  endBlock();
  heading_ = std::clamp(level, 1, 6);
}

void MarkdownWriter::endHeading() {
  endBlock();
  heading_ = 0;
}

void MarkdownWriter::codeBlock(std::string_view code, std::string_view language) {
  if (inCell_) return text(code, {.code = true});
  endBlock();
  auto fence = codeFence(code, 3);
  block(fmt::format("{0}{1}\n{2}{3}{0}", fence, language, code, code.empty() ? "" : "\n"));
}

void MarkdownWriter::rule() {
  endBlock();
  if (!inCell_) block("***");  // "---" after the "- " of an item would be a rule without the item
}

void MarkdownWriter::table(const std::vector<std::vector<std::string>>& rows) {
  endBlock();
  std::size_t columns = 0;
  for (const auto& row : rows) columns = std::max(columns, row.size());
  if (columns == 0) return;
  std::string lines;
  for (const auto& row : rows) {
    bool header = &row == &rows.front();
    lines += header ? "| " : "\n| ";
    lines += text::join(row, " | ");
    for (auto i = row.size(); header && i < columns; ++i) lines += " | ";
    lines += " |";
    if (!header) continue;
    lines += "\n|";
    for (std::size_t i = 0; i < columns; ++i) lines += " --- |";
  }
  block(lines);
}

void MarkdownWriter::beginCell() {
  endBlock();
  inCell_ = true;
}

std::string MarkdownWriter::takeCell() {
  inCell_ = false;
  heading_ = 0;
  auto line = takeLine(false);
  return text::replaceAll(text::replaceAll(std::move(line), "  \n", "<br>"), "|", "\\|");
}

std::string MarkdownWriter::takeLine(bool beginsLine) {
  pending_ = 0;
  return toMarkdownLine(std::exchange(line_, {}), {.beginsLine = beginsLine, .exact = exact_});
}

void MarkdownWriter::beginQuote() {
  endBlock();
  open({.marker = "> ", .indent = "> "});
}

void MarkdownWriter::beginList(std::optional<int> number, bool hasBoxes) {
  endBlock();
  // Two lists in a row are one, unless their items are marked differently. Boxes do that, too.
  char bullet = number ? '.' : '-', other = number ? ')' : '+';
  bool countsOn = number.value_or(1) == 1 || number == nextNumber_;
  if (exact_ && !countsOn) std::swap(bullet, other);  // "12. Mai" is taken for a date
  const auto& last = containers_.back().lastList;
  if (last && last->bullet == bullet && last->hasBoxes == hasBoxes) bullet = other;
  if (number) number = std::clamp(*number, 0, 999'999'999);
  lists_.push_back({bullet, number, hasBoxes});
}

void MarkdownWriter::endList() {
  endBlock();
  if (lists_.back().begun) containers_.back().lastList = lists_.back();
  nextNumber_ = lists_.back().number.value_or(nextNumber_);
  lists_.pop_back();
}

void MarkdownWriter::beginItem(std::optional<bool> checked) {
  endBlock();
  auto& list = lists_.back();
  auto marker = list.number ? fmt::format("{}{} ", *list.number, list.bullet) : fmt::format("{} ", list.bullet);
  std::string_view box = !checked ? "" : *checked ? "[x] " : "[ ] ";
  // The first item stands directly below a paragraph only where Markdown lets a list begin there.
  bool nested = lists_.size() > 1 && list.number.value_or(1) == 1;
  open({.marker = fmt::format("{}{}", marker, box),
        .indent = std::string(marker.size(), ' '),
        .tight = list.begun || nested,
        .list = lists_.size() - 1});
}

void MarkdownWriter::keepItem() {
  endBlock();
  auto& item = containers_.back();
  if (ignored_ > 0 || item.begun || !item.list) return;  // a page may have items outside lists
  item.tight = lists_[*item.list].begun;                 // right below a paragraph its mark would mean something else
  block("");
}

void MarkdownWriter::continueItem() {
  endBlock();
  open({.marker = "  ", .indent = "  ", .tight = true});
}

std::string MarkdownWriter::take() {
  endBlock();
  if (!out_.empty()) out_ += '\n';
  return std::exchange(out_, {});
}

void MarkdownWriter::open(Container container) {
  if (inCell_ || ignored_ > 0 || containers_.size() > mostContainers) {
    ++ignored_;
  } else {
    containers_.push_back(std::move(container));
  }
}

void MarkdownWriter::close() {
  endBlock();
  if (ignored_ > 0) {
    --ignored_;
  } else {
    containers_.pop_back();
  }
}

void MarkdownWriter::block(std::string_view lines) {
  auto next = std::find_if(containers_.begin(), containers_.end(), [](auto& container) { return !container.begun; });
  bool tight = next != containers_.end() && next->tight;
  std::string indent;
  for (auto container = containers_.begin(); container != next; ++container) indent += container->indent;
  if (!out_.empty()) out_ += tight ? "\n" : '\n' + withoutTrailingBlanks(indent) + '\n';

  auto prefix = indent;  // containers that begin with this block show their markers once
  for (; next != containers_.end(); ++next) {
    prefix += next->marker;
    indent += next->indent;
    next->begun = true;
    if (next->list) countItem(*next->list);
  }
  for (auto& container : containers_) container.lastList.reset();

  for (auto line : text::split(lines, "\n")) {
    if (line.data() != lines.data()) out_ += '\n';
    out_ += line.empty() ? withoutTrailingBlanks(prefix) : prefix;
    out_ += line;
    prefix = indent;
  }
}

void MarkdownWriter::countItem(std::size_t index) {
  lists_[index].begun = true;
  if (lists_[index].number) ++*lists_[index].number;
}

}  // namespace pelora::markup
