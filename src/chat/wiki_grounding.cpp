#include "chat/wiki_grounding.h"

#include <map>

#include "base/text.h"
#include "wiki/wanted_words.h"
#include "wiki/wiki.h"

namespace pelora::chat {

namespace {

constexpr int mostHits = 5, mostOfEach = 3, mostRecent = 5;
constexpr std::size_t longestExcerpt = 1200, longestPlace = 600, mostBefore = 200;  // characters
constexpr std::size_t longestTitle = 150;                                           // characters
constexpr std::size_t spacesBudget = 1500, leanBudget = 1500, budget = 6000;        // bytes

std::string cutWithDots(std::string_view text, std::size_t most) {
  if (text::cutCharacters(text, most).size() == text.size()) return std::string(text);
  if (most <= 3) return std::string(text::cutCharacters(text, most));
  return std::string(text::cutCharacters(text, most - 3)) += "...";
}

// The budgets are for the smallest context that models get by themselves. The user may have given them less, and some
// were trained for less.
std::size_t within(int contextSize, std::size_t budget) {
  constexpr int smallest = 8192;
  if (contextSize == 0) return budget;
  return budget * std::size_t(std::min(contextSize, smallest)) / smallest;
}

// As many as fit, and how many there are beside them.
std::string listOf(const std::vector<wiki::Space>& spaces, std::size_t budget) {
  std::string list;
  for (std::size_t i = 0; i < spaces.size(); ++i) {
    auto next =
        fmt::format("{}{} (id {})", i == 0 ? "" : ", ", cutWithDots(spaces[i].name, longestTitle), spaces[i].id);
    if (list.size() + next.size() > budget) return fmt::format("{} and {} more", list, spaces.size() - i);
    list += next;
  }
  return list;
}

std::string buildAmbientContext(Bridge& bridge, const Context& context, int contextSize) {
  auto spaces = wiki::listSpaces(bridge, context).value_or(std::vector<wiki::Space>());
  auto recent = wiki::listRecent(bridge, context, mostRecent).value_or(std::vector<wiki::DocRow>());
  if (spaces.empty() && recent.empty()) return {};
  std::string overview = "The user's wiki at a glance:\n";
  if (!spaces.empty()) overview += fmt::format("Spaces: {}.\n", listOf(spaces, within(contextSize, spacesBudget)));
  if (!recent.empty()) {
    overview += "Most recently updated documents:\n";
    for (const auto& document : recent) {
      overview += fmt::format("- [{}](/documents/{})\n", cutWithDots(document.title, longestTitle), document.id);
    }
  }
  return overview += '\n';
}

// As many of the documents as fit, the last one cut.
std::string buildGroundingSystemContent(const std::vector<wiki::DocRow>& documents, std::size_t budget) {
  std::string content =
      "Answer the user's question using the wiki context below. Cite the documents you rely on as "
      "[Title](/documents/ID). If the context does not contain the answer, say so plainly.\n\nWiki context:\n";
  for (const auto& document : documents) {
    auto section = fmt::format("\n## {} (/documents/{})\n{}\n", document.title, document.id, document.snippet);
    if (content.size() >= budget) break;
    auto left = budget - content.size();
    content += cutWithDots(section, left);
    if (section.size() > left) break;
  }
  return content;
}

// With the questions before it, without which it may not be understood; and alone, as it may be about something else.
// What is asked about a long text may stand behind all that a search looks at.
std::vector<std::string> queriesFor(const std::string& question, const std::string& before) {
  constexpr std::size_t mailSize = 300;
  const bool isMail = question.size() > mailSize;
  if (isMail && question.find('\n') != question.npos) return {question, question.substr(question.rfind('\n') + 1)};
  if (isMail || question.empty() || text::isBlank(before)) return {question};
  constexpr std::size_t enough = 200;  // characters; a whole conversation would take the model for vectors too long
  return {fmt::format("{} {}", question, text::cutCharacters(before, enough)), question};
}

std::vector<wiki::DocRow> findDocuments(wiki::Wiki& wiki, const Context& context,
                                        const std::vector<std::string>& queries) {
  std::vector<wiki::DocRow> documents;
  for (const auto& query : queries) {
    auto hits = wiki.search(context, query, queries.size() == 1 ? mostHits : mostOfEach);
    if (!hits) wiki.bridge().logf("[local-llm] grounding search failed: {}", hits.error().text());
    for (auto& hit : std::move(hits).value_or(std::vector<wiki::DocRow>())) {
      if (std::ranges::count(documents, hit.id, &wiki::DocRow::id) == 0) documents.push_back(std::move(hit));
    }
  }
  return documents;
}

// The beginning of a word that other forms of it have, too.
std::string_view stemOf(std::string_view word) {
  word = word.substr(0, word.find_last_not_of(".,:;!?\")") + 1);
  return text::cutBytes(word, std::max<std::size_t>(6, word.size() * 3 / 4));
}

// Where a text has the rarest words of a query close together. The search's own snippet counts "bis" like "Attest".
std::size_t placeOf(std::string_view query, const std::string& text) {
  constexpr std::size_t longestQuery = 2'000, shortestWord = 3, close = 200;  // bytes
  std::map<std::size_t, double> found;                                        // the weights of words by where they are
  const auto words = wiki::withBlanks(text::onOneLine(text::cutBytes(query, longestQuery)));
  for (auto word : text::split(words, " ")) {
    word = stemOf(word);
    if (word.size() < shortestWord) continue;
    std::vector<std::size_t> places;
    for (auto at = text.find(word); at != text.npos; at = text.find(word, at + 1)) places.push_back(at);
    for (auto at : places) found[at] += 1.0 / double(places.size());
  }
  std::size_t best = 0;
  double most = 0;
  for (auto first = found.begin(); first != found.end(); ++first) {
    double weight = 0;
    for (auto next = first; next != found.end() && next->first < first->first + close; ++next) weight += next->second;
    if (weight > most) best = first->first, most = weight;
  }
  return best;
}

// A short text whole, else the paragraphs with the places that the queries are about, and then the beginning.
std::string excerptOf(std::string_view text, const std::vector<std::string>& queries) {
  if (text::cutCharacters(text, longestExcerpt).size() == text.size()) return std::string(text);
  std::string excerpt;
  std::vector<std::size_t> shown = {0};
  for (const auto& query : queries) {
    auto place = placeOf(text::lower(query), text::lower(text));
    auto before = text::cutBytes(text, place - std::min(place, mostBefore));
    auto begin = std::max(before.size(), text.rfind('\n', place) + 1);
    auto isShown = [&](std::size_t other) { return place >= other && place < other + longestPlace / 2; };
    if (std::ranges::any_of(shown, isShown)) continue;
    shown.push_back(begin);
    excerpt += cutWithDots(text.substr(begin), longestPlace) + "\n\n";
  }
  return cutWithDots(excerpt.append(text), longestExcerpt);
}

}  // namespace

Grounding buildGroundingFloor(wiki::Wiki& wiki, const Context& context, std::string_view question, bool lean,
                              int contextSize, const std::string& before) {
  auto& bridge = wiki.bridge();
  if (bridge.config()->disableGrounding) return {};
  Grounding grounding{buildAmbientContext(bridge, context, contextSize), {}};
  const auto queries = queriesFor(text::trimmed(question), before);
  auto documents = findDocuments(wiki, context, queries);
  for (auto& document : documents) {
    if (!lean) {
      auto whole = wiki::readDoc(bridge, context, document.id);
      if (whole && !whole->bodyText.empty()) document.snippet = excerptOf(whole->bodyText, queries);
    }
    grounding.sources.push_back({.id = document.id,
                                 .title = document.title,
                                 .route = fmt::format("/documents/{}", document.id),
                                 .reason = "wiki search"});
  }
  if (!documents.empty()) {
    grounding.text += buildGroundingSystemContent(documents, within(contextSize, lean ? leanBudget : budget));
  }
  grounding.text = text::trim(grounding.text);
  return grounding;
}

}  // namespace pelora::chat
