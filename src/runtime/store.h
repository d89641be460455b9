#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "bridge/account.h"
#include "bridge/bridge.h"
#include "runtime/protocol/adapter.h"

// AI conversations as this machine keeps them: sessions, made of segments (one for each provider that took part),
// with the turns and events in them.
namespace pelora::runtime {

struct Place;
struct NewEvent;

Database::Schema schema();

// With which the agents' own names for their sessions are sealed.
Result<std::string> loadOrCreateKey(const Config& config);

// Why the store refuses something. An unknown session, segment or turn is errors::notFound, and so is
// another user's.
inline constexpr ErrorKind badRequest{"bad request"};
inline constexpr ErrorKind providerNotReady{"provider not ready"};
inline constexpr ErrorKind otherProvider{"other provider"};  // the conversation's active segment is another one's
inline constexpr ErrorKind stillWorking{"still working"};    // a turn runs in the segment

inline Failure namesNoConversation() { return fail(badRequest, "logicalConversationId is required"); }
inline Failure isWithOtherProvider() { return fail(otherProvider, "the conversation is with another provider"); }
inline Failure isStillWorking() { return fail(stillWorking, "the conversation is still working on a request"); }
// With the reason that the instance gives.
Failure notReady(const ProviderInstance& instance,
                 std::string_view text = "AI runtime provider is not ready on this desktop");

struct AdmissionRequest {
  std::string clientRequestID;
  std::string transitionClientRequestID;  // allows to leave the active segment for another provider
  std::string logicalConversationID, feature, surface, providerInstanceID, model, permissionPosture, toolProfile,
      dataPolicy, resourceType, resourceRef;

  void members(auto&& json) {
    json("clientRequestId", clientRequestID);
    json("transitionClientRequestId", transitionClientRequestID);
    json("logicalConversationId", logicalConversationID);
    json("feature", feature);
    json("surface", surface);
    json("providerInstanceId", providerInstanceID);
    json("model", model);
    json("permissionPosture", permissionPosture);
    json("toolProfile", toolProfile);
    json("dataPolicy", dataPolicy);
    json("resourceType", resourceType);
    json("resourceRef", resourceRef);
  }
};

// Where the turns of a conversation are kept. Whoever knows the ids may put one together.
struct Admission {
  Account account;
  std::string sessionID, segmentID, logicalConversationID;
};

struct Segment {
  std::string id, providerInstanceID, model, permissionPosture, toolProfile;
  Time createdAt, closedAt;

  void members(auto&& json) {
    json("id", id);
    json("providerInstanceId", providerInstanceID);
    json("model", model);
    json("permissionPosture", permissionPosture);
    json("toolProfile", toolProfile);
    json("createdAt", createdAt);
    json("closedAt", closedAt, json::OmitEmpty);
  }
};

struct Session {
  std::string id, logicalConversationID, feature, surface, dataPolicy, resourceType, resourceRef;
  std::uint64_t lastSequence = 0, syncedSequence = 0;  // of its events; up to the second the service has them
  Time createdAt, updatedAt;
  std::vector<Segment> segments;  // in order, at least one; no member of the JSON

  const Segment& active() const { return segments.back(); }

  void members(auto&& json) {
    json("id", id);
    json("logicalConversationId", logicalConversationID);
    json("feature", feature);
    json("surface", surface);
    json("dataPolicy", dataPolicy);
    json("resourceType", resourceType);
    json("resourceRef", resourceRef);
    json("lastSequence", lastSequence);
    json("createdAt", createdAt);
    json("updatedAt", updatedAt);
  }
};

// For completeTurn(): it has failed as the model refuses what it was given.
inline const std::string refusedStatus = "refused";

struct Turn {
  std::string requestID, segmentID;
  std::string status;               // "running", or how it ended
  bool refused = false;             // see refusedStatus
  bool effectStarted = false;       // an adapter may have seen it, and its session still knows
  bool stopped = false;             // the user wants no more of it
  std::uint64_t firstSequence = 0;  // of what follows the user's input
  std::uint64_t lastSequence = 0;   // once it has ended
  int recoveries = 0;
  Time startedAt;

  bool running() const { return status == "running"; }
};

// One that an earlier bridge left running when it ended.
struct AbandonedTurn {
  Admission at;
  Turn turn;
  std::optional<ExecutionRequest> request;  // none as long as it isn't bound
  bool audit = false;                       // its caller carried it out, and nobody else can go on with it
};

// An approval or a question of a turn that waits for the user.
struct PendingRequest {
  std::string requestID, segmentID;
  std::string kind;     // "approval" or "question"
  std::string subject;  // the action, or the prompt
  bool supportsSession = false;
  std::uint64_t sequence = 0;  // of the event that asked

  void members(auto&& json) {
    json("requestId", requestID);
    json("segmentId", segmentID);
    json("kind", kind);
    json("subject", subject);
    json("supportsSession", supportsSession);
    json("sequence", sequence);
  }
};

// Any thread may call. Writes take no context: they hold whatever happens to the caller, and have reached the disk
// when they return.
class Store {
 public:
  Store(Bridge& bridge, std::string key) : bridge_(bridge), key_(std::move(key)) {}

  // Finds or makes the session of the conversation, with its active segment. Call it before every turn: model, posture,
  // tool profile and resource are the request's from then on. Fails with otherProvider when the active segment is
  // another instance's and the request names no transition; findSession() has that segment.
  Result<Admission> admit(const Account& account, const AdmissionRequest& request, const ProviderInstance& instance);

  // The same for a single call that is only recorded here, and never continued after a restart.
  Result<Admission> admitLifecycleAudit(const Account& account, const AdmissionRequest& request,
                                        const ProviderInstance& instance);

  Result<Session> session(const Context& context, const Account& account, const std::string& sessionID);
  Result<Session> findSession(const Context& context, const Account& account, const std::string& logicalConversationID);

  // Up to which the service has its events. Never goes back.
  Result<> setSyncedSequence(const Account& account, const std::string& sessionID, std::uint64_t sequence);

  // The agent's own name for the segment's session. Empty when there is none, or none that can be opened: the agent
  // then starts anew. Setting an empty one forgets it: no turn is known any more.
  Result<std::string> nativeSessionRef(const Context& context, const Admission& at);
  Result<> setNativeSessionRef(const Admission& at, const std::string& reference);

  // Returns the event as it is stored, with the session's next sequence. One that is there already (the same id and
  // time) comes back as it was.
  Result<EventEnvelope> appendEvent(const Admission& at, EventEnvelope event);

  // The same for `taken`, for all that the queue has, and for what comes while that is written, up to a few hundred:
  // they go to the disk together. One that isn't valid fails alone. When nothing could be written, `taken` has all that
  // was taken off the queue, for another try.
  using Appended = std::vector<Result<EventEnvelope>>;
  Result<Appended> appendEvents(const Admission& at, std::vector<EventEnvelope>& taken, EventQueue& events);

  // The same for events that don't come from an adapter: the user is the one whose session it is, and of an error only
  // the code is stored.
  Result<Appended> appendInternalEvents(const std::string& sessionID, const std::string& segmentID,
                                        std::vector<EventEnvelope>& taken, EventQueue& events);

  // Why events of the session can't be stored at the moment, as on a full disk; empty when they can.
  std::string trouble(const std::string& sessionID);

  // The next events above the sequence `after`, at most `limit`, and no more than have about `mostBytes` together.
  Result<std::vector<EventEnvelope>> readEvents(const Context& context, const Account& account,
                                                const std::string& sessionID, std::uint64_t after, int limit,
                                                std::size_t mostBytes);

  // What is stored between two events, the last one first, for as long as `take` wants more.
  struct Recalled {
    std::string_view kind;  // "message.delta" may be many pieces of an answer in one
    std::uint64_t sequence = 0;
    std::function<EventData()> data;  // reads it, which takes most of the time
  };
  Result<> readBack(const Context& context, const Account& account, const std::string& sessionID, std::uint64_t after,
                    std::uint64_t before, const std::function<bool(const Recalled& event)>& take);

  // Wakes `waiter` after each change of the session's events, turns and trouble, until the handle goes. Read after each
  // wake, and once before the first wait.
  class Watch;
  [[nodiscard]] Watch watch(const std::string& sessionID, Waiter& waiter);

  // A turn, in the order of the calls. The events given are stored together with its beginning (what the user wrote)
  // or its end. beginTurn() fails with errors::exists for a request that had its turn already, and with stillWorking
  // while another one runs. Without the execution request nobody can go on with the turn after a restart.
  Result<> beginTurn(const Admission& at, const std::string& requestID, std::vector<EventEnvelope> events = {},
                     const ExecutionRequest* request = nullptr);
  Result<> markTurnEffectStarted(const Admission& at, const std::string& requestID);  // before an adapter sees it
  Result<> markTurnStopped(const Admission& at, const std::string& requestID);
  // Only the first status counts. What the turn asked the user is no longer pending.
  Result<> completeTurn(const Admission& at, const std::string& requestID, const std::string& status,
                        std::vector<EventEnvelope> events = {});

  Result<std::optional<Turn>> findTurn(const Context& context, const Account& account, const std::string& sessionID,
                                       const std::string& requestID);
  // The session's latest, running or not.
  Result<std::optional<Turn>> lastTurn(const Context& context, const Account& account, const std::string& sessionID);
  // From the latest one back to the last that was completed, or else to the first.
  Result<std::vector<Turn>> turnsSinceCompleted(const Context& context, const Account& account,
                                                const std::string& sessionID);

  // Of all accounts. Only for the one bridge that may go on with them: for it, others have ended.
  Result<std::vector<AbandonedTurn>> abandonedTurns(const Context& context);
  // Begins to continue such a turn: what it has asked the user expires. `event` tells people of it.
  Result<> takeOverTurn(const Admission& at, const std::string& requestID, EventEnvelope event);
  Result<> countRecovery(const Admission& at, const std::string& requestID);

  Result<std::vector<PendingRequest>> pendingRequests(const Context& context, const Account& account,
                                                      const std::string& sessionID);
  // Reserves a request of the running turn for an answer: nobody else can answer it until it is put back. Fails with
  // errors::notFound when it isn't pending. The event with the answer resolves it.
  Result<PendingRequest> claimRequest(const Admission& at, std::string_view kind, const std::string& requestID);
  Result<> putBackRequest(const Admission& at, const std::string& requestID);

 private:
  using FindPlace = std::function<Result<Place>(Database::Transaction& transaction)>;
  using Check = std::function<Result<NewEvent>(const EventEnvelope& event)>;
  Result<Appended> append(const std::string& sessionID, const FindPlace& findPlace, const Check& check,
                          std::vector<EventEnvelope>& taken, EventQueue& events);
  Result<Admission> admitTo(const Account& account, const AdmissionRequest& request, const ProviderInstance& instance,
                            bool audit);
  Result<> readTurns(const Context& context, const Account& account, const std::string& sessionID,
                     std::string_view rest, std::vector<SQLValue> values, const RowHandler& row);
  Result<> changeTurn(const Admission& at, const std::string& requestID, std::string_view change);
  void wakeReaders(const std::string& sessionID, std::string trouble = {});  // without any, something was stored

  Bridge& bridge_;
  const std::string key_;
  const std::string id_ = newUUID();  // tells its turns from those of earlier bridges
  std::mutex mutex_;
  std::multimap<std::string, Waiter*> watching_;  // by session
  std::map<std::string, std::string> troubles_;   // by session
};

class Store::Watch {
 public:
  Watch(Watch&& other) noexcept : store_(std::exchange(other.store_, nullptr)), place_(other.place_) {}
  Watch& operator=(Watch&&) = delete;
  ~Watch();

 private:
  friend class Store;
  using Place = std::multimap<std::string, Waiter*>::iterator;
  Watch(Store& store, Place place) : store_(&store), place_(place) {}

  Store* store_;
  Place place_;
};

}  // namespace pelora::runtime
