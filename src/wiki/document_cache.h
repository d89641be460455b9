#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/times.h"
#include "bridge/account.h"
#include "bridge/bridge.h"

// What the offline copy of the wiki holds for one user. Other accounts that used this machine have rows in the same
// tables; nothing here sees them.
namespace pelora::wiki {

// Whose copy is read: the signed-in user's; an error when nobody is. The tools of an agent go on with that of the
// account that it works for while another workspace is open.
Result<Account> readerOf(const Bridge& bridge);

// A document in a list.
struct DocRow {
  std::int64_t id = 0;
  std::string title, snippet;
  std::optional<std::int64_t> spaceID;
  std::string updated;

  void members(auto&& json) {
    json("id", id);
    json("title", title);
    json("snippet", snippet, json::OmitEmpty);
    json("space_id", spaceID, json::OmitEmpty);
    json("updated", updated);
  }
};

// A document as the cloud has it. Times are RFC 3339.
struct Document {
  std::int64_t id = 0;
  std::string title;
  std::string body;  // as the editor stores it
  std::string summary;
  std::optional<std::int64_t> spaceID, createdBy;
  bool archived = false;
  std::string createdAt, updatedAt;
  std::string bodyText = {};  // what a reader sees of the body. Made of that when it is stored, for the search
  std::string doubt = {};     // why the service may have another text by now; see Wiki::read()
};

struct Space {
  std::int64_t id = 0;
  std::string name, slug;

  void members(auto&& json) {
    json("id", id);
    json("name", name);
    json("slug", slug);
  }
};

struct DocumentFilter {
  bool createdByMe = false;
  std::int64_t spaceID = 0;  // 0: all
  // The first moment that counts and the first that doesn't any more: a day of this machine's
  // calendar ("2026-03-04") or a time with its zone. Empty: no bound.
  std::string createdAfter, createdBefore;
};

struct DocumentList {
  std::int64_t total = 0;  // all that match, however few are listed
  std::vector<DocRow> documents;

  void members(auto&& json) {
    json("total", total);
    json("documents", documents);
  }
};

inline constexpr int usualLimit = 10;  // where a limit is 0 or less

// The state of an account's copy.
struct Copy {
  bool isComplete = false;  // all have arrived; until then the functions below know only a part
  std::string leftOut;      // the documents that couldn't be read, and why: "document 5: …"
  Time missingSince;        // from then on the service has lacked many documents, which are kept for now

  bool operator==(const Copy&) const = default;
};

// None when nobody has begun to fetch them, which is so again once a damaged database has been replaced.
Result<std::optional<Copy>> copyOf(Database& database, const Context& context, const Account& account);

// What isn't archived, the last change first.
Result<std::vector<DocRow>> listRecent(Bridge& bridge, const Context& context, int limit, std::int64_t spaceID = 0);

// What isn't archived and passes the filter, the newest first.
Result<DocumentList> listDocuments(Bridge& bridge, const Context& context, const DocumentFilter& filter, int limit);

Result<std::vector<Space>> listSpaces(Bridge& bridge, const Context& context);  // by name

Result<Document> readDoc(Bridge& bridge, const Context& context, std::int64_t id);

// For an operation that does more than this one read.
Result<Document> readDoc(Database& database, const Context& context, const Account& account, std::int64_t id);

}  // namespace pelora::wiki
