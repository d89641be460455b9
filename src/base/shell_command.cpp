/*
 * Splits a shell script into the commands it may run, with their words, redirections, variables
 * and nested scripts, without running any of it. Reader makes one pass with the position at_:
 * readCommands loops over readPart, which picks a method by the next characters, and these fill
 * the last entry of commands_. Brackets and command substitutions call readCommands again, which
 * sets the outer list aside meanwhile. A document is only noted at its "<<" and read at the next
 * newline. The first failure gives up the whole script and leaves the Reader unusable.
 * withoutShell uses the result to unwrap "bash -c".
 */
#include "base/shell_command.h"

#include "base/text.h"

namespace pelora {

namespace {

using Commands = std::vector<ShellCommand>;

constexpr std::string_view blanks = " \t", ends = " \t\n;&|<>()";
constexpr std::string_view reserved[] = {"if",   "then", "elif", "else", "fi",     "while", "until", "do",
                                         "done", "!",    "{",    "}",    "coproc", "time",  "-p"};  // "time -p …"
// Bounds the recursion of readCommands and readText together, so that deeply nested input is
// refused instead of using up the stack.
constexpr int deepest = 40;

bool isIn(std::string_view characters, char c) { return characters.find(c) != characters.npos; }
bool isNamePart(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

bool isAssignment(std::string_view word) {
  auto end = std::find_if_not(word.begin(), word.end(), isNamePart);
  auto rest = word.substr(std::size_t(end - word.begin()));
  return end != word.begin() && (rest.starts_with('=') || rest.starts_with("+="));
}

bool isEmpty(const ShellCommand& command) {
  return command.words.empty() && command.readsFrom.empty() && command.writesTo.empty() && command.variables.empty() &&
         command.scripts.empty();
}

class Reader {
 public:
  explicit Reader(std::string_view script, int depth = 0) : script_(script), depth_(depth) {}

  // To the end, or behind the bracket that closes them.
  std::optional<Commands> readCommands(bool areInBrackets = false);

 private:
  struct Document {
    std::string end;
    bool isIndented, isPlain;
    int depth;
    std::size_t command;  // that reads it
  };

  bool atEnd() const { return at_ >= script_.size(); }
  bool startsWith(std::string_view text) const { return script_.substr(at_).starts_with(text); }
  bool isNext(std::string_view characters) const { return !atEnd() && isIn(characters, script_[at_]); }
  std::string textFrom(std::size_t start) const { return std::string(script_.substr(start, at_ - start)); }
  bool isProcess() const { return startsWith("<(") || startsWith(">("); }
  bool take(std::string_view text);
  void skip() { at_ = std::min(at_ + (script_[at_] == '\\' ? 2 : 1), script_.size()); }  // with what it escapes
  void skipBlanks();

  // Each of these takes what it reads; false when it can't be read.
  bool readPart();
  bool readArgument();
  bool readLoop();
  bool readValues(const std::string& name);
  bool readCondition();
  bool readBracket();
  bool readRedirection();
  bool readDocuments();
  bool readNext(ShellWord& word) {
    skipBlanks();
    return readWord(word);
  }
  bool readWord(ShellWord& word);
  bool readQuoted(char quote, ShellWord& word);
  bool readExpansion(ShellWord& word, bool isQuoted);
  bool readBackquoted(std::size_t start);
  bool readText(std::size_t end, std::string_view closing = "");

  ShellCommand& command() { return commands_.back(); }
  void endCommand();
  bool keepScript(std::size_t start, std::optional<Commands> commands);
  std::size_t arithmeticEnd() const;

  const std::string_view script_;
  int depth_;
  std::size_t at_ = 0;
  Commands commands_;                // within the innermost brackets; the last one is being read
  std::vector<Document> documents_;  // that begin behind this line
};

bool Reader::take(std::string_view text) {
  if (!startsWith(text)) return false;
  at_ += text.size();
  return true;
}

void Reader::skipBlanks() {
  while (isNext(blanks) || startsWith("\\\n")) skip();
}

std::optional<Commands> Reader::readCommands(bool areInBrackets) {
  if (++depth_ > deepest) return {};
  // Starts with one empty command, as command() needs a last entry.
  auto outer = std::exchange(commands_, Commands(1));
  for (skipBlanks(); !atEnd() && !(areInBrackets && isNext(")")); skipBlanks()) {
    if (!readPart()) return {};
  }
  // In "(cat <<E)" the bracket closes before the document has begun.
  bool hasOpenDocument = !documents_.empty() && documents_.back().depth == depth_;
  if (areInBrackets && (!take(")") || hasOpenDocument)) return {};
  if (isEmpty(command())) commands_.pop_back();
  --depth_;
  return std::exchange(commands_, std::move(outer));
}

void Reader::endCommand() {
  // An empty last command is used again, so "a && b", where "&" ends a command twice, gives two
  // commands and not three.
  if (!isEmpty(command())) commands_.emplace_back();
  command().isPiped = false;
}

bool Reader::keepScript(std::size_t start, std::optional<Commands> commands) {
  if (commands) command().scripts.push_back({textFrom(start), std::move(*commands)});
  return commands.has_value();
}

bool Reader::readPart() {
  // Only where a part begins: readWord takes the "#" in "a#b" like a letter.
  if (isNext("#")) {
    at_ = std::min(script_.find('\n', at_), script_.size());
    return true;
  }
  if (take("\n")) {
    if (!isEmpty(command())) endCommand();  // else a pipe goes on in this line
    return readDocuments();
  }
  if (isProcess()) return readArgument();
  if (isNext("<>") || startsWith("&>")) return readRedirection();
  if (isNext("()")) return readBracket();
  if (!isNext(";&|")) return readArgument();
  endCommand();
  // Before the single "|", which would mark the next command as piped.
  if (take("||")) return true;
  command().isPiped = isNext("|");
  ++at_;
  return true;
}

bool Reader::readArgument() {
  auto start = at_;
  ShellWord word;
  if (!readWord(word)) return false;
  auto written = text::replaceAll(textFrom(start), "\\\n", "");
  // The "2" of "2>log" is dropped, while in "2 >log" it stays an argument because a blank follows.
  bool isDescriptor = isNext("<>") && text::toNumber<int>(written);
  if (isDescriptor) return true;
  if (command().words.empty()) {
    // Compared as written, so that a quoted "if" stays the name of a program.
    if (text::isOneOf(written, reserved)) return true;
    if (written == "for" || written == "select") return readLoop();
    if (written == "[[") return readCondition();
    if (written == "function") return readNext(word);  // its name; its commands follow
  }
  bool isVariable = command().words.empty() && isAssignment(written);
  // For "a=(b c)" the word ends at the bracket with the text "a=", which goes in front of each
  // value. Behind a program, "A=1" is a plain argument.
  if (isVariable && take("(")) return readValues(word.text) && take(")");
  (isVariable ? command().variables : command().words).push_back(std::move(word));
  return true;
}

// "for f in a b", "for f", "for ((i = 0; i < 5; i++))"
bool Reader::readLoop() {
  ShellWord name;
  skipBlanks();
  if (startsWith("((")) return true;
  if (!readNext(name)) return false;
  skipBlanks();
  return !take("in") || readValues(name.text + "=");
}

// Of a loop, or of a list: "a=(b c)".
bool Reader::readValues(const std::string& name) {
  for (skipBlanks(); !atEnd() && !isNext(ends); skipBlanks()) {
    // readWord appends, so the value starts as "f=" and ends as "f=a".
    ShellWord value{name};
    if (!readWord(value)) return false;
    command().variables.push_back(std::move(value));
  }
  return true;
}

// "-f a && ($b == c || $b =~ ^(d|e)$) ]]"
bool Reader::readCondition() {
  for (ShellWord word{"[["}; word.text != "]]";) {
    // Operators are passed over and the closing "]]" isn't kept: "[[ -f a && b ]]" gives "[[",
    // "-f", "a" and "b".
    command().words.push_back(std::exchange(word, {}));
    while (isNext(" \t\n&|<>()") && !isProcess()) ++at_;
    if (atEnd() || isNext(";") || !readWord(word)) return false;
  }
  return true;
}

// "(ls)", "((i + 1))" or "f() { ls; }"
bool Reader::readBracket() {
  auto start = at_;
  auto& words = command().words;
  if (auto end = arithmeticEnd()) {
    words.push_back({"(("});
    bool isRead = readText(end) && take("))");
    endCommand();
    return isRead;
  }
  if (!take("(")) return false;
  if (words.empty()) return keepScript(start, readCommands(true));
  skipBlanks();
  // The name in "f()" is dropped, and the body is then read like commands that run here. "echo
  // (a)" is refused.
  bool isFunction = words.size() == 1 && take(")");
  words.clear();  // its commands follow
  return isFunction;
}

// Where the brackets of "((i + 1))" close; 0 for "((ls); ls)", and for whatever has quotes.
std::size_t Reader::arithmeticEnd() const {
  if (!startsWith("((")) return 0;
  int open = 2;
  for (auto end = at_ + 2; end < script_.size(); ++end) {
    char c = script_[end];
    open += c == '(' ? 1 : c == ')' ? -1 : 0;
    // In "((i + 1))" the count falls to 1 at 7, where "))" stands; in "((ls); ls)" it does so at
    // 4, in front of a ";".
    if (open == 1) return script_.substr(end, 2) == "))" ? end : 0;
    if (open == 2 && isIn("'\"\\", c)) return 0;
  }
  return 0;
}

bool Reader::readRedirection() {
  constexpr std::string_view signs[] = {"&>>", "&>", "<<<", "<<-", "<<", "<>", "<&", "<", ">>", ">&", ">|", ">"};
  // Longer signs stand before those they begin with, since the first match is taken. readPart has
  // made sure that one fits.
  auto sign = *std::ranges::find_if(signs, [&](auto text) { return take(text); });
  skipBlanks();
  auto start = at_;
  ShellWord target;
  if (!readWord(target) || at_ == start) return false;
  if (sign == "<<" || sign == "<<-") {
    // Quotes in the end word make the document plain, so "$(ls)" in it runs nothing. The command
    // is kept by its number, as commands_ may grow before the next newline.
    documents_.push_back({target.text, sign == "<<-", textFrom(start) != target.text, depth_, commands_.size() - 1});
  } else if (sign == "<<<") {
    command().document = target.text;
  } else if (isIn(sign, '>') && !(sign == ">&" && (target.text == "-" || text::toNumber<int>(target.text)))) {
    // ">&2" and ">&-" only copy or close a descriptor, so they leave no entry here. "<>" counts as
    // writing.
    command().writesTo.push_back(std::move(target));
  } else if (sign == "<") {
    command().readsFrom.push_back(std::move(target));
  }
  return true;
}

bool Reader::readDocuments() {
  // Taken out first, because commands inside a document may begin documents of their own.
  for (const auto& [end, isIndented, isPlain, depth, command] : std::exchange(documents_, {})) {
    if (depth != depth_) return false;  // shells differ in where it begins
    auto stop = at_, next = at_;
    // `stop` stays where the line of the end word begins. For "a\nE\nls" it is 2 and `next` is 4,
    // so the document is "a\n". Without an end word, the document goes on to the end of the
    // script.
    for (; next < script_.size(); stop = next) {
      auto line = script_.substr(next, script_.find('\n', next) - next);
      next = std::min(next + line.size() + 1, script_.size());
      // For the comparison only; the document keeps its tabs.
      if (isIndented) line.remove_prefix(std::min(line.find_first_not_of('\t'), line.size()));
      if (line == end) break;
    }
    commands_[command].document = script_.substr(at_, stop - at_);
    if (!isPlain && !readText(stop)) return false;
    at_ = next;
  }
  return true;
}

bool Reader::readWord(ShellWord& word) {
  if (isProcess()) {
    auto start = at_;
    word = {"/dev/fd", false};
    at_ += 2;
    return keepScript(start, readCommands(true));
  }
  while (!atEnd() && !isNext(ends)) {
    if (isNext("'\"")) {
      if (!readQuoted(script_[at_++], word)) return false;
    } else if (isNext("$`")) {
      if (!readExpansion(word, false)) return false;
    } else if (!take("\\\n")) {
      // Looked at before the backslash is passed, so "\*" stays fixed.
      if (isNext("*?[{")) word.isFixed = false;
      if (isNext("\\") && at_ + 1 < script_.size()) ++at_;
      word.text += script_[at_++];
    }
  }
  if (word.text == "[") word.isFixed = true;
  return true;
}

bool Reader::readQuoted(char quote, ShellWord& word) {
  while (!atEnd()) {
    char c = script_[at_];
    if (quote == '"' && isIn("$`", c)) {
      if (!readExpansion(word, true)) return false;
      continue;
    }
    ++at_;
    if (c == quote) return true;
    // In front of other characters the backslash stays: "\d" keeps both characters, "\$" only the
    // second, and an escaped newline none.
    bool isEscape = quote == '"' && c == '\\' && isNext("\"\\$`\n");
    if (isEscape) c = script_[at_++];
    if (!isEscape || c != '\n') word.text += c;
  }
  return false;
}

bool Reader::readExpansion(ShellWord& word, bool isQuoted) {
  auto start = at_;
  bool isRead = true;
  if (take("`")) {
    isRead = readBackquoted(start);
  } else if (!isQuoted && take("$'")) {  // "\x67" stands for a letter there
    while (!atEnd() && !isNext("'")) skip();
    word.text += script_.substr(start + 2, at_ - start - 2);
    word.isFixed = false;
    return take("'");
  } else {
    take("$");
    if (auto end = arithmeticEnd()) {
      isRead = readText(end) && take("))");
    } else if (take("(")) {
      isRead = keepScript(start, readCommands(true));
    } else if (take("{")) {
      isRead = readText(script_.size(), "}'\"") && take("}");  // quotes mean one thing here, another there
    } else if (isNext("?!#@*$-")) {
      ++at_;
    } else {
      while (!atEnd() && isNamePart(script_[at_])) ++at_;
    }
  }
  word.text += textFrom(start);
  // A "$" in quotes with nothing behind it stands for itself; other expansions leave the word open
  // until it runs.
  word.isFixed = word.isFixed && isQuoted && at_ == start + 1;  // "a$"
  return isRead;
}

bool Reader::readBackquoted(std::size_t start) {
  // One level of escapes comes off first: `echo \`ls\`` is read as "echo `ls`". The new Reader
  // goes on from this depth, so the limit still holds.
  std::string inner;
  for (; !atEnd() && !isNext("`"); ++at_) {
    if (startsWith("\\\"")) return false;  // depends on the quotes around it
    if (startsWith("\\`") || startsWith("\\\\") || startsWith("\\$")) ++at_;
    inner += script_[at_];
  }
  return take("`") && keepScript(start, Reader(inner, depth_).readCommands());
}

// Text in which only "$" and "`" begin something. It ends there, or in front of one of those characters.
bool Reader::readText(std::size_t end, std::string_view closing) {
  // Counted here as well, since "${a:-${b:-c}}" nests without readCommands.
  if (++depth_ > deepest) return false;
  for (ShellWord ignored; at_ < end && !isNext(closing);) {
    if (!isNext("$`")) {
      skip();
    } else if (!readExpansion(ignored, true)) {
      return false;
    }
  }
  --depth_;
  // An expansion may run past `end`: in "(($(echo \))))" arithmeticEnd counts the escaped bracket
  // and gives 11, but the expansion stops at 12.
  return at_ <= end;
}

}  // namespace

bool isShell(std::string_view program) {
  constexpr std::string_view shells[] = {"sh", "bash", "zsh", "dash", "ksh", "fish"};
  // Without a "/", rfind gives npos, and npos + 1 is 0, so the whole name is compared.
  return text::isOneOf(program.substr(program.rfind('/') + 1), shells);
}

// Nothing can be escaped within single quotes, so a quote closes them, adds \' and opens them
// again: it's becomes 'it'\''s'.
std::string shellQuoted(std::string_view word) { return "'" + text::replaceAll(std::string(word), "'", "'\\''") + "'"; }

std::optional<std::string> withoutShell(std::string_view command) {
  auto commands = shellCommands(command);
  bool isWhole = command.find("$'") == command.npos;  // its words are only there as they were written
  // "bash -c 'a; b'" is one command and gives "a; b"; "bash -c a; b" is two and gives none.
  if (!isWhole || !commands || commands->size() != 1) return {};
  const auto& only = commands->front();
  if (!only.readsFrom.empty() || !only.writesTo.empty() || !only.variables.empty()) return {};
  std::vector<std::string> words;
  for (const auto& word : only.words) words.push_back(word.text);
  return withoutShell(words);
}

std::optional<std::string> withoutShell(const std::vector<std::string>& words) {
  constexpr std::string_view options[] = {"-c", "-lc", "-ic"};
  if (words.size() != 3 || !isShell(words[0]) || !text::isOneOf(words[1], options)) return {};
  return words[2];
}

std::optional<std::vector<ShellCommand>> shellCommands(std::string_view script) {
  return Reader(script).readCommands();
}

}  // namespace pelora
