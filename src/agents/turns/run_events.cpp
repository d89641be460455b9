/*
 * Makes runtime events and brings those of a run into its stored session. Events recorded on a
 * generation become frames; once a writer is bound, it turns each frame back into an event, queues
 * it, and a task of its own stores the queue in batches. The end of the generation adds whatever
 * closing events are still lacking, closes the queue and waits for the writer. Failures to store
 * are logged and don't fail the run.
 */
#include "agents/turns/run_events.h"

#include <array>

#include "base/secrets.h"
#include "base/text.h"
#include "runtime/turn_request.h"

namespace pelora::agents {

namespace {

using runtime::EventEnvelope;

// What the frames of builds tell of their progress.
struct Progress {
  // Kept raw, so that a member that isn't a string doesn't spoil the decoding of the others.
  json::Raw message, status, phase, type;

  void members(auto&& json) {
    json("message", message);
    json("status", status);
    json("phase", phase);
    json("type", type);
  }

  // The first member that holds text wins: with a message of 3 and a status of "building", it
  // gives "building".
  std::string summary() const {
    for (const auto* member : {&message, &status, &phase, &type}) {
      auto text = json::decode<std::string>(member->text).value_or("");
      if (!text::isBlank(text)) return text;
    }
    return {};
  }
};

// Tries the most specific form first, and gives nothing for a frame that fits none. A canonical
// frame has to come first, as it also carries its kind and data.
std::optional<EventEnvelope> eventOf(std::string_view frame) {
  constexpr std::string_view data = "data:", proposal = "event: edit_proposal\ndata: ";
  if (auto event = runtime::parseCanonicalRuntimeFrame(frame)) return event;
  if (frame.starts_with(proposal)) {  // as those of AI turns are stored
    runtime::ToolEvent tool{.callID = newUUID(),
                            .name = "pelora.edit_proposal",
                            .summary = "Edit proposed",
                            .result = text::trimmed(frame.substr(proposal.size()))};
    return runEvent("tool.completed", {.tool = std::move(tool)});
  }
  if (auto text = parseDeltaContent(frame); !text.empty()) {
    return runEvent("message.delta", {.text = std::move(text), .role = "assistant"});
  }
  frame = text::trim(frame);
  if (!frame.starts_with(data)) return {};
  auto progress = json::decode<Progress>(frame.substr(data.size()));
  auto summary = progress ? progress->summary() : "";
  if (summary.empty()) return {};
  return runEvent("progress.updated", {.summary = std::move(summary)});
}

void note(Bridge& bridge, const std::string& sessionID, const std::string& segmentID, const Error& error) {
  bridge.diagf("code_runtime_persist result=error session={} segment={} error={}", text::quote(sessionID),
               text::quote(segmentID), text::quote(error.text()));
}

// Writes a run's events into its session, many at a time and on a thread of its own.
class SessionWriter {
 public:
  // Copies the ids, so the run's record needn't outlive the writer.
  SessionWriter(Bridge& bridge, runtime::Store& store, const RunRecord& run)
      : bridge_(bridge), store_(store), sessionID_(run.runtimeSessionID), segmentID_(run.runtimeSegmentID) {}

  Result<> start() {
    return tasks_.start("run's events", [this](const Context& context) { write(context); });
  }

  void hear(std::string_view frame) {
    if (auto event = eventOf(frame)) add(std::move(*event));
  }

  // Notes what the event means for the run's end before queueing it, as the closing events depend
  // on that.
  void add(EventEnvelope event) {
    const auto& [kind, data] = std::tie(event.kind, event.data);
    if (kind == "message.completed" && data.role != "user") answered_ = true;
    if (kind == "status.changed" && runtime::isTerminalRuntimeStatus(data.status)) ended_ = true;
    if (kind == "error" && text::isOneOf(data.code, std::array{"coding_harness_failed", "code_agent_timeout"})) {
      ended_ = true;
    }
    (void)events_.push(Context(), std::move(event));
  }

  // Adds just what the events haven't told yet. If an assistant's message was completed but no
  // final status came, a run without error gets the status alone; if an end was told already,
  // nothing is added, even with an error.
  void finish(const std::string& text, const std::optional<Error>& error) {
    if (!ended_ && error) {
      add(runEvent("error",
                   {.message = "The coding harness did not complete this run.", .code = "coding_harness_failed"}));
    } else if (!ended_) {
      if (!answered_ && !text::isBlank(text)) add(runEvent("message.completed", {.text = text, .role = "assistant"}));
      add(runEvent("status.changed", {.status = "completed"}));
    }
    // Set before the wait below, so that a store that keeps failing is given up at the next
    // failure and not after all the tries.
    last_ = true;
    events_.close();
    tasks_.finish(Context());
  }

 private:
  // A batch that couldn't be stored stays in taken, and the loop tries it again without waiting
  // for new events. It ends when the closed queue has run dry, or at a failure after the last
  // event.
  void write(const Context& context) {
    constexpr int mostTries = 30;  // a second apart; then the run goes on without being written down
    int tries = 0;
    std::vector<EventEnvelope> taken;
    while (!taken.empty() || waitAny(Context(), events_)) {
      auto stored = store_.appendInternalEvents(sessionID_, segmentID_, taken, events_);
      if (stored && stored->empty()) return;
      if (stored) {
        // The batch as a whole was stored; single events that were turned down are logged and not
        // tried again.
        for (const auto& event : *stored) event ? void() : note(event.error());
        tries = 0;
        continue;
      }
      note(stored.error());
      if (last_) return;  // whoever waits for the run's end waits for this
      // A session that is gone won't come back, so its events are dropped at once and without a
      // pause. The loop still runs on, to keep emptying the queue.
      bool isGone = stored.error().is(errors::notFound);
      // Tries start again from 0 only after a success. Once 30 in a row have failed, each further
      // failure drops its events at once.
      if (isGone || ++tries >= mostTries) {
        taken.clear();
        (void)events_.pollAll();
      }
      if (!isGone) (void)context.sleep(1s);
    }
  }

  void note(const Error& error) { agents::note(bridge_, sessionID_, segmentID_, error); }

  Bridge& bridge_;
  runtime::Store& store_;
  const std::string sessionID_, segmentID_;
  std::atomic<bool> answered_ = false, ended_ = false;  // as its events tell
  std::atomic<bool> last_ = false;                      // nothing more will be added
  runtime::EventQueue events_{10'000};
  Tasks tasks_;  // last: it uses the others
};

}  // namespace

// Id and time are set here, once, so a batch that is tried again keeps both.
EventEnvelope runEvent(std::string kind, runtime::EventData data) {
  return {.eventID = newUUID(), .occurredAt = Time::now(), .kind = std::move(kind), .data = std::move(data)};
}

void recordEvent(Generation& generation, std::string kind, runtime::EventData data) {
  generation.record(runtime::canonicalRuntimeFrame(runEvent(std::move(kind), std::move(data))));
}

void recordProgress(Generation& generation, const std::string& what) {
  recordEvent(generation, "progress.updated", {.summary = what, .message = what});
}

// The wording avoids saying "session" twice: "chat" gives "This chat's agent session expired",
// "session" gives "This session's agent expired".
void recordExpiredSession(Generation& generation, std::string_view thread) {
  recordProgress(generation, fmt::format("This {}'s agent{} expired, so it is continuing in a fresh one. The agent "
                                         "is told again what was said before.",
                                         thread, thread.ends_with("session") ? "" : " session"));
}

// Empty also when the store can't be read: the agent then starts without the earlier talk, and the
// turn doesn't fail.
std::string conversationBefore(runtime::Store& store, const RunRecord& run) {
  constexpr std::size_t room = 20'000;  // in bytes; small models take it, too, and the work itself is in the folder
  if (run.runtimeSessionID.empty()) return {};
  return runtime::earlierConversation(Context(), store, run.account, run.runtimeSessionID, room).value_or("");
}

// Stores a single event right away on the caller's thread, for use without a bound writer. Blank
// ids mean there is nowhere to write, and nothing happens.
void appendCodeAgentRuntimeEvent(Bridge& bridge, runtime::Store& store, const std::string& sessionID,
                                 const std::string& segmentID, std::string kind, runtime::EventData data) {
  if (text::isBlank(sessionID) || text::isBlank(segmentID)) return;
  std::vector<EventEnvelope> only{runEvent(std::move(kind), std::move(data))};
  // Stays empty, since the store wants a queue beside the batch.
  runtime::EventQueue none(1);
  auto stored = store.appendInternalEvents(sessionID, segmentID, only, none);
  if (!stored) return note(bridge, sessionID, segmentID, stored.error());
  if (!stored->front()) note(bridge, sessionID, segmentID, stored->front().error());
}

// The writer starts before anything is queued, and the first events go in before the generation is
// bound, so they precede those it passes on. Both callbacks share the writer and so keep it alive.
// If it can't start, this is logged and the run goes on unbound.
void bindCodeAgentRuntime(Bridge& bridge, runtime::Store& store, Generation& generation, const RunRecord& run,
                          std::vector<EventEnvelope> first) {
  if (run.runtimeSessionID.empty() || run.runtimeSegmentID.empty()) return;
  auto writer = std::make_shared<SessionWriter>(bridge, store, run);
  if (auto started = writer->start(); !started) return orLog("run's events", started);
  for (auto& event : first) writer->add(std::move(event));
  generation.bindRuntime([writer](std::string_view frame) { writer->hear(frame); },
                         [writer](const std::string& text, const auto& error) { writer->finish(text, error); });
}

}  // namespace pelora::agents
