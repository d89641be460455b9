#include "agents/access/inline_code.h"

#include <re2/re2.h>

#include "agents/access/known_commands.h"

namespace pelora::agents {

namespace {

using re2::RE2;

// Texts with blanks in them, and what is replaced in a file (but not by "os.replace"), are only written.
std::string withoutWrittenText(std::string_view given) {
  static const RE2 texts(R"re((?s)""".*?"""|'''.*?'''|("[^"\s]*"|'[^'\s]*'|`[^`\s]*`)|"(?:[^"\\\n]|\\.)*"|)re"
                         R"re('(?:[^'\\\n]|\\.)*'|`[^`]*`)re");
  static const RE2 replaced(R"re((?:[^s]|[^o]s)(?:\.replace(?:All)?\((?:"[^"]*"|'[^']*'|[^()"'])*\))+)re");
  std::string code(given);
  RE2::GlobalReplace(&code, texts, "\\1");
  RE2::GlobalReplace(&code, replaced, "");
  return code;
}

}  // namespace

InlineCode readInlineCode(std::string_view given) {
  static const RE2 startsPrograms(
      R"(\bsystem\s*\(|\b(?:popen|subprocess|child_process|execSync|spawn|exec[lv]p?e?)\b)");
  static const RE2 reachesOut(R"re((?s)\burllib|\brequests\.\w+\(|\bsocket\.|\bhttp\.client|)re"
                              R"re(["'](?:node:)?(?:https?|net)["']|^(?:node|deno|bun)\s.*\bfetch\()re");
  static const RE2 changesFiles(
      R"re((?i)(?:write|remove|unlink|rename|move|copy|delete|truncate|extract|save|appendFile)\w*\(|)re"
      R"re(\b(?:rm|cp|to_)\w*\(["'\w]|\b(?:dump|os\.replace)\(|)re"
      R"re([(,]\s*(?:mode=)?["'][wax]b?\+?["'])re");
  static const RE2 usesHome(R"(\bHOME\b|\bhome(?:dir)?\(|\bexpanduser\b)"), name(R"re(["'`]([^"'`\s]{2,})["'`])re");
  auto code = withoutWrittenText(given);
  InlineCode read{.startsPrograms = RE2::PartialMatch(code, startsPrograms),
                  .reachesOut = RE2::PartialMatch(code, reachesOut) && !namesOnlyThisComputer(code),
                  .changesFiles = RE2::PartialMatch(code, changesFiles),
                  .usesHome = RE2::PartialMatch(code, usesHome)};
  std::string found;
  for (re2::StringPiece rest(code); RE2::FindAndConsume(&rest, name, &found);) read.names.push_back(found);
  return read;
}

}  // namespace pelora::agents
