#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/shell_command.h"

// What single programs do with files, repositories and the network.
namespace pelora::agents {

using Words = std::span<const ShellWord>;  // of a command, the program first

std::string textOf(Words words);
bool isOption(const ShellWord& word);

// Whether a word is one of "a|b". "*" stands for any letters, and an option may stand among others: "-i" in "-Ei".
bool isOneOf(std::string_view word, std::string_view names);
Words from(Words words, std::string_view names);  // the first that is one of them, and all behind it
bool has(Words words, std::string_view names);

// What a command does, beside telling something.
enum Deed : unsigned {
  looks = 1 << 0,                     // writes names of files, which lie in the places that it names
  reads = 1 << 1,                     // the files that it names
  readsAll = 1 << 2 | reads,          // likewise, and what lies below them
  searches = 1 << 3,                  // its first word is no file, but what to look for or to do
  changes = 1 << 4,                   // the files that it names
  changesLast = 1 << 5,               // only the last of these, unless an option tells what it writes
  changesHere = 1 << 6,               // files where it stands, unless an option tells where
  deletes = 1 << 7 | changes,         // the files that it names
  anything = 1 << 8,                  // where it stands, and in all places that it names
  builds = 1 << 9 | anything,         // or tests, or checks: what projects bring
  buildsByTask = 1 << 10 | anything,  // likewise, but people allow each of its tasks for itself
  runsScript = 1 << 11,               // the first file that it names
  runsCode = 1 << 12,                 // from the command line
  runsCommand = 1 << 13,              // the one that stands behind it
  reachesOut = 1 << 14,               // sends something to others, or fetches it from them
  asksServer = 1 << 15 | reachesOut,  // maybe only one on this computer
  changesForAll = 1 << 16,            // what all worktrees share, or all that the user works on
};

// Options, by what stands behind them.
struct KnownOptions {
  std::string_view text = {};    // a message, a pattern or code
  std::string_view input = {};   // a file that is only read
  std::string_view output = {};  // a file or folder that is written
};

struct KnownCommand {
  std::string_view words;  // that it begins with
  unsigned deeds;
  KnownOptions options = {};
  bool does(Deed deed) const { return (deeds & deed) == deed; }
};

// What the table in known_commands.cpp says of a command.
const KnownCommand& commandOf(std::string_view program, Words arguments = {});

// What the names of its tasks tell, whatever the program: "make db-reset" or "npx wrangler deploy".
unsigned deedsByName(std::string_view program, Words arguments);
bool soundsDelicate(const std::filesystem::path& script);  // likewise of its file: "deploy.sh"

// The name under which rules know a program: "git" for "/usr/bin/git", "tsc" for "node_modules/.bin/tsc".
std::string programOf(std::string_view word);

// Whether rules forbid some uses of the program, or it runs others, so that it counts also as another one's argument:
// "sudo git push".
bool isDelicate(std::string_view program);

// Its words that may name files, but no patterns, messages or code. Some are in both lists.
struct Places {
  std::vector<ShellWord> read, written;
};
Places placesOf(Words words, const KnownCommand& command);

// The first argument that is no option, nor belongs to one, and all behind it.
Words subjectOf(Words arguments, const KnownCommand& command);
bool hasCode(Words arguments, const KnownCommand& command);  // "python3 -c '…'"

// Whether a command or code names a server on this computer, and no other.
bool namesOnlyThisComputer(std::string text);

}  // namespace pelora::agents
