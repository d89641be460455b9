#pragma once

#include <condition_variable>
#include <deque>

#include "base/crypto.h"
#include "base/tasks.h"
#include "fakes/patience.h"
#include "runtime/protocol/adapter.h"

namespace pelora::fakes {

// An agent that does what a test says, and remembers what it was told. Any thread may call.
class ScriptedAdapter : public runtime::Adapter {
 public:
  // One turn, as its script sees it. It ends with the script.
  struct Stage {
    const Context life;  // ends with the turn's, and when the adapter is told to stop
    const runtime::ExecutionRequest request;
    runtime::EventQueue& events;
    Queue<std::string>& answers;  // to what it has asked the user
    std::uint64_t sequence = 0;

    void tell(std::string kind, runtime::EventData data) {
      runtime::EventEnvelope event{.eventID = newUUID(),
                                   .logicalConversationID = request.logicalConversationID,
                                   .segmentID = request.segmentID,
                                   .sequence = ++sequence,
                                   .occurredAt = Time::now(),
                                   .kind = std::move(kind),
                                   .data = std::move(data)};
      (void)events.push(life, std::move(event));
    }
    void say(std::string text) { tell("message.completed", {.text = std::move(text), .role = "assistant"}); }
    void status(std::string status) { tell("status.changed", {.status = std::move(status)}); }
  };
  using Script = std::function<void(Stage& stage)>;

  explicit ScriptedAdapter(std::string id = "codex-desktop") {
    instance.id = std::move(id);
    instance.provider = instance.label = instance.runnerID = "scripted";
    instance.location = "desktop";
    instance.health = {.state = "ready", .checkedAt = Time::now()};
    instance.capabilities = {.textOutput = true, .tools = true, .sessions = true, .resume = true, .steer = true};
  }

  // For the next turn that has no script yet; those without one follow `usual`.
  ScriptedAdapter& then(Script script) {
    std::lock_guard lock(mutex_);
    scripts_.push_back(std::move(script));
    return *this;
  }

  // What it was told, in order: "start: hello", "resume thread-1: hello", "stop". Waits until there are `atLeast` so
  // many.
  std::vector<std::string> told(std::size_t atLeast = 0) const {
    std::unique_lock lock(mutex_);
    toldMore_.wait_until(lock, *patience().deadline(), [&] { return told_.size() >= atLeast; });
    return told_;
  }

  Result<runtime::ProviderInstance> describe(const Context&) override {
    whenAsked();
    return instance;
  }

  Result<runtime::SessionHandle> start(const Context& context, const runtime::ExecutionRequest& request) override {
    TRY(note("start: " + request.input));
    if (hangs) TRY(context.sleep(1h));
    return play(context, request);
  }
  Result<runtime::SessionHandle> resume(const Context& context, const runtime::ExecutionRequest& request) override {
    TRY(note(fmt::format("resume {}: {}", request.resumeCursor, request.input)));
    if (forgetful) return fail(errors::notFound, "no such session");
    return play(context, request);
  }

  // Goes on with a turn that waits for an answer.
  void goOn() { answers_.offer(""); }

  Script usual = [](Stage& stage) {
    stage.say("Hello");
    stage.status("completed");
  };
  std::function<void()> whenAsked = [] {};  // how it is
  runtime::ProviderInstance instance;       // not to be changed while turns run
  std::atomic<bool> forgetful = false;      // has no session to resume
  std::atomic<bool> hangs = false;          // when it shall start
  std::atomic<bool> deaf = false;           // doesn't stop when it is told to
  std::atomic<bool> broken = false;         // fails whatever it is told
  std::string nativeSessionRef = "thread-1";

 private:
  struct Turn : runtime::RunningTurn {
    Turn(ScriptedAdapter& adapter, const Context& context) : agent(adapter), life(context.child()) {}

    Result<> stop(const Context&) override {
      TRY(agent.note("stop"));
      if (!agent.deaf) life.cancel();
      return {};
    }
    Result<> interrupt(const Context&) override { return agent.note("interrupt"); }
    Result<> steer(const Context&, const std::string& input) override { return agent.note("steer: " + input); }
    Result<> resolveApproval(const Context&, const runtime::ApprovalResolution& answer) override {
      TRY(agent.note(fmt::format("{} {}: {}", answer.decision, answer.scope, answer.requestID)));
      agent.answers_.offer(answer.decision);
      return {};
    }
    Result<> resolveQuestion(const Context&, const runtime::QuestionResolution& answer) override {
      TRY(agent.note(fmt::format("answer {}: {}", answer.requestID, answer.answer)));
      agent.answers_.offer(answer.answer);
      return {};
    }

    ScriptedAdapter& agent;
    const Context life;
  };

  Result<> note(std::string line) {
    std::lock_guard lock(mutex_);
    told_.push_back(std::move(line));
    toldMore_.notify_all();
    if (broken) return fail("the agent doesn't listen");
    return {};
  }

  Result<runtime::SessionHandle> play(const Context& context, const runtime::ExecutionRequest& request) {
    auto script = usual;
    auto turn = std::make_shared<Turn>(*this, context);
    {
      std::lock_guard lock(mutex_);
      if (!scripts_.empty()) {
        script = std::move(scripts_.front());
        scripts_.pop_front();
      }
    }
    auto events = std::make_shared<runtime::EventQueue>(32);
    TRY(tasks_.start("agent", [=, this](const Context&) {
      Stage stage{turn->life, request, *events, answers_};
      script(stage);
      events->close();
    }));
    return runtime::SessionHandle{nativeSessionRef, events, turn};
  }

  mutable std::mutex mutex_;
  mutable std::condition_variable toldMore_;
  std::deque<Script> scripts_;
  std::vector<std::string> told_;
  Queue<std::string> answers_{8};
  Tasks tasks_;  // last: they use the rest
};

}  // namespace pelora::fakes
