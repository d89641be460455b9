#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "wiki/document_cache.h"

namespace pelora::wiki {

// A document as the cloud has it. Times are RFC 3339.
struct Document {
  std::int64_t id = 0;
  std::string title;
  std::string body;  // as the editor stores it; the plain text for the search is made from it
  std::string summary;
  std::optional<std::int64_t> spaceID, createdBy;
  bool archived = false;
  std::string createdAt, updatedAt;
};

// Takes over an account's documents one by one as they arrive, any number of them.
//   auto writer = TRY(DocumentWriter::begin(database, context, account));
//   for (…) TRY(writer.put(std::move(document)));
//   TRY(writer.finish());  // only when the cloud has told all of them
// They are stored up to a thousand at a time: what is there can be searched at once, memory stays small,
// and others who write wait for a fraction of a second only, also while the next documents are slow
// to arrive. One that is as it was costs a look.
class DocumentWriter {
 public:
  static Result<DocumentWriter> begin(Database& database, const Context& context, Account account);

  Result<> put(Document document);

  // Stores what has been put so far and removes nothing.
  Result<> store();

  // Stores the rest and, with it, removes what the account had at the beginning and nobody put.
  Result<> finish();

 private:
  struct Waiting {
    Document document;
    std::string bodyText;
  };

  DocumentWriter(Database& database, const Context& context, Account account)
      : database_(&database), context_(context), account_(account) {}
  Result<bool> isStored(const Document& document) const;
  Result<> write(const std::vector<std::int64_t>& removed);

  Database* database_;
  Context context_;
  Account account_;
  std::vector<std::int64_t> before_, put_;  // numbers of documents
  std::vector<Waiting> waiting_;
  std::size_t waitingBytes_ = 0;
};

// Puts an account's spaces in the place of those that were there.
Result<> storeSpaces(Database& database, const Context& context, Account account, const std::vector<Space>& spaces);

}  // namespace pelora::wiki
