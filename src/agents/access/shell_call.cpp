#include "agents/access/shell_call.h"

#include <glob.h>
#include <re2/re2.h>

#include <map>

#include "agents/access/known_commands.h"
#include "agents/access/path_scope.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using re2::RE2;

// Much of what commands write are names for others: behind "xargs" and "read", by "find -exec" and "$(…)". Which ones
// isn't known, but where their files lie. One name stands for them all, as a shell would write it: "~/app/*" for what
// "ls ~/app" writes, or one of these.
constexpr auto inWorktree = "*", anywhere = "$";

// Whether a word leads elsewhere, among others that may be anything: "/users" is on no disk.
bool namesPlace(std::string_view text) {
  std::error_code unreadable;
  if (text.starts_with("//")) return false;
  if (text.starts_with('/')) return fs::exists(text.substr(0, text.find('/', 1)), unreadable);
  return isOneOf(text, "~|~/*|..|../*|*/..|*/../*|$*/*|`*/*");
}

bool isDevice(std::string_view place) {
  return isOneOf(place, "/dev/null|/dev/zero|/dev/*random|/dev/std*|/dev/tty|/dev/fd/*");
}

// Whether deleting a temporary place takes more than the line itself has made: a folder that is there already, or any
// of the names that a pattern stands for.
bool mayHoldWork(std::string place) {
  auto pattern = place.find_first_of("*?$`{[");
  if (pattern == std::string::npos) return dirExists(place);
  place.replace(pattern, std::string::npos, "*");
  glob_t found{};
  bool isThere = ::glob(place.c_str(), GLOB_NOESCAPE, nullptr, &found) == 0;
  ::globfree(&found);
  return isThere;
}

// Takes the texts out of code that are only written: those with blanks, unless they begin like a place, and those that
// replace others or are compared. The rest may be names.
std::vector<ShellWord> takeNames(std::string& code) {
  static const RE2 part(R"re((?s)(.*?)(""".*?"""|'''.*?'''|"(?:[^"\\\n]|\\.)*"|'(?:[^'\\\n]|\\.)*'|`[^`]*`))re");
  static const RE2 bare(R"((?:\bdelete|\.[a-z]+) +((?:/|~|\.\.)[^\s;,)]+))");  // as Octave and SQLite have them
  std::vector<ShellWord> names;
  std::string kept, before, quoted;
  re2::StringPiece rest(code);
  for (bool isReplaced = false; RE2::Consume(&rest, part, &before, &quoted); kept += before + quoted) {
    auto name = quoted.substr(1, quoted.size() - 2);
    isReplaced =
        isOneOf(before, "*[!s].replace(|*[!o]s.replace(|*.replaceAll(|*==|*== ") || (isReplaced && before == ", ");
    bool isWritten = isReplaced || (name.find_first_of(" \\\n") != name.npos && !isOneOf(name, "/*|~*|..*"));
    isWritten ? void(quoted = "\"\"") : names.push_back({name});
  }
  code = kept + std::string(rest);
  for (re2::StringPiece left(code); RE2::FindAndConsume(&left, bare, &quoted);) names.push_back({quoted});
  return names;
}

// Goes through a line as a shell would: from command to command, with folders and variables as they are by then.
class LineReader {
 public:
  LineReader(std::string_view line, std::string_view worktreeDir, std::string_view folder)
      : line_(line), worktree_(worktreeDir) {
    shells_[0]["PWD"] = folder.empty() ? worktreeDir : folder;
  }

  void readLine(std::string_view line);

  ShellCall call;

 private:
  // The variables of a shell. One within brackets begins with the same. "-" is the folder to which "cd -" leads, and
  // "|" the name that stands for those which the last command has written.
  using Variables = std::map<std::string, std::string>;

  // Each kind of command, down to the programs that it runs in the end.
  void run(Words words);
  void runWrapped(Words words, Words wrapper, const KnownCommand& command);
  void runShell(const std::string& program, Words words);
  void runGit(Words words);
  void runProgram(const std::string& program, Words words);
  void runLine(Words code);
  void runFromOptions(Words words, const std::string& names);
  void runOnNames(Words words, const std::string& names);
  void runFromArguments(Words words);

  // What such a program does.
  void addStep(const std::string& program, Words arguments, const KnownCommand& command, const fs::path& script);
  fs::path scriptOf(Words words, const KnownCommand& command) const;
  std::string signatureOf(std::string_view program, Words arguments, const KnownCommand& command) const;
  std::string kindOfFile(const ShellWord& word) const;
  void judge(std::string_view program, Words words, const KnownCommand& command);
  std::optional<std::string> codeFor(Words words, const KnownCommand& command) const;
  void judgeCode(std::string code);
  void noteChange(OutsideChange change) { call.changesOutside = std::max(call.changesOutside, change); }
  void noteChange(OutsideChange change, const ShellWord& place);

  // What it changes in the shell.
  void changeFolder(std::string_view program, Words words);
  void noteVariable(const ShellWord& variable);
  void assign(const ShellWord& variable);
  std::string outputOf(const KnownCommand& command, const std::vector<ShellWord>& places) const;
  std::string outputOf(const std::string& code) const;

  std::string expanded(const std::string& text) const;
  std::string placeOf(const ShellWord& word) const;
  bool leadsOutside(const ShellWord& word, PathUse use = PathUse::read) const;
  bool isSecret(const ShellWord& place, bool isWhole = false) const;
  bool isSpared(const ShellWord& file) const;

  bool isTooMuch(std::size_t length) { return (work_ += length + 1000) > 500'000; }

  const std::string_view line_, worktree_;
  std::vector<Variables> shells_ = {  // the innermost last
      {{"HOME", "~"}, {"TMPDIR", "/tmp"}, {"!", "."}, {"-", "$OLDPWD"}, {"|", inWorktree}}};
  std::size_t work_ = 0;     // done so far; too much of it makes a line unclear
  bool isArgument_ = false;  // what runs is another program's argument, and may be a mere word there
  bool isPiped_ = false;     // the command reads what the one before it writes
  std::string input_;        // the name that stands for those which it reads
};

void LineReader::readLine(std::string_view line) {
  auto commands = isTooMuch(line.size()) ? std::nullopt : shellCommands(line);
  if (!commands || isTooMuch(100 * commands->size())) return void(call.isClear = false);
  auto outer = shells_.size();
  for (const auto& command : *commands) {
    shells_.resize(outer + command.depth, Variables(shells_.back()));
    for (const auto& file : command.writesTo) {
      noteChange(OutsideChange::write, file);
      if (!isDevice(file.text)) call.output += " > " + file.text;
    }
    for (const auto& file : command.readsFrom) {
      if (isSecret(file)) call.touchesSecrets = true;
      if (leadsOutside(file)) call.touchesOutside = true;
    }
    isPiped_ = command.isPiped;
    input_ = isPiped_ ? shells_.back()["|"] : anywhere;
    bool isProgram = !command.words.empty();  // which alone gets the variables in front of it
    for (const auto& variable : command.variables) isProgram ? noteVariable(variable) : assign(variable);
    if (isProgram) run(command.words);
  }
  if (shells_.size() > outer) shells_[outer - 1]["|"] = shells_[outer]["|"];
  shells_.resize(outer);
}

void LineReader::run(Words words) {
  const auto& first = words.front();
  bool isEnough = isTooMuch(words.size() * 10);
  if (isEnough || !first.isFixed || first.text == "{}" || isOption(first)) call.isClear = false;
  if (isEnough) return;
  auto program = programOf(first.text);
  const auto& command = commandOf(program, words.subspan(1));
  if (command.does(runsCommand)) {
    auto isCommand = [](const ShellWord& word) {  // no option, number, variable or signal
      return isOneOf(word.text, "R|Rscript|[a-z./~$`]*") && word.text.find('=') == std::string::npos;
    };
    bool isBehindOption = !command.options.text.empty();
    auto start = isBehindOption ? from(words, command.options.text).begin() : words.begin() + 1;
    auto inner = std::find_if(start, words.end(), isCommand);
    if (inner != words.end()) return runWrapped({inner, words.end()}, {words.begin(), inner}, command);
  }
  if (program == "git") return runGit(words);
  if (isShell(program) || isOneOf(program, "source|.")) return runShell(program, words);
  if (program == "eval" || program == "trap") return runLine(words.subspan(1));
  runProgram(program, words);
}

// "env A=b npm test", "xargs -I% rm %"
void LineReader::runWrapped(Words words, Words wrapper, const KnownCommand& command) {
  static const RE2 mark(R"((?s)\S*xargs(?: .*)? -I ?(\S+).*)");
  for (const auto& word : wrapper) noteVariable(word);
  for (const auto& log : placesOf(wrapper, command).written) {
    if (!command.does(anything)) noteChange(OutsideChange::write, log);
  }
  if (programOf(wrapper.front().text) != "xargs") return run(words);
  std::string place = "{}";
  RE2::FullMatch(textOf(wrapper), mark, &place);
  std::vector<ShellWord> all(words.begin(), words.end());
  for (auto& word : all) word.text = text::replaceAll(std::move(word.text), place, "{}");
  runOnNames(all, input_);
}

void LineReader::runShell(const std::string& program, Words words) {
  auto code = isShell(program) ? from(words, "-c") : Words(), file = from(words.subspan(1), "[!-]*");
  if (code.size() > 1) {
    shells_.back().erase("@");
    for (const auto& argument : code.subspan(2)) assign({"@=" + argument.text});
    return runLine(code.subspan(1, 1));
  }
  bool isHere = !file.empty() && !file.front().text.starts_with("/dev/");
  if (!isHere) return void(call.isClear = false);                     // it reads what to do
  bool isCheck = has(words.first(words.size() - file.size()), "-n");  // behind the script, "-n" is the script's own
  runProgram(isCheck ? "cat" : program, words);
}

void LineReader::runGit(Words words) {
  constexpr auto beforeValue = "-C|-c|--git-dir|--work-tree|--namespace|--config-env|--attr-source";
  if (has(words, "alias.*")) call.isClear = false;
  auto rest = words.subspan(1);  // without the options in front of git's own command
  while (!rest.empty() && isOption(rest[0])) {
    rest = rest.subspan(std::min<std::size_t>(isOneOf(rest[0].text, beforeValue) ? 2 : 1, rest.size()));
  }
  if (!rest.empty() && !rest[0].isFixed) call.isClear = false;
  const auto& command = commandOf("git", rest);
  addStep("git", rest, command, {});
  if (rest.empty()) return;
  const auto& name = rest[0].text;
  if (name.starts_with("credential")) call.touchesSecrets = true;
  judge("git", command.does(searches) ? rest : words, command);
  if (isOneOf(name, "rebase|submodule|bisect")) runFromOptions(rest, inWorktree);
}

void LineReader::runProgram(const std::string& program, Words words) {
  const auto& command = commandOf(program, words.subspan(1));
  addStep(program, words.subspan(1), command, scriptOf(words, command));
  judge(program, words, command);
  if (auto code = codeFor(words, command)) judgeCode(*code);
  changeFolder(program, words);
  if (program == "read") {
    for (const auto& name : placesOf(words, command).read) assign({fmt::format("{}={}", name.text, input_)});
    call.readsInput = true;
  }
  if (program == "export") std::for_each(words.begin() + 1, words.end(), [&](const auto& word) { assign(word); });
  if (command.does(anything) && words.front().isFixed) runFromArguments(words.subspan(1));
  if (program == "find" || program == "fd") runFromOptions(words, shells_.back()["|"]);
}

void LineReader::runLine(Words code) {
  if (std::any_of(code.begin(), code.end(), [](const auto& word) { return !word.isFixed; })) call.isClear = false;
  readLine(textOf(code));
}

// The commands that "find" and some of git's are given by options.
void LineReader::runFromOptions(Words words, const std::string& names) {
  constexpr auto before = "-exec*|-ok*|-x|-X|--exec*|foreach|run";
  for (words = from(words, before); words.size() > 1; words = from(words, before)) {
    words = words.subspan(1);
    auto given = words.first(words.size() - from(words, ";|+").size());
    bool isLine = !given.empty() && given.front().text.find(' ') != std::string::npos;
    if (!given.empty()) isLine ? runLine(given.first(1)) : runOnNames(given, names);
  }
}

// A command that gets names which others have found: for its "{}", or behind all else.
void LineReader::runOnNames(Words words, const std::string& names) {
  std::vector<ShellWord> all(words.begin(), words.end());
  if (!has(all, "*{}*")) all.push_back({"{}", false});
  shells_.back()["{}"] = names;
  run(all);
}

// Many programs run another one, as "sudo" and "uv run" do. Only one that rules may forbid counts, or that has code.
void LineReader::runFromArguments(Words words) {
  auto counts = [](const std::string& program) { return isDelicate(program) || commandOf(program).does(runsCode); };
  while (words.size() > 1 && !counts(programOf(words.front().text))) words = words.subspan(1);
  if (words.size() < 2) return;
  auto wasArgument = std::exchange(isArgument_, true);
  run(words);
  isArgument_ = wasArgument;
}

void LineReader::addStep(const std::string& program, Words arguments, const KnownCommand& command,
                         const fs::path& script) {
  auto text = arguments.empty() ? program : fmt::format("{} {}", program, textOf(arguments));
  auto deeds = command.deeds;
  bool isGit = program == "git", isNoticed = soundsDelicate(script);
  if (command.does(asksServer) && namesOnlyThisComputer(expanded(text))) deeds &= ~(anything | asksServer);
  if ((deeds & anything) && !isGit) deeds |= deedsByName(program, arguments);
  if (!script.empty()) deeds = isNoticed ? runsScript | anything : deeds | buildsByTask;

  if (deeds & changesForAll) noteChange(OutsideChange::write);
  if (deeds & reachesOut) call.network = true;
  bool isFree = deeds & anything;
  if (isArgument_ || (isFree && (isPiped_ || has(arguments, "*{}*")))) call.readsInput = true;
  auto does = [&](Deed deed) { return (deeds & deed) == deed; };
  call.steps.push_back(
      {.text = std::move(text),
       .isKnown = !isFree || isGit || (isArgument_ && !isNoticed),  // rules forbid what git must not do
       .isReadOnly = !(deeds & (runsScript | reachesOut | changesForAll)),
       .isBuild = does(builds) || does(buildsByTask),
       .isOneTask = does(buildsByTask) && !does(builds),
       .signature = signatureOf(program, arguments, command)});
}

// What the project brings, as "./check.sh", "bash check.sh" or "build/tests", may do what "make" may, unless its name
// tells that others notice it.
fs::path LineReader::scriptOf(Words words, const KnownCommand& command) const {
  auto arguments = words.subspan(1), subject = command.does(runsScript) ? subjectOf(arguments, command) : words;
  bool isFile = !subject.empty() && isOneOf(subject[0].text, command.does(runsScript) ? "*[./]*" : "*/*");
  if (!isFile || hasCode(arguments, command) || leadsOutside(subject[0])) return {};
  auto place = placeOf(subject[0]);
  return fs::path(dirExists(place) ? place + "/" : place).lexically_normal().lexically_proximate(worktree_);
}

// The command without what may differ in similar ones: numbers, the names of the files that it works on, and what
// tests, builds and code on the command line get by options.
std::string LineReader::signatureOf(std::string_view program, Words arguments, const KnownCommand& command) const {
  static const RE2 number(R"(\d+|-j\d+|--[^=]+=\d+)");
  static const RE2 test(R"((?:.*[^a])?tests?(?::\S*)?|jest|--build)");
  auto subject = std::find_if_not(arguments.begin(), arguments.end(), isOption);  // "12" of "kill -9 12", or a script
  bool isFree = RE2::FullMatch(program, test) || hasCode(arguments, command), isValue = false;
  std::string signature(program);
  for (auto word = arguments.begin(); word != arguments.end(); ++word) {
    bool isText = word->text.find_first_of(" \n") != std::string::npos;  // or code
    bool isDetail = isFree && !isText && (isValue || isOption(*word));
    bool isNumber = word != subject && RE2::FullMatch(word->text, number);
    auto kind = command.does(runsScript) && word == subject ? "" : kindOfFile(*word);
    if (!isDetail && !isNumber && (kind.empty() || !signature.ends_with(kind))) {
      signature += " " + (kind.empty() ? word->text : kind);
    }
    isFree = isFree || (!isValue && RE2::FullMatch(word->text, test));
    isValue = isOption(*word) && word->text != "-q";  // "mvn -q test"
  }
  return signature;
}

// ".cpp" for a file to be worked on. Those with settings or commands decide what a program does, and have none.
std::string LineReader::kindOfFile(const ShellWord& word) const {
  std::error_code none;
  fs::path file = placeOf({word.text.substr(0, word.text.find(':'))});  // "a_test.py:12"
  auto kind = file.extension().string();
  bool tells = isOneOf(kind, ".cfg|.conf|.env|.ini|.json|.sh|.sql|.tf*|.toml|.yml|.yaml");
  return !tells && fs::is_regular_file(file, none) ? kind : "";
}

// What a command does with the places that it names, and where it stands.
void LineReader::judge(std::string_view program, Words words, const KnownCommand& command) {
  auto [read, written] = placesOf(words, command);
  bool isFree = command.does(anything), takesWords = isFree || isOneOf(program, "echo|printf|git");
  auto isKey = [&](const ShellWord& place) {
    bool isWord = isFree && expanded(place.text).find_first_of("./$") == std::string::npos;  // "npm test secrets"
    return !isWord && isSecret(place, command.does(readsAll));
  };
  auto key = std::ranges::find_if(read, isKey);
  auto keys = key == read.end() ? "" : expanded(key->text);
  if (!keys.empty() && command.deeds != looks) call.touchesSecrets = true;

  for (auto* places : {&read, &written}) {
    if (takesWords) std::erase_if(*places, [&](const ShellWord& word) { return !namesPlace(expanded(word.text)); });
    if (isFree || (places == &read && read.empty())) places->push_back({"$PWD"});
    if (std::ranges::any_of(*places, [&](auto& place) { return leadsOutside(place); })) call.touchesOutside = true;
  }
  shells_.back()["|"] = keys.empty() ? outputOf(command, read) : keys;

  if (!written.empty()) call.steps.back().isReadOnly = false;
  auto change = command.does(deletes) ? OutsideChange::remove : OutsideChange::write;
  for (const auto& place : written) {
    // A link in the worktree, as in "make PYTHON=$PWD/.venv/bin/python", may be there only to be read.
    if (!isFree || place.text == "$PWD" || leadsOutside(place)) noteChange(change, place);
  }
}

// What an interpreter runs: none when it's a file, empty when it comes from another command.
std::optional<std::string> LineReader::codeFor(Words words, const KnownCommand& command) const {
  auto arguments = words.subspan(1);
  auto text = textOf(words);
  if (!command.does(runsCode)) return {};
  if (hasCode(arguments, command) || command.does(searches)) return text;
  bool isInLine = line_.find("<<") != line_.npos, hasFile = isInLine ? has(arguments, "[!-]*") : !arguments.empty();
  if (!command.does(runsScript)) return text + (isInLine || isPiped_ ? std::string(line_) : "");
  if (hasFile && !has(arguments, "-")) return {};
  // What stands in front of it is for others, unless it reads what these have written.
  auto own = line_.substr(std::min(line_.find(text), line_.size()));
  return std::string(!isInLine ? "" : own.find("<<") == own.npos ? line_ : own);
}

// Code on the command line may do what a script of the project may, but it tells where it goes.
void LineReader::judgeCode(std::string code) {
  static const RE2 startsPrograms(
      R"re((?s)\bsystem2?\s*["'(;]|\b(?:popen|subprocess|child_process|execSync|spawn\w*|exec[lv]p?e?)[\s.,;('"]|)re"
      R"re(^julia .*\brun\(|^R\w* .*\bshell\(|^\w*awk .*[^|]\|\s*(?:"|getline)|\.(?:shell|system)\s)re");
  static const RE2 reachesOut(
      R"re(\b(?:urllib|socket|http\.client)\.|\brequests\.\w+\(|["'](?:node:)?(?:https?|net)["']|[^"'`]\bfetch\()re");
  static const RE2 changes(
      R"re((?i)(?:write\.?|remove|unlink|rename|move|copy|delete|truncate|extract|save|append|contents|touch)\w*\(|)re"
      R"re(\b(?:rm|mv|cp|to_|mkdir|chmod)\w*\(|\b(?:dump|os\.replace)\(|\bprintf?\b[^;}]*>|)re"
      R"re([(,=]\s*["'][wax]b?\+?["']|\bset out|\bdelete [/~]|\battach |\.(?:open|output|once|backup|save) )re");
  static const RE2 home(R"(\bHOME\b|\bhome(?:dir)?\(|\bexpanduser\b)");
  if (code.empty() || isTooMuch(code.size())) return void(call.isClear = false);
  auto names = takeNames(code);
  if (RE2::PartialMatch(code, startsPrograms)) call.isClear = false;
  if (RE2::PartialMatch(code, reachesOut) && !namesOnlyThisComputer(code)) call.network = true;
  bool isChange = RE2::PartialMatch(code, changes);
  if (RE2::PartialMatch(code, home)) names.push_back({"~"});
  std::error_code none;
  for (const auto& name : names) {
    if (name.text.find_first_of("./") != std::string::npos && looksSecret(name.text)) call.touchesSecrets = true;
    // It may be an address, "/home", or what another file is to import, "../a".
    bool isPlace = name.text.starts_with("..") ? fs::exists(placeOf(name), none) : name.text.rfind('/') != 0;
    if (!isPlace || !namesPlace(name.text) || !leadsOutside(name)) continue;
    call.touchesOutside = true;
    if (isChange) noteChange(OutsideChange::write, name);
  }
}

// Whether a file that is there stays as it is: "[ -f .env ] || cp .env.example .env".
bool LineReader::isSpared(const ShellWord& file) const {
  auto name = RE2::QuoteMeta(file.text);
  return RE2::PartialMatch(line_, fmt::format(R"(! -[ef] {0} |-[ef] {0} (?:\]+ )?\|\||\bcp -n )", name));
}

void LineReader::noteChange(OutsideChange change, const ShellWord& place) {
  static const RE2 temporary(R"((?:/private)?(?:/tmp|/var/tmp|/var/folders)(?:/.*)?)");
  if (fileExists(placeOf(place)) && isSecret(place) && !isSpared(place)) call.touchesSecrets = true;
  if (!leadsOutside(place, PathUse::write) || isDevice(placeOf(place))) return;
  auto changed = changedPlace(placeOf(place), worktree_);
  bool isFree = RE2::FullMatch(changed, temporary) && (change != OutsideChange::remove || !mayHoldWork(changed));
  if (!isFree) noteChange(change);
}

void LineReader::changeFolder(std::string_view program, Words words) {
  if (!isOneOf(program, "cd|pushd|popd")) return;
  auto places = placesOf(words, commandOf(program)).read;
  auto& variables = shells_.back();
  auto next = has(words, "popd|-") ? variables["-"] : places.empty() ? "~" : placeOf(places.front());
  if (next != variables["PWD"]) call.surroundings += "cd " + next + " ";
  variables["-"] = std::exchange(variables["PWD"], next);
}

void LineReader::noteVariable(const ShellWord& variable) {
  auto end = variable.text.find('=');
  if (end == std::string::npos) return;
  bool isOfGit = isOneOf(variable.text.substr(0, end), "GIT_DIR|GIT_WORK_TREE");
  if (isOfGit) noteChange(OutsideChange::write, {variable.text.substr(end + 1)});
  call.surroundings += variable.text + " ";
}

// One that has led outside, or to keys, does so from then on: a loop has several values.
void LineReader::assign(const ShellWord& variable) {
  noteVariable(variable);
  auto end = variable.text.find('=');
  if (end == std::string::npos) return;
  auto given = expanded(variable.text.substr(end + 1));
  auto& value = shells_.back()[variable.text.substr(0, end)];
  if (!value.empty() && (leadsOutside({value}) || looksSecret(value))) return;
  value = leadsOutside({given}) ? placeOf({given}) : given;
}

std::string LineReader::outputOf(const KnownCommand& command, const std::vector<ShellWord>& places) const {
  const auto& step = call.steps.back().text;
  auto program = step.substr(0, step.find(' '));
  if (step == "pwd" || step == "git rev-parse --show-toplevel") return placeOf(places[0]);
  if (program == "mktemp") return std::string(worktree_);  // what the line makes is its own
  if (program == "dirname") return placeOf(places[0]) + "/..";
  if (program == "basename") return inWorktree;
  if (!command.does(looks)) return input_;
  for (const auto& place : places) {
    if (leadsOutside(place, PathUse::write)) return placeOf(place) + "/*";
  }
  return isPiped_ ? input_ : inWorktree;
}

std::string LineReader::outputOf(const std::string& code) const {
  LineReader inner(line_, worktree_, {});
  inner.shells_ = {shells_.back()};
  inner.shells_[0]["|"] = anywhere;
  inner.readLine(code);
  return inner.shells_[0]["|"];
}

// With the values of its first variables and commands, as far as these are known.
std::string LineReader::expanded(const std::string& text) const {
  static const RE2 given(R"re((?s)(.*?)(\$\(([^()]+)\)|`([^`]+)`|\$(\w+|[!@])|\$\{([\w@]+)[^{}]*\}|(\{\})))re");
  const auto& variables = shells_.back();
  std::string result, before, whole, code, quoted, name, inBraces, mark;
  re2::StringPiece rest(text);
  for (int parts = 0; parts < 20 && result.size() < 2000; ++parts) {
    if (!RE2::Consume(&rest, given, &before, &whole, &code, &quoted, &name, &inBraces, &mark)) break;
    code += quoted;
    name += inBraces + mark;
    auto known = variables.find(std::isdigit(name[0]) ? "@" : name);
    result += before + (!code.empty() ? outputOf(code) : known == variables.end() ? whole : known->second);
  }
  return result + std::string(rest);
}

std::string LineReader::placeOf(const ShellWord& word) const {
  auto place = expanded(word.text);
  const auto& folder = shells_.back().at("PWD");
  bool isAbsolute = place.find_first_of("/~$`") == 0;
  return isAbsolute || folder.empty() ? place : fmt::format("{}/{}", folder, place);
}

bool LineReader::leadsOutside(const ShellWord& word, PathUse use) const {
  auto place = placeOf(word);
  return place.find_first_of("$`") == 0 || !liesInside(place, worktree_, use);
}

// Whether keys or sign-ins are read there, or somewhere below if all of it is. Folders of the worktree may have any
// name.
bool LineReader::isSecret(const ShellWord& place, bool isWhole) const {
  auto full = placeOf(place);
  bool isPattern = full.find('*') != std::string::npos;
  return looksForSecrets(leadsOutside(place) ? full : expanded(place.text)) ||
         ((isWhole || isPattern) && holdsSecrets(full));
}

}  // namespace

ShellCall readShellCall(std::string_view line, std::string_view worktreeDir, std::string_view folder) {
  LineReader reader(line, worktreeDir, folder);
  reader.readLine(line);
  return std::move(reader.call);
}

}  // namespace pelora::agents
