#pragma once

#include <set>
#include <string>

#include "markup/editor_document.h"

namespace pelora::wiki {

struct Replaced {
  int places = 0;
  std::set<std::string> longer;  // words that stay, though the replaced ones are a part of them
};

// Replaces words wherever they stand in the Markdown of a document. What is written need not begin and end as the lines
// around it do.
//
// "Tom" is no part of "Tomorrow", nor "V1" of "V12", unless they stand nowhere else.
//
// An address would lead nowhere with other words in it, and a mention to nobody. They stay as they are, unless a part
// of an address is named, "@" and a name, or the one place where something stands.
Replaced replaceWords(std::string& text, const std::string& replaced, const std::string& written, bool isEverywhere,
                      const markup::EditorStyle& style);

}  // namespace pelora::wiki
