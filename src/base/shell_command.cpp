#include "base/shell_command.h"

#include <span>

#include "base/text.h"

namespace pelora {

namespace {

constexpr std::string_view blanks = " \t", ends = " \t\n;&|<>()";
constexpr std::string_view reserved[] = {"if", "then", "elif", "else", "fi", "while", "until",
                                         "do", "done", "!",    "{",    "}",  "time",  "-p"};  // "time -p …"
constexpr int deepest = 40;

bool isIn(std::string_view characters, char c) { return characters.find(c) != characters.npos; }
bool isNamePart(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

bool isAssignment(std::string_view word) {
  auto end = std::find_if_not(word.begin(), word.end(), isNamePart);
  auto rest = word.substr(std::size_t(end - word.begin()));
  return end != word.begin() && (rest.starts_with('=') || rest.starts_with("+="));
}

// "-f file", "$a == b" and the like, between "[[" and "]]". Shells that don't know these run anything else there.
bool isCondition(std::span<const ShellWord> words) {
  while (!words.empty() && words.front().text == "!") words = words.subspan(1);
  if (words.size() == 2) return words[0].text.starts_with('-');
  if (words.size() != 3) return words.size() == 1;
  const auto& comparison = words[1].text;
  return comparison.starts_with('-') ? comparison.size() == 3 : isIn("=!", comparison.empty() ? ' ' : comparison[0]);
}

class Reader {
 public:
  enum class Dollars { expand, plain };

  Reader(std::string_view script, Dollars dollars, std::vector<ShellCommand>& commands, int depth = 0)
      : script_(script), dollars_(dollars), commands_(commands), depth_(depth) {}

  // Each of these takes what it reads; false when it can't be read.
  bool readCommands(char closing = 0);
  bool readHereDocument();
  bool readWords(std::vector<std::string>& words);  // and nothing else

 private:
  // The command that is being read.
  struct Current {
    ShellCommand command = {};
    std::size_t place;          // of it, in front of those within it
    bool isStart = true;        // no program yet
    std::size_t condition = 0;  // between "[[" and "]]": the first word of the part that is read
  };
  struct Document {
    std::string end;
    bool isIndented, isPlain;
    int depth;
  };

  bool atEnd() const { return at_ >= script_.size(); }
  bool startsWith(std::string_view text) const { return script_.substr(at_).starts_with(text); }
  bool take(std::string_view text);
  void skipBlanks();
  bool skipArithmetic();

  bool readPart(Current& current);
  bool readArgument(Current& current);
  void finish(Current& current);
  bool readBracket(Current& current);
  bool readRedirection(ShellCommand& command);
  bool readWord(ShellWord& word);
  bool readQuoted(char quote, ShellWord& word);
  bool readExpansion(ShellWord& word, bool isQuoted);
  bool readBackquoted();
  bool readBraces();
  bool skipDocuments();
  void keep(ShellCommand command, std::size_t place);

  const std::string_view script_;
  const Dollars dollars_;
  std::vector<ShellCommand>& commands_;
  int depth_;
  std::size_t at_ = 0;
  std::vector<Document> documents_;  // that begin behind this line
};

bool Reader::take(std::string_view text) {
  if (!startsWith(text)) return false;
  at_ += text.size();
  return true;
}

void Reader::skipBlanks() {
  while (!atEnd() && (isIn(blanks, script_[at_]) || startsWith("\\\n"))) at_ += script_[at_] == '\\' ? 2 : 1;
}

// "((i + 1))" runs nothing. With brackets inside it may be something else.
bool Reader::skipArithmetic() {
  if (!startsWith("((")) return false;
  auto end = script_.find_first_of("()`", at_ + 2);
  if (end == script_.npos || script_.substr(end, 2) != "))") return false;
  if (script_.substr(at_, end - at_).find_first_of("'\"\\") != script_.npos) return false;
  at_ = end + 2;
  return true;
}

bool Reader::readCommands(char closing) {
  if (++depth_ > deepest) return false;
  Current current{.place = commands_.size()};
  for (skipBlanks(); !atEnd() && !(closing && script_[at_] == closing); skipBlanks()) {
    if (!readPart(current)) return false;
  }
  finish(current);
  bool hasOpenDocument = !documents_.empty() && documents_.back().depth == depth_;
  --depth_;
  return !closing || (take({&closing, 1}) && !hasOpenDocument);
}

bool Reader::readPart(Current& current) {
  char c = script_[at_];
  if (c == '#') {
    at_ = std::min(script_.find('\n', at_), script_.size());
    return true;
  }
  if (c == '\n') {
    finish(current);
    ++at_;
    return skipDocuments();
  }
  if (current.condition > 0 && isIn("&|<>()", c)) {
    auto words = std::span(current.command.words).subspan(current.condition);
    current.condition = current.command.words.size();
    return (take("&&") || take("||")) && isCondition(words);
  }
  if (c == '<' || c == '>' || startsWith("&>")) {
    return readRedirection(current.command);
  }
  if (isIn(";&|", c)) {
    bool isEither = startsWith("||");
    finish(current);
    current.command.isPiped = c == '|' && !isEither;
    at_ += isEither ? 2 : 1;
    return true;
  }
  if (c == '(' || c == ')') return readBracket(current);
  return readArgument(current);
}

bool Reader::readArgument(Current& current) {
  auto start = at_;
  ShellWord word;
  if (!readWord(word)) return false;
  auto written = text::replaceAll(std::string(script_.substr(start, at_ - start)), "\\\n", "");
  bool isDescriptor = !atEnd() && isIn("<>", script_[at_]) && text::toNumber<int>(written);
  if (isDescriptor) return true;
  if (current.isStart && written == "coproc") return false;  // a name may stand behind it, or a command
  auto& words = current.command.words;
  if (current.condition > 0 && written == "]]") {
    bool isKnown = isCondition(std::span(words).subspan(current.condition));
    finish(current);
    return isKnown;
  }
  words.push_back(std::move(word));
  if (current.isStart && written == "[[") current.condition = words.size();
  current.isStart = current.isStart && text::isOneOf(written, reserved);
  return true;
}

void Reader::finish(Current& current) {
  bool isPipeOpen = current.command.isPiped && current.isStart;  // it goes on in the next line
  keep(std::move(current.command), current.place);
  current = {.command = {.isPiped = isPipeOpen}, .place = commands_.size()};
}

bool Reader::readBracket(Current& current) {
  if (skipArithmetic()) return true;
  if (!take("(")) return false;
  if (current.isStart || current.command.words.empty()) return readCommands(')');
  skipBlanks();
  bool isFunction = current.command.words.size() == 1 && take(")");  // whose commands follow
  current.command = {};
  return isFunction;
}

bool Reader::readRedirection(ShellCommand& command) {
  constexpr std::string_view signs[] = {"&>>", "&>", "<<<", "<<-", "<<", "<>", "<&", "<", ">>", ">&", ">|", ">"};
  auto sign = *std::find_if(std::begin(signs), std::end(signs), [&](auto text) { return startsWith(text); });
  at_ += sign.size();
  if ((sign == "<" || sign == ">") && take("(")) {
    command.words.push_back({"/dev/fd", false});
    return readCommands(')');
  }
  skipBlanks();
  auto start = at_;
  ShellWord target;
  if (!readWord(target) || at_ == start) return false;
  if (sign == "<<" || sign == "<<-") {
    bool isPlain = script_.substr(start, at_ - start) != target.text;
    documents_.push_back({target.text, sign == "<<-", isPlain, depth_});
  } else if (isIn(sign, '>') && !(sign == ">&" && (target.text == "-" || text::toNumber<int>(target.text)))) {
    command.writesTo.push_back(std::move(target));
  } else if (sign == "<") {
    command.readsFrom.push_back(std::move(target));
  }
  return true;
}

bool Reader::readWord(ShellWord& word) {
  while (!atEnd() && !isIn(ends, script_[at_])) {
    char c = script_[at_];
    if (c == '"' || c == '\'') {
      ++at_;
      if (!readQuoted(c, word)) return false;
    } else if (dollars_ == Dollars::expand && (c == '$' || c == '`')) {
      if (!readExpansion(word, false)) return false;
    } else if (c == '\\' && at_ + 1 < script_.size()) {
      if (script_[at_ + 1] != '\n') word.text += script_[at_ + 1];
      at_ += 2;
    } else {
      if (isIn("*?[{", c)) word.isFixed = false;
      word.text += c;
      ++at_;
    }
  }
  constexpr std::string_view plain[] = {"[", "[[", "{", "{}"};
  if (text::isOneOf(word.text, plain)) word.isFixed = true;
  return true;
}

bool Reader::readQuoted(char quote, ShellWord& word) {
  while (!atEnd()) {
    char c = script_[at_];
    if (c == quote) {
      ++at_;
      return true;
    }
    if (quote == '"' && dollars_ == Dollars::expand && (c == '$' || c == '`')) {
      if (!readExpansion(word, true)) return false;
      continue;
    }
    bool isEscape = quote == '"' && c == '\\' && at_ + 1 < script_.size() && isIn("\"\\$`\n", script_[at_ + 1]);
    if (isEscape) ++at_;
    if (!isEscape || script_[at_] != '\n') word.text += script_[at_];
    ++at_;
  }
  return false;
}

bool Reader::readExpansion(ShellWord& word, bool isQuoted) {
  auto start = at_;
  bool isRead = true;
  if (take("`")) {
    isRead = readBackquoted();
  } else {
    ++at_;
    while (take("\\\n")) {
    }
    if (!isQuoted && startsWith("\"")) {
      word.isFixed = false;  // a translated text, or in some shells a "$" before it
      return true;
    }
    if (!isQuoted && take("'")) {
      // Here "\x67" stands for a letter; in some shells the "$" for itself.
      auto end = at_;
      while (end < script_.size() && script_[end] != '\'') end += script_[end] == '\\' ? 2 : 1;
      if (end >= script_.size()) return false;
      auto text = script_.substr(at_, end - at_);
      at_ = end + 1;
      word.text += text;
      word.isFixed = false;
      return true;
    }
    if (skipArithmetic()) {
    } else if (take("(")) {
      isRead = readCommands(')');
    } else if (take("{")) {
      isRead = readBraces();
    } else if (!atEnd() && isNamePart(script_[at_])) {
      while (!atEnd() && isNamePart(script_[at_])) ++at_;
    } else if (!atEnd() && isIn("?!#@*$-", script_[at_])) {
      ++at_;
    } else {
      word.text += '$';
      return true;
    }
  }
  word.text += script_.substr(start, at_ - start);
  word.isFixed = false;
  return isRead;
}

bool Reader::readBackquoted() {
  std::string inner;
  for (; !atEnd() && script_[at_] != '`'; ++at_) {
    if (startsWith("\\\"")) return false;  // depends on the quotes around it
    if (script_[at_] == '\\' && at_ + 1 < script_.size() && isIn("`\\$", script_[at_ + 1])) ++at_;
    inner += script_[at_];
  }
  return take("`") && Reader(inner, dollars_, commands_, depth_).readCommands();
}

// The rest of "${name:-$(default)}".
bool Reader::readBraces() {
  if (++depth_ > deepest) return false;
  for (ShellWord ignored; !atEnd() && !isIn("'\"", script_[at_]);) {  // quotes mean one thing here, another there
    char c = script_[at_];
    if (c == '$' || c == '`') {
      if (!readExpansion(ignored, true)) return false;
      continue;
    }
    at_ += c == '\\' ? 2 : 1;
    if (c == '}') {
      --depth_;
      return true;
    }
  }
  return false;
}

bool Reader::skipDocuments() {
  for (const auto& [end, isIndented, isPlain, depth] : std::exchange(documents_, {})) {
    if (depth != depth_) return false;  // shells differ in where it begins
    auto start = at_, stop = at_;
    while (!atEnd()) {
      stop = at_;
      auto line = script_.substr(at_, script_.find('\n', at_) - at_);
      at_ = std::min(at_ + line.size() + 1, script_.size());
      if (isIndented) line.remove_prefix(std::min(line.find_first_not_of('\t'), line.size()));
      if (line == end) break;
      stop = at_;
    }
    auto text = script_.substr(start, stop - start);
    if (!isPlain && !Reader(text, dollars_, commands_, depth_).readHereDocument()) return false;
  }
  return true;
}

bool Reader::readHereDocument() {
  for (ShellWord ignored; !atEnd();) {
    if (script_[at_] == '$' || script_[at_] == '`') {
      if (!readExpansion(ignored, true)) return false;
    } else {
      at_ += script_[at_] == '\\' ? 2 : 1;
    }
  }
  return true;
}

bool Reader::readWords(std::vector<std::string>& words) {
  for (skipBlanks(); !atEnd(); skipBlanks()) {
    ShellWord word;
    if (isIn(ends, script_[at_]) || !readWord(word)) return false;
    words.push_back(std::move(word.text));
  }
  return true;
}

void Reader::keep(ShellCommand command, std::size_t place) {
  constexpr std::string_view loops[] = {"for", "select"};
  auto& words = command.words;
  auto& variables = command.variables;
  auto drop = [&](const auto& isDropped) {
    words.erase(words.begin(), std::find_if_not(words.begin(), words.end(), isDropped));
  };
  auto isLeftOut = [&](const ShellWord& word) {
    if (isAssignment(word.text)) variables.push_back(word);
    return text::isOneOf(word.text, reserved) || isAssignment(word.text);
  };
  drop(isLeftOut);
  if (!words.empty() && text::isOneOf(words.front().text, loops)) {
    for (std::size_t i = 3; i < words.size() && words[i].text != "do"; ++i) {
      variables.push_back({fmt::format("{}={}", words[1].text, words[i].text), words[i].isFixed});
    }
    drop([](const ShellWord& word) { return word.text != "do"; });
    drop(isLeftOut);
  } else if (!words.empty() && words.front().text == "function") {
    words.erase(words.begin(), words.begin() + std::min<std::ptrdiff_t>(2, std::ssize(words)));
    drop(isLeftOut);
  }
  bool isEmpty = words.empty() && command.readsFrom.empty() && command.writesTo.empty() && variables.empty();
  if (isEmpty && place == commands_.size()) return;
  command.depth = std::size_t(depth_);
  commands_.insert(commands_.begin() + std::ptrdiff_t(place), std::move(command));
}

}  // namespace

bool isShell(std::string_view program) {
  constexpr std::string_view shells[] = {"sh", "bash", "zsh", "dash", "ksh", "fish"};
  return text::isOneOf(program.substr(program.rfind('/') + 1), shells);
}

std::string shellQuoted(std::string_view word) { return "'" + text::replaceAll(std::string(word), "'", "'\\''") + "'"; }

std::optional<std::string> withoutShell(std::string_view command) {
  std::vector<std::string> words;
  std::vector<ShellCommand> none;
  if (!Reader(text::trim(command), Reader::Dollars::plain, none).readWords(words)) return {};
  return withoutShell(words);
}

std::optional<std::string> withoutShell(const std::vector<std::string>& words) {
  constexpr std::string_view options[] = {"-c", "-lc", "-ic"};
  if (words.size() != 3 || !isShell(words[0]) || !text::isOneOf(words[1], options)) return {};
  return words[2];
}

std::optional<std::vector<ShellCommand>> shellCommands(std::string_view script) {
  std::vector<ShellCommand> commands;
  if (!Reader(script, Reader::Dollars::expand, commands).readCommands()) return {};
  return commands;
}

}  // namespace pelora
