#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "base/kept_answer.h"
#include "base/queue.h"
#include "bridge/account.h"
#include "bridge/bridge.h"
#include "http/message.h"
#include "wiki/embedding_server.h"
#include "wiki/vector_memory.h"

namespace pelora::wiki {

// What documents shall be like.
struct Likeness {
  std::string text;
  std::uint64_t most = 0;  // documents
  std::int64_t spaceID = 0;
  bool isAwaited = false;  // by somebody who has nothing else

  void members(auto&& json) {
    json("text", text);
    json("most", most);
    json("spaceId", spaceID);
    json("isAwaited", isAwaited);
  }
};

// Finds documents by their meaning: a vector for each, made on this machine by the embedding model that
// the configuration names. Only the daemon has a server for it, which other processes ask, or each would load a model
// of its own.
class EmbeddingIndex {
 public:
  EmbeddingIndex(Bridge& bridge, EmbeddingServer* server);

  // Makes the vectors that are missing, in the background. Passes run one after the other, and one that waits serves
  // all who ask meanwhile.
  void refresh();

  bool isRefreshing() const { return isEmbedding_; }  // a first pass may take hours

  // The row_ids of the account's documents that are nearest in their meaning, the best first. Only who awaits them gets
  // any while a pass keeps the model busy, and while it isn't loaded, which begins then.
  std::vector<std::int64_t> similar(const Context& context, const Account& account, const Likeness& wanted);

  // Answers /wiki/similar, for other processes: the same.
  void handleSimilar(http::Request& request, http::ResponseWriter& reply);

  // Answers /local-models/embedding: which model it is.
  void tellModel(http::Request& request, http::ResponseWriter& reply);
  void chooseModel(http::Request& request, http::ResponseWriter& reply);

 private:
  Result<std::string> modelInUse();
  Result<> makeVectors(const Context& context);
  Result<bool> warmUp(const Context& context);

  Bridge& bridge_;
  EmbeddingServer* const server_;
  VectorMemory vectors_;
  TaskLock passes_;
  std::atomic<bool> isPassWaiting_ = false;  // for its turn
  std::atomic<bool> isEmbedding_ = false;
  KeptAnswer<bool> warm_;  // last: it works on the others
};

}  // namespace pelora::wiki
