#include "agents/access/shell_call.h"

#include <glob.h>
#include <re2/re2.h>

#include "agents/access/inline_code.h"
#include "agents/access/known_commands.h"
#include "agents/access/shell_state.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using re2::RE2;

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

// Goes through a line as a shell would: from command to command, with folders and variables as they are by then.
class LineReader {
 public:
  LineReader(std::string_view line, std::string_view worktreeDir, std::string_view folder)
      : line_(line), shell_{worktreeDir} {
    shell_.variables = {
        {"PWD", std::string(folder.empty() ? worktreeDir : folder)}, {"HOME", "~"}, {"TMPDIR", "/tmp"}, {"!", "."}};
  }

  void readLine(std::string_view line);

  ShellCall call;

 private:
  std::string runScript(const std::vector<ShellCommand>& commands);
  void run(const ShellCommand& command);

  // Each kind of command, down to the programs that it runs in the end.
  void run(Words words);
  void runWrapped(Words words, Words wrapper, const KnownCommand& command);
  void runShell(const std::string& program, Words words);
  void runGit(Words words);
  void runProgram(const std::string& program, Words words);
  void runLine(Words code);
  void runFromOptions(Words words, std::string_view before, const std::string& names);
  void runOnNames(Words words, const std::string& names);
  void runFromArguments(Words words);

  // What such a program does.
  void addStep(const std::string& program, Words arguments, unsigned deeds);
  unsigned deedsOf(const std::string& program, Words words, const KnownCommand& command) const;
  fs::path scriptOf(Words words, const KnownCommand& command) const;
  void judge(std::string_view program, Words words, const KnownCommand& command);
  std::optional<std::string> codeFor(Words words, const KnownCommand& command) const;
  void judgeCode(const std::string& text);
  void noteChange(OutsideChange change) { call.changesOutside = std::max(call.changesOutside, change); }
  void noteChange(OutsideChange change, const ShellWord& place);

  // What it changes in the shell.
  void changeFolder(std::string_view program, Words words);
  void noteVariable(const ShellWord& variable);
  void assign(const ShellWord& variable);
  std::string outputOf(const KnownCommand& command, const std::vector<ShellWord>& places) const;
  bool isSpared(const ShellWord& file) const;

  // Whether to give up, so that no line keeps the program busy.
  bool isTooMuch(std::size_t length) {
    work_ += length + 1000;
    if (work_ > 500'000) call.isClear = false;
    return work_ > 500'000;
  }

  const std::string_view line_;
  ShellState shell_;
  std::size_t work_ = 0;
  bool isArgument_ = false;  // what runs is another program's argument, and may be a mere word there
};

void LineReader::readLine(std::string_view line) {
  if (isTooMuch(line.size())) return;
  auto commands = shellCommands(line);
  if (!commands) return void(call.isClear = false);
  shell_.written = runScript(*commands);
}

// In a shell of its own. Returns what it writes.
std::string LineReader::runScript(const std::vector<ShellCommand>& commands) {
  auto outer = shell_;
  shell_.written = anywhere;
  for (const auto& command : commands) run(command);
  return std::exchange(shell_, std::move(outer)).written;
}

void LineReader::run(const ShellCommand& command) {
  if (isTooMuch(100)) return;
  shell_.scripts.clear();
  for (const auto& [text, commands] : command.scripts) {
    auto written = runScript(commands);
    if (text.starts_with('(')) shell_.written = written;
    shell_.scripts.emplace(text, std::move(written));
  }
  for (const auto& file : command.writesTo) {
    noteChange(OutsideChange::write, file);
    if (!isDevice(file.text)) call.output += " > " + file.text;
  }
  for (const auto& file : command.readsFrom) {
    if (shell_.isSecret(file)) call.touchesSecrets = true;
    if (shell_.leadsOutside(file)) call.touchesOutside = true;
  }
  shell_.isPiped = command.isPiped;
  shell_.input = command.isPiped ? shell_.written : anywhere;
  shell_.document = (command.isPiped ? shell_.document : "") + command.document;
  bool isProgram = !command.words.empty();  // which alone gets the variables in front of it
  for (const auto& variable : command.variables) isProgram ? noteVariable(variable) : assign(variable);
  if (isProgram) run(command.words);
}

void LineReader::run(Words words) {
  if (isTooMuch(words.size() * 10)) return;
  if (!words[0].isFixed) call.isClear = false;
  auto program = programOf(words[0].text);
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
  runOnNames(all, shell_.input);
}

void LineReader::runShell(const std::string& program, Words words) {
  auto code = isShell(program) ? from(words, "-c") : Words(), file = from(words.subspan(1), "[!-]*");
  if (code.size() > 1) {
    shell_.variables.erase("@");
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
  addStep("git", rest, command.deeds);
  if (rest.empty()) return;
  const auto& name = rest[0].text;
  if (name.starts_with("credential")) call.touchesSecrets = true;
  judge("git", command.does(searches) ? rest : words, command);
  if (isOneOf(name, "rebase|submodule|bisect")) runFromOptions(rest, "-x|--exec|foreach|run", inWorktree);
}

void LineReader::runProgram(const std::string& program, Words words) {
  const auto& command = commandOf(program, words.subspan(1));
  addStep(program, words.subspan(1), deedsOf(program, words, command));
  judge(program, words, command);
  if (auto code = codeFor(words, command)) judgeCode(*code);
  changeFolder(program, words);
  if (program == "read") {
    for (const auto& name : placesOf(words, command).read) assign({fmt::format("{}={}", name.text, shell_.input)});
    call.readsInput = true;
  }
  if (program == "export") std::for_each(words.begin() + 1, words.end(), [&](const auto& word) { assign(word); });
  if (command.does(anything) && words.front().isFixed) runFromArguments(words.subspan(1));
  if (program == "find") runFromOptions(words, "-exec*|-ok*", shell_.written);
  if (program == "fd") runFromOptions(words, "-x|-X|--exec*", shell_.written);
}

void LineReader::runLine(Words code) {
  if (!std::ranges::all_of(code, &ShellWord::isFixed)) call.isClear = false;
  readLine(textOf(code));
}

// The commands that "find" and some of git's are given by options.
void LineReader::runFromOptions(Words words, std::string_view before, const std::string& names) {
  for (words = from(words, before); words.size() > 1; words = from(words, before)) {
    words = words.subspan(1);
    bool isLine = words[0].text.find(' ') != std::string::npos;
    auto given = words.first(isLine ? 1 : words.size() - from(words, ";|+").size());
    if (!given.empty()) isLine ? runLine(given) : runOnNames(given, names);
    words = words.subspan(given.size());
  }
}

// A command that gets names which others have found: for its "{}", or behind all else.
void LineReader::runOnNames(Words words, const std::string& names) {
  std::vector<ShellWord> all(words.begin(), words.end());
  if (!has(all, "*{}*")) all.push_back({"{}", false});
  shell_.variables["{}"] = names;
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

// By the table, by the names of its tasks, and by the script that it runs.
unsigned LineReader::deedsOf(const std::string& program, Words words, const KnownCommand& command) const {
  auto deeds = command.deeds;
  if (command.does(asksServer) && namesOnlyThisComputer(shell_.expanded(textOf(words))))
    deeds &= ~(anything | asksServer);
  if (deeds & anything) deeds |= deedsByName(program, words.subspan(1));
  auto script = scriptOf(words, command);
  if (script.empty()) return deeds;
  // What the project brings may do what "make" may, unless its name tells that others notice it.
  return soundsDelicate(script) ? anything | runsScript | reachesOut : deeds | buildsByTask;
}

// "./check.sh", "build/tests" or "bash check.sh", if it lies in the worktree.
fs::path LineReader::scriptOf(Words words, const KnownCommand& command) const {
  auto arguments = words.subspan(1), subject = command.does(runsScript) ? subjectOf(arguments, command) : words;
  bool isFile = !subject.empty() && isOneOf(subject[0].text, command.does(runsScript) ? "*[./]*" : "*/*");
  if (!isFile || hasCode(arguments, command) || shell_.leadsOutside(subject[0])) return {};
  auto place = shell_.placeOf(subject[0]);
  return fs::path(dirExists(place) ? place + "/" : place).lexically_normal().lexically_proximate(shell_.worktree);
}

void LineReader::addStep(const std::string& program, Words arguments, unsigned deeds) {
  bool isFree = deeds & anything, isGit = program == "git";  // rules forbid what that must not do
  auto does = [&](Deed deed) { return (deeds & deed) == deed; };
  if (deeds & changesForAll) noteChange(OutsideChange::write);
  if (deeds & reachesOut) call.network = true;
  if (isArgument_ || (isFree && (shell_.isPiped || has(arguments, "*{}*")))) call.readsInput = true;
  call.steps.push_back({.text = arguments.empty() ? program : fmt::format("{} {}", program, textOf(arguments)),
                        .program = program,
                        .arguments = {arguments.begin(), arguments.end()},
                        .folder = shell_.variables["PWD"],
                        .isKnown = !isFree || isGit || isArgument_,
                        .isBuild = does(builds) || does(buildsByTask),
                        .isReadOnly = !(deeds & (runsScript | reachesOut | changesForAll))});
}

// What a command does with the places that it names, and where it stands.
void LineReader::judge(std::string_view program, Words words, const KnownCommand& command) {
  auto [read, written] = placesOf(words, command);
  bool isFree = command.does(anything);
  auto isKey = [&](const ShellWord& place) {
    bool isWord = isFree && shell_.expanded(place.text).find_first_of("./$") == std::string::npos;
    return !isWord && shell_.isSecret(place, command.does(readsAll));  // unlike "npm test credentials"
  };
  auto key = std::ranges::find_if(read, isKey);
  auto keys = key == read.end() ? "" : shell_.expanded(key->text);
  if (!keys.empty() && command.deeds != looks) call.touchesSecrets = true;

  if (isFree || isOneOf(program, "echo|printf|git")) {  // which take any words
    auto isWord = [&](const ShellWord& place) { return !namesPlace(shell_.expanded(place.text)); };
    std::erase_if(read, isWord);
    std::erase_if(written, isWord);
  }
  if (isFree) written.push_back({"$PWD"});
  if (isFree || read.empty()) read.push_back({"$PWD"});
  auto isOutside = [&](const ShellWord& place) { return shell_.leadsOutside(place); };
  if (std::ranges::any_of(read, isOutside) || std::ranges::any_of(written, isOutside)) call.touchesOutside = true;
  shell_.written = keys.empty() ? outputOf(command, read) : keys;

  if (!written.empty()) call.steps.back().isReadOnly = false;
  auto change = command.does(deletes) ? OutsideChange::remove : OutsideChange::write;
  for (const auto& place : written) {
    // A link in the worktree, as in "make PYTHON=$PWD/.venv/bin/python", may be there only to be read.
    if (!isFree || place.text == "$PWD" || isOutside(place)) noteChange(change, place);
  }
}

// What an interpreter runs: none when it's a file, empty when it comes from another command.
std::optional<std::string> LineReader::codeFor(Words words, const KnownCommand& command) const {
  auto arguments = words.subspan(1);
  auto text = textOf(words);
  if (!command.does(runsCode)) return {};
  if (hasCode(arguments, command) || command.does(searches)) return text;
  if (!command.does(runsScript)) return text + (shell_.isPiped ? std::string(line_) : shell_.document);
  bool hasFile = shell_.document.empty() ? !arguments.empty() : has(arguments, "[!-]*");
  if (hasFile && !has(arguments, "-")) return {};
  return shell_.document;
}

// Code on the command line may do what a script of the project may, but it tells where it goes.
void LineReader::judgeCode(const std::string& text) {
  if (isTooMuch(text.size())) return;
  if (text.empty()) call.isClear = false;
  auto code = readCode(text);
  if (code.startsPrograms) call.isClear = false;
  if (code.reachesOut) call.network = true;
  std::error_code none;
  for (const auto& name : code.names) {
    if (name.text.find_first_of("./") != std::string::npos && looksSecret(name.text)) call.touchesSecrets = true;
    // It may be an address, "/home", or what another file is to import, "../a".
    bool isPlace = name.text.starts_with("..") ? fs::exists(shell_.placeOf(name), none) : name.text.rfind('/') != 0;
    if (!isPlace || !namesPlace(name.text) || !shell_.leadsOutside(name)) continue;
    call.touchesOutside = true;
    if (code.changesFiles) noteChange(OutsideChange::write, name);
  }
}

// Whether a file that is there stays as it is: "[ -f .env ] || cp .env.example .env".
bool LineReader::isSpared(const ShellWord& file) const {
  auto name = RE2::QuoteMeta(file.text);
  return RE2::PartialMatch(line_, fmt::format(R"(! -[ef] {0} |-[ef] {0} (?:\]+ )?\|\||\bcp -n )", name));
}

void LineReader::noteChange(OutsideChange change, const ShellWord& place) {
  static const RE2 temporary(R"((?:/private)?(?:/tmp|/var/tmp|/var/folders)(?:/.*)?)");
  auto path = shell_.placeOf(place);
  if (fileExists(path) && shell_.isSecret(place) && !isSpared(place)) call.touchesSecrets = true;
  if (!shell_.leadsOutside(place, PathUse::write) || isDevice(path)) return;
  auto changed = changedPlace(path, shell_.worktree);
  bool isFree = RE2::FullMatch(changed, temporary) && (change != OutsideChange::remove || !mayHoldWork(changed));
  if (!isFree) noteChange(change);
}

void LineReader::changeFolder(std::string_view program, Words words) {
  if (!isOneOf(program, "cd|pushd|popd")) return;
  auto places = placesOf(words, commandOf(program)).read;
  auto& variables = shell_.variables;
  auto next = has(words, "popd|-") ? shell_.expanded("$OLDPWD") : places.empty() ? "~" : shell_.placeOf(places.front());
  if (next != variables["PWD"]) call.surroundings += "cd " + next + " ";
  variables["OLDPWD"] = std::exchange(variables["PWD"], next);
}

void LineReader::noteVariable(const ShellWord& variable) {
  auto end = variable.text.find('=');
  if (end == std::string::npos) return;
  bool isOfGit = isOneOf(variable.text.substr(0, end), "GIT_DIR|GIT_WORK_TREE");
  if (isOfGit) noteChange(OutsideChange::write, {variable.text.substr(end + 1)});
  call.surroundings += variable.text + " ";
}

void LineReader::assign(const ShellWord& variable) {
  noteVariable(variable);
  shell_.assign(variable.text);
}

std::string LineReader::outputOf(const KnownCommand& command, const std::vector<ShellWord>& places) const {
  const auto& step = call.steps.back();
  bool isSame = isOneOf(step.program, "pwd|realpath|readlink") || step.text == "git rev-parse --show-toplevel";
  if (isSame) return shell_.placeOf(places[0]);
  if (step.program == "dirname") return shell_.placeOf(places[0]) + "/..";
  if (step.program == "basename") return inWorktree;
  if (step.program == "mktemp") return std::string(shell_.worktree);  // what the line makes is its own
  if (!command.does(looks)) return shell_.input;
  auto outside = std::ranges::find_if(places, [&](auto& place) { return shell_.leadsOutside(place, PathUse::write); });
  if (outside != places.end()) return shell_.placeOf(*outside) + "/*";
  return shell_.isPiped ? shell_.input : inWorktree;
}

}  // namespace

ShellCall readShellCall(std::string_view line, std::string_view worktreeDir, std::string_view folder) {
  LineReader reader(line, worktreeDir, folder);
  reader.readLine(line);
  return std::move(reader.call);
}

}  // namespace pelora::agents
