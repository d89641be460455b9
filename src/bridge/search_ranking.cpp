#include "bridge/search_ranking.h"

#include <sqlite3.h>

#include <algorithm>
#include <limits>
#include <vector>

namespace pelora {

namespace {

struct Place {
  int column = 0, word = 0;
};

// Of a phrase in the row, the first ones: a manual may have thousands.
std::vector<Place> placesOf(const Fts5ExtensionApi* index, Fts5Context* row, int phrase, std::size_t most) {
  std::vector<Place> places;
  Fts5PhraseIter next{};
  Place place;
  for (index->xPhraseFirst(row, phrase, &next, &place.column, &place.word); place.column >= 0 && places.size() < most;
       index->xPhraseNext(row, &next, &place.column, &place.word)) {
    places.push_back(place);
  }
  return places;
}

// How far the second word is behind the first one where they are closest. The other way round, it's one more.
int distanceOf(const std::vector<Place>& first, const std::vector<Place>& second) {
  int least = std::numeric_limits<int>::max();
  for (auto a : first) {
    for (auto b : second) {
      if (a.column == b.column) least = std::min(least, b.word > a.word ? b.word - a.word : a.word - b.word + 1);
    }
  }
  return least;
}

// What a word counts grows with how often it is there, but ever more slowly, and less in long texts. It counts more in
// a title and at the beginning of a text, which say what the page is about, and close to the one that it was asked
// with.
void answerFit(const Fts5ExtensionApi* index, Fts5Context* row, sqlite3_context* answer, int count,
               sqlite3_value** given) {
  constexpr double usualTitle = 5, usualText = 500, beginning = 50;  // words
  constexpr double early = 2, saturation = 1.2, inTitle = 0.3, close = 0.4;
  constexpr std::size_t mostPlaces = 10;
  int titleSize = 0, textSize = 0;
  index->xColumnSize(row, 0, &titleSize);
  index->xColumnSize(row, 1, &textSize);
  const double titleLength = 0.7 + 0.3 * titleSize / usualTitle, textLength = 0.6 + 0.4 * textSize / usualText;
  double sum = 0, weightBefore = 0;
  std::vector<Place> before;
  for (int i = 0, phrase = 0; i + 1 < count; i += 2) {
    const double weight = sqlite3_value_double(given[i + 1]);
    std::vector<Place> places;
    for (int left = sqlite3_value_int(given[i]); left > 0; --left, ++phrase) {
      auto more = placesOf(index, row, phrase, mostPlaces);
      places.insert(places.end(), more.begin(), more.end());
    }
    if (!places.empty()) {
      const auto titled = std::ranges::count(places, 0, &Place::column);
      const auto first = titled > 0 ? 0 : std::ranges::min(places, {}, &Place::word).word;
      const double often = double(std::ssize(places) - titled) / textLength + early * beginning / (beginning + first);
      sum += weight * (often / (saturation + often) + (titled > 0 ? inTitle / titleLength : 0));
      if (!before.empty()) sum += close * std::min(weight, weightBefore) / distanceOf(before, places);
    }
    before = std::move(places);
    weightBefore = weight;
  }
  sqlite3_result_double(answer, sum);
}

void answerRepeats(const Fts5ExtensionApi* index, Fts5Context* row, sqlite3_context* answer, int, sqlite3_value**) {
  std::size_t count = 0;
  for (int phrase = 0; phrase < index->xPhraseCount(row); ++phrase) count += placesOf(index, row, phrase, 10).size();
  sqlite3_result_int64(answer, sqlite3_int64(count));
}

void answerFirstMatch(const Fts5ExtensionApi* index, Fts5Context* row, sqlite3_context* answer, int, sqlite3_value**) {
  int phrase = 0;
  while (placesOf(index, row, phrase, 1).empty()) ++phrase;
  sqlite3_result_int(answer, phrase);
}

}  // namespace

bool addSearchRanking(fts5_api* api) {
  auto add = [&](const char* name, fts5_extension_function answer) {
    return api->xCreateFunction(api, name, nullptr, answer, nullptr) == SQLITE_OK;
  };
  return add("fit", answerFit) && add("repeats", answerRepeats) && add("first_match", answerFirstMatch);
}

}  // namespace pelora
