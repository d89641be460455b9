#include "agents/access/inline_code.h"

#include <re2/re2.h>

namespace pelora::agents {

namespace {

using re2::RE2;

// Texts with blanks in them, unless they begin like a place, and what is replaced in a file (but not by "os.replace")
// are only written.
std::string withoutWrittenText(std::string_view given) {
  static const RE2 texts(R"re((?s)""".*?"""|'''.*?'''|)re"
                         R"re(("(?:[^"\s]*|(?:/|~|\.\.)[^"\n]*)"|'(?:[^'\s]*|(?:/|~|\.\.)[^'\n]*)'|`[^`\s]*`)|)re"
                         R"re("(?:[^"\\\n]|\\.)*"|'(?:[^'\\\n]|\\.)*'|`[^`]*`)re");
  static const RE2 replaced(R"re((?:[^s]|[^o]s)(?:\.replace(?:All)?\((?:"[^"]*"|'[^']*'|[^()"'])*\))+)re");
  std::string code(given);
  RE2::GlobalReplace(&code, texts, "\\1");
  RE2::GlobalReplace(&code, replaced, "");
  return code;
}

// What an interpreter runs: none when it's a file, empty when it comes from another command.
std::optional<std::string> codeFor(Words words, std::string_view line) {
  static const RE2 standardInput("-"), script("[^-].*");
  auto command = textOf(words);
  if (hasCode(words)) return command;
  bool isInLine = line.find("<<") != line.npos;
  bool hasNone = words.size() == 1 || (isInLine && !has(words.subspan(1), script));  // "python3 -u <<EOF"
  if (!hasNone && !has(words, standardInput)) return std::nullopt;
  if (!isInLine) return "";
  // What stands in front of it is for others, unless it reads what these have written.
  auto own = line.substr(std::min(line.find(command), line.size()));
  return std::string(own.find("<<") == own.npos ? line : own);
}

InlineCode readAwk(const std::string& code) {
  static const RE2 runs(R"re(\bsystem\s*\(|[^|]\|\s*(?:"|getline))re");
  static const RE2 writes(R"re(\bprintf?\b[^;}\n]*>\s*"([^"]+)")re");
  InlineCode read{.startsPrograms = RE2::PartialMatch(code, runs)};
  std::string file;
  for (re2::StringPiece rest(code); RE2::FindAndConsume(&rest, writes, &file);) read.writesTo.push_back(file);
  return read;
}

}  // namespace

InlineCode readInlineCode(std::string_view program, Words words, std::string_view line) {
  static const RE2 startsPrograms(
      R"((?s)\bsystem2?(?:\s*(?:[(;]|$)|\s+["'])|^(?:julia\s.*\brun|R(?:script)?\s.*\bshell)\(|)"
      R"(\b(?:popen|subprocess|child_process|execSync|spawn|exec[lv]p?e?)\b)");
  static const RE2 reachesOut(R"re((?s)\burllib|\brequests\.\w+\(|\bsocket\.|\bhttp\.client|)re"
                              R"re(["'](?:node:)?(?:https?|net)["']|^(?:node|deno|bun)\s.*\bfetch\()re");
  static const RE2 changesFiles(
      R"re((?i)(?:write\.?|remove|unlink|rename|move|copy|delete|truncate|extract|save|appendFile)\w*\(|)re"
      R"re(\b(?:rm|mv|cp|to_)\w*\(["'\w]|\b(?:dump|os\.replace)\(|\bset out|)re"
      R"re([(,]\s*(?:mode=)?["'][wax]b?\+?["'])re");
  static const RE2 asCommand(R"((\bdelete) ([/~.][^\s;,]*))");  // as Octave takes it
  static const RE2 usesHome(R"(\bHOME\b|\bhome(?:dir)?\(|\bexpanduser\b)");
  static const RE2 name(R"re(["'`](~|[^"'`\s]{2,}|(?:/|~|\.\.)[^"'`\n]+)["'`])re");
  if (program.ends_with("awk")) return readAwk(textOf(words));
  auto given = codeFor(words, line);
  if (!given) return {};
  if (given->empty()) return {.startsPrograms = true};
  auto code = withoutWrittenText(*given);
  if (program == "octave") RE2::GlobalReplace(&code, asCommand, R"(\1("\2"))");
  InlineCode read{.startsPrograms = RE2::PartialMatch(code, startsPrograms),
                  .reachesOut = RE2::PartialMatch(code, reachesOut) && !namesOnlyThisComputer(code),
                  .changesFiles = RE2::PartialMatch(code, changesFiles),
                  .usesHome = RE2::PartialMatch(code, usesHome)};
  std::string found;
  for (re2::StringPiece rest(code); RE2::FindAndConsume(&rest, name, &found);) read.names.push_back(found);
  return read;
}

}  // namespace pelora::agents
