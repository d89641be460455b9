#include "bridge/search_tokens.h"

#include <fmt/format.h>
#include <glib.h>
#include <sqlite3.h>

#include <vector>

#include "base/text.h"
#include "bridge/search_ranking.h"

namespace pelora {

namespace {

using Take = int (*)(void* target, int flags, const char* token, int size, int start, int end);

// For all that stands between the characters of such scripts.
struct Tokenizer {
  fts5_tokenizer kind;
  Fts5Tokenizer* instance = nullptr;

  ~Tokenizer() {
    if (instance) kind.xDelete(instance);
  }
};

// Accents, the signs for vowels that Arabic and Hebrew texts have in some words, and where a line may end.
bool isMark(char32_t character) {
  bool isIndic = character >= 0x0900 && character < 0x1AB0;  // whose vowels tell words apart
  return (!isIndic && g_unichar_type(character) == G_UNICODE_NON_SPACING_MARK) || character == U'\u00AD';
}

// As people write who lack a letter on their keyboard, or are in a hurry: "soren", "отчет", "strasse", and alif without
// its hamza. Unicode takes most letters apart into a simple one and its marks.
std::string simplified(std::string_view token) {
  static constexpr std::pair<char32_t, std::string_view> whole[] = {
      {U'ł', "l"},  {U'ø', "o"},  {U'đ', "d"},  {U'ħ', "h"},  {U'ı', "i"},
      {U'æ', "ae"}, {U'œ', "oe"}, {U'ß', "ss"}, {U'þ', "th"}, {U'ð', "d"}};
  std::string simple;
  for (const char *at = token.data(), *end = at + token.size(); at < end; at = g_utf8_next_char(at)) {
    auto letter = g_utf8_get_char(at);
    if (letter >= U'！' && letter <= U'～') letter -= U'！' - U'!';  // as wide as a Chinese character
    for (gunichar plain, mark; g_unichar_decompose(letter, &plain, &mark) && isMark(mark);) letter = plain;
    if (isMark(letter)) continue;
    letter = g_unichar_tolower(letter);  // "İ" stays large for the other tokenizer
    auto known =
        std::find_if(std::begin(whole), std::end(whole), [&](const auto& each) { return each.first == letter; });
    char bytes[6];
    simple += known == std::end(whole) ? std::string_view(bytes, std::size_t(g_unichar_to_utf8(letter, bytes)))
                                       : known->second;
  }
  return simple;
}

// Tells where a token of a part stands in the whole text.
struct Part {
  void* target;
  Take take;
  int start;

  static int give(void* part, int flags, const char* token, int size, int start, int end) {
    auto& own = *static_cast<Part*>(part);
    const std::string_view written(token, std::size_t(size));
    auto take = [&](std::string_view simple) {
      if (simple.empty()) return SQLITE_OK;  // nothing but signs
      return own.take(own.target, flags, simple.data(), int(simple.size()), own.start + start, own.start + end);
    };
    bool isASCII = std::all_of(written.begin(), written.end(), [](unsigned char c) { return c < 0x80; });
    return take(isASCII ? written : std::string_view(simplified(written)));
  }
};

bool isWordItself(char32_t character) {
  static constexpr std::pair<char32_t, char32_t> scripts[] = {
      {0x0E00, 0x0EFF},                                        // Thai, Lao
      {0x1000, 0x109F},                                        // Burmese
      {0x1780, 0x17FF},                                        // Khmer
      {0x3005, 0x3007},   {0x3041, 0x30FA}, {0x30FC, 0x30FF},  // kana
      {0xFF66, 0xFF9F},                                        // half as wide
      {0x3400, 0x4DBF},   {0x4E00, 0x9FFF}, {0xF900, 0xFAFF},  // Han
      {0x20000, 0x3FFFF},
  };
  return std::any_of(std::begin(scripts), std::end(scripts),
                     [&](const auto& script) { return character >= script.first && character <= script.second; });
}

int create(void* api, const char** arguments, int count, Fts5Tokenizer** made) {
  if (count == 0) return SQLITE_ERROR;
  auto* fts = static_cast<fts5_api*>(api);
  auto tokenizer = std::make_unique<Tokenizer>();
  std::vector<const char*> others(arguments + 1, arguments + count);
  // Else marks would divide a word.
  others.insert(others.end(), {"categories", "L* N* Co Mn Mc", "tokenchars", "\u00AD"});
  void* data = nullptr;
  int status = fts->xFindTokenizer(fts, arguments[0], &data, &tokenizer->kind);
  if (status == SQLITE_OK)
    status = tokenizer->kind.xCreate(data, others.data(), int(others.size()), &tokenizer->instance);
  if (status == SQLITE_OK) *made = reinterpret_cast<Fts5Tokenizer*>(tokenizer.release());
  return status;
}

void remove(Fts5Tokenizer* tokenizer) { delete reinterpret_cast<Tokenizer*>(tokenizer); }

int tokenize(Fts5Tokenizer* tokenizer, void* target, int flags, const char* text, int size, Take take) {
  const auto& other = *reinterpret_cast<Tokenizer*>(tokenizer);
  int start = 0;  // of what the other one gets
  auto passOn = [&](int end) {
    Part part{target, take, start};
    return start == end ? SQLITE_OK
                        : other.kind.xTokenize(other.instance, &part, flags, text + start, end - start, Part::give);
  };
  for (int i = 0, length = 1; i < size; i += length) {
    auto first = static_cast<unsigned char>(text[i]);
    length = first < 0xE0 ? 1 : first < 0xF0 ? 3 : 4;
    if (length == 1 || !isWordItself(g_utf8_get_char_validated(text + i, size - i))) continue;
    if (int status = passOn(i); status != SQLITE_OK) return status;
    // Macs take "ガ" apart in the names of files, and others write "ｶﾞ".
    gunichar parts[G_UNICHAR_MAX_DECOMPOSITION_LENGTH];
    auto count = g_unichar_fully_decompose(g_utf8_get_char(text + i), true, parts, std::size(parts));
    for (std::size_t part = 0; part < count; ++part) {
      char bytes[6];
      int status = take(target, 0, bytes, g_unichar_to_utf8(parts[part], bytes), i, i + length);
      if (status != SQLITE_OK) return status;
    }
    start = i + length;
  }
  return passOn(size);
}

void answerStem(sqlite3_context* answer, int, sqlite3_value** given) {
  static constexpr std::string_view before = "baba";
  const char* arguments[] = {"porter", searchRules.tokens, "unicode61", "remove_diacritics", "0"};
  Fts5Tokenizer* tokenizer = nullptr;
  if (create(sqlite3_user_data(answer), arguments, 5, &tokenizer) != SQLITE_OK) return;
  auto word = fmt::format("{}{}", before, reinterpret_cast<const char*>(sqlite3_value_text(given[0])));
  auto take = [](void* answer, int, const char* token, int size, int, int) {
    const int start = before.size();
    auto* result = static_cast<sqlite3_context*>(answer);
    if (size > start) sqlite3_result_text(result, token + start, size - start, SQLITE_TRANSIENT);
    return SQLITE_DONE;
  };
  tokenize(tokenizer, answer, FTS5_TOKENIZE_QUERY, word.data(), int(word.size()), take);
  remove(tokenizer);
}

}  // namespace

Result<> addSearchTokens(sqlite3* connection, const SearchRules& names) {
  fts5_api* api = nullptr;
  sqlite3_stmt* ask = nullptr;
  sqlite3_prepare_v2(connection, "SELECT fts5(?)", -1, &ask, nullptr);
  sqlite3_bind_pointer(ask, 1, &api, "fts5_api_ptr", nullptr);
  sqlite3_step(ask);
  sqlite3_finalize(ask);
  fts5_tokenizer own{create, remove, tokenize}, porter{};
  void* data = nullptr;
  if (api && api->xCreateTokenizer(api, names.tokens, api, &own, nullptr) == SQLITE_OK &&
      api->xFindTokenizer(api, "porter", &data, &porter) == SQLITE_OK &&
      api->xCreateTokenizer(api, names.stems, data, &porter, nullptr) == SQLITE_OK &&
      sqlite3_create_function(connection, "stem_behind_others", 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC, api, answerStem,
                              nullptr, nullptr) == SQLITE_OK &&
      addSearchRanking(api)) {
    return {};
  }
  return fail("SQLite has no full-text search");
}

}  // namespace pelora
