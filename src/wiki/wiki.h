#pragma once

#include <string>
#include <vector>

#include "bridge/room.h"
#include "wiki/document_cache.h"
#include "wiki/embedding_index.h"
#include "wiki/sync.h"

namespace pelora::wiki {

// The offline wiki: its search, and the loop that keeps it and the small configuration records beside it
// up with the cloud. Any thread may call.
class Wiki {
 public:
  // Without a server for embeddings only the text of documents is searched.
  Wiki(Bridge& bridge, RulesetCheck checkRuleset, EmbeddingServer* embeddings = nullptr)
      : bridge_(bridge), checkRuleset_(std::move(checkRuleset)), embeddings_(bridge, embeddings) {}

  Room room();

  // The documents that fit `query` best, of one space or of all (0): those with all its words, else those
  // with any. Quotes keep a phrase together, and a "*" at the end tells that the last word may go on. Where a
  // model server is warm, documents of a similar meaning are found too. The snippet shows the place that
  // matched.
  Result<std::vector<DocRow>> search(const Context& context, const std::string& query, int limit,
                                     std::int64_t spaceID = 0);

  // Takes over all that the service has.
  void sync(const Context& context);

  EmbeddingIndex& embeddings() { return embeddings_; }
  Bridge& bridge() { return bridge_; }

 private:
  Bridge& bridge_;
  const RulesetCheck checkRuleset_;
  EmbeddingIndex embeddings_;
};

}  // namespace pelora::wiki
