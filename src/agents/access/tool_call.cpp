/*
 * Derives from an agent's tool call what permission rules look at, and the signature under which
 * similar calls can be allowed together. deriveSignals takes one of two ways: a shell call goes
 * through readCommand, which leaves the reading to readShellCall, while other tools have paths,
 * searches and texts picked from their arguments. Scopes are collected in a list, of which
 * primaryScope takes the highest. sessionSignature works on these signals, not on the input, and
 * so needs them filled first.
 */
#include "agents/access/tool_call.h"

#include <re2/re2.h>

#include "agents/access/known_commands.h"
#include "agents/access/ruleset.h"
#include "base/shell_command.h"

namespace pelora::agents {

namespace {

using re2::RE2;

// A missing argument and one that isn't a string both give an empty text.
std::string textOf(const ToolInput& input, std::string_view name) {
  auto found = input.find(std::string(name));
  return found == input.end() ? std::string() : json::decode<std::string>(found->second.text).value_or("");
}

std::vector<std::string> pathsIn(const ToolInput& input) {
  std::vector<std::string> paths;
  for (auto name : {"file_path", "path", "notebook_path", "filePath", "filepath"}) {
    if (auto path = textOf(input, name); !path.empty()) paths.push_back(std::move(path));
  }
  auto list = input.find("paths");
  if (list == input.end()) return paths;
  // Each item is decoded by itself, so one that isn't a string is passed over without losing the
  // others.
  for (const auto& item : json::decode<std::vector<json::Raw>>(list->second.text).value_or(std::vector<json::Raw>())) {
    auto path = json::decode<std::string>(item.text).value_or("");
    if (!text::isBlank(path)) paths.push_back(std::move(path));
  }
  return paths;
}

void readCommand(const ToolInput& input, std::string_view worktreeDir, std::string_view folder,
                 PermissionSignals& signals) {
  auto given = textOf(input, "command"), other = textOf(input, "cwd");
  signals.command = withoutShell(given).value_or(given);
  signals.isIncomplete = text::isBlank(given);
  signals.shell = readShellCall(signals.command, worktreeDir, other.empty() ? folder : other);
  // Stays empty when the call names no folder or the one where the agent has begun, so both get
  // the same signature.
  if (other != (folder.empty() ? worktreeDir : folder)) signals.folder = other;
  signals.network = signals.shell.network;
  if (signals.shell.touchesSecrets) signals.pathScopes.push_back(PathScope::secrets);
  // Added beside the secrets, not instead of them: one line may touch both.
  signals.pathScopes.push_back(signals.shell.touchesOutside ? PathScope::outside : PathScope::inside);
}

// A search reads whatever lies below its folder and has a name that fits.
void readSearch(const ToolInput& input, bool isForNames, std::string_view worktreeDir, PermissionSignals& signals) {
  auto folder = textOf(input, "path"), names = textOf(input, isForNames ? "pattern" : "glob");
  if (names.empty()) names = textOf(input, "include");
  if (names.starts_with('!')) names.clear();  // which are left out
  if (looksForSecrets(names)) signals.pathScopes.push_back(PathScope::secrets);
  if (isForNames) {
    // The pattern may lead elsewhere by itself.
    bool isAbsolute = names.starts_with('/') || names.starts_with('~');
    if (!isAbsolute && !folder.empty()) names = fmt::format("{}/{}", folder, names);
    auto end = names.rfind('/', names.find_first_of("*?[{"));
    folder = end == names.npos ? "" : names.substr(0, std::max<std::size_t>(end, 1));
    names.erase(0, end == names.npos ? 0 : end + 1);
    if (!folder.empty() && !liesInside(folder, worktreeDir)) signals.pathScopes.push_back(PathScope::outside);
  }
  if (!folder.empty() && holdsSecrets(folder, names)) signals.pathScopes.push_back(PathScope::secrets);
}

std::string subjectOf(const ToolInput& input, bool isChange, std::string_view worktreeDir) {
  auto subjects = pathsIn(input);
  if (isChange) {
    for (auto& path : subjects) path = changedPlace(path, worktreeDir);
    subjects.erase(std::unique(subjects.begin(), subjects.end()), subjects.end());  // some agents name it twice
  }
  for (auto name : {"url", "query", "pattern", "glob", "include"}) {
    if (auto text = textOf(input, name); !text.empty()) subjects.push_back(std::move(text));
  }
  // None of the known names was given: all arguments stand in, so that the call isn't shown as
  // empty.
  if (subjects.empty() && !input.empty()) return json::encode(input);
  return text::join(subjects, ", ");
}

// Pages cut off long texts. The name of a skill must be seen before its long content.
std::string shortestFirst(const ToolInput& input) {
  std::vector<std::string> members;
  for (const auto& [name, value] : input)
    members.push_back(fmt::format("{}:{}", json::encode(name), json::encode(value)));
  // Stable, so members of equal length stay in the order of their names, and equal calls give
  // equal texts.
  std::stable_sort(members.begin(), members.end(), [](auto& a, auto& b) { return a.size() < b.size(); });
  return fmt::format("{{{}}}", text::join(members, ","));
}

// ".cpp" for a file to be worked on. Those with settings or commands decide what a program does, and have none.
std::string kindOfFile(const ShellWord& word, const fs::path& folder) {
  std::error_code none;
  auto file = folder / word.text.substr(0, word.text.find(':'));  // "a_test.py:12"
  auto kind = file.extension().string();
  bool tells = isOneOf(kind, ".cfg|.conf|.env|.ini|.json|.sh|.sql|.tf*|.toml|.yml|.yaml");
  // A path where no regular file lies, or that can't be looked up, gives no kind, and so the word
  // stays as written.
  return !tells && fs::is_regular_file(file, none) ? kind : "";
}

// The command without what may differ in similar ones: numbers, the names of the files that it works on, and what
// tests, builds and code on the command line get by options.
std::string signatureOf(const ShellStep& step) {
  static const RE2 number(R"(\d+|-j\d+|--[^=]+=\d+)");
  // Fits "test", "test:unit" and "pytest", but not "latest", as the letter before "test" mustn't
  // be an "a".
  static const RE2 test(R"((?:.*[^a])?tests?(?::\S*)?|jest|--build)");
  const auto& arguments = step.arguments;
  const auto& command = commandOf(step.program, arguments);
  auto subject = std::ranges::find_if_not(arguments, isOption);  // "12" of "kill -9 12", or a script
  bool isFree = RE2::FullMatch(step.program, test) || hasCode(arguments, command), isValue = false;
  auto signature = step.program;
  for (auto word = arguments.begin(); word != arguments.end(); ++word) {
    bool isText = word->text.find_first_of(" \n") != std::string::npos;  // or code
    bool isDetail = isFree && !isText && (isValue || isOption(*word));
    bool isNumber = word != subject && RE2::FullMatch(word->text, number);
    auto kind = command.does(runsScript) && word == subject ? "" : kindOfFile(*word, step.folder);
    // Existing files of the same kind in a row leave one mark: "-i a.cpp b.cpp" becomes "-i .cpp".
    // A script that is run keeps its name.
    if (!isDetail && !isNumber && (kind.empty() || !signature.ends_with(kind))) {
      signature += " " + (kind.empty() ? word->text : kind);
    }
    // Set only after the word is added, so "npm test --grep foo" keeps "test" and loses "--grep"
    // and its value "foo". A "test" that is itself an option's value doesn't count.
    isFree = isFree || (!isValue && RE2::FullMatch(word->text, test));
    isValue = isOption(*word) && word->text != "-q";  // "mvn -q test"
  }
  return signature;
}

// Whether its name tells enough: "npm", "git commit". A program that no rule knows may do something else altogether at
// its next call, and one of a project's in another folder.
bool isToldByName(const ShellStep& step, const PermissionSignals& signals) {
  const auto& command = commandOf(step.program, step.arguments);
  bool isBuild = step.isBuild && command.does(builds) && !signals.leavesSandbox;
  return !signals.network && (isBuild || (step.isKnown && !command.does(runsScript)));
}

// What a shell line has in common with similar ones; empty when there are none. Commands that only read don't count.
std::string commonPart(const PermissionSignals& signals) {
  const auto& shell = signals.shell;
  // For git the search starts behind its first space: "git commit -m x" gives "git commit", while
  // "npm test" gives "npm".
  auto nameOf = [](const std::string& text) {
    return text.substr(0, text.find(' ', text.starts_with("git ") ? 4 : 0));
  };
  auto isAlike = [&](const ShellStep& step) { return isToldByName(step, signals); };
  bool areAlike = std::ranges::all_of(shell.steps, isAlike);
  // What comes in by input can't be seen in the steps. The empty result makes sessionSignature
  // fall back to the whole command.
  if (!areAlike && (shell.readsInput || signals.command.find('<') != std::string::npos)) return {};
  std::vector<std::string> kinds;
  for (const auto& step : shell.steps) {
    if (step.isReadOnly) continue;
    // Three grades, the loosest first: the name alone, with network the step's whole text, and
    // otherwise the signature without details.
    kinds.push_back(isAlike(step) ? nameOf(step.text) : signals.network ? step.text : signatureOf(step));
  }
  // A line of nothing but reading steps is known by its first one.
  if (kinds.empty() && !shell.steps.empty()) kinds.push_back(nameOf(shell.steps[0].text));
  bool isSameAnywhere = areAlike && !signals.leavesSandbox;
  return (isSameAnywhere ? "" : shell.surroundings) + text::join(kinds, "; ") + shell.output;
}

}  // namespace

bool PermissionSignals::isShell() const { return text::sameIgnoringCase(tool, "Bash"); }

// The order of PathScope's values decides, so a new one must stand where its delicacy puts it.
// Calls without paths, such as web searches, count as inside.
PathScope PermissionSignals::primaryScope() const {
  return pathScopes.empty() ? PathScope::inside : *std::ranges::max_element(pathScopes);
}

PermissionSignals deriveSignals(const std::string& tool, const ToolInput& input, std::string_view worktreeDir,
                                std::string_view folder) {
  constexpr std::string_view webTools[] = {"webfetch", "web_fetch", "websearch", "web_search"},
                             editors[] = {"edit", "multiedit", "write"};
  constexpr std::size_t longestText = 64 << 20;
  PermissionSignals signals{.tool = tool, .isIncomplete = text::isBlank(tool)};
  if (signals.isShell()) {
    readCommand(input, worktreeDir, folder, signals);
    return signals;
  }
  bool isOfToolServer = tool.starts_with("mcp__");  // whose arguments may mean anything, so people see them all
  signals.subject =
      isOfToolServer && !input.empty() ? shortestFirst(input) : subjectOf(input, !isReadOnlyTool(tool), worktreeDir);
  if (text::isOneOf(text::lower(tool), webTools)) {
    signals.network = true;
  } else {
    auto paths = pathsIn(input);
    auto use = isReadOnlyTool(tool) ? PathUse::read : PathUse::write;
    for (const auto& path : paths) signals.pathScopes.push_back(classifyPath(path, worktreeDir, use));
    signals.losesLetters =
        text::isOneOf(text::lower(tool), editors) && std::ranges::any_of(paths, [&](auto& path) {
          return !text::isValid(files::read(changedPlace(path, worktreeDir), longestText).value_or(""));
        });
    // The list was given but held no usable path, so there is nothing to judge; sessionSignature
    // then gives no signature to share.
    if (paths.empty() && input.contains("paths")) signals.isIncomplete = true;
    signals.writeSize = std::int64_t(textOf(input, "content").size());
    bool isForNames = text::sameIgnoringCase(tool, "Glob");
    if (isForNames || text::sameIgnoringCase(tool, "Grep")) readSearch(input, isForNames, worktreeDir, signals);
  }
  return signals;
}

std::string sessionSignature(const PermissionSignals& signals, bool alone) {
  if (signals.isIncomplete || signals.shell.changesOutside == OutsideChange::remove) return {};
  auto scope = nameOf(signals.primaryScope());
  if (!signals.isShell()) {
    if (!alone) return fmt::format("{}:{}", signals.tool, scope);
    return signals.subject.empty() ? "" : fmt::format("{}:{}:{}", signals.tool, scope, signals.subject);
  }
  // Falls back to the whole command when only the very same call may match, the line isn't clear,
  // or its steps have nothing in common.
  auto common = alone || !signals.shell.isClear ? "" : commonPart(signals);
  auto place = signals.folder.empty() ? "" : fmt::format("cd {}; ", signals.folder);
  return fmt::format("Bash:{}{}:{}", place, common.empty() ? signals.command : common, scope);
}

}  // namespace pelora::agents
