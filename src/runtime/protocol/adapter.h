#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/queue.h"
#include "runtime/protocol/execution_request.h"
#include "runtime/protocol/provider_instance.h"
#include "runtime/protocol/runtime_event.h"

namespace pelora::runtime {

using EventQueue = Queue<EventEnvelope>;

struct ApprovalResolution {
  std::string requestID;
  std::string decision;  // "allow" or "deny"
  std::string scope;     // "once" or "session"

  // Also in other words that people's clients use. None for a decision that is neither.
  std::optional<bool> allows() const;
  bool isForSession() const;

  void members(auto&& json) {
    json("requestId", requestID);
    json("decision", decision);
    json("scope", scope, json::OmitEmpty);
  }
};

struct QuestionResolution {
  std::string requestID, answer;

  void members(auto&& json) {
    json("requestId", requestID);
    json("answer", answer);
  }
};

// A turn that an agent works on, for callers that stop it, steer it or answer its questions. Any thread may call, also
// when the turn is over.
class RunningTurn {
 public:
  virtual ~RunningTurn() = default;

  // Succeeds when it is over already. Its context must not be the one of the work that has just been cancelled.
  virtual Result<> stop(const Context& context) = 0;

  // The others fail when the turn is over, and where the agent can't do that.
  virtual Result<> interrupt(const Context& context) { return stop(context); }
  virtual Result<> steer(const Context&, const std::string& /*input*/) {
    return fail("provider does not support steering");
  }

  // Answers to "approval.requested" and "question.requested".
  virtual Result<> resolveApproval(const Context&, const ApprovalResolution&) {
    return fail("provider does not support approvals");
  }
  virtual Result<> resolveQuestion(const Context&, const QuestionResolution&) {
    return fail("provider does not support questions");
  }
};

// A turn that has begun.
struct SessionHandle {
  std::string nativeSessionRef;  // with which a later turn goes on; empty where there is nothing to go on with
  std::shared_ptr<EventQueue> events;
  std::shared_ptr<RunningTurn> turn;
};

// Carries out AI turns: an agent program, or a model. Any thread may call anything.
//
// The context of start() and resume() is the life of the turn, and must outlast the request that asked for it.
// When it ends, later events are dropped and the queue closes. The queue is bounded and closes exactly once, at the
// turn's end; whoever started the turn reads until then, as one full queue may hold up every session of an agent.
// Only the closed queue ends a turn: events may follow an "error" or a status of "completed". The conversation and
// segment of each event are the request's.
//
// There is one turn a segment: let its queue close before the next one starts.
class Adapter {
 public:
  virtual ~Adapter() = default;  // ends what runs

  // May run programs and take ten seconds: never under a lock.
  virtual Result<ProviderInstance> describe(const Context& context) = 0;

  virtual Result<SessionHandle> start(const Context& context, const ExecutionRequest& request) = 0;
  // Goes on where the request's resumeCursor left off. Fails with forgottenSession() when the agent doesn't know that,
  // and only then can the request begin anew.
  virtual Result<SessionHandle> resume(const Context& context, const ExecutionRequest& request) = 0;
};

// For a session that an agent was to go on with.
inline Failure forgottenSession(std::string_view agent) {
  return fail(errors::notFound, "{} doesn't know this session any more", agent);
}

// An adapter with the description it has just given.
struct Provider {
  std::shared_ptr<Adapter> adapter;
  ProviderInstance instance;
};

// For an instance, session or turn that there isn't for whoever asks.
inline Failure resourceNotFound() { return fail(errors::notFound, "local AI runtime resource not found"); }

// All that carry out AI turns on this machine, by the ids of their instances: "cloud-desktop", "claude-desktop",
// "codex-desktop", "cursor-desktop", "opencode-desktop", "local-desktop". Right after the start of the bridge, and
// after a sign-in, they are still being made: calls wait for that as long as their context lasts. Any thread may
// call.
class Adapters {
 public:
  virtual ~Adapters() = default;

  // Fails with errors::notFound for an unknown id.
  virtual Result<Provider> resolve(const Context& context, std::string_view instanceID) = 0;

  // All of them, sorted by id. One that can't describe itself, or not before the context ends, is "unavailable" and
  // its health tells why; one that is still being made may be "updating". Fails only when none is known yet.
  virtual Result<std::vector<ProviderInstance>> instances(const Context& context) = 0;

  // Asks every provider for its models again.
  virtual void refreshCatalogues(const Context& context) = 0;
};

}  // namespace pelora::runtime
