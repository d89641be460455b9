#include "wiki/vector_memory.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/json.h"
#include "base/text.h"

namespace pelora::wiki {

namespace {

constexpr auto longestRest = 5min;
constexpr int mostRefusals = 20;  // in a row; then the server counts as broken

// Those of them that are the account's, current, and still have a vector, in this order: a new document may have the
// row of one that was removed.
Result<std::vector<std::int64_t>> visibleOf(const std::vector<std::int64_t>& rows, Database& database,
                                            const Context& context, const Account& account, const std::string& model,
                                            std::size_t most, std::int64_t spaceID) {
  const Query query = {R"(SELECT documents.row_id FROM json_each(?1) CROSS JOIN documents ON documents.row_id = value
                          JOIN document_embeddings e ON e.row_id = value AND e.model = ?2
                          WHERE service = ?3 AND tenant_id = ?4 AND user_id = ?5 AND archived = 0
                            AND (?6 = 0 OR space_id = ?6)
                          ORDER BY key LIMIT ?7)",
                       {json::encode(rows), model, account.service, account.tenantID, account.userID, spaceID, most}};
  std::vector<std::int64_t> visible;
  TRY(database.read(context, query, into(visible, numberOf(0))));
  return visible;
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

// The last changed ones first: they are asked for most.
Result<std::vector<std::int64_t>> documentsWithout(Database& database, const Context& context, const Account& account,
                                                   const std::string& edition) {
  const Query query = {R"(SELECT d.row_id FROM documents d
                          LEFT JOIN document_embeddings e ON e.row_id = d.row_id AND e.model = ?
                          WHERE d.service = ? AND d.tenant_id = ? AND d.user_id = ? AND d.archived = 0
                            AND e.row_id IS NULL
                          ORDER BY d.updated_at DESC)",
                       {edition, account.service, account.tenantID, account.userID}};
  std::vector<std::int64_t> rows;
  TRY(database.read(context, query, into(rows, numberOf(0))));
  return rows;
}

// False when the document has changed or gone while its vector was made.
Result<bool> storeVector(Database& database, const Context& context, std::int64_t row, const std::string& text,
                         const std::string& edition, const std::string& vector) {
  const Query store = {R"(INSERT INTO document_embeddings (row_id, model, vector)
                          SELECT row_id, ?, ? FROM documents WHERE row_id = ? AND embedded_text = ?
                          ON CONFLICT DO UPDATE SET model = excluded.model, vector = excluded.vector)",
                       {edition, SQLBytes{vector}, row, text}};
  return TRY(database.run(context, store)) > 0;
}

// A packed vector is 1 / length of its bytes as a vector, then the bytes.
constexpr std::size_t headBytes = sizeof(float);

std::int32_t dotProduct(std::string_view a, std::string_view b) {
  constexpr std::size_t block = 16;  // a fixed number lets the compiler use wide registers
  std::int32_t sum = 0;
  std::size_t at = 0;
  auto product = [&](std::size_t i) { return std::int32_t(std::int8_t(a[i])) * std::int8_t(b[i]); };
  for (; at + block <= a.size(); at += block) {
    for (std::size_t i = 0; i < block; ++i) sum += product(at + i);
  }
  for (; at < a.size(); ++at) sum += product(at);
  return sum;
}

float headOf(std::string_view packed) {
  float head;
  std::memcpy(&head, packed.data(), headBytes);
  return head;
}

}  // namespace

std::string packVector(const std::vector<float>& vector) {
  float largest = 0;
  for (float value : vector) largest = std::max(largest, std::abs(value));
  std::string packed(headBytes, 0);
  for (float value : vector) packed += char(std::int8_t(std::lround(largest > 0 ? value / largest * 127 : 0)));
  auto bytes = std::string_view(packed).substr(headBytes);
  float head = largest > 0 ? 1 / std::sqrt(float(dotProduct(bytes, bytes))) : 0;
  std::memcpy(packed.data(), &head, headBytes);
  return packed;
}

float similarity(std::string_view a, std::string_view b) {
  if (a.size() != b.size() || a.size() < headBytes) return 0;
  return float(dotProduct(a.substr(headBytes), b.substr(headBytes))) * headOf(a) * headOf(b);
}

// All vectors are compared: an index would cost more than it saves for a hundred thousand.
Result<std::vector<std::int64_t>> VectorMemory::nearest(Database& database, const Context& context,
                                                        const Account& account, const std::string& model,
                                                        const std::string& vector, std::size_t most,
                                                        std::int64_t spaceID) {
  std::vector<std::pair<float, std::int64_t>> found;
  {
    std::lock_guard lock(mutex_);
    TRY(load(database, context, model));
    for (const auto& [row, known] : entries_) found.emplace_back(similarity(vector, known), row);
  }
  leaveOutChance(found);
  std::sort(found.begin(), found.end(), std::greater<>());
  std::vector<std::int64_t> rows;
  for (const auto& each : found) rows.push_back(each.second);
  return visibleOf(rows, database, context, account, model, most, spaceID);
}

Result<> VectorMemory::load(Database& database, const Context& context, const std::string& model) {
  std::lock_guard lock(mutex_);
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

Result<> VectorMemory::refresh(Database& database, const Context& context, const Account& account,
                               EmbeddingServer& server, const std::string& model) {
  std::optional<EmbeddingServer::Address> address;
  int refusals = 0;
  auto edition = server.editionOf(model);
  for (auto row : TRY(documentsWithout(database, context, account, edition))) {
    std::optional<std::string> text;
    TRY(database.read(context, {"SELECT embedded_text FROM documents WHERE row_id = ?", {row}}, into(text, textOf(0))));
    if (!text || text::isBlank(*text)) continue;
    if (!address) address = TRY(server.ensureRunning(context, model));
    auto vector = embed(context, *address, model, *text);
    if (vector) {
      refusals = 0;
      auto packed = packVector(*vector);
      if (TRY(storeVector(database, context, row, *text, edition, packed))) put(edition, row, std::move(packed));
    } else if (!vector.error().is(noVector) || ++refusals == mostRefusals) {
      return fail(vector.error());
    }
  }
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
}

}  // namespace pelora::wiki
