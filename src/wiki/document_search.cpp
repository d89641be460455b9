#include <algorithm>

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
  struct Hit {
    DocRow document;
    double score;
  };
  std::vector<Hit> hits;
  for (auto& ranking : rankings) {
    for (std::size_t i = 0; i < ranking.size(); ++i) {
      bool isAskedFor = wantedBy(ranking[i].title).title == title;
      auto share = isAskedFor ? 1 : 1.0 / double(60 + i + 1);
      auto known = std::find_if(hits.begin(), hits.end(), [&](auto& hit) { return hit.document.id == ranking[i].id; });
      if (known != hits.end()) {
        known->score += share;
      } else {
        hits.push_back({std::move(ranking[i]), share});
      }
    }
  }
  std::stable_sort(hits.begin(), hits.end(), [](auto& a, auto& b) { return a.score > b.score; });
  if (hits.size() > limit) hits.resize(limit);
  std::vector<DocRow> documents;
  for (auto& hit : hits) documents.push_back(std::move(hit.document));
  return documents;
}

}  // namespace

Result<std::vector<DocRow>> Wiki::search(const Context& context, const std::string& query, int limit,
                                         std::int64_t spaceID, bool isPatient) {
  if (text::isBlank(query)) return std::vector<DocRow>();
  if (limit <= 0) limit = usualLimit;
  auto account = TRY(readerOf(bridge_));
  auto& database = bridge_.database();
  auto byWords = TRY(searchTexts(database, context, account, query, std::max(limit, fusedHits), spaceID));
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
