#include "remote/host/assistant.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fakes/chat_model.h"
#include "remote/assistants.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace pelora::remote {
namespace {

const std::string posting = "/remote-desktop-host/12/command/event";

class AssistantTest : public testing::Test, public Assistants {
 protected:
  AssistantTest() { addServer(model.address()); }
  ~AssistantTest() override { bridge.tasks().stop(); }

  // As a command that was accepted.
  Result<CommandReference> begin(std::uint64_t session = 5) {
    auto command = referenceOf(account, service.send("assistant.complete", "{}", session));
    fakes::need(accepted.accept({command, "assistant", "", newRemoteHostRelayID()}));
    auto work = assistant.prepareRemoteAssistantOperation(machine.patience, command, question);
    if (!work) accepted.forget(command);
    TRY(work);
    work->begin();
    return command;
  }
  void say(const std::string& text) {
    model.then([=](auto&, auto& reply) {
      http::writeJSONText(reply, 200,
                          fmt::format(R"({{"choices":[{{"message":{{"content":{}}}}}]}})", json::encode(text)));
    });
  }
  Result<std::string> stop(const CommandReference& command) {
    return assistant.stopRemoteAssistantOperationWithin(command, 10s);
  }
  std::vector<std::string> events(std::size_t atLeast) {
    std::vector<std::string> texts;
    for (const auto& event : service.events(atLeast)) {
      texts.push_back(fmt::format("{} {}: {}", event["Kind"].get<std::string>(), event["State"].get<std::string>(),
                                  event["Content"].get<std::string>()));
    }
    return texts;
  }
  std::vector<AcceptedCommand> unended() { return fakes::need(accepted.unreported(machine.patience, account)); }

  const Account account = accountOf(*bridge.config());
  AssistantCompletePayload question{.user = "Hi", .feature = "chat", .harness = " harness:ollama ", .model = "mine"};
  fakes::ChatModel model;
  AcceptedCommands accepted{bridge.database()};
  Outbox outbox{host};
  Assistant assistant{host, launcher, capabilities, outbox, accepted, answers};
};

const std::string started = "status running: Starting the selected desktop assistant";
const std::string failed = "error failed: The paired desktop assistant could not complete the request.";

TEST_F(AssistantTest, RefusesWhatItCantDo) {
  machine.program("path/codex", "exit 1");
  machine.program("path/claude", "exit 1");
  using Payload = AssistantCompletePayload&;
  const std::pair<std::function<void(Payload)>, std::string> cases[] = {
      {[](Payload) {}, ""},
      {[](Payload p) { p.harness = "harness:opencode", p.serviceTier = "fast", p.user = ""; },
       "selected assistant does not support model controls"},
      {[](Payload p) { p.harness = " cli:codex ", p.serviceTier = "fast"; }, ""},
      {[](Payload p) { p.user = std::string(24'000, 'a') + "\n"; }, ""},
      {[](Payload p) { p.user = std::string(24'001, 'a'); }, "remote assistant prompt is not valid"},
      {[](Payload p) { p.user = " \n"; }, "remote assistant prompt is not valid"},
      {[](Payload p) { p.system = std::string(24'001, 'a'); }, "remote assistant prompt is not valid"},
      {[](Payload p) { p.feature = std::string(51, 'a'); }, "remote assistant feature is not valid"},
      {[](Payload p) { p.model = std::string(161, 'a'); }, "remote assistant model is not valid"},
      {[](Payload p) { p.model = " --share"; }, "remote assistant model is not valid"},
      {[](Payload p) { p.responseFormat = " JSON "; }, ""},
      {[](Payload p) { p.responseFormat = "xml"; }, "remote assistant response format is not valid"},
      {[](Payload p) { p.reasoningEffort = "Disabled"; }, ""},
      {[](Payload p) { p.reasoningEffort = "low"; }, "remote assistant reasoning effort is not valid"},
      {[](Payload p) { p.harness = "cli:codex", p.reasoningEffort = "minimal"; }, ""},
      {[](Payload p) { p.harness = "cli:claude", p.reasoningEffort = "minimal"; },
       "remote assistant reasoning effort is not valid"},
      {[](Payload p) { p.harness = "cli:cursor"; }, "Cursor CLI is not available"},
      {[](Payload p) { p.harness = "harness:opencode"; }, "OpenCode is not available"},
      {[](Payload p) { p.harness = "harness:local-llama"; }, "requested local model is not advertised"},
      {[](Payload p) { p.harness = "harness:openai-compatible"; }, "requested local runtime is not advertised"},
      {[](Payload p) { p.harness = "cli:opencode"; }, "remote assistant harness is not allowed"},
  };
  for (const auto& [change, refusal] : cases) {
    auto payload = question;
    change(payload);
    auto valid = assistant.validateRemoteAssistantPayload(machine.patience, payload);
    EXPECT_EQ(valid ? "" : valid.error().text(), refusal) << json::encode(payload).substr(0, 200);
  }
}

TEST_F(AssistantTest, AnswersASessionOnce) {
  say("Your password=abc lies in /home/me/notes");
  auto command = fakes::need(begin());
  EXPECT_THAT(events(2), ElementsAre(started, "assistant-content completed: Your [redacted] lies in [local path]"));
  EXPECT_EQ(stop(command).value(), "completed");
  EXPECT_TRUE(assistant.reconcileRemoteAssistantCommand(machine.patience, command).value());
  EXPECT_EQ(stop(command).value(), "completed");  // from the disk
  EXPECT_THAT(unended(), IsEmpty());
  command.sessionID = 6;
  EXPECT_FALSE(assistant.reconcileRemoteAssistantCommand(machine.patience, command).value());
  EXPECT_EQ(stop(command).error().text(), "remote assistant cancellation could not be confirmed");
}

TEST_F(AssistantTest, TellsThatThereIsNoAnswer) {
  model.then(fakes::answers(500, "the secret reason"));
  auto command = fakes::need(begin());
  EXPECT_EQ(events(2).back(), failed);
  EXPECT_EQ(stop(command).value(), "failed");
  const std::string nothing("\0\n\0", 3);
  say(nothing);
  fakes::need(begin(6));
  EXPECT_EQ(events(4).back(), "error failed: The paired desktop assistant did not return a response.");
}

TEST_F(AssistantTest, TellsNoHalfOfAnObject) {
  question.responseFormat = "json";
  say(fmt::format(R"({{"text":"{}"}})", std::string(16'000, 'a')));
  fakes::need(begin());
  EXPECT_EQ(events(2).back(), failed);
  say("```json\n{\"text\":\"See /home/me/notes for more\"}\n```");
  fakes::need(begin(6));
  EXPECT_EQ(events(4).back(), R"(assistant-content completed: {"text":"See [local path] for more"})");
}

TEST_F(AssistantTest, AnswersAFewAtATime) {
  std::vector<CommandReference> asked;
  auto ask = [&] { asked.push_back(fakes::need(begin(5 + asked.size()))); };
  for (std::size_t i = 0; i < Assistant::mostAtOnce; ++i) {
    model.then(fakes::hangs());
    ask();
  }
  events(asked.size());
  for (int i = 0; i < 2; ++i) ask();
  EXPECT_THAT(events(asked.size()), Contains("status running: Waiting until other requests are answered").Times(2));
  std::size_t answered = 0;  // by the model, or about to be
  while ((answered += model.questions().size()) < Assistant::mostAtOnce && machine.patience.sleep(1ms)) {
  }
  say("It's your turn");  // before anybody has it
  EXPECT_EQ(stop(asked.back()).value(), "cancelled");
  EXPECT_EQ(stop(asked.front()).value(), "cancelled");
  EXPECT_EQ(events(asked.size() + 2).back(), "assistant-content completed: It's your turn");
  EXPECT_EQ(answered + model.questions().size(), asked.size() - 1);
  assistant.cancelAll(account);
  EXPECT_EQ(events(asked.size() + 4).back(), failed);
}

TEST_F(AssistantTest, StopsWithoutAnotherWord) {
  model.then(fakes::hangs());
  auto command = fakes::need(begin());
  EXPECT_EQ(begin().error().text(), "remote assistant session is already active");
  events(1);
  while (model.questions().empty() && machine.patience.sleep(1ms)) {
  }
  EXPECT_TRUE(assistant.postArtifact(machine.patience, account, "remote-5", R"({"Name":"a.docx"})"));
  for (auto* other : {"5", "remote-6"}) {  // the first is a chat on this machine
    EXPECT_TRUE(assistant.postArtifact(machine.patience, account, other, "{}").error().is(errors::notFound));
  }
  assistant.reportMissingEnd(unended().at(0));  // it isn't missing
  EXPECT_EQ(stop(command).value(), "cancelled");
  EXPECT_EQ(stop(command).value(), "cancelled");  // pressed twice
  EXPECT_THAT(unended(), IsEmpty());
  EXPECT_THAT(events(2), ElementsAre(started, R"(generated-artifact running: {"Name":"a.docx"})"));
  say("Hello");
  fakes::need(begin());
  EXPECT_EQ(events(4).back(), "assistant-content completed: Hello");
}

TEST_F(AssistantTest, KeepsAnAnswerThatTheServiceDoesntTake) {
  cloud.replace(posting, fakes::answers(503));
  say("Hello");
  auto command = fakes::need(begin());
  cloud.calls(posting, 2);
  EXPECT_THAT(stop(command).error().text(), HasSubstr("persist remote command event: HTTP 503"));
  EXPECT_THAT(unended(), IsEmpty());
  cloud.replace(posting);
  EXPECT_EQ(stop(command).value(), "completed");
  EXPECT_THAT(events(1), ElementsAre("assistant-content completed: Hello"));
}

TEST_F(AssistantTest, KeepsAnAnswerThatTheDiskDoesntTake) {
  auto& database = bridge.database();
  fakes::need(
      database.run({"CREATE TRIGGER full BEFORE INSERT ON remote_assistant_terminal_outbox "
                    "BEGIN SELECT raise(ABORT, 'the disk is full'); END"}));
  cloud.replace(posting, fakes::answers(503));
  say("Hello");
  auto command = fakes::need(begin());
  auto isAtWork = [&] {
    return !assistant.postArtifact(machine.patience, account, "remote-5", "{}").error().is(errors::notFound);
  };
  while (isAtWork() && machine.patience.sleep(1ms)) {
  }
  cloud.replace(posting);
  EXPECT_FALSE(stop(command));
  fakes::need(database.run({"DROP TRIGGER full"}));
  assistant.reportMissingEnd(unended().at(0));
  EXPECT_EQ(stop(command).value(), "completed");
  EXPECT_THAT(events(1), ElementsAre("assistant-content completed: Hello"));
}

TEST_F(AssistantTest, StartsNothingOnceTheUserHasSwitchedThatOff) {
  fakes::need(bridge.configuration().update([](Config& config) { config.remoteAccessEnabled = false; }));
  fakes::need(begin());
  EXPECT_THAT(events(1), ElementsAre(failed));
  EXPECT_TRUE(model.questions().empty());
}

// As a shutdown and a kill leave it.
TEST_F(AssistantTest, TellsOfRequestsThatTheBridgeHasNotFinished) {
  model.then(fakes::hangs());
  auto command = fakes::need(begin());
  events(1);
  bridge.tasks().stop();
  EXPECT_THAT(unended(), IsEmpty());
  auto killed = referenceOf(account, service.send("assistant.complete", "{}", 6));
  fakes::need(accepted.accept({killed, "assistant", "", "the-event"}));
  assistant.reportMissingEnd(unended().at(0));
  EXPECT_THAT(unended(), IsEmpty());

  EXPECT_TRUE(outbox.flushDueRemoteAssistantOutbox(machine.patience, account));
  EXPECT_THAT(events(3), ElementsAre(started, failed, failed));
  EXPECT_EQ(service.events().back()["EventID"], "the-event");
}

}  // namespace
}  // namespace pelora::remote
