#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "agents/access/shell_call.h"
#include "base/shell_command.h"

namespace re2 {
class RE2;
}

// What single programs do with files, repositories and the network. A command's text is as `ShellStep` has it.
namespace pelora::agents {

using Words = std::span<const ShellWord>;  // of a command, the program first

std::string textOf(Words words);
bool isOption(const ShellWord& word);
Words from(Words words, const re2::RE2& pattern);  // the first that fits, and all behind it
bool has(Words words, const re2::RE2& pattern);

// The name under which rules know a program: "git" for "/usr/bin/git", "tsc" for "node_modules/.bin/tsc".
std::string programOf(std::string_view word);

// Whether rules forbid some uses of the program, or it runs others, so that it counts also as another one's argument:
// "sudo git push".
bool isDelicate(std::string_view program);

// What a program reads in the places that it names: as "ls", as "cat", or as "grep".
enum class Reading { names, files, allBelow };
Reading readOf(std::string_view program, Words words);

std::vector<ShellWord> soughtByFind(Words words);  // where it looks, and for what

bool changesArguments(Words words);                       // as "prettier --write" does, whatever the program
bool deletesMuch(std::string_view program, Words words);  // as "rm -r"

bool isInterpreter(std::string_view program);  // "python3"
bool hasCode(Words words);                     // one gets its script as an argument: "python3 -c '…'"

BuildTool buildToolOf(std::string_view program);
bool soundsDelicate(std::string_view file);  // a script's name tells that others notice what it does: "deploy.sh"

// What a command does to the files that it names: it only reads them, changes them, or may do anything, there and
// elsewhere.
enum class Effect { reads, changes, unknown };
Effect effectOf(const std::string& command);

// Its words that may name files, but no patterns, messages or code. Some are in both lists.
struct Places {
  std::vector<ShellWord> read, written;
};
Places placesOf(std::string_view program, Words words);

// Whether a command writes names of files in the places that it names, and not what stands in these files.
bool listsFiles(const std::string& command);

// Whether a command reaches all worktrees of a repository, or all that the user works on, databases and servers too.
bool changesForAll(const std::string& command, Words arguments);

// Whether a command sends something to others, or fetches it from them.
bool reachesOut(const std::string& command, Words arguments);

// Whether a command asks a server on this computer, as whoever builds one does all day.
bool staysHere(const std::string& command);

// Whether a command or code names a server on this computer, and no other.
bool namesOnlyThisComputer(std::string text);

}  // namespace pelora::agents
