#include "agents/adapters/answer_assembly.h"

#include <algorithm>
#include <utility>

namespace pelora::agents {

namespace {

// The line breaks that are missing between two texts for one blank line.
std::string boundary(std::string_view before, std::string_view after) {
  if (before.empty() || after.empty()) return {};
  auto end = before.size() - std::min(before.find_last_not_of('\n') + 1, before.size());
  auto start = std::min(after.find_first_not_of('\n'), after.size());
  return std::string(2 - std::min<std::size_t>(2, start + end), '\n');
}

}  // namespace

std::string AnswerAssembly::add(std::string_view itemID, std::string_view piece) {
  if (piece.empty()) return {};
  bool newItem = items_.empty() || (!itemID.empty() && items_.back().id != itemID);
  if (newItem) items_.push_back({.id = std::string(itemID)});
  auto& text = items_.back().text += piece;
  if (repeated_.empty()) return show(piece, newItem);

  if (repeated_.starts_with(text)) return {};
  auto repeated = std::exchange(repeated_, {});
  if (text.starts_with(repeated)) return show(std::string_view(text).substr(repeated.size()), false);
  return show(text, true);  // the model says something else this time
}

std::string AnswerAssembly::show(std::string_view text, bool newItem) {
  auto next = (newItem ? boundary(shown_, text) : "").append(text);
  shown_ += next;
  shown_.erase(0, shown_.size() - std::min<std::size_t>(shown_.size(), 2));
  return next;
}

void AnswerAssembly::complete(std::string_view itemID, std::string_view text) {
  auto item = std::find_if(items_.begin(), items_.end(), [&](const Item& one) { return one.id == itemID; });
  if (item == items_.end()) item = items_.insert(item, {.id = std::string(itemID)});
  item->text = text;
  item->complete = true;
}

void AnswerAssembly::startAgain() {
  if (items_.empty() || items_.back().complete) return;
  if (repeated_.empty()) repeated_ = std::move(items_.back().text);
  items_.pop_back();
}

std::string AnswerAssembly::text() const {
  std::string whole;
  for (const auto& item : items_) whole += boundary(whole, item.text) + item.text;
  return whole;
}

}  // namespace pelora::agents
