#include "agents/access/shell_call.h"

#include <re2/re2.h>

#include <map>
#include <span>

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

// What a command does, as far as its program is known for that.
enum class Manner { reads, changesNamed, anything };

Manner mannerOf(const std::string& command) {
  // Or they are the glue of shells.
  static const RE2 reads(
      R"((?s)(?:(?:export|set) (?:[^-]|-[^p]).*|(?:cd|pushd|popd|:|true|false|unset|local|test|\[\[?|printf|read|)"
      R"(sleep|exit|return|wait|break|continue|shift|exec|xargs|command -[vV]|ps|pgrep|lsof|date|which|type|uname|)"
      R"(whoami|hostname|id|nproc|dirname|basename|realpath|readlink|mktemp|source|\.|tr|cut|paste|comm|join|column|)"
      R"(nl|tac|rev|less|more|seq|yes|stat|file|du|df|tree|jq|xxd|od|hexdump|strings|base64|\w+sum|zcat|cmp|clear|)"
      R"([ef]?grep|rg|ag|fd|find|ls|cat|head|tail|wc|pwd|echo|sort|uniq|diff|sed|awk|git (?:status|diff|log|show|)"
      R"(blame|grep|describe|cat-file|rev-list|rev-parse|shortlog|reflog|merge-base|for-each-ref|ls-files|ls-tree|)"
      R"(ls-remote|--version|branch|tag|remote|config))(?: .*)?))");
  static const RE2 changesNamed(
      R"((?s)(?:rm|rmdir|unlink|shred|mv|cp|ln|mkdir|touch|truncate|tee|chmod|chown|tar|zip|unzip|gzip|gunzip|patch|yq|)"
      R"(kill (?:-\w+ )?[%$][\w!].*|find .* -delete|)"
      R"((?:sed|awk) (?:.* )?(?:-[a-zA-Z]*i|--in-place).*|sort (?:.* )?(?:-\w*o|--output).*)(?: .*)?)");
  if (RE2::FullMatch(command, changesNamed)) return Manner::changesNamed;
  return RE2::FullMatch(command, reads) ? Manner::reads : Manner::anything;
}

// Whether a command reaches all worktrees of a repository, or all that the user works on, databases and servers too.
// New branches and tags are in nobody's way.
bool isForAll(const std::string& command) {
  static const RE2 looks(R"((?s)git config (?:--local )?(?:(?:--get\S*|--list|-l|get|list)(?: .*)?|[^-]\S*))");
  static const RE2 git(
      R"((?s)git (?:branch (?:.* )?(?:-\w*[dDmMcCf]\w*|--(?:delete|move|copy|force))|config|gc|prune|clean (?:.* )?-\w*[xX]\w*|)"
      R"(reflog (?:expire|delete)|filter-branch|update-ref|tag (?:.* )?(?:-[df]|--delete|--force)|)"
      R"((?:fetch|pull) (?:.* )?\+?[\w./-]+:\w\S*|stash (?:clear|drop)|remote (?:add|remove|rm|rename|set-\S+))(?: .*)?)");
  static const RE2 others(
      R"((?s)\S+ (?:(?:.* )?--(?:location=)?global|global|config set|env -w|link|(?:i|\w*install|add) (?:.* )?-g|)"
      R"((?:\S+ ){0,2}(?:[^-\s]\S*[:-])?(?:reset|drop|flush|kill)(?:[:_-]\S*)?)(?: .*)?)");
  if (!command.starts_with("git ")) return RE2::FullMatch(command, others);
  return RE2::FullMatch(command, git) && !RE2::FullMatch(command, looks);
}

// Whether a command calls others, or gives them something: "npm run deploy", but not "npm test deploy".
bool reachesOut(const std::string& command) {
  static const RE2 outward(
      R"((?s)(?:curl|wget|nc|ncat|telnet|ssh|scp|sftp|rsync|ftp)(?: .*)?|)"
      R"(\S+(?: \S+){0,2} (?:[^-\s]\S*[:-])?(?:(?:un)?publish|push|upload|deploy|release)(?::\S*)?(?: .*)?)");
  return RE2::FullMatch(command, outward);
}

// Whether a command asks a server on this computer, as whoever builds one does all day.
bool staysHere(std::string command) {
  static const RE2 asks(R"((?s)(?:curl|wget|nc) .*)"), elsewhere(R"(://| -x|--proxy|--connect-to|--resolve)"),
      local(R"((?:http://|\b)(?:localhost|127\.0\.0\.1|0\.0\.0\.0)\b)");
  return RE2::FullMatch(command, asks) && RE2::GlobalReplace(&command, local, "") > 0 &&
         !RE2::PartialMatch(command, elsewhere);
}

// Whether a program is one that rules forbid, or may run it.
bool isDelicate(std::string_view program) {
  return program == "git" || isShell(program) || text::isOneOf(program, deleters);
}

// The name of a program under which rules know it: "git" for "/usr/bin/git", "tsc" for "node_modules/.bin/tsc".
std::string programOf(std::string_view word) {
  auto start = word.rfind('/') + 1;
  auto name = text::lower(word.substr(start));
  if (isDelicate(name)) return name;
  return std::string(word.substr(0, start).ends_with("bin/") ? word.substr(start) : word);
}

std::string textOf(Words words) {
  std::vector<std::string> texts;
  for (const auto& word : words) texts.push_back(word.text);
  return text::join(texts, " ");
}

bool isOption(const ShellWord& word) { return word.text.size() > 1 && word.text.starts_with('-'); }

// Names of files, addresses and numbers may differ.
std::string kindOf(std::string_view program, Words arguments) {
  static const RE2 value(R"(.*[/\d].*|[^.]+\..*)");
  std::string kind(program);
  for (const auto& word : arguments) {
    if (word.text.find_first_of(" \n") != std::string::npos) return {};  // code
    if (!RE2::FullMatch(word.text, value)) kind += " " + word.text;
  }
  bool isBare = kind == program && program.find('/') == program.npos;  // "bash x.sh"
  return isBare && !arguments.empty() ? fmt::format("{} {}", program, arguments[0].text) : kind;
}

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

// The words that may name files: no patterns, messages or code.
std::vector<ShellWord> placesIn(std::string_view program, Words words) {
  static const RE2 beforeText(R"(-[a-zA-Z]{0,2}[mecp]|--(?:regexp|expression|eval)(=.*)?|eval)"),
      beforeTextOfGit(R"(-[a-zA-Z]{0,2}[mSG]|--(?:message|grep)(=.*)?)");
  std::vector<ShellWord> places;
  if (program == "echo" || program == "printf") return places;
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

// Whether a word leads elsewhere, among others that may be anything: "/users" is on no disk.
bool namesPlace(std::string_view text) {
  static const RE2 elsewhere(R"(~(?:/.*)?|(?:.*/)?\.\.(?:/.*)?|[$`].*/.*)");
  std::error_code unreadable;
  if (text.starts_with('/')) return fs::exists(text.substr(0, text.find('/', 1)), unreadable);
  return RE2::FullMatch(text, elsewhere);
}

class LineReader {
 public:
  LineReader(std::string_view line, std::string_view worktreeDir, std::string_view folder)
      : line_(line), worktree_(worktreeDir) {
    shells_[0].folder = folder.empty() ? worktreeDir : folder;
    shells_[0].variables["mktemp"] = worktreeDir;  // what the line makes is its own
  }

  void readLine(std::string_view line);

  ShellCall call;

 private:
  // What a shell knows. One within brackets begins with the same.
  struct Shell {
    std::string folder, formerFolder = "$OLDPWD";  // in which the next command runs, and where "cd -" leads
    std::map<std::string, std::string> variables = {{"HOME", "~"},      {"PWD", "."},
                                                    {"TMPDIR", "/tmp"}, {"pwd", "."},
                                                    {"!", "."},         {"git rev-parse --show-toplevel", "."}};
    bool findsOutside = false;  // the pipe that is read lists or reads places outside
  };

  bool isTooMuch(std::size_t length) { return (work_ += length + 1000) > 500'000; }
  void run(Words words);
  void runCode(Words code);
  void runShell(Words words);
  void runGit(Words words);
  void runGiven(Words words);
  void runHidden(Words words);
  Manner addStep(std::string_view program, Words arguments);

  void judge(std::string_view program, Words words, Manner manner);
  void judgeInterpreter(std::string_view program, Words words);
  void judgeCode(std::string_view code);
  void noteChange(std::string_view change);
  void noteChange(std::string_view change, const ShellWord& place, PathUse use = PathUse::write);

  void changeFolder(std::string_view program, Words words);
  void keep(const ShellWord& variable);
  std::string expanded(const std::string& text) const;
  std::string placeOf(const ShellWord& word) const;
  bool leadsOutside(const ShellWord& word, PathUse use = PathUse::read) const;

  const std::string_view line_, worktree_;
  std::vector<Shell> shells_ = std::vector<Shell>(1);  // the innermost last
  std::size_t work_ = 0;                               // done so far; too much of it makes a line unclear
  bool isHidden_ = false;                              // what runs may only be a word that means something else
  bool hasUnknownOperands_ = false;                    // behind "xargs"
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
    if (!command.isPiped) shells_.back().findsOutside = false;
    for (const auto& file : command.writesTo) noteChange("write", file);
    for (const auto& file : command.readsFrom) {
      if (looksSecret(file.text)) call.touchesSecrets = true;
      if (leadsOutside(file)) call.touchesOutside = true;
    }
    hasUnknownOperands_ = false;
    isPiped_ = command.isPiped;
    if (!command.words.empty()) {
      run(command.words);
    } else {  // in front of a program they are that one's only
      for (const auto& variable : command.variables) keep(variable);
    }
  }
  shells_.resize(outer);
}

Manner LineReader::addStep(std::string_view program, Words arguments) {
  auto text = arguments.empty() ? std::string(program) : fmt::format("{} {}", program, textOf(arguments));
  auto start = text.substr(0, 2000);  // the patterns take long
  auto manner = mannerOf(start);
  static const RE2 tests(R"((?s)(?:.* )?(?:\w*t|j)est(?::\S*)? .*)");  // whose names may be anything
  bool isAnything = manner == Manner::anything && !staysHere(start), isGit = program == "git";
  bool isAction = isGit || (isAnything && !RE2::FullMatch(start, tests));
  if (isAction && isForAll(start)) noteChange("write");
  if (isAction && !isGit && reachesOut(start)) call.network = true;
  call.steps.push_back({.text = std::move(text),
                        .isMinor = !isAnything || isHidden_ || isGit,
                        .onlyLooks = manner == Manner::reads,
                        .kind = kindOf(program, arguments)});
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
  if (program == "xargs") hasUnknownOperands_ = true;
  if (!isPiped_ && (program == "xargs" || program == "read")) shells_.back().findsOutside = true;  // from a file
  auto inner = RE2::FullMatch(program, wrapper) ? from(words.subspan(1), command) : Words();
  if (!inner.empty()) return run(inner);
  if (program == "git") return runGit(words);
  if (isShell(program)) return runShell(words);
  if (program == "eval" || program == "trap") return runCode(words.subspan(1));

  if (RE2::FullMatch(program, sources) && has(words, pipe)) call.isClear = false;
  auto manner = addStep(program, words.subspan(1));
  judge(program, words, manner);
  judgeInterpreter(program, words);
  changeFolder(program, words);
  if (program == "read") {
    auto given = shells_.back().findsOutside ? "=/" : "=.";
    for (const auto& name : placesIn(program, words)) keep({name.text + given});
  }
  if (program == "export") std::for_each(words.begin() + 1, words.end(), [&](const auto& word) { keep(word); });
  if (manner == Manner::anything && first.isFixed) runHidden(words.subspan(1));
  if (program == "find" || program == "fd") runGiven(words);
}

void LineReader::runCode(Words code) {
  if (std::any_of(code.begin(), code.end(), [](const auto& word) { return !word.isFixed; })) call.isClear = false;
  readLine(textOf(code));
}

void LineReader::runShell(Words words) {
  static const RE2 beforeCode(R"(-\w*c\w*)"), script("[^-].*");
  auto code = from(words, beforeCode), file = from(words.subspan(1), script);
  if (code.size() > 1) return runCode(code.subspan(1, 1));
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
  if (rest.size() == 1 ? hasUnknownOperands_ : !rest[1].isFixed) call.isClear = false;
  auto manner = addStep("git", rest.subspan(1));
  if (rest.size() == 1) return;
  const auto& command = rest[1].text;
  judge(command == "grep" ? command : "git", command == "grep" ? rest.subspan(1) : words, manner);
  if (RE2::FullMatch(command, runsOthers)) runGiven(rest);
}

// The commands that "find" and some of git's are told to run.
void LineReader::runGiven(Words words) {
  static const RE2 before(R"(-(?:exec|ok)(?:dir)?|-[xX]|--exec(?:-batch)?|foreach|run)"), end("[;+]");
  for (words = from(words, before); words.size() > 1; words = from(words, before)) {
    words = words.subspan(1);
    auto given = words.first(words.size() - from(words, end).size());
    bool isLine = !given.empty() && given.front().text.find(' ') != std::string::npos;
    hasUnknownOperands_ = true;
    if (!given.empty()) isLine ? runCode(given.first(1)) : run(given);
  }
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
  static const RE2 beforeCode("-[cep]|(?:--)?eval"), standardInput("-");
  if (program.ends_with("awk") && RE2::PartialMatch(textOf(words), awkRuns)) call.isClear = false;
  if (!isInterpreter(program)) return;
  if (has(words, beforeCode)) return judgeCode(textOf(words));
  if (words.size() > 1 && !has(words, standardInput)) return;
  bool isInLine = line_.find("<<") != line_.npos && !isTooMuch(line_.size());
  isInLine ? judgeCode(line_) : void(call.isClear = false);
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
  if (RE2::PartialMatch(code, reaches)) call.network = true;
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
  static const RE2 all(R"(-\w*[rRf]\w*|--recursive|--force|-delete)"), target("-t|--target-directory.*");
  static const RE2 conditions(R"(-\w\w+|[!(])"), looksInto("-exec.*|-ok.*"), onlyLooks(R"(ls|test|\[\[?)");
  static const RE2 writes(R"(--(?:write|fix|in-place|prefix|directory)(?:=.*)?|-[iC])");
  bool isAnything = manner == Manner::anything, isFind = program == "find";
  bool isSearch = text::isOneOf(program, searches) || has(words, looksInto);
  auto places = placesIn(program, words);
  bool copies = (program == "cp" || program == "ln") && !places.empty() && !has(words, target);
  for (const auto& place : std::span(places).first(places.size() - copies)) {
    bool isName = isAnything && place.text.find_first_of("./$") == std::string::npos;  // "npm test secrets"
    if (isName || RE2::FullMatch(program, onlyLooks)) continue;
    bool isSecret = looksSecret(place.text) || ((isFind || !place.isFixed) && looksForSecrets(place.text));
    if (isSecret || (isSearch && holdsSecrets(placeOf(place)))) call.touchesSecrets = true;
  }

  bool deletes = isFind || text::isOneOf(program, deleters);
  auto change = deletes && (hasUnknownOperands_ || has(words, all)) ? "delete" : "write";
  auto use = (deletes && !isFind) || program == "mv" ? PathUse::remove : PathUse::write;
  if (isAnything && !has(words, writes)) use = PathUse::read;  // packages that are lent by links may be run
  if (isFind) places = placesIn(program, words.first(words.size() - from(words, conditions).size()));
  auto isNone = [&](const ShellWord& word) {
    return !namesPlace(expanded(word.text)) && (word.text.starts_with('/') || !leadsOutside(word, use));
  };
  if (isAnything) std::erase_if(places, isNone);
  if (isAnything || places.empty()) places.push_back({"."});
  if (program == "echo" || program == "printf") {  // for a loop, or "xargs"
    for (const auto& word : words.subspan(1)) {
      if (namesPlace(expanded(word.text)) && leadsOutside(word)) shells_.back().findsOutside = true;
    }
  }
  if (hasUnknownOperands_ && shells_.back().findsOutside && manner != Manner::reads) noteChange(change);
  for (const auto& place : places) {
    if (leadsOutside(place)) call.touchesOutside = true;
    bool isPlace = program != "git" || namesPlace(expanded(place.text));  // or a revision
    if (isPlace && leadsOutside(place, PathUse::write)) shells_.back().findsOutside = true;
  }
  if (manner == Manner::reads) return;
  if (copies) places.erase(places.begin(), places.end() - 1);
  for (const auto& place : places) noteChange(change, place, place.text == "." ? PathUse::write : use);
}

void LineReader::noteChange(std::string_view change) {
  if (change == "delete" || call.changesOutside.empty()) call.changesOutside = change;
}

void LineReader::noteChange(std::string_view change, const ShellWord& place, PathUse use) {
  static const RE2 device(R"(/dev/(?:null|zero|u?random|stdout|stderr|tty|fd/\d+))");
  static const RE2 temporary(R"((?:/private)?(?:/tmp|/var/tmp|/var/folders)(?:/(.*))?)");
  if (!leadsOutside(place, use)) return;
  std::string name;
  if (RE2::FullMatch(placeOf(place), device)) return;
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
  shell.formerFolder = std::exchange(shell.folder, std::move(next));
}

// One that has led outside once does so from then on: a loop has several values.
void LineReader::keep(const ShellWord& variable) {
  static const RE2 ofGit("GIT_(?:DIR|WORK_TREE)=.*");
  auto end = variable.text.find('=');
  if (end == std::string::npos) return;
  auto given = variable.text.substr(end + 1);
  if (RE2::FullMatch(variable.text, ofGit)) noteChange("write", {given});  // where git works from here on
  auto place = given.empty() ? "" : placeOf({given});
  auto& value = shells_.back().variables[variable.text.substr(0, end)];
  if (value.empty() || !leadsOutside({value})) value = std::move(place);
}

// With the value of a variable that it begins with, if that is known: only this decides where a place is.
std::string LineReader::expanded(const std::string& text) const {
  static const RE2 variable(
      R"((?s)\$(?:(\w+|!)|[{(](git rev-parse --show-toplevel|\w+)(?:[^\w(){}][^(){}]*)?[})])(.*))");
  static const RE2 parent(R"re(\$\(dirname "?([\w./-]+)"?\)(.*))re");
  // What these tell lies where they look.
  static const RE2 finder(
      R"re((?s)(?:\$\(|`)((?:find|fd|ls|[ef]?grep|rg|ag|git (?:diff|ls-files|grep)) [^`()]*)[`)])re");
  std::string name, inBrackets, rest;
  if (RE2::FullMatch(text, parent, &name, &rest)) return name + "/.." + rest;
  if (RE2::FullMatch(text, finder, &name)) {
    return readShellCall(name, worktree_, shells_.back().folder).touchesOutside ? text : ".";
  }
  if (!RE2::FullMatch(text, variable, &name, &inBrackets, &rest)) return text;
  const auto& variables = shells_.back().variables;
  auto known = variables.find(name + inBrackets);
  return known == variables.end() ? text : known->second + rest;
}

std::string LineReader::placeOf(const ShellWord& word) const {
  auto place = expanded(word.text);
  const auto& folder = shells_.back().folder;
  bool isAbsolute = place.find_first_of("/~$`") == 0;
  return isAbsolute || folder.empty() ? place : fmt::format("{}/{}", folder, place);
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
