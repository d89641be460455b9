#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

// The short forms in which the tables of this room are written. Line breaks and blanks may stand
// wherever one part ends.
namespace pelora::data_model {

// "note.list, user.{view, update}" is note.list, user.view and user.update.
std::vector<std::string> listOf(std::string_view notation);

// "Name `Deal Name` string sf, ID number" is two entries: a name, up to three words, and a text that may
// hold anything but its own quotes. They point into the notation. Throws for a fourth word, before which a
// comma must be missing.
struct Entry {
  std::string_view name, text;
  std::array<std::string_view, 3> words;
};
std::vector<Entry> entriesOf(std::string_view notation);

}  // namespace pelora::data_model
