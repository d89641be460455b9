#include "agents/access/shell_call.h"

#include <glob.h>
#include <re2/re2.h>

#include <map>

#include "agents/access/inline_code.h"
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
  static const RE2 elsewhere(R"(~(?:/.*)?|(?:.*/)?\.\.(?:/.*)?|[$`].*/.*)");
  std::error_code unreadable;
  if (text.starts_with("//")) return false;
  if (text.starts_with('/')) return fs::exists(text.substr(0, text.find('/', 1)), unreadable);
  return RE2::FullMatch(text, elsewhere);
}

bool isDevice(std::string_view place) {
  static const RE2 device(R"(/dev/(?:null|zero|u?random|std(?:in|out|err)|tty|fd/\d+))");
  return RE2::FullMatch(place, device);
}

// Whether deleting a temporary place takes more than the line itself has made: a folder that is there already, or any
// of the names that a pattern stands for.
bool mayHoldWork(std::string place) {
  static const RE2 pattern(R"((?s)[*?$`{[].*)");
  if (!RE2::Replace(&place, pattern, "*")) return dirExists(place);
  glob_t found{};
  bool isThere = ::glob(place.c_str(), GLOB_NOESCAPE, nullptr, &found) == 0;
  ::globfree(&found);
  return isThere;
}

bool isSource(std::string_view program) { return program == "source" || program == "."; }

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
  void runWrapped(Words words, Words wrapper);
  void runShell(const std::string& program, Words words);
  void runGit(Words words);
  void runProgram(const std::string& program, Words words);
  void runLine(Words code);
  void runFromOptions(Words words, const std::string& names);
  void runOnNames(Words words, const std::string& names);
  void runFromArguments(Words words);

  // What such a program does.
  Effect addStep(std::string_view program, Words arguments);
  void judgeScript(const std::string& program, Words words);
  std::string signatureOf(std::string_view program, Words arguments) const;
  std::string kindOfFile(const ShellWord& word) const;
  void judge(std::string_view program, Words words, Effect effect);
  std::string keysNamed(std::string_view program, Words words, Effect effect) const;
  Places placesNamed(std::string_view program, Words words, Effect effect) const;
  void judgeCode(std::string_view program, Words words);
  void noteChange(OutsideChange change);
  void noteChange(OutsideChange change, const ShellWord& place);

  // What it changes in the shell.
  void changeFolder(std::string_view program, Words words);
  void noteVariable(const ShellWord& variable);
  void assign(const ShellWord& variable);
  std::string outputOf(std::string_view program, const std::vector<ShellWord>& places) const;
  std::string outputOf(const std::string& code) const;

  std::string expanded(const std::string& text) const;
  std::string placeOf(const ShellWord& word) const;
  bool leadsOutside(const ShellWord& word, PathUse use = PathUse::read) const;
  bool isSecret(const ShellWord& place, bool isWhole = false) const;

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
  constexpr std::string_view wrappers[] = {"env",  "xargs",  "timeout", "nice",   "nohup",
                                           "exec", "stdbuf", "setsid",  "mpirun", "xvfb-run"};
  static const RE2 command(R"(R|Rscript|[a-z./~$`][^=]*)");  // no option, number, variable or signal
  static const RE2 ownShell(R"((?s)nix (?:develop|shell)(?: (?:-\S+|\.?(?:#\S+)?|nixpkgs#\S+))* (?:-c|--command) .*)");
  static const RE2 beforeCommand("-c|--command");
  const auto& first = words.front();
  bool isEnough = isTooMuch(words.size() * 10);
  if (isEnough || !first.isFixed || first.text == "{}" || isOption(first)) call.isClear = false;
  if (isEnough) return;
  auto program = programOf(first.text);
  auto inner = text::isOneOf(program, wrappers) ? from(words.subspan(1), command) : Words();
  if (program == "nix" && RE2::FullMatch(textOf(words), ownShell)) inner = from(from(words, beforeCommand), command);
  if (!inner.empty()) return runWrapped(inner, words.first(words.size() - inner.size()));
  if (program == "git") return runGit(words);
  if (isShell(program) || isSource(program)) return runShell(program, words);
  if (program == "eval" || program == "trap") return runLine(words.subspan(1));
  runProgram(program, words);
}

// "env A=b npm test", "xargs -I% rm %"
void LineReader::runWrapped(Words words, Words wrapper) {
  static const RE2 mark(R"((?s)\S*xargs(?: .*)? -I ?(\S+).*)");
  for (const auto& word : wrapper) noteVariable(word);
  if (programOf(wrapper.front().text) != "xargs") return run(words);
  std::string place = "{}";
  RE2::FullMatch(textOf(wrapper), mark, &place);
  std::vector<ShellWord> all(words.begin(), words.end());
  for (auto& word : all) word.text = text::replaceAll(std::move(word.text), place, "{}");
  runOnNames(all, input_);
}

void LineReader::runShell(const std::string& program, Words words) {
  static const RE2 beforeCode(R"(-\w*c\w*)"), script("[^-].*"), noRun("-n");
  auto code = isSource(program) ? Words() : from(words, beforeCode), file = from(words.subspan(1), script);
  if (code.size() > 1) {
    shells_.back().erase("@");
    for (const auto& argument : code.subspan(2)) assign({"@=" + argument.text});
    return runLine(code.subspan(1, 1));
  }
  bool isHere = !file.empty() && !file.front().text.starts_with("/dev/");
  if (!isHere) return void(call.isClear = false);                      // it reads what to do
  bool isCheck = has(words.first(words.size() - file.size()), noRun);  // behind the script, "-n" is the script's own
  runProgram(isCheck ? "cat" : program, words);
}

void LineReader::runGit(Words words) {
  static const RE2 beforeValue("-[Cc]|--(?:git-dir|work-tree|namespace|config-env|attr-source)");
  static const RE2 alias(R"((?is)alias\..*)");
  if (has(words, alias)) call.isClear = false;
  auto rest = words.subspan(1);  // without the options in front of git's own command
  while (!rest.empty() && isOption(rest[0]) && rest[0].text != "--version") {
    rest = rest.subspan(std::min<std::size_t>(RE2::FullMatch(rest[0].text, beforeValue) ? 2 : 1, rest.size()));
  }
  if (!rest.empty() && !rest[0].isFixed) call.isClear = false;
  auto effect = addStep("git", rest);
  if (rest.empty()) return;
  const auto& command = rest[0].text;
  if (command.starts_with("credential")) call.touchesSecrets = true;
  command == "grep" ? judge(command, rest, effect) : judge("git", words, effect);
  if (text::isOneOf(command, {"rebase", "submodule", "bisect"})) runFromOptions(rest, inWorktree);
}

void LineReader::runProgram(const std::string& program, Words words) {
  auto effect = addStep(program, words.subspan(1));
  judgeScript(program, words);
  judge(program, words, effect);
  if (isInterpreter(program)) judgeCode(program, words);
  changeFolder(program, words);
  if (program == "read") {
    for (const auto& name : placesOf(program, words).read) assign({fmt::format("{}={}", name.text, input_)});
    call.readsInput = true;
  }
  if (program == "export") std::for_each(words.begin() + 1, words.end(), [&](const auto& word) { assign(word); });
  if (effect == Effect::unknown && words.front().isFixed) runFromArguments(words.subspan(1));
  if (program == "find" || program == "fd") runFromOptions(words, shells_.back()["|"]);
}

void LineReader::runLine(Words code) {
  if (std::any_of(code.begin(), code.end(), [](const auto& word) { return !word.isFixed; })) call.isClear = false;
  readLine(textOf(code));
}

// The commands that "find" and some of git's are given by options.
void LineReader::runFromOptions(Words words, const std::string& names) {
  static const RE2 before(R"(-(?:exec|ok)(?:dir)?|-[xX]|--exec(?:-batch)?|foreach|run)"), end("[;+]");
  for (words = from(words, before); words.size() > 1; words = from(words, before)) {
    words = words.subspan(1);
    auto given = words.first(words.size() - from(words, end).size());
    bool isLine = !given.empty() && given.front().text.find(' ') != std::string::npos;
    if (!given.empty()) isLine ? runLine(given.first(1)) : runOnNames(given, names);
  }
}

// A command that gets names which others have found: for its "{}", or behind all else.
void LineReader::runOnNames(Words words, const std::string& names) {
  static const RE2 place(R"((?s).*\{\}.*)");
  std::vector<ShellWord> all(words.begin(), words.end());
  if (!has(all, place)) all.push_back({"{}", false});
  shells_.back()["{}"] = names;
  run(all);
}

// Many programs run another one, as "sudo" and "uv run" do. Only one that rules may forbid counts, or that has code.
void LineReader::runFromArguments(Words words) {
  auto counts = [](const std::string& program) { return isDelicate(program) || isInterpreter(program); };
  while (words.size() > 1 && !counts(programOf(words.front().text))) words = words.subspan(1);
  if (words.size() < 2) return;
  auto wasArgument = std::exchange(isArgument_, true);
  run(words);
  isArgument_ = wasArgument;
}

Effect LineReader::addStep(std::string_view program, Words arguments) {
  static const RE2 foundNames(R"((?s).*\{\}.*)");
  auto text = arguments.empty() ? std::string(program) : fmt::format("{} {}", program, textOf(arguments));
  auto start = text.substr(0, 2000);  // the patterns take long
  auto effect = effectOf(start);
  bool isUnknown = effect == Effect::unknown && !staysHere(expanded(start)), isGit = program == "git";
  if ((isUnknown || isGit) && changesForAll(start, arguments)) noteChange(OutsideChange::write);
  if (isUnknown && reachesOut(start, arguments)) call.network = true;
  if (isArgument_ || (isUnknown && (isPiped_ || has(arguments, foundNames)))) call.readsInput = true;
  bool isReadOnly = effect == Effect::reads && !isSource(program);
  call.steps.push_back({.text = std::move(text),
                        .isKnown = !isUnknown || isArgument_ || isGit,
                        .isReadOnly = isReadOnly,
                        .tool = buildToolOf(program),
                        .signature = signatureOf(program, arguments)});
  return effect;
}

// What the project brings, as "./check.sh", "bash check.sh" or "build/tests", may do what "make" may. Its name may tell
// that others notice it.
void LineReader::judgeScript(const std::string& program, Words words) {
  static const RE2 place(".*/.*"), script("[^-].*[./].*");
  auto file = isShell(program) || isSource(program) ? from(words.subspan(1), script) : from(words.first(1), place);
  if (file.empty() || leadsOutside(file[0])) return;
  auto& step = call.steps.back();
  bool isEnvironment = programOf(file[0].text) == "activate";  // "deploy/.venv/bin/activate"
  if (!isEnvironment &&
      soundsDelicate(fs::path(placeOf(file[0])).lexically_normal().lexically_proximate(worktree_).string())) {
    step.isKnown = false;
  } else if (step.tool == BuildTool::none && file[0].isFixed) {
    step.tool = BuildTool::other;
  }
}

// The command without what may differ in similar ones: numbers, the names of the files that it works on, and what
// tests, builds and code on the command line get by options.
std::string LineReader::signatureOf(std::string_view program, Words arguments) const {
  static const RE2 number(R"(\d+|-j\d+|--[^=]+=\d+)");
  static const RE2 test(R"((?:.*[^a])?tests?(?::\S*)?|jest|--build)");
  auto subject = std::find_if_not(arguments.begin(), arguments.end(), isOption);  // "12" of "kill -9 12", or a script
  bool isScript = isShell(program) || isSource(program) || isInterpreter(program), isValue = false;
  bool isFree = RE2::FullMatch(program, test) || (isInterpreter(program) && hasCode(arguments));
  std::string signature(program);
  for (auto word = arguments.begin(); word != arguments.end(); ++word) {
    bool isText = word->text.find_first_of(" \n") != std::string::npos;  // or code
    bool isDetail = isFree && !isText && (isValue || isOption(*word));
    bool isNumber = word != subject && RE2::FullMatch(word->text, number);
    auto kind = isScript && word == subject ? "" : kindOfFile(*word);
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
  static const RE2 tells(R"(\.(?:cfg|conf|env|ini|json|sh|sql|tf\w*|toml|ya?ml))");
  std::error_code none;
  fs::path file = placeOf({word.text.substr(0, word.text.find(':'))});  // "a_test.py:12"
  auto kind = file.extension().string();
  return !RE2::FullMatch(kind, tells) && fs::is_regular_file(file, none) ? kind : "";
}

// What a program does with the places that it names, and where it stands.
void LineReader::judge(std::string_view program, Words words, Effect effect) {
  auto keys = keysNamed(program, words, effect);
  if (!keys.empty() && readOf(program, words) != Reading::names) call.touchesSecrets = true;

  auto [read, written] = placesNamed(program, words, effect);
  auto isOutside = [&](const ShellWord& place) { return leadsOutside(place); };
  if (std::ranges::any_of(read, isOutside) || std::ranges::any_of(written, isOutside)) call.touchesOutside = true;
  shells_.back()["|"] = keys.empty() ? outputOf(program, read) : keys;

  if (effect == Effect::reads) return;
  auto change = deletesMuch(program, words) ? OutsideChange::remove : OutsideChange::write;
  // A link in the worktree, as in "make PYTHON=$PWD/.venv/bin/python", may be there only to be read.
  bool isSure = effect == Effect::changes || changesArguments(words);
  for (const auto& place : written) {
    if (isSure || place.text == "$PWD" || leadsOutside(place)) noteChange(change, place);
  }
}

// The first place with keys or sign-ins that a program names, if any.
std::string LineReader::keysNamed(std::string_view program, Words words, Effect effect) const {
  auto places = program == "find" ? soughtByFind(words) : placesOf(program, words).read;
  bool isWhole = readOf(program, words) == Reading::allBelow;
  auto isKey = [&](const ShellWord& place) {
    bool isWord = effect == Effect::unknown && place.text.find_first_of("./$") == std::string::npos;
    return !isWord && isSecret(place, isWhole);  // "npm test secrets"
  };
  auto key = std::ranges::find_if(places, isKey);
  return key == places.end() ? "" : expanded(key->text);
}

// The places that a program names, else where it stands. One that may do anything does it there, too, and takes any
// words, of which only those count that surely lead elsewhere.
Places LineReader::placesNamed(std::string_view program, Words words, Effect effect) const {
  bool isUnknown = effect == Effect::unknown, isChange = isUnknown && changesArguments(words);
  bool takesWords = isUnknown || text::isOneOf(program, {"echo", "printf", "git"});
  auto isWord = [&](const ShellWord& word) {
    bool isInside = !isChange || word.text.starts_with('/') || !leadsOutside(word, PathUse::write);
    return isInside && !namesPlace(expanded(word.text));
  };
  auto places = placesOf(program, words);
  for (auto* named : {&places.read, &places.written}) {
    if (takesWords) std::erase_if(*named, isWord);
    if (isUnknown || named->empty()) named->push_back({"$PWD"});
  }
  return places;
}

// Code on the command line is as much a command as any other.
void LineReader::judgeCode(std::string_view program, Words words) {
  auto code = readInlineCode(program, words, isTooMuch(line_.size()) ? "" : line_);
  if (code.startsPrograms) call.isClear = false;
  if (code.reachesOut) call.network = true;
  if (code.usesHome) call.touchesOutside = true;
  if (code.usesHome && code.changesFiles) noteChange(OutsideChange::write);
  for (const auto& file : code.writesTo) noteChange(OutsideChange::write, {file});
  std::error_code none;
  for (const auto& name : code.names) {
    if (name.find_first_of("./") != std::string::npos && looksSecret(name)) call.touchesSecrets = true;
    // A text may be an address, "/home", or what another file is to import, "../a".
    bool isPlace = name.starts_with("..") ? fs::exists(placeOf({name}), none) : name.rfind('/') != 0;
    if (!isPlace || !namesPlace(name) || !leadsOutside({name})) continue;
    call.touchesOutside = true;
    if (code.changesFiles) noteChange(OutsideChange::write, {name});
  }
}

void LineReader::noteChange(OutsideChange change) { call.changesOutside = std::max(call.changesOutside, change); }

void LineReader::noteChange(OutsideChange change, const ShellWord& place) {
  static const RE2 temporary(R"((?:/private)?(?:/tmp|/var/tmp|/var/folders)(?:/.*)?)");
  if (!leadsOutside(place, PathUse::write) || isDevice(placeOf(place))) return;
  auto changed = changedPlace(placeOf(place), worktree_);
  bool isFree = RE2::FullMatch(changed, temporary) && (change != OutsideChange::remove || !mayHoldWork(changed));
  if (!isFree) noteChange(change);
}

void LineReader::changeFolder(std::string_view program, Words words) {
  static const RE2 back("popd|-");
  if (!text::isOneOf(program, {"cd", "pushd", "popd"})) return;
  auto places = placesOf(program, words).read;
  auto& variables = shells_.back();
  auto next = has(words, back) ? variables["-"] : places.empty() ? "~" : placeOf(places.front());
  if (next != variables["PWD"]) call.surroundings += "cd " + next + " ";
  variables["-"] = std::exchange(variables["PWD"], next);
}

void LineReader::noteVariable(const ShellWord& variable) {
  static const RE2 ofGit("GIT_(?:DIR|WORK_TREE)=(.*)");
  std::string place;
  if (RE2::FullMatch(variable.text, ofGit, &place)) noteChange(OutsideChange::write, {place});
  if (variable.text.find('=') != std::string::npos) call.surroundings += variable.text + " ";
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

std::string LineReader::outputOf(std::string_view program, const std::vector<ShellWord>& places) const {
  const auto& step = call.steps.back().text;
  if (step == "pwd" || step == "git rev-parse --show-toplevel") return placeOf(places[0]);
  if (program == "mktemp") return std::string(worktree_);  // what the line makes is its own
  if (program == "dirname") return placeOf(places[0]) + "/..";
  if (program == "basename") return inWorktree;
  if (!listsFiles(step)) return input_;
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
