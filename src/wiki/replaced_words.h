#pragma once

#include <string>

#include "markup/editor_document.h"

namespace pelora::wiki {

// Replaces words wherever they stand in the Markdown of a document, and gives in how many places. What is written need
// not begin and end as the lines around it do.
//
// An address would lead nowhere with other words in it, and a mention to nobody. They stay as they are, unless a part
// of an address is named, "@" and a name, or the one place where something stands.
int replaceWords(std::string& text, const std::string& replaced, const std::string& written, bool isEverywhere,
                 const markup::EditorStyle& style);

}  // namespace pelora::wiki
