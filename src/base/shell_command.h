#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Command lines as a shell reads them.
namespace pelora {

bool isShell(std::string_view program);  // "bash", "/bin/zsh"

// A word of a command line, whatever it holds.
std::string shellQuoted(std::string_view word);

// What `/bin/bash -lc '…'` runs. None for a command that is more than that, or something else.
std::optional<std::string> withoutShell(std::string_view command);
std::optional<std::string> withoutShell(const std::vector<std::string>& words);

struct ShellWord {
  std::string text;     // without its quotes
  bool isFixed = true;  // false: variables, commands or patterns stand in it, as they were written
};

struct ShellScript;

// One program with its arguments. Words such as "if" and "do" are left out.
struct ShellCommand {
  std::vector<ShellWord> words;
  std::vector<ShellWord> readsFrom;  // files
  std::vector<ShellWord> writesTo;   // likewise
  std::string document;              // the text that it reads: "<<END"
  std::vector<ShellWord> variables;  // "A=1" in front of the program, or alone; "f=a" and "f=b" for "f=(a b)" or a loop
  std::vector<ShellScript> scripts;  // that run first, each in a shell of its own. "(ls)" has nothing else
  bool isPiped = false;              // it reads what the one before it writes
};

struct ShellScript {
  std::string text;  // as it was written: "$(ls)", "`ls`", "<(ls)" or "(ls)"
  std::vector<ShellCommand> commands;
};

// Every command that may run in a line or script, in their order. None when it can't be read.
std::optional<std::vector<ShellCommand>> shellCommands(std::string_view script);

}  // namespace pelora
