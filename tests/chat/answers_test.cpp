#include "chat/answers.h"

#include <gmock/gmock.h>

#include "chat/answer_underway.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "http/replies.h"
#include "wiki/schema.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace pelora::chat {
namespace {

class AnswersTest : public testing::Test {
 protected:
  AnswersTest() { answerWith(200); }
  void TearDown() override { bridge->tasks().stop(); }

  void answerWith(int status, std::string body = "{}") {
    cloud.replace("/chat/", fakes::answers(status, std::move(body)));
  }

  Answer answer(std::string conversation, std::string text) {
    return {accountOf(*bridge->config()), std::move(conversation), "nonsense", text, "id of " + text};
  }
  // Returns when the service has heard of it, or of an earlier one that goes first.
  void say(std::string conversation, std::string text) {
    auto before = cloud.calls().size();
    answers.persistAssistantMessage(Context(), answer(std::move(conversation), std::move(text)));
    cloud.calls({}, before + 1);
  }

  void signIn(const std::string& token, std::uint64_t user) {
    cloud.signIn(token, std::int64_t(user));
    ASSERT_TRUE(bridge->configuration().update([&](Config& config) {
      config.accessToken = token;
      config.userID = user;
    }));
  }

  // What the service was sent since the last look: "conversation text".
  std::vector<std::string> sent() {
    std::vector<std::string> texts;
    auto calls = cloud.calls();
    for (auto call = calls.begin() + std::ptrdiff_t(std::exchange(seen_, calls.size())); call != calls.end(); ++call) {
      std::string content = json::Value::parse(call->body)["Content"];
      texts.push_back(fmt::format("{} {}", text::split(call->path, "/")[2], content));
    }
    return texts;
  }
  std::vector<std::string> waiting() {
    std::vector<std::string> texts;
    EXPECT_TRUE(bridge->database().read(Context(), {"SELECT content FROM pending_messages ORDER BY id"},
                                        into(texts, textOf(0))));
    return texts;
  }

  fakes::Cloud cloud;
  fakes::TestBridge bridge{{wiki::schema()}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  Answers answers{*bridge};

 private:
  std::size_t seen_ = 0;
};

TEST_F(AnswersTest, TellsTheServiceWhoSaidWhatOnce) {
  say("a/b", "Hello");
  for (const auto& nothing : {answer("a/b", ""), answer("", "Hello")}) {
    answers.persistAssistantMessage(Context(), nothing);
  }
  auto calls = cloud.calls();
  ASSERT_EQ(calls.size(), 1u);
  EXPECT_EQ(calls[0].path, "/chat/a/b/append") << "decoded";
  EXPECT_EQ(calls[0].body, R"({"Role":"assistant","Content":"Hello","Model":"nonsense","ClientMsgID":"id of Hello"})");
  answers.flushPendingMessages(Context());
  EXPECT_EQ(cloud.calls().size(), 1u);
}

TEST_F(AnswersTest, WhatTheServiceHasNotTakenIsSentAgainInOrder) {
  const std::tuple<int, const char*, bool> cases[] = {
      // status, body, kept after the next pass
      {503, "{}", true},
      {401, "{}", true},
      {200, "<html>sign in to this network</html>", true},
      {403, "<html>blocked</html>", true},
      {404, "{}", false},
      {422, "{}", false},
  };
  for (const auto& [status, body, kept] : cases) {
    answerWith(status, body);
    say("1", "first");
    say("2", "second");
    EXPECT_THAT(waiting(), ElementsAre("first", "second")) << status;
    answers.flushPendingMessages(Context());
    EXPECT_EQ(waiting().size(), kept ? 2u : 0u) << status;

    answerWith(200);
    sent();
    say("1", "third");
    auto expected =
        kept ? std::vector<std::string>{"1 first", "1 third", "2 second"} : std::vector<std::string>{"1 third"};
    answers.flushPendingMessages(Context());
    EXPECT_EQ(sent(), expected) << status;
    EXPECT_THAT(waiting(), IsEmpty());
  }
}

TEST_F(AnswersTest, WhatHasWaitedGoesOutAsSoonAsTheServiceIsBack) {
  ASSERT_TRUE(bridge->tasks().start("chat answers", answers.room(10ms).loops.front().work));
  for (int status : {401, 503}) {
    answerWith(status);
    say("1", "Hello");
    answerWith(200);
    const auto patience = Context().within(20s);
    while (!waiting().empty()) ASSERT_TRUE(patience.sleep(10ms)) << status;
  }
}

TEST_F(AnswersTest, OneThatIsNeverTakenHoldsUpNoOtherConversation) {
  cloud.replace("/chat/", [](http::Request& request, http::ResponseWriter& reply) {
    bool isBusy = request.path == "/chat/1/append";
    http::writeJSONText(reply, isBusy ? 500 : 200, "{}");
  });
  for (auto [conversation, text] : {std::pair("1", "a book"), {"1", "its end"}, {"2", "Hello"}, {"3", "Hi"}}) {
    answers.storeUnfinished(Context(), answer(conversation, text));
  }
  Answers afterwards(*bridge);
  afterwards.flushPendingMessages(Context());
  EXPECT_THAT(sent(), ElementsAre("1 a book", "2 Hello", "3 Hi"));
  EXPECT_THAT(waiting(), ElementsAre("a book", "its end"));

  for (int status : {401, 429}) {
    answerWith(status);
    sent();
    afterwards.flushPendingMessages(Context());
    EXPECT_EQ(sent().size(), 1u) << "it takes none from anybody now";
  }
}

TEST_F(AnswersTest, OneThatIsRefusedForItselfStaysAndHoldsUpNone) {
  for (int status : {409, 413}) {
    cloud.replace("/chat/", [=](http::Request& request, http::ResponseWriter& reply) {
      bool refused = request.body()->find("a book") != std::string::npos;
      http::writeJSONText(reply, refused ? status : 200, refused ? "<html>" : "{}");
    });
    say("1", "a book");
    say("1", "in short");
    sent();
    answers.flushPendingMessages(Context());
    EXPECT_THAT(waiting(), ElementsAre("a book")) << status;

    answerWith(200);
    Answers afterwards(*bridge);
    afterwards.flushPendingMessages(Context());
    EXPECT_THAT(waiting(), IsEmpty()) << "the service may have learned to take it";
  }
}

TEST_F(AnswersTest, ASlowServiceHoldsUpNobody) {
  cloud.replace("/chat/", fakes::hangs());
  say("1", "first");
  answers.persistAssistantMessage(Context(), answer("1", "second"));
  EXPECT_THAT(waiting(), ElementsAre("first", "second"));
}

TEST_F(AnswersTest, NobodySendsAnothersAnswer) {
  ASSERT_TRUE(
      bridge->database().run({"INSERT INTO pending_messages (conversation_id, role, content, created_at) "
                              "VALUES ('3', 'assistant', 'of an earlier version', '2025-01-01T00:00:00Z')"}));
  auto early = answer("1", "for user 7");
  signIn("other-token", 8);
  answers.persistAssistantMessage(Context(), early);
  say("2", "for user 8");
  answers.flushPendingMessages(Context());
  EXPECT_THAT(sent(), ElementsAre("2 for user 8", "3 of an earlier version"));
  signIn("access-token", 7);
  answers.flushPendingMessages(Context());
  EXPECT_THAT(sent(), ElementsAre("1 for user 7"));
  EXPECT_EQ(cloud.calls().back().headers.get("Authorization"), "Bearer access-token");
}

TEST_F(AnswersTest, WhoeverSignsInFirstOwnsWhatWasSaidBefore) {
  auto early = answer("1", "Hello");
  early.account = accountOf(Config());
  signIn("", 0);
  answers.persistAssistantMessage(Context(), early);
  bridge->tasks().finish(Context());  // the first attempt to send it
  EXPECT_THAT(waiting(), ElementsAre("Hello"));
  signIn("access-token", 7);
  answerWith(503);
  answers.flushPendingMessages(Context());
  answerWith(200);
  sent();
  signIn("other-token", 8);
  answers.flushPendingMessages(Context());
  EXPECT_THAT(sent(), IsEmpty());
  signIn("access-token", 7);
  answers.flushPendingMessages(Context());
  EXPECT_THAT(sent(), ElementsAre("1 Hello"));
}

TEST_F(AnswersTest, AKilledBridgeLosesNoAnswer) {
  answers.storeUnfinished(Context(), answer("1", "Hel"));
  auto whole = answer("1", "Hello");
  whole.clientMsgID = "id of Hel";
  answers.storeUnfinished(Context(), whole);
  answers.storeUnfinished(Context(), answer("2", "taken back"));
  answers.forget(answer("2", "taken back"));
  answers.flushPendingMessages(Context());
  EXPECT_THAT(sent(), IsEmpty()) << "it is still being given";

  Answers afterwards(*bridge);
  afterwards.flushPendingMessages(Context());
  EXPECT_THAT(sent(), ElementsAre("1 Hello"));
  EXPECT_THAT(waiting(), IsEmpty());
}

// Its user would wait for ever.
TEST_F(AnswersTest, AKilledBridgeTellsOfAJobThatHadSaidNothing) {
  Generation generation("claude", nullptr);
  AnswerUnderway job(answers, {accountOf(*bridge->config()), "1", "claude"}, generation);
  const auto patience = Context().within(30s);
  while (waiting().empty() && patience.sleep(50ms)) {
  }
  EXPECT_THAT(waiting(), ElementsAre("Pelora ended before this was finished."));
  job.end(Context(), {});
  EXPECT_THAT(waiting(), IsEmpty()) << "it has ended without an answer";
}

TEST_F(AnswersTest, AJobThatBreaksOffSaysSo) {
  Generation generation("claude", nullptr);
  auto frames = generation.subscribe().frames;
  { AnswerUnderway job(answers, {accountOf(*bridge->config()), "1", "claude"}, generation); }
  EXPECT_EQ(**frames->pop(Context()), "event: error\ndata: {\"error\":\"internal error\"}\n\n");
  EXPECT_TRUE(generation.isDone());
}

TEST_F(AnswersTest, HalfAnAnswerIsNeverToldAsWholeWhenPeloraQuits) {
  auto end = [&](const std::string& conversation, std::optional<Error> error) {
    Generation generation("claude", nullptr);
    AnswerUnderway job(answers, {accountOf(*bridge->config()), conversation, "claude"}, generation);
    generation.recordText({"Hello"});
    job.end(Context(), std::move(error));
  };
  bridge->context().cancel();
  end("1", Error("context canceled"));
  end("2", {});  // it had just finished
  Answers afterwards(*bridge);
  afterwards.flushPendingMessages(Context());
  EXPECT_THAT(sent(), ElementsAre("1 Hello\n\nPelora ended before this was finished.", "2 Hello"));
}

}  // namespace
}  // namespace pelora::chat
