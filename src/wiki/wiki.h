#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/times.h"
#include "bridge/cloud.h"
#include "bridge/room.h"
#include "wiki/document_cache.h"
#include "wiki/document_writes.h"
#include "wiki/embedding_index.h"
#include "wiki/passes.h"
#include "wiki/sync.h"

namespace pelora::wiki {

// The offline wiki: its search, and the loop that keeps it and the small configuration records beside it
// up with the cloud. Any thread may call.
class Wiki {
 public:
  // Without a server for embeddings only the text of documents is searched.
  Wiki(Bridge& bridge, RulesetCheck checkRuleset, EmbeddingServer* embeddings = nullptr);

  Room room();

  // The documents that fit `query` best, of one space or of all (0): those with all its words, else those
  // with any. Quotes keep a phrase together, and a "*" at the end tells that the last word may go on. Where a
  // model server is warm, documents of a similar meaning are found too. The snippet shows the place that
  // matched.
  Result<std::vector<DocRow>> search(const Context& context, const std::string& query, int limit,
                                     std::int64_t spaceID = 0);

  // These write to the cloud first; the offline copy then takes the same values, so that reading one back is
  // right before the next synchronisation. A new text is refused when the one in the cloud isn't of the version
  // that it is to replace, or has something that would get lost.
  Result<Written> create(const Context& context, const NewDocument& document);
  Result<Written> update(const Context& context, const DocumentEdit& edit);

  // What create() has made of `document` after that change, as far as the copy knows; for those who have heard no
  // answer. See lastChange().
  Result<std::optional<Written>> findCreated(const Context& context, const NewDocument& document, std::int64_t change);

  // A document as the copy has it. One that hasn't arrived yet comes from the service.
  Result<FullDoc> read(const Context& context, std::int64_t id);

  // Takes over all that the service has, and what it has configured. Failures are only logged.
  void sync(const Context& context, Clock::time_point since = Clock::now());

  // Takes over the documents and spaces, unless that has been done since then. Whoever comes while it is under
  // way waits, and gets one more.
  Passed pass(const Context& context, Clock::time_point since = Clock::now());
  Passes::Progress progress() const { return passes_.progress(); }
  std::optional<Error> lastFailure() const;  // why the last pass didn't take over all; none when it did

  // Why the copy isn't as the service has the wiki; empty while all is well.
  std::string ailment(const Context& context);

  // Whether a search finds all documents.
  Result<bool> isSearchable(const Context& context);

  // Whether the last pass took over everything. Not while one runs.
  bool isUpToDate() const;

  // What to tell whoever reads, lists or counts documents while some haven't arrived on this computer, or later changes
  // don't; else empty. Those that were lost with a damaged database are fetched again.
  Result<std::string> whatIsMissing(const Context& context);

  EmbeddingIndex& embeddings() { return embeddings_; }
  Bridge& bridge() { return bridge_; }

 private:
  Result<std::string> textToReplace(const Context& context, const CloudSession& session, const DocumentEdit& edit);
  void fetchAgain(const Context& context);
  bool copiesItself() const;
  std::string ailmentOfDaemon(const Context& context, bool isComplete);
  void keepCopy(const Result<>& stored);

  Bridge& bridge_;
  const RulesetCheck checkRuleset_;
  EmbeddingIndex embeddings_;
  Passes passes_;
  const Clock::time_point made_ = Clock::now();
  KeptAnswer<bool> refilled_;  // the search index. Last: it works on the others
};

}  // namespace pelora::wiki
