#include "wiki/document_search.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"
#include "bridge/cloud.h"
#include "wiki/wiki.h"

namespace pelora::wiki {

namespace {

constexpr std::size_t longestSnippet = 300;  // characters
constexpr int fusedHits = 50;                // that either ranking brings in

std::vector<std::string> findAll(std::string_view text, const RE2& pattern) {
  std::vector<std::string> found;
  re2::StringPiece rest(text.data(), text.size());
  for (std::string match; RE2::FindAndConsume(&rest, pattern, &match);) found.push_back(match);
  return found;
}

// What to look for when the text itself found nothing. Words that have other letters than ASCII, or
// nothing but signs around a letter ("C++"), are left to the index's own idea of a word.
std::string repairedQuery(std::string_view text) {
  static const RE2 word("([^\\s\"]+)");
  bool plain = std::all_of(text.begin(), text.end(), [](unsigned char c) { return c < 0x80; });
  if (auto query = plain ? sanitizeFTSQuery(text) : std::string(); !query.empty()) return query;
  auto words = findAll(text, word);
  for (auto& each : words) each = '"' + each + '"';
  return text::join(words, " OR ");
}

// On one line. Without text of its own a document is shown by its summary.
std::string snippetOf(std::string_view excerpt, std::string_view summary) {
  std::string line;
  for (char c : text::cutCharacters(text::isBlank(excerpt) ? summary : excerpt, longestSnippet)) {
    bool isSpace = c == ' ' || (c >= '\t' && c <= '\r');
    if (!isSpace) {
      line += c;
    } else if (!line.empty() && !line.ends_with(' ')) {
      line += ' ';
    }
  }
  return line;
}

DocRow hitOf(const Row& row) {
  return {row.number(0), row.text(1), snippetOf(row.view(2), row.view(3)), row.maybeNumber(4), row.text(5)};
}

Result<std::vector<DocRow>> findText(Bridge& bridge, const Context& context, const Account& account,
                                     const std::string& query, int limit, std::int64_t spaceID) {
  // The index comes first and in the order of its ranking, so that only the best hits are looked at.
  const Query search = {R"(SELECT d.id, d.title, snippet(documents_fts, 1, '', '', '…', 32), d.summary, d.space_id,
                             d.updated_at
                           FROM documents_fts CROSS JOIN documents d ON d.row_id = documents_fts.rowid
                           WHERE documents_fts MATCH ?1 AND rank MATCH 'bm25(10.0, 1.0)' AND d.tenant_id = ?2
                             AND d.user_id = ?3 AND d.archived = 0 AND (?4 = 0 OR d.space_id = ?4) AND d.service = ?6
                           ORDER BY rank LIMIT ?5)",
                        {query, account.tenantID, account.userID, spaceID, limit, account.service}};
  std::vector<DocRow> hits;
  TRY(bridge.database().read(context, search, into(hits, hitOf)));
  return hits;
}

Result<std::vector<DocRow>> findTextOrWords(Bridge& bridge, const Context& context, const Account& account,
                                            const std::string& query, int limit, std::int64_t spaceID) {
  auto hits = findText(bridge, context, account, query, limit, spaceID);
  if (hits && !hits->empty()) return hits;
  auto repaired = repairedQuery(query);
  if (repaired.empty() || repaired == query) return hits;
  return findText(bridge, context, account, repaired, limit, spaceID);
}

Result<std::optional<DocRow>> readHit(Bridge& bridge, const Context& context, std::int64_t row) {
  const Query query = {R"(SELECT id, title, substr(body_text, 1, 200), summary, space_id, updated_at FROM documents
                          WHERE row_id = ?)",
                       {row}};
  std::optional<DocRow> hit;
  TRY(bridge.database().read(context, query, into(hit, hitOf)));
  return hit;
}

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
  if (similar.empty()) return findTextOrWords(bridge_, context, account, query, limit, spaceID);
  auto found = TRY(findTextOrWords(bridge_, context, account, query, std::max(limit, fusedHits), spaceID));
  return fuse({std::move(found), std::move(similar)}, std::size_t(limit));
}

std::string sanitizeFTSQuery(std::string_view text) {
  static const RE2 ftsTokenRe("([A-Za-z0-9]+)");
  auto words = findAll(text, ftsTokenRe);
  std::erase_if(words, [](const std::string& word) { return word.size() < 2; });
  return text::join(words, " OR ");
}

}  // namespace pelora::wiki
