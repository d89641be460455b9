#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

// Absolute paths in texts that people read, whether of this system or of Windows. One ends at the first blank or quote,
// unless that stands in the name of a folder: of the user's home, of one that is handed in, or of any that is there.
namespace pelora {

using Folders = std::vector<std::string>;

// With what `show` makes of each path. What follows one without white space, such as a full stop, counts as part of it.
std::string replacePaths(std::string_view text, const Folders& folders,
                         const std::function<std::string(std::string_view path)>& show);

// How much of such a path is left without the punctuation of the text around it. "Notes (2024)" keeps what it has on
// the disk.
std::size_t sizeOfName(std::string_view path);

// Whether such a path lies in the home folder of this user.
bool isInHome(std::string_view path);

// Where at the end of a text a path into one of the folders, or into the user's home, may have begun that goes on in
// what follows. The text's size for none.
std::size_t unfinishedPath(std::string_view text, const Folders& folders);

// One of these stands in front of a path that doesn't begin the text.
inline constexpr std::string_view beforePaths = " \t\n\f\r\"'`(=[{,;|&>@:";

}  // namespace pelora
