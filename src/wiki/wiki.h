#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "base/queue.h"
#include "base/times.h"
#include "bridge/cloud.h"
#include "bridge/room.h"
#include "wiki/document_cache.h"
#include "wiki/document_edits.h"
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

  // After a pass that has failed the next one follows, at first after `pause`.
  Room room(Duration pause = 3s);

  // The documents that fit `query` best, of one space or of all (0). Quotes keep a phrase together, and a "*" at the
  // end tells that the last word may go on. Where a model server is warm, documents of a similar meaning are found,
  // too; who `isPatient` waits for it rather than get nothing. The snippet shows the place that matched. `note` tells
  // which mistyped words were taken for others.
  Result<std::vector<DocRow>> search(const Context& context, const std::string& query, int limit,
                                     std::int64_t spaceID = 0, bool isPatient = false, std::string* note = nullptr);

  // These write to the cloud first; the offline copy then takes the same values, so that it is right before the next
  // synchronisation. A text changes from what the cloud has at that moment. See editedText() for what is refused
  // or noted.
  Result<Written> create(const Context& context, const NewDocument& document);
  Result<Written> update(const Context& context, const DocumentEdit& edit, std::string* note = nullptr);

  // The document that create() has made of this one, for those who got no answer. Looks in the copy, at what was stored
  // after `change`; see lastChange().
  Result<std::optional<Written>> findCreated(const Context& context, const NewDocument& document, std::int64_t change);

  // A document as the service has it now, where that answers within two seconds. Else as it was last copied; its
  // `doubt` is the reason then.
  Result<Document> read(const Context& context, std::int64_t id);

  // Copies all that the service has, and what it has configured. Failures are only logged.
  void sync(const Context& context, Clock::time_point since = Clock::now());

  // Copies documents and spaces, unless a pass has begun after `since`. Whoever calls during a pass waits for the next.
  Passed pass(const Context& context, Clock::time_point since = Clock::now());
  Passes::Progress progress() const { return passes_.progress(); }
  std::optional<Error> lastFailure() const;  // why the last pass didn't copy all; none when it did

  // Why the copy isn't as the service has the wiki; empty while it is.
  std::string copyFault(const Context& context);

  // Whether a search finds all documents.
  Result<bool> isSearchable(const Context& context);

  // Whether the last pass copied everything. Not while one runs.
  bool isUpToDate() const;

  // Why something may be missing in what is read from the copy, as a sentence for people and agents; else empty. Has
  // the documents fetched again that were lost with a damaged database.
  Result<std::string> whatIsMissing(const Context& context);

  // Only the daemon does, which people ask, too; not the tool servers of agents.
  bool runsPasses() const;

  EmbeddingIndex& embeddings() { return embeddings_; }
  Bridge& bridge() { return bridge_; }

 private:
  Result<std::optional<Document>> fetchForReader(const Context& context, std::int64_t id, bool isCopied);
  std::string copyFaultOfDaemon(const Context& context, bool isComplete);

  Bridge& bridge_;
  const RulesetCheck checkRuleset_;
  EmbeddingIndex embeddings_;
  Passes passes_;
  Queue<bool> failed_{1};  // wakes the loop: a pass hasn't copied all
  const Clock::time_point made_ = Clock::now();
  std::atomic<Clock::time_point> silentUntil_{};  // the service is taken to be, by those who read
  KeptAnswer<bool> refilled_;                     // the search index. Last, as the next: they work on the others
  KeptAnswer<bool> renewed_;                      // the copy, by the daemon
};

}  // namespace pelora::wiki
