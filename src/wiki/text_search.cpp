#include "wiki/text_search.h"

#include <re2/re2.h>

#include <algorithm>
#include <cmath>
#include <span>

#include "base/json.h"
#include "base/text.h"
#include "wiki/wanted_words.h"

namespace pelora::wiki {

namespace {

constexpr std::size_t longestSnippet = 300;  // characters

// People type and wait: a search has 16 ms, one frame, in a hundred thousand documents as well. So much may be done
// there, in documents: to compare them with each other; to count the words by which they are compared, which takes
// as long as to find them; to pass over for common words, each counting; and to look up when each was changed.
constexpr std::int64_t mostRanked = 5'000, mostCounted = 20'000, mostCrossed = 150'000, mostLookedUp = 500;
constexpr std::int64_t mostPortions = 16;  // each costs something, too
constexpr std::size_t mostKeywords = 4, few = 5;
constexpr int mostMissing = 5;                      // for which others are looked for
constexpr std::int64_t samples = 4, sampled = 500;  // of documents, by which the frequency of words is estimated

struct Word : WantedWord {
  std::int64_t hits = 0;  // about how many, where there are many documents
  double weight = 0;      // how much it tells about a page that has it
  bool isTyped = false;   // right now
};
using Words = std::vector<Word>;
using Rows = std::vector<std::int64_t>;

enum class Form { whole, longer };

std::string join(std::span<const Word> words, std::string_view separator, Form form) {
  std::vector<std::string> matches;
  for (const auto& word : words) {
    matches.push_back(form == Form::whole || word.longer.empty() ? word.whole : word.longer);
  }
  return text::join(matches, separator);
}

// "on-call plan?" of "Where is the on-call plan?"
std::string_view withoutOpening(std::string_view question) {
  for (std::size_t end; (end = question.find(' ')) != question.npos; question.remove_prefix(end + 1)) {
    const auto first = wantedBy(question.substr(0, end)).words;
    if (!first.empty() && !first[0].isStopWord) break;
  }
  return question;
}

int phrasesOf(std::string_view match) {
  constexpr std::string_view separator = " OR ";
  int phrases = 1;
  for (auto at = match.find(separator); at != match.npos; at = match.find(separator, at + 1)) ++phrases;
  return phrases;
}

std::int64_t lengthOf(const Word& word) {
  return std::ranges::count_if(word.whole, [](char byte) { return byte != '"' && (byte & 0xC0) != 0x80; });
}

// Without text of its own a document is shown by its summary.
std::string snippetOf(std::string_view excerpt, std::string_view summary) {
  return text::onOneLine(text::cutCharacters(text::isBlank(excerpt) ? summary : excerpt, longestSnippet));
}

DocRow hitOf(const Row& row) {
  return {row.number(0), row.text(1), snippetOf(row.view(2), row.view(3)), row.maybeNumber(4), row.text(5)};
}

// Without those that are in any question.
Words withoutCommon(Words words) {
  const double most = words.empty() ? 0 : std::ranges::max(words, {}, &Word::weight).weight;
  std::erase_if(words, [&](const Word& word) { return word.weight < most / 10 && !word.isTyped; });
  return words;
}

// Of a whole mail, the words that tell most.
Words strongest(Words words) {
  constexpr std::size_t enough = 20;
  if (words.size() <= enough) return words;
  std::vector<double> weights;
  for (const auto& word : words) weights.push_back(word.weight);
  std::ranges::nth_element(weights, weights.begin() + enough, std::greater());
  std::erase_if(words, [least = weights[enough]](const Word& word) { return word.weight < least; });
  words.resize(std::min(words.size(), enough));
  return words;
}

class TextSearch {
 public:
  TextSearch(Database& database, const Context& context, const Account& account, int limit, std::int64_t spaceID)
      : database_(database), context_(context), account_(account), limit_(std::size_t(limit)), spaceID_(spaceID) {}

  Result<std::vector<DocRow>> find(std::string_view query) {
    const auto spaced = text::replaceAll(text::replaceAll(std::string(query), "'", " "), "’", " ");  // "l'imprimante"
    const auto written = wantedBy(spaced);
    if (written.words.empty()) return std::vector<DocRow>();
    TRY(findScope());
    const auto apart = query.find('"') == query.npos ? withBlanks(spaced) : spaced;
    if (apart != spaced && !written.isTyped) {
      TRY(addPages(wantedBy(fmt::format("\"{}\"", withoutOpening(spaced)))));
      TRY(addJoinedAsOne(written));
    }
    // Who asks for the "WLAN-Passwort" also means "the password of the WLAN".
    TRY(addPages(wantedBy(apart)));
    putWrittenFirst(query);
    return std::move(hits_);
  }

  // Tells of words that were taken for others.
  std::string note() const { return text::join(corrections_, " "); }

 private:
  Result<> read(const Query& query, const RowHandler& row) { return database_.read(context_, query, row); }
  bool isFull() const { return hits_.size() >= limit_; }
  std::int64_t size() const { return last_ - first_ + 1; }

  // For "e-mail template" the "email template". Among few documents only where nobody writes "e-mail": there its words
  // apart find the others well enough.
  Result<> addJoinedAsOne(WantedWords wanted) {
    bool areOthers = false;
    for (auto& word : wanted.words) {
      const WantedWord asOne{.whole = text::replaceAll(word.whole, "-", "")};
      if (asOne.whole == word.whole || (!isLarge_ && TRY(isThere(word))) || !TRY(isThere(asOne))) continue;
      word = {.whole = fmt::format("({} OR {})", word.whole, asOne.whole)};
      areOthers = true;
    }
    return areOthers ? addPages(wanted) : Result<>();
  }

  Result<> addPages(WantedWords wanted) {
    if (isFull()) return {};
    TRY(tryUmlauts(wanted));
    const auto words = TRY(thatAreThere(wanted));
    if (words.empty()) return {};
    TRY(add(titles, wanted.title, words, size()));
    const auto keywords = withoutCommon(words);
    return isLarge_ ? addFromMany(keywords, wanted.isTyped) : addFromFew(keywords, words);
  }

  // Finds the documents that may be hits. Where they are few, the search is limited to their rows, however many others
  // the index has.
  Result<> findScope() {
    std::optional<std::int64_t> last;
    TRY(read({"SELECT max(row_id) FROM documents"}, into(last, numberOf(0))));
    last_ = last.value_or(0);
    Rows rows;
    TRY(read({visible(), {account_.service, account_.tenantID, account_.userID, spaceID_}}, [&](const Row& row) {
      rows.push_back(row.number(0));
      return std::int64_t(rows.size()) <= mostRanked;
    }));
    bool areFew = std::int64_t(rows.size()) <= mostRanked;
    open_.assign(std::size_t(last_) + 1, !areFew);
    areHits_.resize(open_.size());
    isLarge_ = !areFew;
    if (!areFew) return {};
    auto [first, end] = std::minmax_element(rows.begin(), rows.end());
    first_ = rows.empty() ? 1 : *first;
    last_ = rows.empty() ? 0 : std::min(*end, last_);
    for (auto row : rows) {
      if (std::size_t(row) < open_.size()) open_[std::size_t(row)] = true;
    }
    isLarge_ = size() > mostRanked;
    return {};
  }

  // The last changed ones first. Each has an index for this order.
  std::string_view visible() const {
    return spaceID_ == 0 ? R"(SELECT row_id FROM documents WHERE service = ?1 AND tenant_id = ?2 AND user_id = ?3
                                AND archived = 0 AND ?4 = 0 ORDER BY updated_at DESC)"
                         : R"(SELECT row_id FROM documents WHERE service = ?1 AND tenant_id = ?2 AND user_id = ?3
                                AND archived = 0 AND space_id = ?4 ORDER BY updated_at DESC)";
  }

  bool isOpen(std::int64_t row) const { return std::size_t(row) < open_.size() && open_[std::size_t(row)]; }

  // For words that are nowhere as they were typed.
  Result<> tryUmlauts(WantedWords& wanted) {
    for (auto& word : wanted.words) {
      auto other = word;
      other.whole = withUmlauts(word.whole);
      if (other.whole == word.whole || TRY(isThere(word))) continue;
      other.longer = withUmlauts(word.longer);
      if (!TRY(isThere(other))) continue;
      word = std::move(other);
      wanted.title = withUmlauts(wanted.title);
    }
    return {};
  }

  Result<bool> isThere(const WantedWord& word) {
    bool found = false;
    TRY(read({texts, {word.longer.empty() ? word.whole : word.longer, first_, last_}}, [&](const Row& row) {
      found = isOpen(row.number(0));
      return !found;
    }));
    return found;
  }

  // The words that some text has, in their order, or what is meant by them. Nothing else can be asked for.
  Result<Words> thatAreThere(const WantedWords& wanted) {
    Words words;
    int missing = 0;
    for (const auto& one : wanted.words) {
      Word word{one};
      const bool isTyped = word.isTyped = wanted.isTyped && &one == &wanted.words.back();
      bool isWritten = isTyped && !isLarge_ && TRY(isMeant(word, word.longer));
      if (!isWritten) TRY(weigh(word));
      isWritten = isWritten || word.hits > 0 || (isLarge_ && TRY(isThere(word)));
      if (!isWritten && (++missing > mostMissing || !TRY(isMeantOtherwise(word)))) continue;
      words.push_back(std::move(word));
    }
    auto isSmall = [](const WantedWord& word) { return word.isStopWord; };
    if (std::ranges::all_of(words, isSmall) && !std::ranges::all_of(wanted.words, isSmall)) words.clear();
    if (!words.empty() || !isLarge_) return strongest(std::move(words));
    for (const auto& one : wanted.words) {
      Word word{one};
      if (words.empty() && TRY(isMeant(word, TRY(longerInTitles(word))))) words.push_back(std::move(word));
    }
    return words;
  }

  // Small words are in every question. They are in many texts, here and there, while a page repeats what it is about.
  Result<> weigh(Word& word) {
    constexpr double longEnough = 4;  // letters
    std::int64_t looked = 0, repeats = 0;
    word.hits = 0;
    // Of each age: last year's words aren't those of this year.
    for (std::int64_t i = 0, parts = isLarge_ ? samples : 1; i < parts; ++i) {
      const auto first = first_ + size() * i / parts, count = isLarge_ ? std::min(sampled, size() / parts) : size();
      constexpr auto some = R"(SELECT rowid, repeats(documents_fts) FROM documents_fts
                               WHERE documents_fts MATCH ? AND rowid BETWEEN ? AND ?)";
      TRY(read({some, {word.whole, first, first + count - 1}}, [&](const Row& row) {
        const bool isCounted = isLarge_ || isOpen(row.number(0));
        word.hits += isCounted;
        repeats += isCounted ? row.number(1) : 0;
        return true;
      }));
      looked += count;
    }
    const double hits = double(word.hits) + 0.5;
    word.weight = std::log(1 + (double(looked) + 1 - hits) / hits) * std::sqrt(std::max(1.0, double(repeats) / hits));
    if (word.terms == 1) word.weight *= std::pow(std::min(1.0, double(lengthOf(word)) / longEnough), 2);
    if (word.isStopWord) word.weight /= 10;
    word.hits *= std::max<std::int64_t>(size() / std::max<std::int64_t>(looked, 1), 1);
    return {};
  }

  // For a word that no text has. Takes the first of these that one has.
  Result<bool> isMeantOtherwise(Word& word) {
    if (TRY(isMeant(word, word.longer))) return true;
    if (TRY(isMeant(word, otherSpellings(word)))) return true;
    if (!isLarge_ && TRY(isMeant(word, TRY(longerInTitles(word))))) return true;
    auto written = word.whole;
    if (!TRY(isMeant(word, TRY(withoutSlip(word))))) return word.isName ? false : isMeant(word, otherEndings(word));
    word.weight /= 2;  // it's a guess
    auto correction = fmt::format("No page has {}, so {} was searched for.", written, word.whole);
    if (!text::isOneOf(correction, corrections_)) corrections_.push_back(std::move(correction));
    return true;
  }

  Result<bool> isMeant(Word& word, std::string other) {
    if (other.empty()) return false;
    Word meant = word;
    meant.whole = std::move(other);
    meant.longer.clear();
    meant.terms = 2;
    TRY(weigh(meant));
    if (meant.hits == 0 && !TRY(isThere(meant))) return false;
    word = std::move(meant);
    return true;
  }

  // The commonest word that is one slip of the keys away.
  Result<std::string> withoutSlip(const Word& word) {
    constexpr int enough = 200;
    const auto others = oneSlipFrom(word);
    if (others.empty()) return "";
    std::vector<int> hits(others.size());
    const Query query = {R"(SELECT rowid, first_match(documents_fts) FROM documents_fts
                            WHERE documents_fts MATCH ? AND rowid BETWEEN ? AND ? LIMIT ?)",
                         {text::join(others, " OR "), first_, last_, enough}};
    TRY(read(query, [&](const Row& row) {
      hits[std::size_t(row.number(1))] += isOpen(row.number(0));
      return true;
    }));
    const auto most = std::ranges::max_element(hits);
    return *most == 0 ? "" : others[std::size_t(most - hits.begin())];
  }

  // Pages about what is wanted, then those that speak of it.
  Result<> addFromFew(const Words& keywords, const Words& words) {
    TRY(addTitles(keywords, Form::whole));
    TRY(add(texts, join(keywords, " OR ", Form::whole), words, size()));
    return addTitles(keywords, Form::longer);
  }

  // Where not all documents can be compared: those that have all the words first, and the rarest ones alone only where
  // there are none.
  Result<> addFromMany(Words words, bool isTyped) {
    std::ranges::stable_sort(words, {}, &Word::hits);
    TRY(addTitles(words, Form::whole));
    if (isTyped) TRY(addTitles(words, Form::longer));
    TRY(addTexts(words, Form::whole));
    if (!isTyped) TRY(addTitles(words, Form::longer));
    if (isTyped) TRY(addTexts(words, Form::longer));
    if (!isTyped && words.size() > 1 && hits_.size() < few) TRY(addSome(titles, words));
    std::span<const Word> left = words;
    while (hits_.empty() && !left.empty()) left = left.subspan(TRY(addSome(texts, left)));
    return {};
  }

  Result<> addTitles(std::span<const Word> words, Form form) {
    return add(titles, join(words, " AND ", form), comparedBy(words, form), size());
  }

  // Words of titles that have this one within them: "Urlaubsantrag" for "Antrag". Reads the words of all titles, which
  // takes 20 ms for a hundred thousand.
  Result<std::string> longerInTitles(const Word& word) {
    constexpr std::size_t shortest = 4;
    static const RE2 letters(R"([\pL\pM]+)");  // "log1" isn't within "log10", nor "ci/cd" within "incident"
    auto written = word.whole.substr(1, word.whole.size() - 2);
    if (written.size() < shortest || word.terms > 1 || word.isName || !RE2::FullMatch(written, letters)) return "";
    std::vector<std::string> longer;
    constexpr std::string_view search = R"(SELECT '"' || term || '"*' FROM title_words
                                             WHERE term LIKE '%' || stem_behind_others(?) || '%' LIMIT 50)";
    TRY(read({search, {std::move(written)}}, into(longer, textOf(0))));
    return longer.empty() ? "" : '(' + text::join(longer, " OR ") + ')';
  }

  // The index knows no signs: "C++" and "C#" are the same for it.
  void putWrittenFirst(std::string_view query) {
    static const RE2 signs(R"([^\pL\pN\s"])");
    auto written = text::lower(text::trim(query.substr(0, query.find_last_not_of('*') + 1)));
    if (!RE2::PartialMatch(written, signs)) return;
    std::stable_partition(hits_.begin(), hits_.end(),
                          [&](const DocRow& hit) { return text::lower(hit.title).find(written) != std::string::npos; });
  }

  // Common words are looked for among the last documents first. What has longer ones is one list for the index.
  Result<> addTexts(std::span<const Word> words, Form form) {
    std::int64_t terms = 0;
    for (const auto& word : words) terms += word.terms;
    bool hasPhrase = terms > std::ssize(words);  // the index has to look where each of its terms stands
    bool areCommon = form == Form::whole && (hasPhrase || words[0].hits > size() / 10);
    auto portion = areCommon ? std::max(mostCrossed / (hasPhrase ? 3 * terms : terms), size() / mostPortions) : size();
    return add(texts, join(words, " AND ", form), comparedBy(words, form), portion);
  }

  // What has any of the rarest ones, as many as have few hits together. Gives how many these are.
  Result<std::size_t> addSome(std::string_view index, std::span<const Word> words) {
    std::size_t count = 0;
    // The hits are estimates, and where there are more than can be compared, the last changed ones win.
    for (auto left = mostRanked / 2; count < words.size() && (count == 0 || words[count].hits <= left); ++count) {
      left -= words[count].hits;
    }
    words = words.first(count);
    TRY(add(index, join(words, " OR ", Form::whole), comparedBy(words, Form::whole), size()));
    return count;
  }

  // By which words documents are compared that have some of these. None where that takes too long: the index would have
  // to put the lists of all longer words, or of a phrase's, together once more.
  Words comparedBy(std::span<const Word> words, Form form) const {
    Words compared;
    std::int64_t counted = 0;
    for (const auto& word : words) {
      bool isList = (form == Form::longer && !word.longer.empty()) || word.terms > 1;
      if (isList || compared.size() == mostKeywords || (counted += word.hits) > mostCounted) continue;
      compared.push_back(word);
    }
    return compared;
  }

  Result<> add(std::string_view index, const std::string& match, const Words& compared, std::int64_t portion) {
    for (auto last = last_; last >= first_ && !isFull(); last -= portion) {
      auto rows = TRY(find(index, match, std::max(first_, last - portion + 1), last));
      if (!rows.empty()) TRY(addHits(rows, compared));
    }
    return {};
  }

  // What isn't a hit already, in growing order.
  Result<Rows> find(std::string_view index, const std::string& match, std::int64_t first, std::int64_t last) {
    Rows rows;
    TRY(read({index, {match, first, last}}, [&](const Row& row) {
      if (isOpen(row.number(0)) && !areHits_[std::size_t(row.number(0))]) rows.push_back(row.number(0));
      return true;
    }));
    return rows;
  }

  // The best ones first, or the last changed where there are too many or nothing to rank them by.
  Result<> addHits(const Rows& rows, const Words& compared) {
    bool canRank = !compared.empty() && std::int64_t(rows.size()) <= mostRanked;
    auto chosen = TRY(canRank ? bestOf(rows, compared) : newestOf(rows));
    for (auto row : chosen) areHits_[std::size_t(row)] = true;
    auto hits = TRY(readHits(database_, context_, chosen));
    bool allAreThere = hits.size() == chosen.size();  // still
    if (canRank && allAreThere) TRY(showPlaces(hits, chosen, join(withoutCommon(compared), " OR ", Form::whole)));
    std::move(hits.begin(), hits.end(), std::back_inserter(hits_));
    return {};
  }

  Result<Rows> bestOf(const Rows& rows, const Words& compared) {
    std::string weights;
    for (const auto& word : compared) weights += fmt::format(", {}, {:.2f}", phrasesOf(word.whole), word.weight);
    const auto best = fmt::format("SELECT rowid {} ORDER BY fit(documents_fts{}) DESC", amongRows, weights);
    const auto match = join(compared, " OR ", Form::whole);
    Rows ranked;
    TRY(read({best, {match, rows.front(), rows.back(), json::encode(rows)}}, into(ranked, numberOf(0))));
    return takeVisible(inOrder, {json::encode(ranked)});
  }

  Result<Rows> newestOf(const Rows& rows) {
    static const std::string fewByTime = inOrder + " ORDER BY updated_at DESC";
    if (rows.size() <= mostLookedUp) return takeVisible(fewByTime, {json::encode(rows)});
    std::vector<bool> wanted(open_.size());
    for (auto row : rows) wanted[std::size_t(row)] = true;
    return takeVisible(visible(), {},
                       [&](std::int64_t row) { return std::size_t(row) < wanted.size() && wanted[std::size_t(row)]; });
  }

  // As many as there is room for.
  Result<Rows> takeVisible(std::string_view text, std::vector<SQLValue> more,
                           const std::function<bool(std::int64_t row)>& isWanted = {}) {
    Query query = {text, {account_.service, account_.tenantID, account_.userID, spaceID_}};
    std::move(more.begin(), more.end(), std::back_inserter(query.values));
    Rows rows;
    TRY(read(query, [&](const Row& row) {
      if (!isWanted || isWanted(row.number(0))) rows.push_back(row.number(0));
      return hits_.size() + rows.size() < limit_;
    }));
    return rows;
  }

  // In place of the beginnings of their texts.
  Result<> showPlaces(std::vector<DocRow>& hits, const Rows& rows, const std::string& ranking) {
    if (rows.empty()) return {};
    static const std::string places = "SELECT rowid, snippet(documents_fts, 1, '', '', '…', 32) " + amongRows;
    // A manual takes as long as a hundred pages, so only the first one is looked through, and not for beginnings of
    // words: the index compares all places with each other. Its number of words is long.
    constexpr std::string_view quick = R"(
        SELECT value FROM (SELECT value, length(sz) > 3 AS isLong, sum(length(sz) > 3) OVER (ORDER BY key) AS longOnes
                           FROM json_each(?) JOIN documents_fts_docsize s ON s.id = value)
        WHERE NOT isLong OR (longOnes = 1 AND instr(?, '*') = 0))";
    Rows shown;
    TRY(read({quick, {json::encode(rows), ranking}}, into(shown, numberOf(0))));
    auto [first, last] = std::minmax_element(rows.begin(), rows.end());
    return read({places, {ranking, *first, *last, json::encode(shown)}}, [&](const Row& row) {
      auto hit = std::find(rows.begin(), rows.end(), row.number(0)) - rows.begin();
      if (!text::isBlank(row.view(1))) hits[std::size_t(hit)].snippet = snippetOf(row.view(1), "");
      return true;
    });
  }

  // The "+" keeps the index from being asked anew for each row.
  inline static const std::string amongRows =
      R"(FROM documents_fts WHERE documents_fts MATCH ? AND rowid BETWEEN ? AND ?
           AND +rowid IN (SELECT value FROM json_each(?)))";
  inline static const std::string inOrder =
      R"(SELECT row_id FROM json_each(?5) CROSS JOIN documents ON row_id = value
         WHERE service = ?1 AND tenant_id = ?2 AND user_id = ?3 AND archived = 0 AND (?4 = 0 OR space_id = ?4))";
  static constexpr std::string_view
      titles = "SELECT rowid FROM document_titles WHERE document_titles MATCH ? AND rowid BETWEEN ? AND ?",
      texts = "SELECT rowid FROM documents_fts WHERE documents_fts MATCH ? AND rowid BETWEEN ? AND ?";

  Database& database_;
  const Context& context_;
  const Account& account_;
  const std::size_t limit_;
  const std::int64_t spaceID_;
  std::int64_t first_ = 1, last_ = 0;  // rows between which all searched ones lie
  bool isLarge_ = false;               // the index
  std::vector<bool> open_, areHits_;   // by row: may be a hit, and is one already
  std::vector<DocRow> hits_;
  std::vector<std::string> corrections_;
};

}  // namespace

Result<std::vector<DocRow>> searchTexts(Database& database, const Context& context, const Account& account,
                                        std::string_view query, int limit, std::int64_t spaceID, std::string* note) {
  TextSearch search(database, context, account, limit, spaceID);
  auto hits = search.find(query);
  if (note) *note = search.note();
  return hits;
}

Result<std::vector<DocRow>> readHits(Database& database, const Context& context,
                                     const std::vector<std::int64_t>& rows) {
  const Query query = {R"(SELECT d.id, title, substr(body_text, 1, 200), summary, space_id, updated_at
                          FROM json_each(?) CROSS JOIN documents d ON row_id = value ORDER BY key)",
                       {json::encode(rows)}};
  std::vector<DocRow> hits;
  TRY(database.read(context, query, into(hits, hitOf)));
  return hits;
}

}  // namespace pelora::wiki
