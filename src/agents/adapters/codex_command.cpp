#include "agents/adapters/codex_command.h"

#include <optional>
#include <vector>

#include "base/text.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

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

// What "/bin/bash -lc '…'" runs.
std::optional<std::string> withoutShell(const std::vector<std::string>& words) {
  if (words.size() != 3) return {};
  auto program = std::string_view(words[0]);
  program.remove_prefix(program.rfind('/') + 1);
  constexpr std::string_view shells[] = {"sh", "bash", "zsh", "dash", "ksh", "fish"}, options[] = {"-c", "-lc", "-ic"};
  if (!text::isOneOf(program, shells) || !text::isOneOf(words[1], options)) return {};
  return words[2];
}

}  // namespace

std::string codexCommand(const json::Raw& command) {
  if (auto text = json::decode<std::string>(command.text)) {
    return runtime::sanitizeApprovalCommand(withoutShell(shellWords(*text)).value_or(*text));
  }
  auto words = json::decode<std::vector<std::string>>(command.text);
  if (!words) return {};
  return runtime::sanitizeApprovalCommand(withoutShell(*words).value_or(text::join(*words, " ")));
}

}  // namespace pelora::agents
