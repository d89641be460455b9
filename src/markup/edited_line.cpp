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
  const EditorNode* source;  // that it is a part of; none for a new one
  std::string text;
  EditorNode node;  // with this word alone
  std::string key = json::encode(node);
};

// In pieces, letters beyond ASCII and mentions are cut, too.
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

// The pieces of a word.
struct Pieces {
  const Word *begin, *end;
};

// Where all the seen words stand in the line that people have. Nothing when one isn't found. They may be of other nodes
// there, as the "H2O" of three, or “https://a.b”, of which readers make a link behind the quotation mark.
std::optional<std::vector<Pieces>> findWords(const std::vector<Word>& seen, const std::vector<Word>& pieces) {
  std::vector<Pieces> places;
  const auto* last = pieces.data() + pieces.size();
  for (const auto* begin = pieces.data(); places.size() < seen.size(); ++begin) {
    if (begin == last) return {};
    const auto& text = seen[places.size()].text;
    std::string found;
    const auto* end = begin;
    while (end != last && found.size() < text.size()) found += (end++)->text;
    if (found == text) places.push_back({begin, end}), begin = end - 1;
  }
  return places;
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
  const auto pieces = wordsOf(before, true), old = wordsOf(seen), now = wordsOf(written);
  const auto found = findWords(old, pieces);
  if (!found) return {};
  const auto& places = *found;

  auto kept = commonSequence(int(old.size()), int(now.size()),
                             [&](int a, int b) { return old[std::size_t(a)].key == now[std::size_t(b)].key; });
  kept.emplace_back(int(old.size()), int(now.size()));  // the end of both
  std::map<std::string_view, std::size_t> gone;         // the others, and where they have stood
  std::size_t next = 0;
  for (auto [keptOld, keptNow] : kept) {
    for (; next < std::size_t(keptOld); ++next) gone.emplace(old[next].key, next);
    ++next;
  }
  // Where a word has stood that isn't kept in its place: right behind the one before it, or anywhere.
  auto movedFrom = [&](const Word& word, std::optional<std::size_t> last) -> std::optional<std::size_t> {
    if (last && *last + 1 < old.size() && old[*last + 1].key == word.key) return *last + 1;
    auto same = word.text == " " ? gone.end() : gone.find(word.key);
    return same == gone.end() ? std::nullopt : std::optional(same->second);
  };

  std::vector<Word> line;
  const auto* copied = pieces.data();
  auto copyTo = [&](const Word* end) { line.insert(line.end(), copied, end), copied = end; };
  next = 0;
  std::size_t nextNow = 0;
  for (auto [keptOld, keptNow] : kept) {      // with what is new before it, and without what has gone there
    std::optional<std::size_t> model, moved;  // what is new is marked as what it replaces, or stands in
    for (auto i = next; i < std::size_t(keptOld) && (!model || old[*model].text == " "); ++i) model = i;
    if (next > 0) copyTo(places[next - 1].end);
    if (model) copyTo(places[next].begin);
    bool isWithin = !model && next > 0 && next < old.size();
    if (isWithin && places[next].begin->source == (copied - 1)->source) model = next;
    for (; nextNow < std::size_t(keptNow); ++nextNow) {
      const auto& node = now[nextNow].node;
      moved = movedFrom(now[nextNow], moved);
      auto like = moved ? moved : model;
      line.push_back({nullptr, "", like ? withRest(*places[*like].begin->source, old[*like].node, node) : node});
    }
    for (; next < std::size_t(keptOld); ++next) copyTo(places[next].begin), copied = places[next].end;
    ++next, ++nextNow;
  }
  copyTo(pieces.data() + pieces.size());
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
