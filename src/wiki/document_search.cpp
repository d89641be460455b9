#include <algorithm>
#include <span>

#include "base/text.h"
#include "bridge/cloud.h"
#include "wiki/wanted_words.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

namespace {

constexpr std::size_t longestSnippet = 300;  // characters
constexpr int fusedHits = 50;                // that either ranking brings in

// People type and wait: a search has 16 ms, one frame, in a hundred thousand documents as well. So much may be
// done there, in hits: to compare them with each other; to count all of a query's words, which ranking does; to find
// out which have several words; and to look up when each was changed.
constexpr std::int64_t mostRanked = 5'000, mostCounted = 50'000, mostCrossed = 100'000, mostLookedUp = 500;
constexpr std::int64_t sample = 2'000;  // documents that tell how frequent a word is

struct Word : WantedWord {
  std::int64_t hits = 0;  // about how many, where there are many documents
};

std::string whole(const Word& word) { return word.whole; }
std::string longer(const Word& word) { return word.longer.empty() ? word.whole : word.longer; }

// People know pages by their titles, and a longer word is quickly found there.
std::string wholeOrInTitle(const Word& word) {
  return word.longer.empty() ? word.whole : fmt::format("({} OR title : {})", word.whole, word.longer);
}

// Those that tell most: as many as have `most` hits together, at least one. The rarest stand first.
std::span<const Word> telling(std::span<const Word> words, std::int64_t most) {
  std::size_t count = 0;
  while (count < words.size() && ((most -= words[count].hits) >= 0 || count == 0)) ++count;
  return words.first(count);
}

// Without text of its own a document is shown by its summary.
std::string snippetOf(std::string_view excerpt, std::string_view summary) {
  return text::onOneLine(text::cutCharacters(text::isBlank(excerpt) ? summary : excerpt, longestSnippet));
}

DocRow hitOf(const Row& row) {
  return {row.number(0), row.text(1), snippetOf(row.view(2), row.view(3)), row.maybeNumber(4), row.text(5)};
}

Result<std::optional<DocRow>> readHit(Bridge& bridge, const Context& context, std::int64_t row) {
  const Query query = {R"(SELECT id, title, substr(body_text, 1, 200), summary, space_id, updated_at FROM documents
                          WHERE row_id = ?)",
                       {row}};
  std::optional<DocRow> hit;
  TRY(bridge.database().read(context, query, into(hit, hitOf)));
  return hit;
}

// One search through the texts of an account's documents.
class TextSearch {
 public:
  TextSearch(Bridge& bridge, const Context& context, const Account& account, int limit, std::int64_t spaceID)
      : bridge_(bridge), context_(context), account_(account), limit_(limit), spaceID_(spaceID) {}

  // What has all the words, else one of those that tell most.
  Result<std::vector<DocRow>> find(std::string_view query) {
    auto wanted = wantedBy(query);
    if (wanted.words.empty()) return std::vector<DocRow>();
    auto words = TRY(byRarity(wanted.words));
    auto hits = TRY(findAll(words, wanted.isTyped));
    if (!hits.empty() || words.size() == 1) return hits;
    return findAny(words);
  }

 private:
  Result<> read(const Query& query, const RowHandler& row) { return bridge_.database().read(context_, query, row); }
  bool amongMany() const { return rows_ > mostRanked; }

  static std::string join(std::span<const Word> words, std::string_view separator, std::string (*form)(const Word&)) {
    std::vector<std::string> matches;
    std::transform(words.begin(), words.end(), std::back_inserter(matches), form);
    return text::join(matches, separator);
  }

  // Counting among the last documents is enough for that.
  Result<std::vector<Word>> byRarity(const std::vector<WantedWord>& wanted) {
    TRY(read({"SELECT max(row_id) FROM documents"}, into(rows_, numberOf(0))));
    std::vector<Word> words;
    for (const auto& word : wanted) {
      std::optional<std::int64_t> count = 0;
      const Query query = {"SELECT count(*) FROM documents_fts WHERE documents_fts MATCH ? AND rowid > ?",
                           {word.whole, *rows_ - sample}};
      if (amongMany() && wanted.size() > 1) TRY(read(query, into(count, numberOf(0))));
      words.push_back({word, *count * *rows_ / sample});
    }
    std::stable_sort(words.begin(), words.end(), [](auto& a, auto& b) { return a.hits < b.hits; });
    return words;
  }

  Result<std::vector<DocRow>> findAll(std::span<const Word> words, bool isTyped) {
    bool goesOn = std::any_of(words.begin(), words.end(),
                              [&](auto& word) { return !word.longer.empty() && (isTyped || word.hits == 0); });
    // What most documents have tells nothing beside other words.
    while (words.size() > 1 && words.back().hits > *rows_ / 2) words = words.first(words.size() - 1);
    // In a space of many, longer words will be needed as well, and both would take too long.
    bool onlyLonger = isTyped && spaceID_ != 0 && amongMany();
    auto hits = onlyLonger ? std::vector<DocRow>() : TRY(findWhole(words));
    bool isEnough = isTyped ? int(hits.size()) >= limit_ : !hits.empty();
    if (goesOn && !isEnough) add(hits, TRY(findLonger(words)));
    return hits;
  }

  Result<std::vector<DocRow>> findAny(std::span<const Word> words) {
    std::vector<DocRow> hits;
    while (hits.empty() && !words.empty()) {
      auto some = telling(words, mostRanked);
      hits = TRY(findHits(some, some, " OR "));
      words = words.subspan(some.size());
    }
    return hits;
  }

  Result<std::vector<DocRow>> findWhole(std::span<const Word> words) {
    auto rarest = std::max<std::int64_t>(words[0].hits, 1);
    auto crossed = std::clamp<std::size_t>(std::size_t(mostCrossed / rarest), 1, words.size());
    return findHits(telling(words, mostCounted), words.first(crossed), " AND ");
  }

  // The best ones where few have the words `toRank`. Else those with the words `toList`, the last change first.
  Result<std::vector<DocRow>> findHits(std::span<const Word> toRank, std::span<const Word> toList,
                                       std::string_view separator) {
    auto match = join(toRank, separator, wholeOrInTitle);
    if (!amongMany()) return ranked(match);
    const Query query = {"SELECT count(*) FROM (SELECT 1 FROM documents_fts WHERE documents_fts MATCH ? LIMIT ?)",
                         {match, mostRanked + 1}};
    std::optional<std::int64_t> found;
    TRY(read(query, into(found, numberOf(0))));
    if (*found == 0) return std::vector<DocRow>();
    if (*found <= mostRanked) return ranked(match);
    return newest({"title : (" + join(toList, separator, longer) + ')', join(toList, separator, whole)});
  }

  // The index puts the lists of all longer words together whenever it is asked for them. That takes long for
  // frequent ones, and ranking asks three times.
  Result<std::vector<DocRow>> findLonger(std::span<const Word> words) {
    auto match = join(words, " AND ", longer);
    if (!amongMany()) return ranked(match);
    return newest({"title : (" + match + ')', join(words, " AND ", whole), match});
  }

  void add(std::vector<DocRow>& hits, std::vector<DocRow> more) const {
    for (auto& hit : more) {
      bool known = std::any_of(hits.begin(), hits.end(), [&](const auto& other) { return other.id == hit.id; });
      if (!known && int(hits.size()) < limit_) hits.push_back(std::move(hit));
    }
  }

  // The index comes first, and the "+" keeps it from being asked anew for each document of a space.
  Result<std::vector<DocRow>> ranked(const std::string& match) {
    static const std::string found = R"(
        SELECT d.id, d.title, snippet(documents_fts, 1, '', '', '…', 32), d.summary, d.space_id, d.updated_at
        FROM documents_fts CROSS JOIN documents d ON d.row_id = documents_fts.rowid
        WHERE documents_fts MATCH ?1 AND d.service = ?2 AND d.tenant_id = ?3 AND d.user_id = ?4 AND d.archived = 0)";
    // The index sorts by itself, so that only the best hits are looked at.
    static const std::string everywhere = found + R"(
        AND ?5 = 0 AND rank MATCH 'bm25(10.0, 1.0)' ORDER BY rank LIMIT ?6)";
    // Most hits are in other spaces and need no ranking.
    static const std::string inSpace = found + R"(
        AND +documents_fts.rowid IN (SELECT row_id FROM documents WHERE service = ?2 AND tenant_id = ?3
                                       AND user_id = ?4 AND archived = 0 AND space_id = ?5)
        ORDER BY bm25(documents_fts, 10.0, 1.0) LIMIT ?6)";
    const Query query = {spaceID_ == 0 ? everywhere : inSpace,
                         {match, account_.service, account_.tenantID, account_.userID, spaceID_, limit_}};
    std::vector<DocRow> hits;
    TRY(read(query, into(hits, hitOf)));
    return hits;
  }

  // For words that are everywhere: those of the first match, then of the next; the last change first.
  Result<std::vector<DocRow>> newest(const std::vector<std::string>& matches) {
    std::vector<std::int64_t> rows;
    for (const auto& match : matches) {
      if (int(rows.size()) < limit_) TRY(addNewest(rows, match));
    }
    std::vector<DocRow> hits;
    for (auto row : rows) {
      if (auto hit = TRY(readHit(bridge_, context_, row))) hits.push_back(std::move(*hit));
    }
    return hits;
  }

  Result<> addNewest(std::vector<std::int64_t>& rows, const std::string& match) {
    std::vector<std::int64_t> found;
    TRY(read({"SELECT rowid FROM documents_fts WHERE documents_fts MATCH ?", {match}}, into(found, numberOf(0))));
    std::vector<bool> matches(std::size_t(*rows_) + 1);
    for (auto row : found) {
      if (row <= *rows_) matches[std::size_t(row)] = true;
    }
    for (auto row : rows) matches[std::size_t(row)] = false;
    // Each of the first two has an index for this order.
    constexpr std::string_view everywhere = R"(SELECT row_id FROM documents WHERE service = ?1 AND tenant_id = ?2
                                                 AND user_id = ?3 AND archived = 0 AND ?4 = 0
                                               ORDER BY updated_at DESC)",
                               inSpace = R"(SELECT row_id FROM documents WHERE service = ?1 AND tenant_id = ?2
                                              AND user_id = ?3 AND archived = 0 AND space_id = ?4
                                            ORDER BY updated_at DESC)",
                               few = R"(SELECT row_id FROM json_each(?5) CROSS JOIN documents ON row_id = value
                                        WHERE service = ?1 AND tenant_id = ?2 AND user_id = ?3 AND archived = 0
                                          AND (?4 = 0 OR space_id = ?4)
                                        ORDER BY updated_at DESC)";
    Query byTime = {spaceID_ == 0 ? everywhere : inSpace,
                    {account_.service, account_.tenantID, account_.userID, spaceID_}};
    if (found.size() <= mostLookedUp) {
      byTime.text = few;
      byTime.values.push_back(fmt::format("[{}]", fmt::join(found, ",")));
    }
    return read(byTime, [&](const Row& row) {
      auto number = std::size_t(row.number(0));
      if (number < matches.size() && matches[number]) rows.push_back(row.number(0));
      return int(rows.size()) < limit_;
    });
  }

  Bridge& bridge_;
  const Context& context_;
  const Account& account_;
  const int limit_;
  const std::int64_t spaceID_;
  std::optional<std::int64_t> rows_;  // the last row's number, about as many as there are
};

// Reciprocal rank fusion: whoever stands high in several rankings stands highest.
std::vector<DocRow> fuse(std::vector<std::vector<DocRow>> rankings, std::size_t limit) {
  struct Hit {
    DocRow document;
    double score;
  };
  std::vector<Hit> hits;
  for (auto& ranking : rankings) {
    for (std::size_t i = 0; i < ranking.size(); ++i) {
      auto share = 1.0 / double(60 + i + 1);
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
                                         std::int64_t spaceID) {
  if (text::isBlank(query)) return std::vector<DocRow>();
  if (limit <= 0) limit = usualLimit;
  auto account = TRY(signedIn(bridge_)).account;
  std::vector<DocRow> similar;
  for (auto row : embeddings_.similar(context, account, query, fusedHits, spaceID)) {
    if (auto hit = TRY(readHit(bridge_, context, row))) similar.push_back(std::move(*hit));
  }
  if (similar.empty()) return TextSearch(bridge_, context, account, limit, spaceID).find(query);
  auto found = TRY(TextSearch(bridge_, context, account, std::max(limit, fusedHits), spaceID).find(query));
  return fuse({std::move(found), std::move(similar)}, std::size_t(limit));
}

}  // namespace pelora::wiki
