#include <algorithm>

#include "base/text.h"
#include "bridge/cloud.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

namespace {

constexpr std::size_t longestQuery = 300, longestSnippet = 300;  // characters
constexpr std::size_t mostWords = 16;
constexpr int fusedHits = 50;  // that either ranking brings in

// People type and wait: a search has 16 ms, one frame, in a hundred thousand documents as well. So much may be
// done there, in hits: to compare them with each other; and to count all of a query's words, which ranking does.
constexpr std::int64_t mostRanked = 5'000, mostCounted = 50'000;
constexpr std::int64_t sample = 2'000;  // documents that tell how frequent a word is

// A word or phrase as the full-text index takes it.
struct Word {
  std::string match;
  std::int64_t hits = 0;  // about how many, where there are many documents

  bool operator==(const Word&) const = default;
};

struct Wanted {
  std::vector<Word> words;  // distinct
  std::string beginning;    // of a word that is still being typed; may be empty
};

// Quotes keep a phrase together, a "*" at the end tells that the last word may go on. Everything else is just text.
Wanted wantedBy(std::string_view query) {
  query = text::trim(text::cutCharacters(query, longestQuery));
  bool goesOn = query.ends_with('*');
  query = query.substr(0, query.find_last_not_of('*') + 1);
  Wanted wanted;
  auto add = [&](std::string_view word) {
    Word quoted{'"' + text::lower(word) + '"'};
    auto& words = wanted.words;
    bool known = std::find(words.begin(), words.end(), quoted) != words.end();
    if (!text::isBlank(word) && !known && words.size() < mostWords) words.push_back(std::move(quoted));
  };
  bool isPhrase = false;
  for (auto part : text::split(query, "\"")) {
    if (isPhrase) add(part);
    while (!isPhrase && !part.empty()) {
      auto end = std::min(part.find_first_of(" \t\r\n"), part.size());
      add(part.substr(0, end));
      part.remove_prefix(std::min(end + 1, part.size()));
    }
    isPhrase = !isPhrase;
  }
  if (goesOn && !wanted.words.empty()) {
    wanted.beginning = wanted.words.back().match + '*';
    wanted.words.pop_back();
  }
  return wanted;
}

// Those that tell most: as many as have `most` hits together, at least one.
std::string joinTelling(const std::vector<Word>& words, std::string_view separator, std::int64_t most) {
  std::vector<std::string> telling;
  for (const auto& word : words) {
    most -= word.hits;
    if (most >= 0 || telling.empty()) telling.push_back(word.match);
  }
  return text::join(telling, separator);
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

  // What has all the words, else one of those that tell most, else any.
  Result<std::vector<DocRow>> find(std::string_view query) {
    auto [words, beginning] = wantedBy(query);
    TRY(sortByRarity(words));
    auto all = joinTelling(words, " ", mostCounted);
    if (!beginning.empty()) all += (all.empty() ? "" : " ") + beginning;
    std::string tried;
    for (const auto& match : {all, joinTelling(words, " OR ", mostRanked), joinTelling(words, " OR ", INT64_MAX)}) {
      if (match.empty() || match == tried) continue;
      auto hits = TRY(findHits(match));
      if (!hits.empty()) return hits;
      tried = match;
    }
    return std::vector<DocRow>();
  }

 private:
  Result<> read(const Query& query, const RowHandler& row) { return bridge_.database().read(context_, query, row); }
  bool amongMany() const { return rows_ > mostRanked; }

  // Counting among the last documents is enough for that.
  Result<> sortByRarity(std::vector<Word>& words) {
    TRY(read({"SELECT max(row_id) FROM documents"}, into(rows_, numberOf(0))));
    if (!amongMany()) return {};
    for (auto& word : words) {
      const Query query = {"SELECT count(*) FROM documents_fts WHERE documents_fts MATCH ? AND rowid > ?",
                           {word.match, *rows_ - sample}};
      std::optional<std::int64_t> count;
      TRY(read(query, into(count, numberOf(0))));
      word.hits = *count * *rows_ / sample;
    }
    std::stable_sort(words.begin(), words.end(), [](auto& a, auto& b) { return a.hits < b.hits; });
    return {};
  }

  Result<std::vector<DocRow>> findHits(const std::string& match) {
    if (!amongMany()) return ranked(match);
    const Query query = {"SELECT count(*) FROM (SELECT 1 FROM documents_fts WHERE documents_fts MATCH ? LIMIT ?)",
                         {match, mostRanked + 1}};
    std::optional<std::int64_t> found;
    TRY(read(query, into(found, numberOf(0))));
    if (*found == 0) return std::vector<DocRow>();
    return *found > mostRanked ? newest(match) : ranked(match);
  }

  Result<std::vector<DocRow>> ranked(const std::string& match) {
    // The index comes first and in the order of its ranking, so that only the best hits are looked at. Without
    // the "+" it would be asked anew for each document of the space.
    const Query query = {R"(SELECT d.id, d.title, snippet(documents_fts, 1, '', '', '…', 32), d.summary, d.space_id,
                              d.updated_at
                            FROM documents_fts CROSS JOIN documents d ON d.row_id = documents_fts.rowid
                            WHERE documents_fts MATCH ?1 AND rank MATCH 'bm25(10.0, 1.0)' AND d.service = ?2
                              AND d.tenant_id = ?3 AND d.user_id = ?4 AND d.archived = 0
                              AND (?5 = 0 OR +documents_fts.rowid IN (
                                     SELECT row_id FROM documents WHERE service = ?2 AND tenant_id = ?3
                                       AND user_id = ?4 AND archived = 0 AND space_id = ?5))
                            ORDER BY rank LIMIT ?6)",
                         {match, account_.service, account_.tenantID, account_.userID, spaceID_, limit_}};
    std::vector<DocRow> hits;
    TRY(read(query, into(hits, hitOf)));
    return hits;
  }

  // For words that are everywhere: those with the words in the title, then any; the last change first.
  Result<std::vector<DocRow>> newest(const std::string& match) {
    std::vector<std::int64_t> rows;
    for (const auto& part : {"title : (" + match + ')', match}) {
      if (int(rows.size()) < limit_) TRY(addNewest(rows, part));
    }
    std::vector<DocRow> hits;
    for (auto row : rows) {
      if (auto hit = TRY(readHit(bridge_, context_, row))) hits.push_back(std::move(*hit));
    }
    return hits;
  }

  Result<> addNewest(std::vector<std::int64_t>& rows, const std::string& match) {
    std::vector<bool> matches(std::size_t(*rows_) + 1);
    TRY(read({"SELECT rowid FROM documents_fts WHERE documents_fts MATCH ?", {match}}, [&](const Row& row) {
      auto number = std::size_t(row.number(0));
      if (number < matches.size()) matches[number] = true;
      return true;
    }));
    for (auto row : rows) matches[std::size_t(row)] = false;
    // Each of the two has an index for this order.
    constexpr std::string_view everywhere = R"(SELECT row_id FROM documents WHERE service = ?1 AND tenant_id = ?2
                                                 AND user_id = ?3 AND archived = 0 AND ?4 = 0
                                               ORDER BY updated_at DESC)",
                               inSpace = R"(SELECT row_id FROM documents WHERE service = ?1 AND tenant_id = ?2
                                              AND user_id = ?3 AND archived = 0 AND space_id = ?4
                                            ORDER BY updated_at DESC)";
    const Query byTime = {spaceID_ == 0 ? everywhere : inSpace,
                          {account_.service, account_.tenantID, account_.userID, spaceID_}};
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
