#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/account.h"
#include "bridge/database.h"
#include "wiki/embedding_server.h"

namespace pelora::wiki {

// A vector's direction in one byte for each dimension: a quarter of the room and of the time to read,
// for a ranking that is practically the same.
std::string packVector(const std::vector<float>& vector);

// How near the directions of two packed vectors are: 1 when equal, 0 when unrelated or of different
// models.
float similarity(std::string_view a, std::string_view b);

// The packed vectors of one model, in memory for as long as somebody searches: to read a hundred thousand takes
// far longer than to compare them. Any thread may call.
class VectorMemory {
 public:
  // The row_ids of the account's documents whose vectors are nearer to this one than chance brings any, the best
  // first. Only of a few documents all are.
  Result<std::vector<std::int64_t>> nearest(Database& database, const Context& context, const Account& account,
                                            const std::string& model, const std::string& vector, std::size_t most,
                                            std::int64_t spaceID);

  // Reads them ahead of the first search.
  Result<> load(Database& database, const Context& context, const std::string& model);

  // Gives each of the account's documents a vector of that model, unless it has one. The server is started only when
  // there is something to do.
  Result<> refresh(Database& database, const Context& context, const Account& account, EmbeddingServer& server,
                   const std::string& model);

  void dropUnused();  // after some minutes without a search

 private:
  void put(const std::string& model, std::int64_t row, std::string vector);
  struct Entry {
    std::int64_t row = 0;
    std::string vector;
  };

  std::recursive_mutex mutex_;
  std::string model_;           // empty: nothing is loaded
  ino_t file_ = 0;              // of the database from which it was; see Database::file()
  std::vector<Entry> entries_;  // by row
  Clock::time_point lastUse_;
};

}  // namespace pelora::wiki
