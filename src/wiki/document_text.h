#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"
#include "wiki/document_cache.h"
#include "wiki/document_edits.h"

// The text of a document as agents read it, and as they write it back.
namespace pelora::wiki {

// Of an answer to agents, in bytes. They may leave out the middle of a longer one.
inline constexpr std::size_t longestAnswer = 32'000;

// For models: the Markdown as it stands, under a few lines about it. A model that changes a document must have read all
// of one text: only the last part has the version as a line, and no part continues another text than that of `version`.
Result<std::string> shownText(const Document& document, std::string_view markdown, std::int64_t part,
                              std::string_view version);

// Agents write a whole text back with the lines above it that they have read, and some as one block of code. Takes both
// off, and gives the version that those lines tell, if any. Fails when by these it is only a part.
Result<std::string> takeHead(std::string& markdown);

// What an edit makes of the present text of a document with this body. Fails when that isn't the one that the writer
// has read, lacks what is to be replaced, or would lose much without a word about it. The note tells the writer
// which longer words stay as they are, or that all does.
Result<std::string> editedText(const DocumentEdit& edit, std::string_view body, std::string* note = nullptr);

// The body with that text. Fails, too, when layout would be lost that Markdown doesn't tell.
Result<std::string> editedBody(const DocumentEdit& edit, std::string_view body, std::string* note = nullptr);

}  // namespace pelora::wiki
