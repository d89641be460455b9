#pragma once

#include <string>

#include "base/result.h"

struct sqlite3;

namespace pelora {

// By which names an index asks for the rules below. It is filled by all who write texts, and finds little once some of
// them went by other rules: so a change of these needs new names, and a step that makes the indexes anew. Who doesn't
// know the names can neither write nor search there. SQLite's own stems have one, too, as a program is only told which
// first name it doesn't know.
struct SearchRules {
  const char *stems, *tokens;
};
inline constexpr SearchRules searchRules = {"porter_2", "anyscript_2"};

// Known only while steps are carried out, which find the indexes of earlier releases.
inline constexpr SearchRules earlierSearchRules[] = {{"porter", "anyscript"}};

// Chinese, Japanese, Thai and their like have no blanks between words. Makes a tokenizer known to a connection, which
// takes each of their characters for a word and leaves all else to the one named behind it:
//   tokenize='porter_2 anyscript_2 unicode61 remove_diacritics 0'
// A word that is searched for is a phrase then, and found anywhere. Of other words it simplifies the letters, so that
// "strasse" finds "Straße".
//
// Also makes stem_behind_others(word) known: what indexes of this kind keep of a word behind others that it is written
// together with, "protokol" of "Protokoll" in "Übergabeprotokoll".
Result<> addSearchTokens(sqlite3* connection, const SearchRules& names = searchRules);

}  // namespace pelora
