#pragma once

#include <string>

// What is known of single commands by their text, as `ShellStep` has it.
namespace pelora::agents {

// What a command does to places: only looks at them, changes those that it names, or anything.
enum class Manner { reads, changesNamed, anything };

Manner mannerOf(const std::string& command);

// Whether a command reaches all worktrees of a repository, or all that the user works on, databases and servers too.
bool changesForAll(const std::string& command);

// Whether a command calls others, or gives them something.
bool reachesOut(const std::string& command);

// Whether a command asks a server on this computer, as whoever builds one does all day.
bool staysHere(const std::string& command);

// Whether a command or code names a server on this computer, and no other.
bool namesOnlyThisComputer(std::string text);

}  // namespace pelora::agents
