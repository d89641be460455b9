#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pelora::wiki {

struct NewDocument {
  std::string title, markdown;
  std::int64_t spaceID = 0;  // 0: none
  std::string original;      // the text whose layout it takes over
  std::string draft;         // of which it is made only once in these words; empty: makes another one each time
};

struct DocumentEdit {
  std::int64_t id = 0;
  std::optional<std::string> title, markdown;  // none: as it was
  std::string replaced;                        // the part that `markdown` replaces, whatever else has changed
  bool isEverywhere = false;                   // where that part stands more than once
  std::string version;                         // where nothing is named: of the whole text, which it replaces
  bool isShorter = false;                      // much of that is to go
};

// A document that the service has taken, and the version of its text where that was written.
struct Written {
  std::int64_t id = 0;
  std::string version;
};

// Stands where a text was cut for a model that can't take more of it.
inline constexpr std::string_view cutMark = "[… more would be too long for this model]";

// Identifies a text of a document, in any process and at any time. Texts that read alike in Markdown have the same.
// Never looks like a number, which a model might pass on as one.
std::string versionOf(std::string_view markdown);

}  // namespace pelora::wiki
