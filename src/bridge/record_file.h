#pragma once

#include "base/files.h"
#include "base/json.h"

// A record that has a file of its own, as JSON that people may edit.
namespace pelora {

template <class Record>
Result<> saveRecord(const fs::path& file, const Record& record) {
  TRY(files::makeFolders(file.parent_path()));
  return files::replace(file, json::encode(record, 2) + "\n");
}

// A new record when there is no file yet. The error tells where the file is broken, not what it says.
template <class Record>
Result<Record> readRecord(const fs::path& file) {
  auto text = files::read(file);
  if (!text && text.error().is(errors::notFound)) return Record{};
  if (!text) return fail(text.error());
  if (text::isBlank(*text)) return Record{};
  return TRY_IN(file.string(), json::decode<Record>(*text));
}

// Reads the record and lets `complete` add what every record must have; it tells whether it did. An
// addition is saved at once. Processes that start together agree on one.
template <class Record, class Complete>
Result<Record> loadRecord(const fs::path& file, Complete complete) {
  auto record = TRY(readRecord<Record>(file));
  if (!complete(record)) return record;
  TRY(files::makeFolders(file.parent_path()));
  auto lock = TRY(files::lock(file));      // makes an empty one when there is none
  record = TRY(readRecord<Record>(file));  // another process may have been first, and put a new file here
  if (complete(record)) TRY(saveRecord(file, record));
  return record;
}

}  // namespace pelora
