#include "agents/access/shell_call.h"

#include <re2/re2.h>

#include <map>
#include <span>

#include "agents/access/known_commands.h"
#include "agents/access/path_scope.h"
#include "base/files.h"
#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using re2::RE2;
using Words = std::span<const ShellWord>;

constexpr std::string_view deleters[] = {"rm", "rmdir", "unlink", "shred"};
constexpr std::string_view searches[] = {"grep", "egrep", "fgrep", "rg", "ag", "fd", "sed", "awk", "jq"};

// Whether a program is one that rules forbid, or may run it.
bool isDelicate(std::string_view program) {
  return program == "git" || isShell(program) || text::isOneOf(program, deleters);
}

// The name of a program under which rules know it: "git" for "/usr/bin/git", "tsc" for "node_modules/.bin/tsc".
std::string programOf(std::string_view word) {
  auto start = word.rfind('/') + 1;
  auto name = text::lower(word.substr(start));
  bool isForFilms = name == "ffmpeg" || name == "ffprobe";  // which agents start in the folder of this program's tools
  if (isDelicate(name) || isForFilms) return name;
  return std::string(word.substr(0, start).ends_with("bin/") ? word.substr(start) : word);
}

std::string textOf(Words words) {
  std::vector<std::string> texts;
  for (const auto& word : words) texts.push_back(word.text);
  return text::join(texts, " ");
}

bool isOption(const ShellWord& word) { return word.text.size() > 1 && word.text.starts_with('-'); }

// Behind the first word that fits, with that one.
Words from(Words words, const RE2& pattern) {
  auto fits = [&](const ShellWord& word) { return RE2::FullMatch(word.text, pattern); };
  return {std::find_if(words.begin(), words.end(), fits), words.end()};
}

bool has(Words words, const RE2& pattern) { return !from(words, pattern).empty(); }

bool isInterpreter(std::string_view program) {
  static const RE2 interpreter(R"(python[\d.]*|node|deno|bun|ruby|perl|php)");
  return RE2::FullMatch(program, interpreter);
}

// What such a program runs stands among its arguments.
bool hasCode(Words words) {
  static const RE2 before("-[cep]|(?:--)?eval");
  return has(words, before);
}

// The words that may name files: no patterns, messages or code.
std::vector<ShellWord> placesIn(std::string_view program, Words words) {
  static const RE2 beforeText(R"(-[a-zA-Z]{0,2}[mecp]|--(?:regexp|expression|eval)(=.*)?|eval)"),
      beforeTextOfGit(R"(-[a-zA-Z]{0,2}[mSG]|--(?:message|grep)(=.*)?)");
  std::vector<ShellWord> places;
  bool isText = text::isOneOf(program, searches);  // what is searched for stands first
  bool isGit = program == "git", hasText = isText || isGit || isInterpreter(program);
  for (const auto& word : words.subspan(1)) {
    std::string value;
    auto start = word.text.find('=') + 1;  // "--output=file", "of=file"
    if (isText && !isOption(word)) {
      isText = false;
    } else if (hasText && RE2::FullMatch(word.text, isGit ? beforeTextOfGit : beforeText, &value)) {
      isText = value.empty();
    } else if (!isOption(word) || (start > 0 && !word.text.starts_with("--exclude"))) {
      places.push_back({word.text.substr(start), word.isFixed});
    }
  }
  return places;
}

// Whether the last place is one to write to, and the others are only read.
bool copies(std::string_view program, Words words) {
  static const RE2 target("-t|--target-directory.*");
  return (program == "cp" || program == "ln") && !has(words, target);
}

// What "ffmpeg" doesn't only read: the files that it writes, and words that name none.
std::vector<ShellWord> withoutInputs(Words words) {
  static const RE2 beforeInput("-(?:i|vf|af|lavfi|filter.*)");
  std::vector<ShellWord> rest;
  for (std::size_t i = 0; i < words.size(); ++i) {
    RE2::FullMatch(words[i].text, beforeInput) ? void(++i) : rest.push_back(words[i]);
  }
  return rest;
}

// Whether a word leads elsewhere, among others that may be anything: "/users" is on no disk.
bool namesPlace(std::string_view text) {
  static const RE2 elsewhere(R"(~(?:/.*)?|(?:.*/)?\.\.(?:/.*)?|[$`].*/.*)");
  std::error_code unreadable;
  if (text.starts_with("//")) return false;
  if (text.starts_with('/')) return fs::exists(text.substr(0, text.find('/', 1)), unreadable);
  return RE2::FullMatch(text, elsewhere);
}

bool isDevice(std::string_view place) {
  static const RE2 device(R"(/dev/(?:null|zero|u?random|stdout|stderr|tty|fd/\d+))");
  return RE2::FullMatch(place, device);
}

class LineReader {
 public:
  LineReader(std::string_view line, std::string_view worktreeDir, std::string_view folder)
      : line_(line), worktree_(worktreeDir) {
    shells_[0].folder = shells_[0].variables["PWD"] = folder.empty() ? worktreeDir : folder;
  }

  void readLine(std::string_view line);

  ShellCall call;

 private:
  // What a shell knows. One within brackets begins with the same.
  struct Shell {
    std::string folder, formerFolder = "$OLDPWD";  // in which the next command runs, and where "cd -" leads
    std::map<std::string, std::string> variables = {{"HOME", "~"}, {"TMPDIR", "/tmp"}, {"!", "."}};
    std::string told = "*";  // where the names lie that the last command has written: "$" if nobody knows
  };

  bool isTooMuch(std::size_t length) { return (work_ += length + 1000) > 500'000; }
  void run(Words words);
  void runWrapped(Words words, Words wrapper);
  void runCode(Words code);
  void runShell(Words words);
  void runGit(Words words);
  void runGiven(Words words, const std::string& names);
  void runWith(Words words, const std::string& names);
  void runHidden(Words words);
  Manner addStep(std::string_view program, Words arguments);
  std::string kindOf(std::string_view program, Words arguments) const;
  bool isWorkedOn(const ShellWord& word) const;

  void judge(std::string_view program, Words words, Manner manner);
  bool readsSecrets(std::string_view program, Words words, Manner manner) const;
  std::string namesTold(const std::vector<ShellWord>& places) const;
  std::string namesTold(const std::string& code) const;
  std::string namesGiven() const { return isPiped_ ? shells_.back().told : "$"; }  // or a file gives them
  void judgeInterpreter(std::string_view program, Words words);
  void judgeCode(std::string_view code);
  void noteChange(std::string_view change);
  void noteChange(std::string_view change, const ShellWord& place, PathUse use = PathUse::write);

  void changeFolder(std::string_view program, Words words);
  void set(const ShellWord& variable);
  void keep(const ShellWord& variable);
  std::string expanded(const std::string& text) const;
  std::string placeOf(const ShellWord& word) const;
  bool leadsOutside(const ShellWord& word, PathUse use = PathUse::read) const;
  bool isSecret(const ShellWord& place, bool isWhole = false) const;

  const std::string_view line_, worktree_;
  std::vector<Shell> shells_ = std::vector<Shell>(1);  // the innermost last
  std::size_t work_ = 0;                               // done so far; too much of it makes a line unclear
  bool isHidden_ = false;                              // what runs may only be a word that means something else
  bool isPiped_ = false;                               // the command reads what the one before it writes
};

void LineReader::readLine(std::string_view line) {
  auto commands = isTooMuch(line.size()) ? std::nullopt : shellCommands(line);
  if (!commands) return void(call.isClear = false);
  auto outer = shells_.size();
  for (const auto& command : *commands) {
    if (auto depth = outer + command.depth; depth != shells_.size()) {
      if (isTooMuch(0)) return void(call.isClear = false);
      shells_.resize(depth, Shell(shells_.back()));
    }
    for (const auto& file : command.writesTo) {
      noteChange("write", file);
      if (!isDevice(file.text)) call.output += " > " + file.text;
    }
    for (const auto& file : command.readsFrom) {
      if (isSecret(file)) call.touchesSecrets = true;
      if (leadsOutside(file)) call.touchesOutside = true;
    }
    isPiped_ = command.isPiped;
    bool isProgram = !command.words.empty();  // whose own the variables in front of it are
    for (const auto& variable : command.variables) isProgram ? set(variable) : keep(variable);
    if (isProgram) run(command.words);
  }
  if (shells_.size() > outer) shells_[outer - 1].told = shells_[outer].told;
  shells_.resize(outer);
}

// Numbers and the files that a program works on may differ, and all that tests, builds and code on the command line are
// told by options.
std::string LineReader::kindOf(std::string_view program, Words arguments) const {
  static const RE2 unclear(R"((?s).*\{\}.*)");  // names that others find
  static const RE2 number(R"(\d+|-j\d+|--[^=]+=\d+)");
  static const RE2 test(R"((?:.*[^a])?tests?(?::\S*)?|jest|--build)");
  bool isFree = RE2::FullMatch(program, test) || (isInterpreter(program) && hasCode(arguments));
  bool runsFirst = isShell(program) || isInterpreter(program), isFirst = true, isValue = false;
  std::string kind(program);
  for (const auto& word : arguments) {
    if (RE2::FullMatch(word.text, unclear)) return {};
    bool isText = word.text.find_first_of(" \n") != std::string::npos;  // or code
    bool isDetail = isFree && !isText && (isValue || isOption(word));
    bool isNumber = (!isFirst || isOption(word)) && RE2::FullMatch(word.text, number);  // but not in "kill 12"
    bool isFile = !(isFirst && runsFirst) && isWorkedOn(word);
    if (!isDetail && !isNumber && !isFile) kind += " " + word.text;
    isFree = isFree || (!isValue && RE2::FullMatch(word.text, test));
    isFirst = isFirst && isOption(word);
    isValue = isOption(word) && word.text != "-q";  // "mvn -q test"
  }
  return kind;
}

// Files of settings and commands tell a program what to do.
bool LineReader::isWorkedOn(const ShellWord& word) const {
  static const RE2 tells(R"(.*\.(?:conf|env|ini|json|sh|sql|tf\w*|toml|ya?ml))");
  std::error_code none;
  auto file = placeOf({word.text.substr(0, word.text.find(':'))});  // "a_test.py:12"
  return !RE2::FullMatch(file, tells) && fs::is_regular_file(file, none);
}

Manner LineReader::addStep(std::string_view program, Words arguments) {
  auto text = arguments.empty() ? std::string(program) : fmt::format("{} {}", program, textOf(arguments));
  auto start = text.substr(0, 2000);  // the patterns take long
  auto manner = mannerOf(start);
  bool isAnything = manner == Manner::anything && !staysHere(expanded(start)), isGit = program == "git";
  if ((isAnything || isGit) && changesForAll(start)) noteChange("write");
  if (isAnything && reachesOut(start)) call.network = true;
  bool isMinor = !isAnything || isHidden_ || isGit;
  bool isToldMore = (isPiped_ && isAnything) || isHidden_ || line_.find('<') != line_.npos;
  auto kind = isToldMore ? "" : isMinor ? text : kindOf(program, arguments);
  bool onlyLooks = manner == Manner::reads && program != "source" && program != ".";
  call.steps.push_back({std::move(text), isMinor, onlyLooks, std::move(kind)});
  return manner;
}

void LineReader::run(Words words) {
  static const RE2 sources(R"(source|\.)"), pipe("/dev/.*"), wrapper("env|xargs|timeout|nice|nohup|exec|stdbuf|setsid");
  static const RE2 command(R"([a-z./~$`][^=]*)");  // no option, number, variable or signal
  const auto& first = words.front();
  bool isEnough = isTooMuch(words.size() * 10);
  if (isEnough || !first.isFixed || first.text == "{}" || isOption(first)) call.isClear = false;
  if (isEnough) return;
  auto program = programOf(first.text);
  auto inner = RE2::FullMatch(program, wrapper) ? from(words.subspan(1), command) : Words();
  if (!inner.empty()) return runWrapped(inner, words.first(words.size() - inner.size()));
  if (program == "git") return runGit(words);
  if (isShell(program)) return runShell(words);
  if (program == "eval" || program == "trap") return runCode(words.subspan(1));

  if (RE2::FullMatch(program, sources) && has(words, pipe)) call.isClear = false;
  auto given = namesGiven();
  auto manner = addStep(program, words.subspan(1));
  judge(program, words, manner);
  judgeInterpreter(program, words);
  changeFolder(program, words);
  if (program == "read") {
    for (const auto& name : placesIn(program, words)) keep({fmt::format("{}={}", name.text, given)});
    call.setting = line_;  // the names may be others each time
  }
  if (program == "export") std::for_each(words.begin() + 1, words.end(), [&](const auto& word) { keep(word); });
  if (manner == Manner::anything && first.isFixed) runHidden(words.subspan(1));
  if (program == "find" || program == "fd") runGiven(words, shells_.back().told);
}

// "env A=b npm test", "xargs -I% rm %"
void LineReader::runWrapped(Words words, Words wrapper) {
  static const RE2 mark(R"((?s)\S*xargs(?: .*)? -I ?(\S+).*)");
  for (const auto& word : wrapper) set(word);
  if (programOf(wrapper.front().text) != "xargs") return run(words);
  std::string place = "{}";
  RE2::FullMatch(textOf(wrapper), mark, &place);
  std::vector<ShellWord> all(words.begin(), words.end());
  for (auto& word : all) word.text = text::replaceAll(std::move(word.text), place, "{}");
  runWith(all, namesGiven());
}

void LineReader::runCode(Words code) {
  if (std::any_of(code.begin(), code.end(), [](const auto& word) { return !word.isFixed; })) call.isClear = false;
  readLine(textOf(code));
}

void LineReader::runShell(Words words) {
  static const RE2 beforeCode(R"(-\w*c\w*)"), script("[^-].*");
  auto code = from(words, beforeCode), file = from(words.subspan(1), script);
  if (code.size() > 1) {
    shells_.back().variables.erase("@");
    for (const auto& argument : code.subspan(2)) keep({"@=" + argument.text});
    return runCode(code.subspan(1, 1));
  }
  if (!file.empty() && !file.front().text.starts_with("/dev/")) {
    return judge("", words, addStep(programOf(words.front().text), words.subspan(1)));
  }
  call.isClear = false;  // it reads what to do
}

void LineReader::runGit(Words words) {
  static const RE2 beforeValue("-[Cc]|--(?:git-dir|work-tree|namespace|config-env|attr-source)");
  static const RE2 alias(R"((?is)alias\..*)"), runsOthers("rebase|submodule|bisect");
  if (has(words, alias)) call.isClear = false;
  auto rest = words;  // without the options in front of git's own command
  while (rest.size() > 1 && isOption(rest[1]) && rest[1].text != "--version") {
    rest = rest.subspan(std::min<std::size_t>(RE2::FullMatch(rest[1].text, beforeValue) ? 2 : 1, rest.size() - 1));
  }
  if (rest.size() > 1 && !rest[1].isFixed) call.isClear = false;
  auto manner = addStep("git", rest.subspan(1));
  if (rest.size() == 1) return;
  const auto& command = rest[1].text;
  if (command.starts_with("credential")) call.touchesSecrets = true;
  judge(command == "grep" ? command : "git", command == "grep" ? rest.subspan(1) : words, manner);
  if (RE2::FullMatch(command, runsOthers)) runGiven(rest, "*");
}

// The commands that "find" and some of git's are told to run.
void LineReader::runGiven(Words words, const std::string& names) {
  static const RE2 before(R"(-(?:exec|ok)(?:dir)?|-[xX]|--exec(?:-batch)?|foreach|run)"), end("[;+]");
  for (words = from(words, before); words.size() > 1; words = from(words, before)) {
    words = words.subspan(1);
    auto given = words.first(words.size() - from(words, end).size());
    bool isLine = !given.empty() && given.front().text.find(' ') != std::string::npos;
    if (!given.empty()) isLine ? runCode(given.first(1)) : runWith(given, names);
  }
}

// A command that is given names which others have found: for its "{}", or behind all else.
void LineReader::runWith(Words words, const std::string& names) {
  static const RE2 place(R"((?s).*\{\}.*)");
  std::vector<ShellWord> all(words.begin(), words.end());
  if (!has(all, place)) all.push_back({"{}", false});
  shells_.back().variables["{}"] = names;
  run(all);
}

// Many programs run another one, as "sudo" and "npx" do. That one counts only when it is one that rules forbid.
void LineReader::runHidden(Words words) {
  while (words.size() > 1 && !isDelicate(programOf(words.front().text))) words = words.subspan(1);
  if (words.size() < 2) return;
  auto wasHidden = std::exchange(isHidden_, true);
  run(words);
  isHidden_ = wasHidden;
}

// Code on the command line is as much a command as any other.
void LineReader::judgeInterpreter(std::string_view program, Words words) {
  static const RE2 awkRuns(R"re(\bsystem\s*\(|[^|]\|\s*(?:"|getline))re");
  static const RE2 awkWrites(R"re(\bprintf?\b[^;}\n]*>\s*"([^"]+)")re");
  static const RE2 standardInput("-"), script("[^-].*");
  if (program.ends_with("awk")) {
    auto code = textOf(words);
    if (RE2::PartialMatch(code, awkRuns)) call.isClear = false;
    std::string file;
    for (re2::StringPiece rest(code); RE2::FindAndConsume(&rest, awkWrites, &file);) noteChange("write", {file});
  }
  if (!isInterpreter(program)) return;
  if (hasCode(words)) return judgeCode(textOf(words));
  bool isInLine = line_.find("<<") != line_.npos && !isTooMuch(line_.size());
  bool isKnown = words.size() > 1 && (!isInLine || has(words.subspan(1), script));  // "python3 -u <<EOF" isn't
  if (isKnown && !has(words, standardInput)) return;
  // What stands in front of it is for others, unless it reads what these have written.
  auto own = line_.substr(std::min(line_.find(textOf(words)), line_.size()));
  isInLine ? judgeCode(own.find("<<") == own.npos ? line_ : own) : void(call.isClear = false);
}

void LineReader::judgeCode(std::string_view given) {
  // Texts with blanks in them, and what is replaced in a file (but not by "os.replace"), are only written.
  static const RE2 texts(R"re((?s)""".*?"""|'''.*?'''|("[^"\s]*"|'[^'\s]*'|`[^`\s]*`)|"(?:[^"\\\n]|\\.)*"|)re"
                         R"re('(?:[^'\\\n]|\\.)*'|`[^`]*`)re");
  static const RE2 replaced(R"re((?:[^s]|[^o]s)(?:\.replace(?:All)?\((?:"[^"]*"|'[^']*'|[^()"'])*\))+)re");
  std::string code(given);
  RE2::GlobalReplace(&code, texts, "\\1");
  RE2::GlobalReplace(&code, replaced, "");
  static const RE2 startsOthers(R"(\bsystem\s*\(|\b(?:popen|subprocess|child_process|execSync|spawn|exec[lv]p?e?)\b)");
  static const RE2 reaches(R"re((?s)\burllib|\brequests\.\w+\(|\bsocket\.|\bhttp\.client|)re"
                           R"re(["'](?:node:)?(?:https?|net)["']|^(?:node|deno|bun)\s.*\bfetch\()re");
  static const RE2 changes(
      R"re((?i)(?:write|remove|unlink|rename|move|copy|delete|truncate|extract|save|appendFile)\w*\(|)re"
      R"re(\b(?:rm|cp|to_)\w*\(["'\w]|\b(?:dump|os\.replace)\(|)re"
      R"re([(,]\s*(?:mode=)?["'][wax]b?\+?["'])re");
  static const RE2 name(R"re(["'`]([^"'`\s]{2,})["'`])re"), home(R"(\bHOME\b|\bhome(?:dir)?\(|\bexpanduser\b)");
  if (RE2::PartialMatch(code, startsOthers)) call.isClear = false;
  if (RE2::PartialMatch(code, reaches) && !namesOnlyThisComputer(code)) call.network = true;
  bool isChange = RE2::PartialMatch(code, changes), isAtHome = RE2::PartialMatch(code, home);
  if (isAtHome) call.touchesOutside = true;
  if (isAtHome && isChange) noteChange("write");
  std::string found;
  std::error_code none;
  for (re2::StringPiece rest(code.data(), code.size()); RE2::FindAndConsume(&rest, name, &found);) {
    bool isFile = found.find_first_of("./") != found.npos;
    if (isFile && looksSecret(found)) call.touchesSecrets = true;
    // A text may be an address, "/home", or what another file is to import, "../a".
    bool isPlace = found.starts_with("..") ? fs::exists(placeOf({found}), none) : found.rfind('/') != 0;
    if (!isPlace || !namesPlace(found) || !leadsOutside({found})) continue;
    call.touchesOutside = true;
    if (isChange) noteChange("write", {found});
  }
}

// What a program does with the places that it names, and where it stands.
void LineReader::judge(std::string_view program, Words words, Manner manner) {
  static const RE2 all(R"((?s)-\w*[rRf]\w*|--recursive|--force|-delete|.*\{\}.*)"), conditions(R"(-\w\w+|[!(])");
  static const RE2 writes(R"(--(?:write|fix|in-place|prefix|directory|work-tree)(?:=.*)?|-[iC])"),
      maySayAnything("echo|printf|git");
  if (readsSecrets(program, words, manner)) call.touchesSecrets = true;

  bool isAnything = manner == Manner::anything, isFind = program == "find";
  bool deletes = isFind || text::isOneOf(program, deleters);
  auto change = deletes && has(words, all) ? "delete" : "write";
  bool isRead = isAnything ? !has(words, writes) : manner == Manner::reads;
  auto use = isRead ? PathUse::read : PathUse::write;
  auto places = placesIn(program, isFind ? words.first(words.size() - from(words, conditions).size()) : words);
  auto isNone = [&](const ShellWord& word) {
    bool isInside = use == PathUse::read || word.text.starts_with('/') || !leadsOutside(word, use);
    return isInside && !namesPlace(expanded(word.text));
  };
  if (isAnything || RE2::FullMatch(program, maySayAnything)) std::erase_if(places, isNone);
  if (isAnything || places.empty()) places.push_back({"."});
  for (const auto& place : places) {
    if (leadsOutside(place)) call.touchesOutside = true;
  }
  auto& told = shells_.back().told = namesTold(places);
  for (const auto& word : isFind ? words : Words()) {
    if (looksForSecrets(word.text)) told = word.text;
  }
  if (manner == Manner::reads) return;
  if (copies(program, words)) places.erase(places.begin(), places.end() - 1);
  if (program == "ffmpeg") places = placesIn(program, withoutInputs(words));
  for (const auto& place : places) noteChange(change, place, place.text == "." ? PathUse::write : use);
}

bool LineReader::readsSecrets(std::string_view program, Words words, Manner manner) const {
  static const RE2 onlyNames(R"(ls|find|cd|pushd|test|\[\[?|echo|printf)"), looksInto("-exec.*|-ok.*");
  if (RE2::FullMatch(program, onlyNames) && !has(words, looksInto)) return false;
  auto places = placesIn(program, words);
  if (copies(program, words) && !places.empty()) places.pop_back();
  bool isWhole = program == "cp" || text::isOneOf(program, searches) || has(words, looksInto);
  return std::any_of(places.begin(), places.end(), [&](const ShellWord& place) {
    bool isName = manner == Manner::anything && place.text.find_first_of("./$") == std::string::npos;
    return !isName && isSecret(place, isWhole);  // "npm test secrets"
  });
}

// Much of what commands write are names for others, behind "xargs" and "read" and by "$(…)". This is where these lie.
std::string LineReader::namesTold(const std::vector<ShellWord>& places) const {
  static const RE2 folder("pwd|git rev-parse --show-toplevel"), made("mktemp(?: .*)?");
  static const RE2 parent("(?s)dirname .*"), names("(?s)(?:basename|date|seq) .*");
  static const RE2 lists(R"((?s)(?:find|fd|ls|[ef]?grep|rg|ag|echo|printf|npx)(?: .*)?|)"
                         R"(git (?:diff\S*|grep|log|ls-\S+|show|status)(?: .*)?)");
  const auto& step = call.steps.back().text;
  const auto& shell = shells_.back();
  if (RE2::FullMatch(step, folder)) return shell.folder;
  if (RE2::FullMatch(step, made)) return std::string(worktree_);  // what the line makes is its own
  if (RE2::FullMatch(step, parent)) return placeOf(places[0]) + "/..";
  if (RE2::FullMatch(step, names)) return "*";
  bool isList = RE2::FullMatch(step, lists);
  for (const auto& place : places) {
    if (isList && (leadsOutside(place, PathUse::write) || looksSecret(place.text))) return placeOf(place) + "/*";
  }
  return isPiped_ ? shell.told : isList ? "*" : "$";
}

std::string LineReader::namesTold(const std::string& code) const {
  LineReader inner(line_, worktree_, {});
  inner.shells_ = {shells_.back()};
  inner.shells_[0].told = "$";
  inner.readLine(code);
  return inner.shells_[0].told;
}

void LineReader::noteChange(std::string_view change) {
  if (change == "delete" || call.changesOutside.empty()) call.changesOutside = change;
}

void LineReader::noteChange(std::string_view change, const ShellWord& place, PathUse use) {
  static const RE2 temporary(R"((?:/private)?(?:/tmp|/var/tmp|/var/folders)(?:/(.*))?)");
  if (!leadsOutside(place, use)) return;
  std::string name;
  if (isDevice(placeOf(place))) return;
  bool passes = RE2::FullMatch(changedPlace(placeOf(place), worktree_), temporary, &name);
  bool isWhole = change == "delete" && (name.empty() || std::string_view("*?$`{[").find(name[0]) != std::string::npos);
  if (!passes || isWhole) noteChange(change);
}

void LineReader::changeFolder(std::string_view program, Words words) {
  static const RE2 changes("cd|pushd|popd"), back("popd|-");
  if (!RE2::FullMatch(program, changes)) return;
  auto& shell = shells_.back();
  auto places = placesIn(program, words);
  auto next = has(words, back) ? shell.formerFolder : places.empty() ? "~" : placeOf(places.front());
  if (next != worktree_) call.setting += "cd " + next + " ";
  shell.formerFolder = std::exchange(shell.folder, next);
  shell.variables["PWD"] = next;
}

// What stands in front decides what a program does.
void LineReader::set(const ShellWord& variable) {
  static const RE2 ofGit("GIT_(?:DIR|WORK_TREE)=(.*)");
  std::string place;
  if (RE2::FullMatch(variable.text, ofGit, &place)) noteChange("write", {place});
  if (variable.text.find('=') != std::string::npos) call.setting += variable.text + " ";
}

// One that has led outside, or to keys, does so from then on: a loop has several values.
void LineReader::keep(const ShellWord& variable) {
  set(variable);
  auto end = variable.text.find('=');
  if (end == std::string::npos) return;
  auto given = expanded(variable.text.substr(end + 1));
  auto& value = shells_.back().variables[variable.text.substr(0, end)];
  if (!value.empty() && (leadsOutside({value}) || looksSecret(value))) return;
  value = leadsOutside({given}) ? placeOf({given}) : given;
}

// With the values of its first variables and commands, as far as these are known.
std::string LineReader::expanded(const std::string& text) const {
  static const RE2 given(R"re((?s)(.*?)(\$\(([^()]+)\)|`([^`]+)`|\$(\w+|[!@])|\$\{([\w@]+)[^{}]*\}|(\{\})))re");
  const auto& variables = shells_.back().variables;
  std::string result, before, whole, code, quoted, name, inBraces, mark;
  re2::StringPiece rest(text);
  for (int parts = 0; parts < 20 && result.size() < 2000; ++parts) {
    if (!RE2::Consume(&rest, given, &before, &whole, &code, &quoted, &name, &inBraces, &mark)) break;
    code += quoted;
    name += inBraces + mark;
    auto known = variables.find(std::isdigit(name[0]) ? "@" : name);
    result += before + (!code.empty() ? namesTold(code) : known == variables.end() ? whole : known->second);
  }
  return result + std::string(rest);
}

std::string LineReader::placeOf(const ShellWord& word) const {
  auto place = expanded(word.text);
  const auto& folder = shells_.back().folder;
  bool isAbsolute = place.find_first_of("/~$`") == 0;
  return isAbsolute || folder.empty() ? place : fmt::format("{}/{}", folder, place);
}

// Whether keys or sign-ins are read there, or somewhere below if all of it is. Folders of the worktree may have any
// name.
bool LineReader::isSecret(const ShellWord& place, bool isWhole) const {
  auto full = placeOf(place);
  bool isPattern = full.find('*') != std::string::npos;
  return looksForSecrets(leadsOutside(place) ? full : expanded(place.text)) ||
         ((isWhole || isPattern) && holdsSecrets(full));
}

bool LineReader::leadsOutside(const ShellWord& word, PathUse use) const {
  auto place = placeOf(word);
  return place.find_first_of("$`") == 0 || !liesInside(place, worktree_, use);
}

}  // namespace

ShellCall readShellCall(std::string_view line, std::string_view worktreeDir, std::string_view folder) {
  LineReader reader(line, worktreeDir, folder);
  reader.readLine(line);
  return std::move(reader.call);
}

}  // namespace pelora::agents
