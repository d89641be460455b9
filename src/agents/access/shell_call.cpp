#include "agents/access/shell_call.h"

#include <re2/re2.h>

#include <span>

#include "agents/access/path_scope.h"
#include "base/files.h"
#include "base/shell_command.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using re2::RE2;
using Weight = ShellStep::Weight;
using Words = std::span<const ShellWord>;

// Programs that only run another one, with their options that take a value and what stands before that program.
struct Wrapper {
  std::string_view name, valueOptions;
  std::size_t operands = 0;
};
constexpr Wrapper wrappers[] = {{"env", "uCS"},        {"nohup", ""},        {"repeat", "", 1}, {"nice", "n"},
                                {"time", "fo"},        {"timeout", "sk", 1}, {"command", ""},   {"builtin", ""},
                                {"exec", "a"},         {"stdbuf", "ioe"},    {"setsid", ""},    {"ionice", "cnpu"},
                                {"caffeinate", "tw"},  {"noglob", ""},       {"nocorrect", ""}, {"-", ""},
                                {"xargs", "IndLPsaEe"}};

// They do more than that, but run another one, too.
constexpr std::string_view runners[] = {"sudo", "doas", "npx", "bunx", "watch", "parallel"};

constexpr std::string_view deleters[] = {"rm", "rmdir", "unlink", "shred"};
constexpr std::string_view writers[] = {"tee", "touch", "mkdir", "mv", "truncate", "chmod", "chown", "chgrp"};
constexpr std::string_view copiers[] = {"cp", "ln", "install"};
constexpr std::string_view searchers[] = {"grep", "egrep", "fgrep", "rg", "ag"};
constexpr std::string_view packers[] = {"cp", "mv", "tar", "zip"};

// The name of a program under which rules know it: "git" for "/usr/bin/git".
std::string programOf(std::string_view word) {
  static const RE2 systemFolder(R"(/(?:usr/|usr/local/|opt/homebrew/|opt/local/)?s?bin/)");
  if (word.starts_with('=')) word.remove_prefix(1);  // zsh looks it up
  auto start = word.rfind('/') + 1;
  auto name = text::lower(word.substr(start));
  if (name.ends_with(".exe")) name.resize(name.size() - 4);
  if (name == "git" || isShell(name) || text::isOneOf(name, deleters)) return name;
  return std::string(RE2::FullMatch(word.substr(0, start), systemFolder) ? word.substr(start) : word);
}

std::string textOf(Words words) {
  std::vector<std::string> texts;
  for (const auto& word : words) texts.push_back(word.text);
  return text::join(texts, " ");
}

bool has(Words words, std::string_view text) {
  return std::any_of(words.begin(), words.end(), [&](const auto& word) { return word.text == text; });
}

bool isOption(const ShellWord& word) { return word.text.size() > 1 && word.text.starts_with('-'); }

std::vector<ShellWord> operandsOf(Words words) {
  std::vector<ShellWord> operands;
  for (const auto& word : words.subspan(1)) {
    if (!isOption(word)) operands.push_back(word);
  }
  return operands;
}

// Behind a program's options. One letter may have its value in the next word.
Words behindOptions(Words words, std::string_view valueOptions) {
  words = words.subspan(1);
  while (!words.empty() && isOption(words.front())) {
    const auto& option = words.front().text;
    bool takesNext = option.size() == 2 && valueOptions.find(option[1]) != valueOptions.npos;
    words = words.subspan(std::min<std::size_t>(takesNext ? 2 : 1, words.size()));
    if (option == "--") break;
  }
  return words;
}

// What stands beside builds and tests all day: the glue of shells, filters, and work on the worktree.
constexpr std::string_view minorPrograms[] = {
    "rm",     "rmdir", "pushd",   "popd",     "unset",    "local",    "test",   "[",        "[[",      "false",
    "printf", "read",  "sleep",   "exit",     "return",   "wait",     "break",  "continue", "shift",   "kill",
    "pkill",  "pgrep", "ps",      "lsof",     "date",     "which",    "type",   "uname",    "whoami",  "hostname",
    "id",     "nproc", "dirname", "basename", "realpath", "readlink", "mktemp", "source",   ".",       "trap",
    "tr",     "cut",   "tee",     "paste",    "comm",     "join",     "column", "nl",       "tac",     "rev",
    "less",   "more",  "seq",     "yes",      "stat",     "file",     "du",     "df",       "tree",    "jq",
    "yq",     "xxd",   "od",      "hexdump",  "strings",  "base64",   "md5sum", "shasum",   "sha1sum", "sha256sum",
    "cksum",  "chmod", "ln",      "tar",      "zip",      "unzip",    "gzip",   "gunzip",   "zcat",    "patch",
    "cmp",    "clear", "egrep",   "fgrep"};
constexpr std::string_view minorGitCommands[] = {
    "commit",   "checkout", "switch",      "merge",        "rebase",     "reset",        "rm",
    "mv",       "tag",      "remote",      "config",       "ls-files",   "ls-tree",      "ls-remote",
    "blame",    "grep",     "cherry-pick", "revert",       "describe",   "cat-file",     "rev-list",
    "shortlog", "reflog",   "apply",       "am",           "merge-base", "clean",        "init",
    "pull",     "worktree", "submodule",   "format-patch", "--version",  "symbolic-ref", "for-each-ref"};

Weight weightOf(std::string_view program, Words arguments) {
  std::string_view first = arguments.empty() ? "" : std::string_view(arguments.front().text);
  // Without arguments some show all variables.
  bool isSetting = (program == "export" && !first.empty() && first != "-p") || (program == "set" && !first.empty());
  if (program == "cd" || program == ":" || program == "true" || isSetting) return Weight::preparing;
  bool isMinor = program == "git" ? text::isOneOf(first, minorGitCommands) : text::isOneOf(program, minorPrograms);
  return isMinor ? Weight::minor : Weight::full;
}

constexpr int deepest = 12;  // commands that run others

struct Deeper {
  explicit Deeper(int& depth) : depth(depth) { ++depth; }
  ~Deeper() { --depth; }
  int& depth;
};

class LineReader {
 public:
  LineReader(std::string_view line, std::string_view worktreeDir)
      : line_(line), worktree_(worktreeDir), folder_(worktreeDir) {
    static const RE2 elsewhere(R"(~|\$HOME|(?:^|\s)/(?:usr|etc|bin|sbin|var|root|opt|lib|boot|dev|sys|proc|home)\b)");
    call_.touchesOutside = RE2::PartialMatch(line, elsewhere);
    call_.touchesSecrets = looksSecret(line);
    noteNetwork(line);
  }

  ShellCall read() {
    readLine(line_);
    if (readsCode_) checkCode(line_);
    return std::move(call_);
  }

 private:
  void readLine(std::string_view line);
  void run(Words words, std::optional<Weight> weight = {});
  void runWrapped(const Wrapper& wrapper, Words words, std::optional<Weight> weight);
  void runCode(Words code);
  void runShell(Words words);
  void runGit(Words words, std::optional<Weight> weight);
  void runFind(Words words);
  void runHidden(Words words);
  void checkInterpreter(const std::string& program, Words words);
  void checkCode(std::string_view code);
  void checkPlaces(const std::string& program, Words words);
  void checkChanges(const std::string& program, Words words);
  void addStep(std::string_view program, Words arguments, std::optional<Weight> weight);

  void noteNetwork(std::string_view text);
  void noteChange(const char* change, const ShellWord& place);
  bool leadsOutside(const ShellWord& place) const;
  std::string placeOf(const ShellWord& word) const;

  const std::string_view line_, worktree_;
  std::string folder_;  // in which the next command runs
  int depth_ = 0;
  bool hasUnknownOperands_ = false;  // behind "xargs"
  bool readsCode_ = false;           // some program runs what stands in the line
  ShellCall call_;
};

void LineReader::noteNetwork(std::string_view text) {
  static const RE2 reaches(R"(\b(?:curl|wget|nc|ncat|telnet|ssh|scp|sftp|rsync|ftp)\b)");
  if (RE2::PartialMatch(text, reaches)) call_.network = true;
}

void LineReader::readLine(std::string_view line) {
  Deeper deeper(depth_);
  auto commands = depth_ <= deepest ? shellCommands(line) : std::nullopt;
  if (!commands) {
    call_.isClear = false;
    return;
  }
  for (const auto& [words, writesTo] : *commands) {
    for (const auto& file : writesTo) noteChange("write", file);
    hasUnknownOperands_ = false;
    if (!words.empty()) run(words);
  }
}

void LineReader::addStep(std::string_view program, Words arguments, std::optional<Weight> weight) {
  auto text = arguments.empty() ? std::string(program) : fmt::format("{} {}", program, textOf(arguments));
  if (looksSecret(text)) call_.touchesSecrets = true;
  noteNetwork(text);
  call_.steps.push_back({std::move(text), weight.value_or(weightOf(program, arguments))});
}

void LineReader::run(Words words, std::optional<Weight> weight) {
  Deeper deeper(depth_);
  const auto& first = words.front();
  if (depth_ > deepest || !first.isFixed || first.text == "{}" || isOption(first)) call_.isClear = false;
  if (depth_ > deepest) return;
  auto program = programOf(words.front().text);
  auto isIt = [&](const Wrapper& known) { return known.name == program; };
  auto wrapper = std::find_if(std::begin(wrappers), std::end(wrappers), isIt);
  if (wrapper != std::end(wrappers)) return runWrapped(*wrapper, words, weight);
  if (program == "git") return runGit(words, weight);
  if (isShell(program)) return runShell(words);
  if (program == "eval") return runCode(words.subspan(1));
  if (program == "trap" && words.size() > 1) return runCode(words.subspan(1, 1));

  bool isSourced = program == "source" || program == ".";
  if (isSourced && words.size() > 1 && words[1].text.starts_with("/dev/")) call_.isClear = false;
  addStep(program, words.subspan(1), weight);
  checkInterpreter(program, words);
  checkPlaces(program, words);
  checkChanges(program, words);
  bool runsPackage = words.size() > 2 && (words[1].text == "exec" || words[1].text == "dlx");
  if (text::isOneOf(program, runners) || runsPackage) runHidden(words.subspan(1));
  if (program == "find") runFind(words);
}

void LineReader::runWrapped(const Wrapper& wrapper, Words words, std::optional<Weight> weight) {
  auto inner = behindOptions(words, wrapper.valueOptions);
  auto options = words.first(words.size() - inner.size());
  if (wrapper.name == "xargs") hasUnknownOperands_ = true;
  if (wrapper.name == "env") {
    auto isLine = [](const ShellWord& word) { return word.text.starts_with("-S") || word.text.starts_with("--split"); };
    if (std::any_of(options.begin(), options.end(), isLine)) call_.isClear = false;
    while (!inner.empty() && inner.front().text.find('=') != std::string::npos) inner = inner.subspan(1);
    if (inner.empty()) return addStep("env", {}, weight);  // shows all variables
  }
  inner = inner.subspan(std::min(wrapper.operands, inner.size()));
  bool onlyLooks = wrapper.name == "command" && (has(options, "-v") || has(options, "-V"));
  if (inner.empty() || onlyLooks) return addStep(wrapper.name, inner, Weight::minor);
  run(inner, weight);
}

void LineReader::runCode(Words code) {
  if (std::any_of(code.begin(), code.end(), [](const auto& word) { return !word.isFixed; })) call_.isClear = false;
  readLine(textOf(code));
}

void LineReader::runShell(Words words) {
  auto rest = words.subspan(1);
  bool hasScript = false;
  while (!rest.empty() && (isOption(rest.front()) || rest.front().text.starts_with('+'))) {
    std::string_view option = rest.front().text;
    bool isLong = option.starts_with("--");
    if (!isLong && option.find('c') != option.npos) hasScript = true;
    rest = rest.subspan(std::min<std::size_t>(!isLong && option.ends_with('o') ? 2 : 1, rest.size()));
  }
  if (rest.empty() || rest.front().text.starts_with("/dev/")) {
    call_.isClear = false;  // it reads what to do
  } else if (hasScript) {
    runCode(rest.first(1));
  } else {
    addStep(programOf(words.front().text), words.subspan(1), {});
  }
}

void LineReader::runGit(Words words, std::optional<Weight> weight) {
  constexpr std::string_view valueOptions[] = {"-C",          "-c",           "--git-dir",    "--work-tree",
                                               "--namespace", "--config-env", "--attr-source"};
  auto isAlias = [](const ShellWord& word) { return text::lower(word.text).starts_with("alias."); };
  if (std::any_of(words.begin(), words.end(), isAlias)) call_.isClear = false;
  auto rest = words.subspan(1);
  ShellWord folder{"."};
  while (!rest.empty() && isOption(rest.front()) && rest.front().text != "--version") {
    if (rest.front().text == "-C" && rest.size() > 1) folder = rest[1];
    rest = rest.subspan(std::min<std::size_t>(text::isOneOf(rest.front().text, valueOptions) ? 2 : 1, rest.size()));
  }
  bool isKnown = rest.empty() ? !hasUnknownOperands_ : rest.front().isFixed;
  if (!isKnown) call_.isClear = false;
  addStep("git", rest, weight);
  if (rest.empty()) return;
  // Others run commands of their own.
  const auto& command = rest.front().text;
  if (command == "clean") noteChange("delete", folder);
  for (std::size_t i = 1; i + 1 < rest.size(); ++i) {
    const auto& word = rest[i].text;
    if (command == "rebase" && (word == "-x" || word == "--exec")) readLine(rest[i + 1].text);
    if ((command == "submodule" && word == "foreach") || (command == "bisect" && word == "run")) {
      return readLine(textOf(rest.subspan(i + 1)));
    }
  }
}

// What a program does that runs another one. That one counts only when it is one that rules forbid.
void LineReader::runHidden(Words words) {
  for (; !words.empty(); words = words.subspan(1)) {
    auto program = programOf(words.front().text);
    if (program == "git" || isShell(program) || text::isOneOf(program, deleters)) return run(words, Weight::minor);
  }
}

void LineReader::runFind(Words words) {
  constexpr std::string_view actions[] = {"-exec", "-execdir", "-ok", "-okdir"}, linkOptions[] = {"-L", "-H", "-P"};
  bool deletes = has(words, "-delete"), reads = false;
  for (std::size_t i = 1; i < words.size(); ++i) {
    if (looksForSecrets(words[i].text)) call_.touchesSecrets = true;
    if (!text::isOneOf(words[i].text, actions)) continue;
    auto start = ++i;
    while (i < words.size() && words[i].text != ";" && words[i].text != "+") ++i;
    if (start == i) continue;
    reads = true;
    deletes = deletes || text::isOneOf(programOf(words[start].text), deleters);
    run(words.subspan(start, i - start));
  }
  std::vector<ShellWord> folders;
  for (const auto& word : words.subspan(1)) {
    if (text::isOneOf(word.text, linkOptions)) continue;
    if (isOption(word)) break;
    folders.push_back(word);
  }
  if (folders.empty()) folders.push_back({"."});
  for (const auto& folder : folders) {
    if (deletes) noteChange("delete", folder);
    if (reads && holdsSecrets(placeOf(folder))) call_.touchesSecrets = true;
  }
}

// Code on the command line is as much a command as any other.
void LineReader::checkInterpreter(const std::string& program, Words words) {
  static const RE2 interpreter(R"(python[\d.]*|node|deno|bun|ruby|perl|php)");
  static const RE2 awkRuns(R"re(\bsystem\s*\(|[^|]\|\s*(?:"|getline))re");
  constexpr std::string_view options[] = {"-c", "-e", "-p", "--eval", "eval"};
  if (program.ends_with("awk") && RE2::PartialMatch(textOf(words), awkRuns)) call_.isClear = false;
  if (!RE2::FullMatch(program, interpreter)) return;
  if (std::any_of(words.begin(), words.end(), [&](const auto& word) { return text::isOneOf(word.text, options); })) {
    checkCode(textOf(words));
  } else if (words.size() == 1 || has(words, "-")) {
    bool isInLine = line_.find("<<") != line_.npos;
    (isInLine ? readsCode_ : call_.isClear) = isInLine;
  }
}

void LineReader::checkCode(std::string_view code) {
  static const RE2 startsOthers(
      R"(\bsystem\s*\(|\b(?:popen|subprocess|child_process|execSync|spawn|exec[lv]p?e?|rmtree|rmSync|rmdirSync)\b)");
  static const RE2 reaches(R"re((?s)\burllib|\brequests\.\w+\(|\bsocket\.|\bhttp\.client|)re"
                           R"re(["'](?:node:)?(?:https?|net)["']|^(?:node|deno|bun)\s.*\bfetch\()re");
  if (RE2::PartialMatch(code, startsOthers)) call_.isClear = false;
  if (RE2::PartialMatch(code, reaches)) call_.network = true;
}

void LineReader::checkPlaces(const std::string& program, Words words) {
  static const RE2 topFolder(R"(/(?:Users|Volumes|Library|Applications|home|private|tmp|mnt|media|srv)(?:/.*)?)");
  for (const auto& word : words.subspan(1)) {
    if (!word.isFixed && looksForSecrets(word.text)) call_.touchesSecrets = true;
    if (RE2::FullMatch(word.text, topFolder) && !liesInside(word.text, worktree_)) call_.touchesOutside = true;
  }
  auto operands = operandsOf(words);
  if (program == "cd" || program == "pushd") folder_ = operands.empty() ? "~" : placeOf(operands.front());
  bool searches = text::isOneOf(program, searchers);
  if (!searches && !text::isOneOf(program, packers)) return;
  // What is searched for stands first.
  for (std::size_t i = searches ? 1 : 0; i < operands.size(); ++i) {
    if (holdsSecrets(placeOf(operands[i]))) call_.touchesSecrets = true;
  }
}

void LineReader::checkChanges(const std::string& program, Words words) {
  static const RE2 force(R"(-\w*[rRf]\w*|--recursive|--force)"), inPlace(R"(-i.*|--in-place.*)");
  auto hasOption = [&](const RE2& option) {
    return std::any_of(words.begin(), words.end(), [&](const auto& word) { return RE2::FullMatch(word.text, option); });
  };
  auto operands = operandsOf(words);
  if (text::isOneOf(program, deleters)) {
    const char* change = hasOption(force) ? "delete" : "write";
    for (const auto& place : operands) noteChange(change, place);
    if (hasUnknownOperands_ && call_.touchesOutside) call_.changesOutside = "delete";
  } else if (text::isOneOf(program, writers)) {
    for (const auto& place : operands) noteChange("write", place);
  } else if (text::isOneOf(program, copiers) && operands.size() > 1) {
    noteChange("write", has(words, "-t") ? operands.front() : operands.back());
  } else if (program == "sed" && hasOption(inPlace)) {
    // The first is the script, or empty.
    for (std::size_t i = 1; i < operands.size(); ++i) noteChange("write", operands[i]);
  } else if (program == "dd") {
    for (const auto& word : operands) {
      if (word.text.starts_with("of=")) noteChange("write", {word.text.substr(3), word.isFixed});
    }
  }
}

std::string LineReader::placeOf(const ShellWord& word) const {
  auto place = word.text;
  for (std::string_view home : {"$HOME", "${HOME}"}) {
    if (place.starts_with(home)) place.replace(0, home.size(), "~");
  }
  for (std::string_view here : {"$PWD", "${PWD}"}) {
    if (place.starts_with(here)) place.replace(0, here.size(), ".");
  }
  bool isAbsolute = place.starts_with('/') || place.starts_with('~');
  return isAbsolute || folder_.empty() ? place : fmt::format("{}/{}", folder_, place);
}

bool LineReader::leadsOutside(const ShellWord& word) const {
  bool isUnknown = word.text.starts_with('$') || word.text.starts_with('`');
  auto place = placeOf(word);
  if (isUnknown && place.find_first_of("$`") != std::string::npos) return call_.touchesOutside;
  return !liesInside(place, worktree_);
}

void LineReader::noteChange(const char* change, const ShellWord& place) {
  static const RE2 passing(
      R"((?:/private)?(?:/tmp|/var/tmp|/var/folders)(?:/.*)?|/dev/(?:null|stdout|stderr|tty|fd/\d+))");
  if (!leadsOutside(place)) return;
  bool deletes = std::string_view(change) == "delete";
  if (!deletes && RE2::FullMatch(fs::path(placeOf(place)).lexically_normal().string(), passing)) return;
  if (deletes || call_.changesOutside.empty()) call_.changesOutside = change;
}

}  // namespace

ShellCall readShellCall(std::string_view line, std::string_view worktreeDir) {
  return LineReader(line, worktreeDir).read();
}

}  // namespace pelora::agents
