#pragma once

#include "base/result.h"

struct sqlite3;

namespace pelora {

// Chinese, Japanese, Thai and their like have no blanks between words. Makes "anyscript" known to a connection, which
// takes each of their characters for a word and leaves all else to the tokenizer named behind it:
//   tokenize='porter anyscript unicode61 remove_diacritics 0'
// A word that is searched for is a phrase then, and found anywhere. Of other words it simplifies the letters, so that
// "strasse" finds "Straße".
//
// Also makes stem_behind_others(word) known: what indexes of this kind keep of a word behind others that it is written
// together with, "protokol" of "Protokoll" in "Übergabeprotokoll".
Result<> addSearchTokens(sqlite3* connection);

}  // namespace pelora
