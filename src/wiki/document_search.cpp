#include <algorithm>
#include <map>

#include "base/text.h"
#include "bridge/cloud.h"
#include "wiki/text_search.h"
#include "wiki/wanted_words.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

namespace {

constexpr int fusedHits = 50;  // that either ranking brings in
constexpr std::size_t enoughWhileTyping = 5;

using Rows = std::vector<std::int64_t>;

// Reciprocal rank fusion: documents that are high in several rankings come first, after one that was asked for by its
// title.
std::vector<DocRow> fuse(std::vector<std::vector<DocRow>> rankings, std::string_view query, std::size_t limit) {
  auto title = wantedBy(query).title;
  std::map<std::int64_t, double> scores;
  std::vector<DocRow> documents;
  for (auto& ranking : rankings) {
    double place = 60;
    for (auto& document : ranking) {
      auto [score, isNew] = scores.try_emplace(document.id);
      score->second += wantedBy(document.title).title == title ? 1 : 1 / ++place;
      if (isNew) documents.push_back(std::move(document));
    }
  }
  std::ranges::stable_sort(documents, std::greater(), [&](const DocRow& document) { return scores[document.id]; });
  documents.resize(std::min(documents.size(), limit));
  return documents;
}

}  // namespace

Result<std::vector<DocRow>> Wiki::search(const Context& context, const std::string& query, int limit,
                                         std::int64_t spaceID, bool isPatient, std::string* note) {
  if (text::isBlank(query)) return std::vector<DocRow>();
  if (limit <= 0) limit = usualLimit;
  auto account = TRY(readerOf(bridge_));
  auto& database = bridge_.database();
  auto byWords = TRY(searchTexts(database, context, account, query, std::max(limit, fusedHits), spaceID, note));
  // People who type wait for each letter, and the meaning of half a word is a guess.
  bool isEnough = wantedBy(query).isTyped && byWords.size() >= enoughWhileTyping;
  const Likeness likeness{query, fusedHits, spaceID, isPatient && byWords.empty()};
  auto similar = isEnough ? Rows() : embeddings_.similar(context, account, likeness);
  if (similar.empty()) {
    if (std::ssize(byWords) > limit) byWords.resize(std::size_t(limit));
    return byWords;
  }
  auto byMeaning = TRY(readHits(database, context, similar));
  return fuse({std::move(byWords), std::move(byMeaning)}, query, std::size_t(limit));
}

}  // namespace pelora::wiki
