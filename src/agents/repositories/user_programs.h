#pragma once

#include <ctime>
#include <vector>

#include "base/context.h"
#include "base/files.h"

// Files in the user's checkout that git runs there. Agents that work in the checkout itself may have changed them.
namespace pelora::agents {

// When an agent worked in the checkout, in milliseconds.
struct Stay {
  std::int64_t begin, end;
};
std::int64_t millisecondsOf(const timespec& time);

// The folder in the checkout that has the named file, since programs take others from beside them, and from around
// their "bin": "tools" for "tools/strip" and "tools/bin/strip". At the checkout's top it's the file alone. Empty for
// what isn't there, and for git's own folder, which agents leave alone.
fs::path partWith(const fs::path& checkout, std::string_view named);

// What a filter takes from the project.
struct Needs {
  std::vector<fs::path> parts;  // of the checkout
  bool atCheckout = false;      // it finds them only when it runs there
  bool canMiss = false;         // it names files that the folder at hand may have, and the checkout not
  bool isKnown = true;          // or else it may take anything
};
Needs needsOf(std::string filter, const fs::path& checkout, const fs::path& folder);

// Fails when something in the part has changed during such a time.
Result<> checkPart(const fs::path& part, const std::vector<Stay>& stays);

// Of all names, rights and contents there. Fails for a part with so many files that reading them would take long.
Result<std::string> digestOf(const Context& context, const fs::path& part);

}  // namespace pelora::agents
