#include "agents/cli/login_shell.h"

#include <re2/re2.h>

#include <atomic>

#include "base/shell_command.h"
#include "base/text.h"
#include "base/user_shell.h"
#include "bridge/bundled_tools.h"

namespace pelora::agents {

namespace {

std::atomic<bool> hasAnswered = false;  // its start-up files don't hang

Result<Variables> askVariables(const Context& context) {
  auto variables = TRY(variablesOfShell(context)).front();
  hasAnswered = true;
  variables["PATH"] = behindBundledTools(variables["PATH"]);
  Environment::complete(variables);
  return variables;
}

}  // namespace

LoginShell::LoginShell(const Context& life, Times times)
    : times_(times),
      first_(Event::atLatestWith(life)),
      variables_(life, "login shell", [times, first = first_](const Context& context) {
        auto answer = askVariables(context.within(times.limit));
        first.set();
        return answer;
      }) {}

void LoginShell::ask(const Context& context) {
  auto answer = variables_.renew(times_.holds);
  if (variables_.takes() < times_.patience) (void)answer.await(context.within(times_.patience));
}

Result<FolderVariables> variablesOfShellIn(const Context& context, const fs::path& folder) {
  // Of fish, or else of bash or zsh.
  constexpr auto prompt = R"([ "$FISH_VERSION" ] && emit fish_prompt; )"
                          R"(eval 'for hook in "${PROMPT_COMMAND[@]}" $precmd_functions; do eval "$hook"; done')";
  std::error_code unreadable;
  auto place = shellQuoted(fs::weakly_canonical(folder, unreadable).string());  // as git tells where a checkout is
  const auto limit = context.within(hasAnswered ? 10min : 30s);  // direnv may first have to build the project's tools
  auto answers = variablesOfShell(limit, {"true", "cd " + place + "; " + prompt});
  if (limit.ended()) return fail("it takes too long");
  auto both = TRY(std::move(answers));
  return FolderVariables{both[0], both[1]};
}

std::string FolderVariables::script(const std::function<std::string(std::string)>& moved) const {
  static const RE2 exported("[A-Za-z][A-Za-z0-9_]*");  // those that begin with "_" are a tool's own
  const auto pythons = here.contains(python) ? here.at(python) + "/bin" : "";  // the worktree gets one of its own
  std::string lines;
  for (const auto& [name, value] : here) {
    auto before = elsewhere.contains(name) ? elsewhere.at(name) : "";
    if (value == before || name == python || !RE2::FullMatch(name, exported)) continue;
    const bool isPath = name == "PATH";
    std::vector<std::string> parts;
    for (auto part : text::split(value, ":")) {
      bool isKnown = text::isOneOf(part, text::split(before, ":")) || part == pythons;
      if (!isPath || !isKnown) parts.push_back(moved(std::string(part)));
    }
    if (isPath && parts.empty()) continue;
    lines += fmt::format("export {}={}{}\n", name, shellQuoted(text::join(parts, ":")), isPath ? ":\"$PATH\"" : "");
  }
  for (const auto& [name, value] : elsewhere) {
    if (!here.contains(name) && RE2::FullMatch(name, exported)) lines += fmt::format("unset {}\n", name);
  }
  return lines;
}

}  // namespace pelora::agents
