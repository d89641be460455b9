#include "markup/block_sources.h"

#include "markup/common_sequence.h"

namespace pelora::markup {

namespace {

// The words of a node, and how often each is there.
using Words = std::map<std::string, int>;

void addWords(const EditorNode& node, Words& words) {
  for (std::string_view rest = node.text; !rest.empty();) {
    auto word = rest.substr(0, rest.find_first_of(" \t\n"));
    if (!word.empty()) ++words[std::string(word)];
    rest.remove_prefix(std::min(word.size() + 1, rest.size()));
  }
  if (node.content.empty() && node.text.empty()) ++words[json::encode(node)];  // as an image
  for (const auto& part : node.content) addWords(part, words);
}

Words wordsOf(const EditorNode& node) {
  Words words;
  addWords(node, words);
  return words;
}

int countIn(const Words& words, const std::string& word) {
  auto known = words.find(word);
  return known == words.end() ? 0 : known->second;
}

// Whether at least so many of the words are among the others.
bool areMostlyIn(const Words& words, const Words& others, int percent = 50) {
  int common = 0, all = 0;
  for (const auto& [word, count] : words) common += std::min(count, countIn(others, word)), all += count;
  return common * 100 >= all * percent;
}

// A block as it was, or as it is now.
struct Side {
  const EditorNode& node;
  std::size_t place;
  std::string key = json::encode(node);
  Words words = wordsOf(node);
  const Side* other = nullptr;  // what it has become, or was
  int gap = 0;                  // how many of those before it have one
};
using Sides = std::vector<Side>;

// Those without another side.
std::vector<Side*> leftIn(Sides& sides) {
  std::vector<Side*> left;
  for (auto& side : sides) {
    side.gap = int(&side - sides.data()) - int(left.size());
    if (!side.other) left.push_back(&side);
  }
  return left;
}

// Pairs as many of those that are left as stand in the same order. Whether there were any.
template <class IsSame>
bool pairUp(Sides& before, Sides& now, IsSame isSame) {
  auto old = leftIn(before), current = leftIn(now);
  auto pairs = commonSequence(int(old.size()), int(current.size()),
                              [&](int a, int b) { return isSame(*old[std::size_t(a)], *current[std::size_t(b)]); });
  for (auto [a, b] : pairs) {
    old[std::size_t(a)]->other = current[std::size_t(b)];
    current[std::size_t(b)]->other = old[std::size_t(a)];
  }
  return !pairs.empty();
}

Words addedIn(const Sides& now) {
  Words added;
  for (const auto& one : now) {
    for (const auto& [word, count] : one.words) {
      added[word] += std::max(0, count - (one.other ? countIn(one.other->words, word) : 0));
    }
  }
  return added;
}

// A list that has lost its first item begins as before, though the next one still has its own number. Not one that
// was cut in two: the first item is among what was `added` then.
void keepNumber(const EditorNode& before, EditorNode& list, const Words& added) {
  auto first = numberAt(before.attrs, "start", 1), number = numberAt(list.attrs, "start", 1);
  bool isOfNext = number > first && number < first + std::ssize(before.content) &&
                  json::encode(list.content[0]) != json::encode(before.content[0]);
  if (isOfNext && !areMostlyIn(wordsOf(before.content[0]), added)) list.attrs = before.attrs;
}

// Who cuts a list or a paragraph in two has two of it: the new one stands near that which has lost its words.
const Side* otherHalfOf(const Side& one, const Sides& now) {
  constexpr std::size_t reach = 20;
  for (auto i = one.place - std::min(one.place, reach); i < std::min(one.place + reach, now.size()); ++i) {
    const auto* whole = now[i].other;
    if (whole && areMostlyIn(one.words, whole->words, 75) && !areMostlyIn(one.words, now[i].words)) return whole;
  }
  return nullptr;
}

}  // namespace

Sources findSources(const std::vector<const EditorNode*>& before, Nodes& written) {
  Sides old, now;
  for (std::size_t i = 0; i < before.size(); ++i) {
    if (before[i]) old.push_back({*before[i], i});
  }
  for (const auto& node : written) now.push_back({node, now.size()});
  auto isKind = [](auto& a, auto& b) { return kindOf(a.node) == kindOf(b.node); };
  bool hasMoved = true;
  while (hasMoved) hasMoved = pairUp(old, now, [](auto& a, auto& b) { return a.key == b.key; });
  for (int percent : {75, 50}) {  // something like it may have been added beside it
    pairUp(old, now, [&](auto& a, auto& b) { return isKind(a, b) && areMostlyIn(a.words, b.words, percent); });
  }
  pairUp(old, now, [&](auto& a, auto& b) { return isKind(a, b) && a.gap == b.gap; });

  const auto added = addedIn(now);
  for (const auto& one : now) {
    auto& node = written[one.place];
    if (one.other && node.type == "orderedList") keepNumber(one.other->node, node, added);
  }
  Sources sources;
  for (const auto& one : old) {  // what is gone with its words was meant to go
    if (!one.other && areMostlyIn(one.words, added)) sources.scattered.push_back(one.place);
  }
  // Of any kind: the list that was made of some lines stands in their box.
  pairUp(old, now, [](auto& a, auto& b) { return a.gap == b.gap; });
  for (const auto& one : now) {
    const auto* source = one.other ? one.other : otherHalfOf(one, now);
    sources.of.push_back(source ? std::optional(source->place) : std::nullopt);
  }
  return sources;
}

}  // namespace pelora::markup
