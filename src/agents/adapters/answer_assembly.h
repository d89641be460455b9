#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::agents {

// The answer of one turn that comes as several items: each streamed, and then perhaps told again as a whole. Between
// two items stands one blank line.
class AnswerAssembly {
 public:
  // The next piece of an item. Returns what continues the text that was shown so far.
  std::string add(std::string_view itemID, std::string_view piece);

  // An item's final text, which takes the place of what was streamed.
  void complete(std::string_view itemID, std::string_view text);

  // The connection to the model broke off: the item that was being streamed will come again from its start, under
  // another id.
  void startAgain();

  std::string text() const;
  std::string lastText() const { return items_.empty() ? "" : items_.back().text; }  // of the last item

 private:
  struct Item {
    std::string id, text;
    bool complete = false;
  };
  std::string show(std::string_view text, bool newItem);

  std::vector<Item> items_;
  std::string repeated_;  // shown already, and to come again
  std::string shown_;     // its last two characters
};

}  // namespace pelora::agents
