#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "base/kept_answer.h"
#include "bridge/account.h"
#include "bridge/bridge.h"
#include "http/message.h"
#include "wiki/embedding_server.h"
#include "wiki/vector_memory.h"

namespace pelora::wiki {

// Finds documents by their meaning: a vector for each, made on this machine by the embedding model that
// the configuration names. Only the daemon has a server for it: other processes search by text only, or
// each would load a model of its own.
class EmbeddingIndex {
 public:
  EmbeddingIndex(Bridge& bridge, EmbeddingServer* server);

  // Brings the vectors up to date in the background. During a pass it asks for one more.
  void refresh();

  // Whether it is at that. It may take hours.
  bool isRefreshing() const { return isEmbedding_; }

  // The row_ids of the account's documents that are nearest to `text` in their meaning, the best first.
  // None while no model is warm, and one is then started for the next time; nor while it makes the vectors of
  // documents.
  std::vector<std::int64_t> similar(const Context& context, const Account& account, const std::string& text,
                                    std::size_t most, std::int64_t spaceID);

  // Answers /local-models/embedding: which model it is.
  void handleModel(http::Request& request, http::ResponseWriter& reply);

 private:
  Result<std::string> modelInUse();
  bool canBeChosen(const std::string& model);
  Result<> refreshOnce(const Context& context);
  void refreshUntilDone(const Context& context);
  Result<bool> warmUp(const Context& context);
  Result<std::string> vectorOf(const Context& context, const std::string& model, const std::string& text);

  Bridge& bridge_;
  EmbeddingServer* const server_;
  VectorMemory vectors_;

  std::mutex mutex_;
  bool refreshing_ = false, onceMore_ = false;
  std::atomic<bool> isEmbedding_ = false;
  KeptAnswer<bool> warm_;  // last: it works on the others
};

}  // namespace pelora::wiki
