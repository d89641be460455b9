#include "base/shell_command.h"

#include "base/text.h"

namespace pelora {

namespace {

// Takes one word off the front of `text`, as a shell reads it. None when a quote isn't closed.
std::optional<std::string> takeWord(std::string_view& text) {
  std::string word;
  char quote = 0;
  for (; !text.empty(); text.remove_prefix(1)) {
    char c = text.front();
    if (quote ? c == quote : c == '"' || c == '\'') {
      quote = quote ? 0 : c;
    } else if (c == '\\' && quote != '\'' && text.size() > 1) {
      text.remove_prefix(1);
      bool isEscape = !quote || std::string_view("\"\\$`").find(text.front()) != std::string_view::npos;
      if (!isEscape) word += c;
      word += text.front();
    } else if (!quote && std::string_view(" \t\n").find(c) != std::string_view::npos) {
      break;
    } else {
      word += c;
    }
  }
  if (quote) return {};
  return word;
}

std::vector<std::string> shellWords(std::string_view text) {
  std::vector<std::string> words;
  for (text = text::trim(text); !text.empty(); text = text::trim(text)) {
    auto word = takeWord(text);
    if (!word) return {};
    words.push_back(std::move(*word));
  }
  return words;
}

}  // namespace

bool isShell(std::string_view program) {
  constexpr std::string_view shells[] = {"sh", "bash", "zsh", "dash", "ksh", "fish"};
  return text::isOneOf(program.substr(program.rfind('/') + 1), shells);
}

std::optional<std::string> withoutShell(std::string_view command) { return withoutShell(shellWords(command)); }

std::optional<std::string> withoutShell(const std::vector<std::string>& words) {
  constexpr std::string_view options[] = {"-c", "-lc", "-ic"};
  if (words.size() != 3 || !isShell(words[0]) || !text::isOneOf(words[1], options)) return {};
  return words[2];
}

}  // namespace pelora
