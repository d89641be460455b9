#include "markup/edited_line.h"

#include "markup/common_sequence.h"

namespace pelora::markup {

namespace {

// What a node shows; a sign of its own for a thing.
std::string textOf(const EditorNode& node) {
  auto text = node.text + mentionedIn(node);
  if (!text.empty()) return text;
  return node.type == "hardBreak" ? "\n" : node.type == "image" ? "\1" : "\2";
}

// A word, a blank, a sign or a thing of a line.
struct Word {
  const EditorNode* source;  // that it is of; none for a new one
  std::string text;
  EditorNode node;  // that it would be alone
  std::string key = json::encode(node);
};

std::vector<Word> wordsOf(const Nodes& content, bool inPieces = false) {
  auto isWordPart = [&](char c) { return std::isalnum(static_cast<unsigned char>(c)) || (c & 0x80 && !inPieces); };
  std::vector<Word> words;
  for (const auto& node : content) {
    const auto text = textOf(node);
    for (std::size_t at = 0, end = 0; at < text.size(); at = end) {
      while (end < text.size() && isWordPart(text[end])) ++end;
      end = node.text.empty() && !inPieces ? text.size() : std::max(end, at + 1);
      EditorNode alone{.type = node.type, .attrs = node.attrs, .marks = node.marks};
      if (!node.text.empty()) alone.text = text.substr(at, end - at);
      words.push_back({&node, text.substr(at, end - at), std::move(alone)});
    }
  }
  return words;
}

void append(Nodes& line, EditorNode node) {
  bool joins = !line.empty() && line.back().type == "text" && node.type == "text" &&
               json::encode(line.back().marks) == json::encode(node.marks);
  if (joins) {
    line.back().text += node.text;
  } else {
    line.push_back(std::move(node));
  }
}

Nodes lineOf(const std::vector<Word>& words) {
  Nodes line;
  for (auto word = words.begin(); word != words.end();) {
    const auto* source = word->source;
    if (!source) {
      append(line, (word++)->node);
      continue;
    }
    std::string text;
    for (; word != words.end() && word->source == source; ++word) text += word->text;
    bool isWhole = text == textOf(*source);
    append(line, isWhole ? *source : EditorNode{.type = "text", .marks = source->marks, .text = std::move(text)});
  }
  return line;
}

}  // namespace

std::optional<Nodes> editLine(const Nodes& before, const Nodes& seen, const Nodes& written) {
  const auto old = wordsOf(before, true), was = wordsOf(seen), is = wordsOf(written);
  // Some aren't seen, "H2O" may be of several nodes, and readers make a link of an address in quotes.
  std::vector<std::pair<const Word*, const Word*>> places;
  const auto* oldEnd = old.data() + old.size();
  for (const auto* begin = old.data(); places.size() < was.size(); ++begin) {
    if (begin == oldEnd) return {};
    const auto& text = was[places.size()].text;
    std::string found;
    const auto* end = begin;
    while (end != oldEnd && found.size() < text.size()) found += (end++)->text;
    if (found == text) places.emplace_back(begin, end), begin = end - 1;
  }

  auto kept = commonSequence(int(was.size()), int(is.size()),
                             [&](int a, int b) { return was[std::size_t(a)].key == is[std::size_t(b)].key; });
  kept.emplace_back(int(was.size()), int(is.size()));
  std::map<std::string_view, std::size_t> gone;
  std::size_t next = 0, nextWritten = 0;
  for (auto [keptWord, keptWritten] : kept) {
    for (; next < std::size_t(keptWord); ++next) gone.emplace(was[next].key, next);
    ++next;
  }
  // Where a word has stood that isn't kept in its place: right behind the one before it, or anywhere.
  auto movedFrom = [&](const Word& word, std::optional<std::size_t> before) -> std::optional<std::size_t> {
    if (before && *before + 1 < was.size() && was[*before + 1].key == word.key) return *before + 1;
    auto same = word.text == " " ? gone.end() : gone.find(word.key);
    return same == gone.end() ? std::nullopt : std::optional(same->second);
  };

  std::vector<Word> line;
  const auto* copied = old.data();
  auto copyTo = [&](const Word* end) { line.insert(line.end(), copied, end), copied = end; };
  next = 0;
  for (auto [keptWord, keptWritten] : kept) {
    std::optional<std::size_t> model, moved;  // what is new is marked as what it replaces, or stands in
    for (auto i = next; i < std::size_t(keptWord) && (!model || was[*model].text == " "); ++i) model = i;
    if (next > 0) copyTo(places[next - 1].second);
    if (model) copyTo(places[next].first);
    bool isWithin = !model && next > 0 && next < was.size();
    if (isWithin && places[next].first->source == (copied - 1)->source) model = next;
    for (; nextWritten < std::size_t(keptWritten); ++nextWritten) {
      const auto& node = is[nextWritten].node;
      moved = movedFrom(is[nextWritten], moved);
      auto like = moved ? moved : model;
      line.push_back({nullptr, "", like ? withRest(*places[*like].first->source, was[*like].node, node) : node});
    }
    for (; next < std::size_t(keptWord); ++next) copyTo(places[next].first), copied = places[next].second;
    ++next, ++nextWritten;
  }
  copyTo(oldEnd);
  return lineOf(line);
}

EditorNode withRest(const EditorNode& before, const EditorNode& seen, EditorNode written) {
  if (seen.marks.size() == written.marks.size() && json::encode(seen.marks) == json::encode(written.marks)) {
    written.marks = before.marks;
  } else {
    for (const auto& mark : before.marks) {
      auto isIn = [&](const EditorNode& node) {
        return std::any_of(node.marks.begin(), node.marks.end(), [&](auto& other) { return other.type == mark.type; });
      };
      if (!isIn(seen) && !isIn(written)) written.marks.push_back(mark);
    }
  }
  if (!written.text.empty() || kindOf(seen) != kindOf(written) || !returns(before, seen)) return written;
  if (seen.type == written.type || seen.type != before.type) written.type = before.type;
  for (const auto& [name, value] : before.attrs.items()) {
    if (!seen.attrs.contains(name) && !written.attrs.contains(name)) written.attrs[name] = value;
  }
  return written;
}

}  // namespace pelora::markup
