#include "wiki/vector_memory.h"

#include <algorithm>
#include <cmath>

#include "base/json.h"
#include "wiki/document_writer.h"
#include "wiki/packed_vector.h"

namespace pelora::wiki {

namespace {

constexpr auto longestRest = 5min;

// A new document may have the row of one that was removed, and no vector yet.
Result<std::vector<std::int64_t>> stillStored(Database& database, const Context& context, const std::string& model,
                                              const std::vector<std::int64_t>& rows) {
  const Query query = {R"(SELECT row_id FROM json_each(?) CROSS JOIN document_embeddings ON row_id = value
                          WHERE model = ? ORDER BY key)",
                       {json::encode(rows), model}};
  std::vector<std::int64_t> stored;
  TRY(database.read(context, query, into(stored, numberOf(0))));
  return stored;
}

// Something is always nearest, also to a word without a meaning. What has to do with the query lies further above the
// others than chance would bring one of so many; most documents of a wiki haven't, so they show how far that is.
void leaveOutChance(std::vector<std::pair<float, std::int64_t>>& found) {
  constexpr std::size_t tooFew = 10;  // to tell
  if (found.size() < tooFew) return;
  auto middle = found.begin() + std::ptrdiff_t(found.size() / 2),
       low = found.begin() + std::ptrdiff_t(found.size() / 6);
  std::nth_element(found.begin(), middle, found.end());
  std::nth_element(found.begin(), low, middle);
  auto deviation = middle->first - low->first;
  auto least = middle->first + deviation * std::sqrt(2 * std::log(float(found.size())));
  std::erase_if(found, [least](const auto& each) { return each.first <= least; });
}

}  // namespace

// All vectors are compared: an index would cost more than it saves for a hundred thousand.
Result<std::vector<std::int64_t>> VectorMemory::nearest(Database& database, const Context& context,
                                                        const Account& account, const std::string& model,
                                                        const std::string& vector, std::size_t most,
                                                        std::int64_t spaceID) {
  std::vector<std::pair<float, std::int64_t>> found;
  {
    std::lock_guard lock(mutex_);
    TRY(load(lock, database, context, model));
    TRY(findVisible(lock, database, context, account, spaceID));
    auto next = entries_.begin();
    for (auto row : visible_) {
      while (next != entries_.end() && next->row < row) ++next;
      if (next == entries_.end()) break;
      if (next->row == row) found.emplace_back(similarity(vector, next->vector), row);
    }
  }
  leaveOutChance(found);
  auto end = found.begin() + std::ptrdiff_t(std::min(most, found.size()));
  std::partial_sort(found.begin(), end, found.end(), std::greater<>());
  std::vector<std::int64_t> rows;
  std::transform(found.begin(), end, std::back_inserter(rows), [](auto& each) { return each.second; });
  return stillStored(database, context, model, rows);
}

Result<> VectorMemory::load(Database& database, const Context& context, const std::string& model) {
  std::lock_guard lock(mutex_);
  return load(lock, database, context, model);
}

Result<> VectorMemory::load(const std::lock_guard<std::mutex>&, Database& database, const Context& context,
                            const std::string& model) {
  lastUse_ = Clock::now();
  if (model_ == model && file_ == database.file()) return {};
  model_.clear();
  file_ = database.file();
  entries_.clear();
  const Query vectors = {"SELECT row_id, vector FROM document_embeddings WHERE model = ? ORDER BY row_id", {model}};
  TRY(database.read(context, vectors, into(entries_, [](const Row& row) {
                      return Entry{row.number(0), row.text(1)};
                    })));
  model_ = model;
  return {};
}

Result<> VectorMemory::findVisible(const std::lock_guard<std::mutex>&, Database& database, const Context& context,
                                   const Account& account, std::int64_t spaceID) {
  auto change = TRY(lastChange(database, context));
  Scope scope{account, spaceID, change};
  if (scope_ == scope) return {};
  scope_ = {};
  visible_.clear();
  const Query query = {R"(SELECT row_id FROM documents
                          WHERE service = ?1 AND tenant_id = ?2 AND user_id = ?3 AND archived = 0
                            AND (?4 = 0 OR space_id = ?4))",
                       {account.service, account.tenantID, account.userID, spaceID}};
  TRY(database.read(context, query, into(visible_, numberOf(0))));
  std::sort(visible_.begin(), visible_.end());
  scope_ = std::move(scope);
  return {};
}

void VectorMemory::put(const std::string& model, std::int64_t row, std::string vector) {
  std::lock_guard lock(mutex_);
  if (model_ != model) return;
  auto isBefore = [](const Entry& entry, std::int64_t row) { return entry.row < row; };
  auto place = std::lower_bound(entries_.begin(), entries_.end(), row, isBefore);
  if (place == entries_.end() || place->row != row) place = entries_.insert(place, Entry{row, {}});
  place->vector = std::move(vector);
}

void VectorMemory::dropUnused() {
  std::lock_guard lock(mutex_);
  if (Clock::now() < lastUse_ + longestRest) return;
  model_.clear();
  entries_ = {};
  scope_ = {};
  visible_ = {};
}

}  // namespace pelora::wiki
