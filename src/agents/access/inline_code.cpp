#include "agents/access/inline_code.h"

#include <re2/re2.h>

#include "agents/access/known_commands.h"

namespace pelora::agents {

namespace {

using re2::RE2;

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

}  // namespace

InlineCode readCode(std::string code) {
  static const RE2 startsPrograms(
      R"re((?s)\bsystem2?\s*["'(;]|\b(?:popen|subprocess|child_process|execSync|spawn\w*|exec[lv]p?e?)[\s.,;('"]|)re"
      R"re(^julia .*\brun\(|^R\w* .*\bshell\(|^\w*awk .*[^|]\|\s*(?:"|getline)|\.(?:shell|system)\s)re");
  static const RE2 reachesOut(
      R"re(\b(?:urllib|socket|http\.client)\.|\brequests\.\w+\(|["'](?:node:)?(?:https?|net)["']|[^"'`]\bfetch\()re");
  static const RE2 changesFiles(
      R"re((?i)(?:write\.?|remove|unlink|rename|move|copy|delete|truncate|extract|save|append|contents|touch)\w*\(|)re"
      R"re(\b(?:rm|mv|cp|to_|mkdir|chmod)\w*\(|\b(?:dump|os\.replace)\(|\bprintf?\b[^;}]*>|)re"
      R"re([(,=]\s*["'][wax]b?\+?["']|\bset out|\bdelete [/~]|\battach |\.(?:open|output|once|backup|save) )re");
  static const RE2 home(R"(\bHOME\b|\bhome(?:dir)?\(|\bexpanduser\b)");
  auto names = takeNames(code);
  if (RE2::PartialMatch(code, home)) names.push_back({"~"});
  return {.names = std::move(names),
          .startsPrograms = RE2::PartialMatch(code, startsPrograms),
          .reachesOut = RE2::PartialMatch(code, reachesOut) && !namesOnlyThisComputer(code),
          .changesFiles = RE2::PartialMatch(code, changesFiles)};
}

}  // namespace pelora::agents
