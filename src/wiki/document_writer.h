#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "wiki/document_cache.h"

namespace pelora::wiki {

// Reads a document of the service's. Fails without an ID or a text, as that would replace a good copy.
Result<Document> readDocument(std::string_view text);

// The ID of a document of the service's, also when the rest can't be read or is cut off; 0 when there is none.
std::int64_t idOf(std::string_view text);

// Takes over an account's documents one by one as they arrive, any number of them.
//   auto writer = TRY(DocumentWriter::begin(database, context, account));
//   for (…) TRY(writer.put(std::move(document)));
//   TRY(writer.finish());  // only when all have arrived
// They are stored up to a thousand at a time, and every second: what is there can be read at once, memory
// stays small, and others who write wait for a fraction of a second only, also while the next documents
// are slow to arrive. One that is as it was costs a look. What anybody else has stored or removed since
// begin() is newer than the cloud's list and stays, so begin before you ask for the list. Fails with errors::damaged
// when a damaged database has been replaced since: what had been stored is lost then.
class DocumentWriter {
 public:
  static Result<DocumentWriter> begin(Database& database, const Context& context, const Account& account);

  Result<> put(Document document);

  // For a document that can't be read: its copy stays, and `reason` says why it isn't newer.
  void leaveOut(std::int64_t id, const Error& reason);

  // Stores what has been put so far and removes nothing.
  Result<> store();

  // Stores the rest and, with it, removes the account's documents that weren't put again; many at once only when
  // that was so an hour ago. Its copy is complete then, and the same as the list with this tag unless anybody has
  // changed something meanwhile.
  Result<> finish(std::string tag = {});

  // At the beginning: the tag of the list that the copy was the same as, or empty; and how many documents it had.
  const std::string& tag() const { return tag_; }
  std::int64_t count() const { return std::int64_t(before_.size()); }

 private:
  DocumentWriter(Database& database, const Context& context, const Account& account)
      : database_(&database), context_(context), account_(account), file_(database.file()) {}
  bool wasThere(std::int64_t id) const;
  Result<bool> isStored(const Document& document) const;
  Result<bool> isOutdated(Database::Transaction& transaction, std::int64_t id) const;
  Result<> write(const std::vector<std::int64_t>& removed);
  Result<> transact(const std::function<Result<>(Database::Transaction& transaction)>& work);

  Database* database_;
  Context context_;
  Account account_;
  ino_t file_;                              // see Database::file()
  std::vector<std::int64_t> before_, put_;  // numbers of documents
  std::int64_t lastChange_ = 0;             // that was made before begin()
  std::int64_t ownChanges_ = 0;             // since then
  std::string tag_;
  std::string leftOut_;  // the first one and why
  std::size_t othersLeft_ = 0;
  std::vector<Document> waiting_;
  std::size_t waitingBytes_ = 0;
  Clock::time_point stored_ = Clock::now();
};

// The number of the last change to any document, whoever on this machine has made it. Only grows.
Result<std::int64_t> lastChange(Database& database, const Context& context);

// Takes over one document, which is newer than all that has been asked for before.
Result<> storeDocument(Database& database, const Context& context, const Account& account, Document document);

// Replaces the account's spaces, but for those with the ids in `kept`.
Result<> storeSpaces(Database& database, const Context& context, const Account& account,
                     const std::vector<Space>& spaces, const std::vector<std::int64_t>& kept = {});

}  // namespace pelora::wiki
