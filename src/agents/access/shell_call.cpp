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
using Weight = ShellStep::Weight;
using Words = std::span<const ShellWord>;

// Programs that only run another one, with their options that take a value.
constexpr std::pair<std::string_view, std::string_view> wrappers[] = {
    {"env", "uCS"}, {"xargs", "IndLPsaEe"}, {"timeout", "sk"}, {"nice", "n"},   {"nohup", ""},  {"time", "fo"},
    {"exec", "a"},  {"stdbuf", "ioe"},      {"command", ""},   {"builtin", ""}, {"setsid", ""}, {"ionice", "cnpu"}};

constexpr std::string_view deleters[] = {"rm", "rmdir", "unlink", "shred"};

// What a command does, as far as its program is known for that.
enum class Manner { prepares, reads, changesFiles, changesMore, anything };

// Of what stands beside builds and tests all day.
Manner mannerOf(const std::string& command) {
  static const RE2 prepares(R"((?s)(?:cd|:|true|(?:export|set) (?:[^-]|-[^p]).*)(?: .*)?)");
  // Or they are the glue of shells.
  static const RE2 reads(
      R"((?s)(?:pushd|popd|false|unset|local|test|\[\[?|printf|read|sleep|exit|return|wait|break|continue|shift|kill|ps|)"
      R"(pgrep|lsof|date|which|type|uname|whoami|hostname|id|nproc|dirname|basename|realpath|readlink|mktemp|source|\.|)"
      R"(trap|tr|cut|paste|comm|join|column|nl|tac|rev|less|more|seq|yes|stat|file|du|df|tree|jq|xxd|od|hexdump|strings|)"
      R"(base64|md5sum|shasum|sha1sum|sha256sum|cksum|zcat|cmp|clear|[ef]?grep|rg|ag|fd|find|ls|cat|head|tail|wc|pwd|)"
      R"(echo|sort|uniq|diff|sed|awk|)"
      R"(git (?:status|diff|log|show|blame|grep|describe|cat-file|rev-list|rev-parse|shortlog|reflog|merge-base|)"
      R"(for-each-ref|ls-files|ls-tree|ls-remote|--version|branch|tag|remote|config))(?: .*)?)");
  // That they name, and no others.
  static const RE2 changesFiles(
      R"((?s)(?:rm|rmdir|unlink|shred|mv|cp|ln|mkdir|touch|truncate|tee|chmod|chown|)"
      R"((?:sed|awk) (?:.* )?(?:-[a-zA-Z]*i|--in-place).*|sort (?:.* )?(?:-\w*o|--output).*)(?: .*)?)");
  static const RE2 changesMore(
      R"((?s)(?:tar|zip|unzip|gzip|gunzip|patch|yq|find .* -delete|)"
      R"(git (?:commit|checkout|switch|merge|rebase|reset|rm|mv|apply|cherry-pick|revert|am|clean|init|pull|)"
      R"(format-patch|worktree|submodule|symbolic-ref))(?: .*)?)");
  if (RE2::FullMatch(command, prepares)) return Manner::prepares;
  if (RE2::FullMatch(command, changesFiles)) return Manner::changesFiles;
  if (RE2::FullMatch(command, changesMore)) return Manner::changesMore;
  return RE2::FullMatch(command, reads) ? Manner::reads : Manner::anything;
}

// Whether a command reaches all worktrees of a repository, or all that the user works on. New branches and tags are in
// nobody's way.
bool isForAll(const std::string& command) {
  static const RE2 changes(
      R"((?s)git (?:branch (?:.* )?(?:-\w*[dDmMcCf]\w*|--(?:delete|move|copy|force))|)"
      R"(tag (?:.* )?(?:-[df]|--delete|--force)|stash (?:clear|drop)|)"
      R"(remote (?:add|remove|rm|rename|set-\S+)|config (?:--local )?[^-]\S* .+|config --unset)(?: .*)?|)"
      R"(\S+ (?:.* )?(?:--global|global[ .].*|(?:i|install|add) (?:.* )?-g)(?: .*)?)");
  return RE2::FullMatch(command, changes);
}

// The name of a program under which rules know it: "git" for "/usr/bin/git".
std::string programOf(std::string_view word) {
  static const RE2 systemFolder(R"(/(?:usr/|usr/local/|opt/homebrew/|opt/local/)?s?bin/)");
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

bool has(Words words, const RE2& pattern) {
  return std::any_of(words.begin(), words.end(), [&](const auto& word) { return RE2::FullMatch(word.text, pattern); });
}

bool isOption(const ShellWord& word) { return word.text.size() > 1 && word.text.starts_with('-'); }

bool isSearch(std::string_view program) {
  static const RE2 search("[ef]?grep|rg|ag|fd|sed|awk|jq");
  return RE2::FullMatch(program, search);
}

bool isInterpreter(std::string_view program) {
  static const RE2 interpreter(R"(python[\d.]*|node|deno|bun|ruby|perl|php)");
  return RE2::FullMatch(program, interpreter);
}

// The words that may name files: no patterns, messages or code.
std::vector<ShellWord> placesIn(std::string_view program, Words words) {
  static const RE2 beforeText(R"(-[a-zA-Z]{0,2}[me]|--(?:message|regexp|expression|eval|grep)(=.*)?)");
  std::vector<ShellWord> places;
  if (program == "echo" || program == "printf") return places;
  bool isText = isSearch(program);  // what is searched for stands first
  for (const auto& word : words.subspan(1)) {
    std::string value;
    bool isBeforeCode = isInterpreter(program) && (word.text == "-c" || word.text == "-p" || word.text == "eval");
    if (isBeforeCode || RE2::FullMatch(word.text, beforeText, &value)) {
      isText = value.empty();
      continue;
    }
    auto start = word.text.find('=') + 1;  // "--output=file", "of=file"
    if (isOption(word) && start == 0) continue;
    if (!std::exchange(isText, false)) places.push_back({word.text.substr(start), word.isFixed});
  }
  return places;
}

// Behind a program's options. The last letter may have its value in the next word.
Words behindOptions(Words words, std::string_view valueOptions) {
  words = words.subspan(1);
  while (!words.empty() && isOption(words.front())) {
    const auto& option = words.front().text;
    bool takesNext = option[1] != '-' && valueOptions.find(option.back()) != valueOptions.npos;
    words = words.subspan(std::min<std::size_t>(takesNext ? 2 : 1, words.size()));
    if (option == "--") break;
  }
  return words;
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
      : line_(line), worktree_(worktreeDir), folder_(folder.empty() ? worktreeDir : folder) {}

  ShellCall read() {
    readLine(line_);
    return std::move(call_);
  }

 private:
  bool isTooMuch(std::size_t length) { return (work_ += length + 1000) > 500'000; }
  void readLine(std::string_view line);
  void run(Words words, std::optional<Weight> weight = {});
  void runWrapped(std::string_view wrapper, std::string_view options, Words words, std::optional<Weight> weight);
  void runCode(Words code);
  void runShell(Words words);
  void runGit(Words words, std::optional<Weight> weight);
  void runFound(Words words);
  void runHidden(Words words);
  Manner addStep(std::string_view program, Words arguments, std::optional<Weight> weight);

  void judge(std::string_view program, Words words, Manner manner);
  void judgeInterpreter(std::string_view program, Words words);
  void judgeCode(std::string_view code);
  void noteChange(std::string_view change);
  void noteChange(std::string_view change, const ShellWord& place, PathUse use = PathUse::write);

  void keep(const ShellWord& variable);
  std::string placeOf(const ShellWord& word) const;
  bool leadsOutside(const ShellWord& word, PathUse use = PathUse::read) const;
  bool endsOwn(Words words) const;

  const std::string_view line_, worktree_;
  std::string folder_;  // in which the next command runs
  std::map<std::string, std::string> variables_ = {
      {"HOME", "~"}, {"PWD", "."}, {"TMPDIR", "/tmp"}, {"pwd", "."}, {"git rev-parse --show-toplevel", "."}};
  std::size_t work_ = 0;             // done so far; too much of it makes a line unclear
  bool hasUnknownOperands_ = false;  // behind "xargs"
  ShellCall call_;
};

void LineReader::readLine(std::string_view line) {
  auto commands = isTooMuch(line.size()) ? std::nullopt : shellCommands(line);
  if (!commands) {
    call_.isClear = false;
    return;
  }
  for (const auto& [words, writesTo, variables] : *commands) {
    for (const auto& variable : variables) keep(variable);
    for (const auto& file : writesTo) noteChange("write", file);
    hasUnknownOperands_ = false;
    if (!words.empty()) run(words);
  }
}

Manner LineReader::addStep(std::string_view program, Words arguments, std::optional<Weight> weight) {
  auto text = arguments.empty() ? std::string(program) : fmt::format("{} {}", program, textOf(arguments));
  auto start = text.substr(0, 2000);  // the patterns take long
  auto manner = mannerOf(start);
  if (manner != Manner::prepares && isForAll(start)) noteChange("write");
  auto usual = manner == Manner::anything ? Weight::full : Weight::minor;
  call_.steps.push_back({std::move(text), weight.value_or(manner == Manner::prepares ? Weight::preparing : usual)});
  return manner;
}

void LineReader::run(Words words, std::optional<Weight> weight) {
  const auto& first = words.front();
  bool isEnough = isTooMuch(words.size() * 10);
  if (isEnough || !first.isFixed || first.text == "{}" || isOption(first)) call_.isClear = false;
  if (isEnough) return;
  auto program = programOf(first.text);
  for (const auto& [wrapper, options] : wrappers) {
    if (wrapper == program) return runWrapped(wrapper, options, words, weight);
  }
  if (program == "git") return runGit(words, weight);
  if (isShell(program)) return runShell(words);
  if (program == "eval") return runCode(words.subspan(1));
  if (program == "trap" && words.size() > 1) return runCode(words.subspan(1, 1));

  bool isSourced = program == "source" || program == ".";
  if (isSourced && words.size() > 1 && words[1].text.starts_with("/dev/")) call_.isClear = false;
  if (program == "kill" && !endsOwn(words)) weight = Weight::full;
  auto manner = addStep(program, words.subspan(1), weight);
  judge(program, words, manner);
  judgeInterpreter(program, words);
  if (program == "export") std::for_each(words.begin() + 1, words.end(), [&](const auto& word) { keep(word); });
  if (program == "cd" || program == "pushd") {
    auto places = placesIn(program, words);
    folder_ = places.empty() ? "~" : placeOf(places.front());
  }
  if (manner == Manner::anything && first.isFixed) runHidden(words.subspan(1));
  if (program == "find" || program == "fd") runFound(words);
}

void LineReader::runWrapped(std::string_view wrapper, std::string_view options, Words words,
                            std::optional<Weight> weight) {
  static const RE2 line("-S.*|--split.*"), look("-[vV]"), variable("[^=]+=.*");
  auto inner = behindOptions(words, options);
  auto given = words.first(words.size() - inner.size());
  if (wrapper == "xargs") hasUnknownOperands_ = true;
  if (wrapper == "timeout" && !inner.empty()) inner = inner.subspan(1);
  if (wrapper == "env") {
    if (has(given, line)) call_.isClear = false;
    while (!inner.empty() && RE2::FullMatch(inner.front().text, variable)) inner = inner.subspan(1);
    if (inner.empty()) return void(addStep(wrapper, {}, weight));  // shows all variables
  }
  bool onlyLooks = wrapper == "command" && has(given, look);
  inner.empty() || onlyLooks ? void(addStep(wrapper, inner, Weight::minor)) : run(inner, weight);
}

void LineReader::runCode(Words code) {
  if (std::any_of(code.begin(), code.end(), [](const auto& word) { return !word.isFixed; })) call_.isClear = false;
  readLine(textOf(code));
}

void LineReader::runShell(Words words) {
  static const RE2 beforeScript(R"(-\w*c\w*)");
  auto rest = behindOptions(words, "o");
  if (rest.empty() || rest.front().text.starts_with("/dev/")) {
    call_.isClear = false;  // it reads what to do
  } else if (has(words.first(words.size() - rest.size()), beforeScript)) {
    runCode(rest.first(1));
  } else {
    judge("", words, addStep(programOf(words.front().text), words.subspan(1), {}));
  }
}

void LineReader::runGit(Words words, std::optional<Weight> weight) {
  static const RE2 beforeValue("-[Cc]|--(?:git-dir|work-tree|namespace|config-env|attr-source)");
  static const RE2 alias(R"((?is)alias\..*)");
  if (has(words, alias)) call_.isClear = false;
  auto rest = words.subspan(1);
  while (!rest.empty() && isOption(rest.front()) && rest.front().text != "--version") {
    rest = rest.subspan(std::min<std::size_t>(RE2::FullMatch(rest.front().text, beforeValue) ? 2 : 1, rest.size()));
  }
  bool isKnown = rest.empty() ? !hasUnknownOperands_ : rest.front().isFixed;
  if (!isKnown) call_.isClear = false;
  auto manner = addStep("git", rest, weight);
  if (rest.empty()) return;
  const auto& command = rest.front().text;
  judge(command == "grep" ? command : "git", command == "grep" ? rest : words, manner);
  // These run commands of their own.
  static const RE2 runsOthers("rebase|submodule|bisect"), beforeOthers("-x|--exec|foreach|run");
  if (!RE2::FullMatch(command, runsOthers)) return;
  for (std::size_t i = 1; i + 1 < rest.size(); ++i) {
    if (RE2::FullMatch(rest[i].text, beforeOthers)) return readLine(textOf(rest.subspan(i + 1)));
  }
}

// Many programs run another one, as "sudo" and "npx" do. That one counts only when it is one that rules forbid.
void LineReader::runHidden(Words words) {
  for (; !words.empty(); words = words.subspan(1)) {
    auto program = programOf(words.front().text);
    if (program == "git" || isShell(program) || text::isOneOf(program, deleters)) return run(words, Weight::minor);
  }
}

void LineReader::runFound(Words words) {
  static const RE2 action(R"(-(?:exec|ok)(?:dir)?|-[xX]|--exec(?:-batch)?)");
  for (std::size_t i = 1; i < words.size(); ++i) {
    if (!RE2::FullMatch(words[i].text, action)) continue;
    auto start = ++i;
    while (i < words.size() && words[i].text != ";" && words[i].text != "+") ++i;
    hasUnknownOperands_ = true;
    if (start < i) run(words.subspan(start, i - start));
  }
}

// Code on the command line is as much a command as any other.
void LineReader::judgeInterpreter(std::string_view program, Words words) {
  static const RE2 awkRuns(R"re(\bsystem\s*\(|[^|]\|\s*(?:"|getline))re");
  static const RE2 beforeCode("-[cep]|(?:--)?eval"), standardInput("-");
  if (program.ends_with("awk") && RE2::PartialMatch(textOf(words), awkRuns)) call_.isClear = false;
  if (!isInterpreter(program)) return;
  if (has(words, beforeCode)) return judgeCode(textOf(words));
  if (words.size() > 1 && !has(words, standardInput)) return;
  bool isInLine = line_.find("<<") != line_.npos && !isTooMuch(line_.size());
  isInLine ? judgeCode(line_) : void(call_.isClear = false);
}

void LineReader::judgeCode(std::string_view code) {
  static const RE2 startsOthers(R"(\bsystem\s*\(|\b(?:popen|subprocess|child_process|execSync|spawn|exec[lv]p?e?)\b)");
  static const RE2 reaches(R"re((?s)\burllib|\brequests\.\w+\(|\bsocket\.|\bhttp\.client|)re"
                           R"re(["'](?:node:)?(?:https?|net)["']|^(?:node|deno|bun)\s.*\bfetch\()re");
  static const RE2 changes(R"re((?i)(?:write|remove|unlink|rename|move|copy|delete|rm|cp)\w*\(|["'][wa]\+?["'])re");
  static const RE2 name(R"re(["'`]([^"'`\s]{2,})["'`])re"), home(R"(\bhome(?:dir)?\(|\bexpanduser\b)");
  if (RE2::PartialMatch(code, startsOthers)) call_.isClear = false;
  if (RE2::PartialMatch(code, reaches)) call_.network = true;
  bool isElsewhere = RE2::PartialMatch(code, home);
  std::string found;
  for (re2::StringPiece rest(code.data(), code.size()); RE2::FindAndConsume(&rest, name, &found);) {
    if (looksSecret(found)) call_.touchesSecrets = true;
    isElsewhere = isElsewhere || (namesPlace(found) && leadsOutside({found}));
  }
  if (isElsewhere) call_.touchesOutside = true;
  if (isElsewhere && RE2::PartialMatch(code, changes)) noteChange("write");
}

// What a program does with the places that it names, and where it stands.
void LineReader::judge(std::string_view program, Words words, Manner manner) {
  static const RE2 force(R"(-\w*[rRf]\w*|--recursive|--force|-delete)"), target(R"(-t|--target-directory.*)");
  static const RE2 looksInto("-exec.*|-ok.*");
  static const RE2 calls("curl|wget|nc|ncat|telnet|ssh|scp|sftp|rsync|ftp"), publishes("publish|upload");
  bool isAnything = manner >= Manner::changesMore;
  bool searches = isSearch(program) || has(words, looksInto);
  auto places = placesIn(program, words);
  for (const auto& place : places) {
    bool isPattern = !place.isFixed || program == "find";
    bool isSecret = looksSecret(place.text) || (isPattern && looksForSecrets(place.text));
    if (isSecret || (searches && holdsSecrets(placeOf(place)))) call_.touchesSecrets = true;
  }
  if (isAnything) {
    std::erase_if(places, [](const ShellWord& word) { return !namesPlace(word.text); });
    places.push_back({"."});
  }
  if (std::any_of(places.begin(), places.end(), [&](const auto& place) { return leadsOutside(place); })) {
    call_.touchesOutside = true;
  }
  bool isOutward = manner == Manner::anything && program != "git" && has(words, publishes);
  if (isOutward || RE2::FullMatch(program, calls)) call_.network = true;
  if (manner <= Manner::reads) return;

  bool deletes = text::isOneOf(program, deleters) || program == "find";
  auto change = deletes && (hasUnknownOperands_ || has(words, force)) ? "delete" : "write";
  auto use = isAnything ? PathUse::read : deletes || program == "mv" ? PathUse::remove : PathUse::write;
  bool copies = (program == "cp" || program == "ln") && !has(words, target) && !places.empty();
  if (copies) places.erase(places.begin(), places.end() - 1);
  for (const auto& place : places) noteChange(change, place, use);
  if (hasUnknownOperands_ && call_.touchesOutside) noteChange(change);
}

void LineReader::noteChange(std::string_view change) {
  if (change == "delete" || call_.changesOutside.empty()) call_.changesOutside = change;
}

void LineReader::noteChange(std::string_view change, const ShellWord& place, PathUse use) {
  static const RE2 passing(R"((?:/private)?(?:/tmp|/var/tmp|/var/folders)(?:/.*)?|)"
                           R"(/dev/(?:null|zero|u?random|stdout|stderr|tty|fd/\d+))");
  if (!leadsOutside(place, use)) return;
  bool passes = RE2::FullMatch(fs::path(placeOf(place)).lexically_normal().string(), passing);
  if (change == "delete" || !passes) noteChange(change);
}

// One that has led outside once does so from then on: a loop has several values.
void LineReader::keep(const ShellWord& variable) {
  auto end = variable.text.find('=');
  if (end == std::string::npos) return;
  auto& value = variables_[variable.text.substr(0, end)];
  if (!value.empty() && leadsOutside({value})) return;
  auto given = variable.text.substr(end + 1);
  value = given.empty() ? "" : placeOf({given});
}

// Only what it begins with decides where a place is. Unknown variables stay.
std::string LineReader::placeOf(const ShellWord& word) const {
  static const RE2 variable(R"(\$(?:(\w+)|[{(](\w+|git rev-parse --show-toplevel)[})])((?s).*))");
  std::string name, inBrackets, rest, place = word.text;
  if (RE2::FullMatch(place, variable, &name, &inBrackets, &rest)) {
    auto known = variables_.find(name + inBrackets);
    if (known != variables_.end()) place = known->second + rest;
  }
  bool isAbsolute = place.find_first_of("/~$`") == 0;
  return isAbsolute || folder_.empty() ? place : fmt::format("{}/{}", folder_, place);
}

bool LineReader::leadsOutside(const ShellWord& word, PathUse use) const {
  auto place = placeOf(word);
  bool isUnknown = place.starts_with('$') || place.starts_with('`');
  return isUnknown || !liesInside(place, worktree_, use);
}

// Whether "kill" only ends what the line has started.
bool LineReader::endsOwn(Words words) const {
  auto places = placesIn("kill", words);
  auto isOwn = [&](const ShellWord& word) { return word.text.starts_with('%') || placeOf(word) == "$!"; };
  return !places.empty() && std::all_of(places.begin(), places.end(), isOwn);
}

}  // namespace

ShellCall readShellCall(std::string_view line, std::string_view worktreeDir, std::string_view folder) {
  return LineReader(line, worktreeDir, folder).read();
}

}  // namespace pelora::agents
