#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "base/files.h"
#include "base/json.h"

// A record that has a file of its own, as JSON that people and other processes may edit at any time. So
// a change is made in the file as it is at that moment, under a lock, and touches only the members that
// differ: all else stays as it was written, members that the record doesn't know included.
namespace pelora::record_file {

Result<std::string> read(const fs::path& file);  // empty when there is no file

// Held while a file is read, changed and saved. Gives up after 5 s.
Result<Descriptor> lock(const fs::path& file);

// The text of an object with one member changed, added, or taken out where `value` is empty.
std::string withMember(std::string_view text, std::string_view name, std::string_view value);

// A new record when the text is blank. The error tells where the text is broken, not what it says.
template <class Record>
Result<Record> decode(const fs::path& file, std::string_view text) {
  if (text::isBlank(text)) return Record{};
  return TRY_IN(file.string(), json::decode<Record>(text));
}

// The members as they are written; empty where they are left out.
template <class Record>
std::vector<std::pair<std::string_view, std::string>> membersOf(const Record& record) {
  std::vector<std::pair<std::string_view, std::string>> members;
  // members() serves reading too and so takes a changeable record.
  const_cast<Record&>(record).members(
      [&](std::string_view name, const auto& value, json::Presence presence = json::Always) {
        bool left = presence == json::OmitEmpty && json::isEmpty(value);
        members.emplace_back(name, left ? std::string() : json::encode(value, "  "));
      });
  return members;
}

// `text` with what differs between two states of its record.
template <class Record>
std::string withChanges(std::string text, const Record& before, const Record& after) {
  auto old = membersOf(before), now = membersOf(after);
  for (std::size_t i = 0; i < now.size(); ++i) {
    if (now[i].second != old[i].second) text = withMember(text, now[i].first, now[i].second);
  }
  return text;
}

// Returns the record as the file has it then.
template <class Record>
Result<Record> update(const fs::path& file, const std::function<void(Record&)>& change) {
  auto held = TRY(lock(file));
  auto text = TRY(read(file));
  auto before = TRY(decode<Record>(file, text));
  auto after = before;
  change(after);
  auto changed = withChanges(text, before, after);
  if (changed != text) TRY(files::replace(file, changed));
  return after;
}

}  // namespace pelora::record_file
