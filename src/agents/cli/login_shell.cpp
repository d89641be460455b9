#include "agents/cli/login_shell.h"

#include <pwd.h>
#include <re2/re2.h>
#include <unistd.h>

#include <atomic>

#include "agents/cli/folder_variables.h"
#include "base/paths.h"
#include "base/shell_command.h"
#include "base/text.h"
#include "bridge/bundled_tools.h"

namespace pelora::agents {

namespace {

// What a shell says of itself, and what it is told here.
constexpr auto ofItself = {"_", "OLDPWD", "PWD", "SHLVL", "TMUX", "ZELLIJ"};

// The marks stand nowhere in the line itself: start-up files may print what they read.
std::string tellVariables(std::string_view mark) {
  return fmt::format("printf '<%s>' {0}; env -0; printf '</%s>' {0}; ", mark);
}

Result<Variables> variablesIn(std::string_view output, std::string_view mark) {
  const auto begin = fmt::format("<{}>", mark), end = fmt::format("</{}>", mark);
  // Start-up files may print before and after it.
  auto from = output.find(begin), to = output.rfind(end);
  if (from == output.npos || to == output.npos || from + begin.size() >= to) return fail("it didn't get so far");
  from += begin.size();
  Variables variables;
  for (auto variable : text::split(output.substr(from, to - from), std::string_view("\0", 1))) {
    auto at = std::min(variable.find('='), variable.size());
    bool isOurs = at < variable.size() && !text::isOneOf(variable.substr(0, at), ofItself);
    if (isOurs) variables.emplace(variable.substr(0, at), variable.substr(at + 1));
  }
  return variables;
}

// What the shell prints when it carries out that line.
std::string askShell(const Context& context, const std::string& line, std::string_view lastMark) {
  // Not what is added for other programs: it would come back as the shell's own, and stay when it has changed.
  Command shell{.program = userShell(), .arguments = {"-lic", line}, .environment = Environment::inherited()};
  // Start-up files that open such a program, often in the place of the shell, don't when they are in one.
  for (const auto* program : {"TMUX", "ZELLIJ"}) {
    if (shell.environment->get(program).empty()) shell.environment->set(program, ",");  // leads to no other server
  }
  // They may also leave programs that hold its output open.
  const auto asked = context.child();
  const auto end = fmt::format("</{}>", lastMark);
  std::string said;
  auto listen = [&](const Context&, std::string_view bytes) {
    said += bytes;
    if (said.find(end) != said.npos) asked.cancel();
  };
  (void)run(asked, shell, line + "\n", {.output = listen});  // for another shell that they put in its place
  return said;
}

std::atomic<bool> hasAnswered = false;  // its start-up files don't hang

Result<Variables> askVariables(const Context& context) {
  constexpr auto mark = "pelora-variables";
  // Some have Node.js set up only by its first call, as that takes long.
  auto variables = TRY(variablesIn(askShell(context, "node --version; " + tellVariables(mark), mark), mark));
  hasAnswered = true;
  variables["PATH"] = behindBundledTools(variables["PATH"]);
  Environment::complete(variables);
  return variables;
}

}  // namespace

// What cron starts is told /bin/sh, whatever the user's own is.
std::string userShell() {
  auto shell = text::trimmed(environmentVariable("SHELL"));
  if (!shell.empty() && shell != "/bin/sh") return shell;
  static const std::string own = [] {
    const auto* user = ::getpwuid(::getuid());
    std::string named = user ? user->pw_shell : "";
    return named.empty() || named.ends_with("nologin") || named.ends_with("/false") ? "/bin/sh" : named;
  }();
  return own;
}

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
                          R"(eval 'for hook in "${PROMPT_COMMAND[@]}" $precmd_functions; do eval "$hook"; done'; )";
  std::error_code unreadable;
  auto place = shellQuoted(fs::weakly_canonical(folder, unreadable).string());  // as git tells where a checkout is
  auto line = tellVariables("elsewhere") + "cd " + place + "; " + prompt + tellVariables("here");
  const auto limit = context.within(hasAnswered ? 10min : 30s);  // direnv may first have to build the project's tools
  auto output = askShell(limit, line, "here");
  if (limit.ended()) return fail("it takes too long");
  auto elsewhere = TRY(variablesIn(output, "elsewhere"));
  auto here = TRY(variablesIn(output, "here"));
  return FolderVariables{std::move(elsewhere), std::move(here)};
}

std::string FolderVariables::script(const fs::path& checkout, const fs::path& worktree) const {
  // The project's own folders are meant in the worktree, but not those that only the checkout has.
  static const RE2 place(R"((?s)((?:/(?:[^ ,;?&]| [^-/])*)?)(?:(?:[,;?&]| [-/]| $).*)?)");  // before others or options
  auto moved = [&](std::string part) {
    const auto users = checkout.string(), own = worktree.string();
    for (std::size_t at = 0; (at = part.find(users, at)) != part.npos;) {
      std::string below;
      bool isBeside = !RE2::FullMatch(part.substr(at + users.size()), place, &below);
      bool isOwn = !isBeside && (isThere(own + below) || !isThere(users + below));
      if (isOwn) part.replace(at, users.size(), own);
      at += isOwn ? own.size() : users.size();
    }
    return part;
  };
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
