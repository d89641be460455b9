/*
 * Cuts a page into tokens by moving one view, `rest_`, forward, so names, values and words are
 * views into the page and nothing is copied. `next` tells from the first characters whether words,
 * a tag or something to skip comes, and its helpers take their parts off the front through `take`.
 * After the start tag of an element such as a script, `rawText` has to be called before `next`, or
 * the content would be cut up as tags.
 */
#include "markup/html_scanner.h"

#include "base/text.h"

namespace pelora::markup {

namespace {

constexpr const char *space = " \t\n\f\r", *spaceOrEnd = " \t\n\f\r/>";

bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

// Whether "<" begins a tag or comment here. It may stand for itself, as in "a < b".
bool isMarkup(std::string_view text) {
  return text.size() > 1 && text[0] == '<' && (isLetter(text[1]) || text[1] == '/' || text[1] == '!' || text[1] == '?');
}

// `text` begins after "<" or "</". The character behind the name must end it, so "scripted>" is no
// tag of "script".
bool isTagOf(std::string_view element, std::string_view text) {
  return text::sameIgnoringCase(text.substr(0, element.size()), element) && text.size() > element.size() &&
         std::string_view(spaceOrEnd).find(text[element.size()]) != std::string_view::npos;
}

}  // namespace

bool HTMLScanner::next(Token& token) {
  while (!rest_.empty()) {
    if (!isMarkup(rest_)) {
      auto end = rest_.find('<', 1);
      while (end != rest_.npos && !isMarkup(rest_.substr(end))) end = rest_.find('<', end + 1);
      token.type = Token::words;
      token.text = take(end);
      return true;
    }
    bool isEnd = rest_[1] == '/';
    if (rest_.size() > 1u + isEnd && isLetter(rest_[1 + isEnd])) {
      take(1 + isEnd);
      token.type = isEnd ? Token::endTag : Token::startTag;
      return readTag(token);
    }
    skipComment();
  }
  return false;
}

// False for a tag that the page breaks off in.
bool HTMLScanner::readTag(Token& token) {
  token.text = takeUntil(spaceOrEnd);
  token.attributes.clear();
  while (true) {
    skipSpace();
    if (rest_.empty()) return false;
    token.closed = rest_.starts_with("/>");
    if (token.closed || rest_[0] == '>') {
      take(1 + token.closed);
      return true;
    }
    if (rest_[0] == '/') {
      take(1);
    } else {
      constexpr std::size_t most = 100;  // each is looked at many times
      // Read even beyond the limit, since the scanner must get past it to find the end of the tag.
      auto attribute = readAttribute();
      if (token.attributes.size() < most) token.attributes.push_back(attribute);
    }
  }
}

HTMLAttribute HTMLScanner::readAttribute() {
  HTMLAttribute attribute;
  // Searching from 1 takes at least one character, even a "=", so the loop in `readTag` moves on.
  attribute.name = take(rest_.find_first_of(" \t\n\f\r/>=", 1));
  skipSpace();
  if (!rest_.starts_with('=')) return attribute;
  take(1);
  skipSpace();
  if (rest_.starts_with('"') || rest_.starts_with('\'')) {
    char quote[] = {rest_[0], 0};
    take(1);
    attribute.value = takeUntil(quote);
    take(1);
  } else {
    // A slash doesn't end it: `href=/a/b` stays whole, and `href=x/>` gives "x/" in a tag that
    // doesn't count as closed.
    attribute.value = takeUntil(" \t\n\f\r>");
  }
  return attribute;
}

// Or a declaration or anything else that begins with "<" and shows nothing.
void HTMLScanner::skipComment() {
  if (!rest_.starts_with("<!--")) {
    take(rest_.find('>'));
    take(1);
    return;
  }
  take(2);  // "<!-->" is a whole one
  take(rest_.find("-->"));
  take(3);
}

std::string_view HTMLScanner::rawText(std::string_view element) {
  bool inComment = false, inScript = false;  // an old way to hide scripts: they may hold others then
  bool isScript = text::sameIgnoringCase(element, "script");
  for (std::size_t at = 0; at < rest_.size(); ++at) {
    at = rest_.find_first_of("<-", at);
    if (at == rest_.npos) break;
    auto here = rest_.substr(at);
    if (here.starts_with("</") && isTagOf(element, here.substr(2))) {
      // In "<!-- <script> </script> --> </script>" the first end tag only clears `inScript`; the
      // last one ends the text and stays in `rest_`.
      if (!inScript) return take(at);
      inScript = false;
    } else if (isScript && here.starts_with("<!--")) {
      inComment = true;
    } else if (inComment && here[0] == '<' && isTagOf(element, here.substr(1))) {
      inScript = true;
    } else if (here.starts_with("-->")) {
      inComment = inScript = false;
    }
  }
  return take(rest_.npos);
}

// Sizes beyond the end take all that is left, so the result of a failed find (npos) can be passed
// as it is.
std::string_view HTMLScanner::take(std::size_t size) {
  auto front = rest_.substr(0, size);
  rest_.remove_prefix(front.size());
  return front;
}

void HTMLScanner::skipSpace() { take(std::min(rest_.find_first_not_of(space), rest_.size())); }

}  // namespace pelora::markup
