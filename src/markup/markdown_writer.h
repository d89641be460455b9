#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "markup/markdown_line.h"

namespace pelora::markup {

// Puts a Markdown text together. Text that comes between two blocks is a paragraph; within a cell of a
// table all blocks become lines.
class MarkdownWriter {
 public:
  // A text that is read back into what it came from uses tags for what Markdown lacks: line breaks in
  // headings, paragraphs in cells, marks in odd places. It keeps all blanks, too. Others read better without.
  explicit MarkdownWriter(bool isReadBack = false) : exact_(isReadBack) {}

  // Any white space counts as one blank, unless the text is read back.
  void text(std::string_view text, const Marks& marks = {});
  void image(std::string_view address, std::string_view description, std::string_view title, Marks marks);
  bool hasText() const { return !line_.empty(); }  // of a block that hasn't ended
  void lineBreak();                                // two in a row end the paragraph

  // Ends the paragraph or heading, if there is any text.
  void endBlock();
  void beginHeading(int level);
  void endHeading();

  void codeBlock(std::string_view code, std::string_view language);
  void rule();
  void table(const std::vector<std::vector<std::string>>& rows);  // the first one is the header

  bool isInCell() const { return inCell_; }
  void beginCell();
  std::string takeCell();  // ends it

  void beginQuote();
  void endQuote() { close(); }
  void beginList(std::optional<int> number, bool hasBoxes = false);  // the first item's; none: bullets
  void endList();
  void beginItem(std::optional<bool> checked = {});  // with a box to check, or none
  void continueItem();                               // more for the item that has just ended; ends like one
  void keepItem();                                   // even if nothing comes
  void endItem() { close(); }

  std::string take();
  std::size_t size() const { return out_.size() + pending_; }

 private:
  struct List {
    char bullet;  // or what follows the number
    std::optional<int> number;
    bool hasBoxes = false;
    bool begun = false;
  };
  // A quote, an item or the document itself.
  struct Container {
    std::string marker = {};               // before the first line
    std::string indent = {};               // before the others
    bool tight = false;                    // no blank line before it
    std::optional<std::size_t> list = {};  // an item's
    bool begun = false;                    // the first line has been written
    std::optional<List> lastList = {};     // that has just ended in it
  };

  std::string takeLine(bool beginsLine);
  void block(std::string_view lines);
  void countItem(std::size_t list);
  void open(Container container);
  void close();

  const bool exact_;
  std::string out_;
  std::vector<MarkedText> line_;
  std::size_t pending_ = 0;  // about the size of the line in Markdown
  bool inCell_ = false;
  int heading_ = 0;
  std::vector<Container> containers_ = {{.begun = true}};
  std::vector<List> lists_;
  int nextNumber_ = 1;  // if the last numbered list went on
  int ignored_ = 0;     // containers that were opened within the deepest one
};

}  // namespace pelora::markup
