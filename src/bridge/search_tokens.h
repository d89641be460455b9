#pragma once

#include "base/result.h"

struct sqlite3;

namespace pelora {

// Chinese, Japanese, Thai and their like have no blanks between words. Makes "anyscript" known to a connection, which
// takes each of their characters for a word and leaves all else to the tokenizer named behind it:
//   tokenize='anyscript porter unicode61'
// A word that is searched for is a phrase then, and found anywhere.
Result<> addSearchTokens(sqlite3* connection);

}  // namespace pelora
