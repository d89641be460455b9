/*
 * Follows questions to a local model from the HTTP request to the answer that the service keeps. A
 * test queues the model's replies with then(), asks through a Reader or call(), and compares the
 * events, what the model was asked and what the cloud received. Replies are used up in order, also
 * by repeated attempts and tool turns, and a question that finds none queued gets "Hello". Where
 * something has to happen during an answer, the reply waits on goOn.
 */
#include "chat_room.h"
#include "fakes/call.h"
#include "fakes/need.h"
#include "fakes/patience.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace pelora::chat {
namespace {

using Events = std::vector<std::string>;

TEST_F(ChatRoomTest, RefusesWhatItCannotAnswer) {
  // Each answer is only the beginning of what is expected, as some errors go on with details of
  // their own.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"GET", "", R"(405 {"error":"POST only"})"},
      {"POST", "{", R"(400 {"error":"parse request: )"},
      {"POST", R"({"model":""})", R"(400 {"error":"model field required"})"},
      {"POST", R"({"model":"gone"})", R"(404 {"error":"model \"gone\" not installed)"},
      {"POST", R"({"model":"nonsense","messages":{}})", R"(400 {"error":"parse messages: )"},
  };
  for (const auto& [method, body, answer] : cases) {
    EXPECT_THAT(call(method, "/v1/chat/completions", body), StartsWith(answer));
  }
  EXPECT_THAT(call("POST", "/v1/chat/completions", std::string(5 << 20, ' ')), StartsWith("400 "));
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.localModelsDisabled = true; }));
  EXPECT_THAT(call("POST", "/v1/chat/completions", R"({"model":"nonsense"})"), StartsWith("403 "));
}

TEST_F(ChatRoomTest, RunsToolsUntilTheModelAnswers) {
  // The call with index 1 arrives first, and the arguments of index 0 come in two pieces, {"que
  // and ry":"gauge"}, to be joined into {"query":"gauge"}. The empty id and name of the last piece
  // must not replace those already there. The calls run by index, so the search comes first.
  auto inPieces = [](http::Request&, http::ResponseWriter& reply) {
    for (auto delta :
         {R"({"content":"Let me look. "})",
          R"({"tool_calls":[{"index":1,"id":"b","function":{"name":"no_such_tool"}}]})",
          R"({"tool_calls":[{"index":0,"id":"a","function":{"name":"pelora_search","arguments":"{\"que"}}]})",
          R"({"tool_calls":[{"index":0,"id":"","function":{"name":"","arguments":"ry\":\"gauge\"}"}}]})"}) {
      EXPECT_TRUE(fakes::sayDelta(reply, delta));
    }
  };
  model.then(inPieces)
      .then(fakes::wantsTool("pelora_read_doc", "[1"))
      .then(fakes::wantsTool("propose_edit", R"({"op":"insert","content_markdown":"New"})"))
      .then(fakes::says({"Here ", "it is"}));
  Reader reader(question(""));
  auto started = [](std::string name) {
    return fmt::format(R"(tool_call: {{"name":"{}","status":"executing"}})", name);
  };
  auto done = [](std::string name) { return fmt::format(R"(tool_call: {{"name":"{}","status":"complete"}})", name); };
  EXPECT_THAT(reader.rest(),
              ElementsAre("Let me look. ", started("pelora_search"), done("pelora_search"), started("no_such_tool"),
                          done("no_such_tool"), started("pelora_read_doc"), done("pelora_read_doc"),
                          started("propose_edit"), HasSubstr(R"(edit_proposal: {"editProposal":true)"),
                          done("propose_edit"), "\n\n", "Here ", "it is", "[DONE]"));

  auto asked = model.questions();
  ASSERT_EQ(asked.size(), 4u);
  EXPECT_EQ(asked[0]["tools"][0]["function"]["name"], "pelora_search");
  // An opening message, the question, the first request for two tools with its two results, then
  // two more requests with one result each: 2 + 3 + 2 + 2 = 9.
  const auto& messages = asked[3]["messages"];
  ASSERT_EQ(messages.size(), 9u);
  EXPECT_EQ(messages[2]["tool_calls"][0]["function"]["arguments"], R"({"query":"gauge"})");
  EXPECT_EQ(messages[3]["tool_call_id"], "a");
  EXPECT_EQ(messages[4],
            json::Value::parse(R"({"role":"tool","content":"error: unknown tool: no_such_tool","tool_call_id":"b"})"));
  EXPECT_THAT(messages[6]["content"], StartsWith("error: could not parse arguments for pelora_read_doc: "));
  EXPECT_THAT(messages[8]["content"], StartsWith("Edit proposed."));
}

TEST_F(ChatRoomTest, AModelThatOnlyUsesToolsHasToAnswerInTheEnd) {
  // With one turn allowed, the first call is run and the second is not. The third question repeats
  // the messages of the second without tools, and the stream ends even though the model asks for
  // one again.
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.maxToolTurns = 1; }));
  for (int i = 0; i < 3; ++i) model.then(fakes::wantsTool("pelora_list_spaces"));
  EXPECT_EQ(Reader(question("")).rest().back(), "[DONE]");
  auto asked = model.questions();
  ASSERT_EQ(asked.size(), 3u);
  EXPECT_TRUE(asked[1].contains("tools"));
  EXPECT_FALSE(asked[2].contains("tools"));
  EXPECT_EQ(asked[2]["messages"], asked[1]["messages"]) << "calls that were not run";
}

TEST_F(ChatRoomTest, AModelThatRefusesToolsGetsNoneFromThenOn) {
  // The refusal costs one extra request: the first goes out with tools, the same question is asked
  // again without, and the next question starts without them, which makes three.
  model.then(fakes::answers(500, "no template for tools"));
  EXPECT_THAT(Reader(question("")).rest(), ElementsAre("Hello", "[DONE]"));
  EXPECT_THAT(Reader(question("")).rest(), ElementsAre("Hello", "[DONE]"));
  auto asked = model.questions();
  ASSERT_EQ(asked.size(), 3u);
  EXPECT_TRUE(asked[0].contains("tools"));
  EXPECT_FALSE(asked[1].contains("tools") || asked[2].contains("tools"));
  EXPECT_THAT(asked[1]["messages"][0]["content"], testing::Not(HasSubstr("pelora_search")));
}

TEST_F(ChatRoomTest, AServerThatRefusesEverythingSaysNothingAboutTools) {
  // One refusal for the attempt with tools and one for the attempt without. As the second fails
  // too, tools are not to blame, and the next question carries them again.
  model.then(fakes::answers(500)).then(fakes::answers(500));
  EXPECT_THAT(Reader(question("")).rest(), ElementsAre(R"(error: {"error":"llama-server HTTP 500: oops"})", "[DONE]"));
  EXPECT_THAT(Reader(question("")).rest(), ElementsAre("Hello", "[DONE]"));
  EXPECT_TRUE(model.questions().back().contains("tools"));
}

TEST_F(ChatRoomTest, AQuestionMayBeTooLong) {
  const std::string error = R"(error: {"error":"This message is too long for this model; send a shorter one"})";
  EXPECT_THAT(Reader(question("")).rest(), ElementsAre("Hello", "[DONE]"));
  const auto usual = model.questions().at(0);
  // Leaves room for a request without tools but not for one with them. If the usual request had
  // 8000 bytes, 6000 of them tools, the limit would be 8000 - 4500 = 3500: too little for all
  // 8000, enough for the other 2000.
  const auto most = usual.dump().size() - usual["tools"].dump().size() * 3 / 4;
  model.takeAtMost(most);
  // A text as long as the limit is too much even without tools, as the rest of the request comes
  // on top.
  EXPECT_THAT(Reader(question("", std::string(most, 'x'))).rest(), ElementsAre(error, "[DONE]"));
  EXPECT_THAT(Reader(question("")).rest(), ElementsAre("Hello", "[DONE]"));
  EXPECT_FALSE(model.questions().back().contains("tools")) << "they take too much room beside it";
  model.takeAtMost(SIZE_MAX);
  EXPECT_THAT(Reader(question("")).rest(), ElementsAre("Hello", "[DONE]"));
  EXPECT_TRUE(model.questions().back().contains("tools")) << "the model can use them all the same";
}

TEST_F(ChatRoomTest, AnAnswerThatHadNoRoomIsNotWhole) {
  constexpr auto error = R"(error: {"error":"The model had no room left before its answer was complete)";
  for (const Events& said : {Events{"Hel"}, Events{}}) {  // it may have been thinking all the time
    model.then(fakes::saysUntilItIsFull(said));
    auto events = Reader(question("")).rest();
    ASSERT_EQ(events.size(), said.size() + 2);
    EXPECT_THAT(events[said.size()], StartsWith(error));
  }
  model.then(fakes::saysUntilItIsFull({"Hel"}));
  EXPECT_THAT(call("POST", "/v1/chat/completions", R"({"model":"nonsense","messages":[]})"), StartsWith("502 "));
}

TEST_F(ChatRoomTest, AServerThatFailsLeavesWhatItHasSaid) {
  const std::string nothing = "No response was generated. Please try again.",
                    stopped = R"(error: {"error":"The model stopped before its answer was complete)";
  auto breaksOff = [](std::string begun) {
    return [=](http::Request&, http::ResponseWriter& reply) {
      EXPECT_TRUE(reply.write(begun) && reply.flush());
      throw std::runtime_error("a server that dies");
    };
  };
  const std::string hello = "data: {\"choices\":[{\"delta\":{\"content\":\"Hel\"}}]}\n\n";
  auto thinks = [](http::Request& request, http::ResponseWriter& reply) {
    EXPECT_TRUE(fakes::sayDelta(reply, R"({"reasoning_content":"Let me see"})"));
    fakes::says({""})(request, reply);
  };
  // Text already passed on stays, and what follows depends on the end: a broken stream gives an
  // error, while one that ends properly with nothing but blanks or thoughts gives the request to
  // try again. Data that holds no delta is skipped without ending the answer.
  const std::pair<http::Handler, Events> cases[] = {
      {breaksOff(hello + "data: {\"choices\":[{\"de"), {"Hel", stopped, "[DONE]"}},
      {breaksOff("data: {\"choices"), {stopped, "[DONE]"}},
      {breaksOff(hello + "data: " + std::string(2 << 20, 'x')), {"Hel", "error: ", "[DONE]"}},
      {fakes::says({}), {nothing, "[DONE]"}},
      {fakes::says({"\n", " "}), {"\n", " ", nothing, "[DONE]"}},
      {thinks, {R"(status: {"message":"Let me see"})", nothing, "[DONE]"}},
      {fakes::answers(200, "data: nonsense\n\ndata: {}\n\ndata: [1]\n\n" + hello), {"Hel", "[DONE]"}},
      {fakes::answers(200, "data: {\"error\":{\"message\":\"out of memory\"}}\n\n"),
       {R"(error: {"error":"The model broke off its answer; ask again. Its server says: out of memory"})", "[DONE]"}},
  };
  for (const auto& [answer, expected] : cases) {
    model.then(answer);
    auto events = Reader(question("")).rest();
    ASSERT_EQ(events.size(), expected.size()) << testing::PrintToString(events);
    for (std::size_t i = 0; i < events.size(); ++i) EXPECT_THAT(events[i], StartsWith(expected[i]));
  }

  // The edit proposal has already reached the reader, and the later failure is named instead of
  // the plain request to try again.
  model.then(fakes::wantsTool("propose_edit", R"({"op":"insert","content_markdown":"New"})")).then(fakes::answers(500));
  auto events = Reader(question("")).rest();
  EXPECT_EQ(events[events.size() - 2], R"(error: {"error":"llama-server HTTP 500: oops"})");

  // Without any text, asking again is all there is to say.
  model.then(fakes::wantsTool("pelora_list_spaces")).then(fakes::answers(500));
  EXPECT_THAT(Reader(question("")).rest(),
              ElementsAre(StartsWith("tool_call"), StartsWith("tool_call"), nothing, "[DONE]"));
}

// Who waits for a busy model, too: nothing else would tell that there was no answer.
TEST_F(ChatRoomTest, AnAnswerThatRunsOutOfTimeIsNotWhole) {
  // Loads the model beforehand, so that the short limits below are spent on the answer and not on
  // the start of its server.
  ASSERT_TRUE(models.chatServer(fakes::patience(), fakes::need(models.preferredInstalledModel())));
  auto answer = [&](const std::string& said, Duration time) {
    model.then([=, this](http::Request& request, http::ResponseWriter& reply) {
      if (!said.empty()) (void)fakes::sayText(reply, said);
      (void)goOn.pop(request.context);
    });
    // A chat of its own with the short limit, called through its room and not through the
    // fixture's server. The model's reply waits on goOn, which nobody offers here, so it is the
    // limit that ends the answer.
    LocalChat hasty(*bridge, toolbox, wiki, skills, models, answers, time);
    auto reply = fakes::call(hasty.room(), "POST", "/v1/chat/completions", question("7").body).body;
    EXPECT_THAT(reply, HasSubstr(R"(data: {"error":"The model took too long)"));
    EXPECT_THAT(reply, HasSubstr("data: [DONE]"));
    return reply;
  };
  answer("", 500ms);
  bool isTold = false;
  // Doubles from 500ms to 16s, so there are at most six tries.
  for (Duration time = 500ms; !isTold && time < 20s; time *= 2) {  // a busy machine may not come to ask the model
    isTold = answer("One", time).find("One") != std::string::npos;
  }
  EXPECT_TRUE(isTold);
}

TEST_F(ChatRoomTest, AnswersAtOnceToWhoeverCannotReadAStream) {
  auto ask = [&] {
    return call("POST", "/v1/chat/completions", R"({"model":"nonsense","messages":[{"role":"user","content":"Hi"}]})");
  };
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.maxToolTurns = 2; }));
  model
      .then([](http::Request& request, http::ResponseWriter& reply) {
        (void)fakes::sayText(reply, "Let me see.");
        fakes::wantsTool("pelora_list_spaces")(request, reply);
      })
      .then(fakes::wantsTool("propose_edit", R"({"op":"insert","content_markdown":"New"})"))
      .then(fakes::wantsTool("pelora_list_spaces"))  // once too often
      .then(fakes::says({"T", "wo"}));
  // Only the text of the last turn is the answer; "Let me see." came before a tool and is left
  // out.
  EXPECT_EQ(ask(),
            R"(200 {"choices":[{"index":0,"message":{"role":"assistant","content":"Two"},"finish_reason":"stop"}]})");
  auto asked = model.questions();
  ASSERT_EQ(asked.size(), 4u);
  // After the opening message and the question, each turn adds a request and its result, which
  // puts the results at 3 and 5. The third call was over the limit of two and left nothing.
  EXPECT_THAT(asked[3]["messages"][3]["content"], StartsWith("[]\n"));
  EXPECT_THAT(asked[3]["messages"][5]["content"], StartsWith("error: nobody has this conversation open"));

  model
      .then([](http::Request& request, http::ResponseWriter& reply) {
        (void)fakes::sayText(reply, "Let me see.");
        fakes::wantsTool("pelora_list_spaces")(request, reply);
      })
      .then(fakes::says({}));
  EXPECT_THAT(ask(), HasSubstr(R"("content":"No response was generated. Please try again.")"));

  model.then(fakes::answers(400)).then(fakes::answers(400));
  EXPECT_EQ(ask(), R"(502 {"error":"llama-server HTTP 400: oops"})");
  // Only one failure is queued, and a further attempt would get "Hello". Once the model has taken
  // tools, a failure is not put down to them and is not tried again without.
  model.then(fakes::wantsTool("pelora_list_spaces")).then(fakes::answers(500));
  EXPECT_EQ(ask(), R"(502 {"error":"llama-server HTTP 500: oops"})");
}

TEST_F(ChatRoomTest, AnAnswerOutlivesItsClient) {
  model.then(saysOneThenTwo());
  Reader first(question("7"));
  EXPECT_EQ(first.head().headers.get("X-Pelora-Bridge-Owns-Persistence"), "1");
  EXPECT_EQ(first.next(), "One");
  first.hangUp();
  EXPECT_EQ(call("GET", "/chat/active?conversationId=7"),
            R"(200 {"active":true,"state":"streaming","contentSoFar":"One","model":"nonsense"})");

  // Both join in the middle: what was said so far comes as one event, then each gets the live
  // pieces. One offer is enough, since both follow the same reply.
  Reader second(attach("7")), third(attach("7"));
  EXPECT_EQ(second.next(), "One");
  EXPECT_EQ(third.next(), "One");
  goOn.offer({});
  EXPECT_THAT(second.rest(), ElementsAre(" two", "[DONE]"));
  EXPECT_THAT(third.rest(), ElementsAre(" two", "[DONE]"));
  EXPECT_THAT(stored(1), ElementsAre("/chat/7/append One two"));
  EXPECT_THAT(Reader(attach("7")).rest(), ElementsAre("One two", "[DONE]"));
  EXPECT_THAT(Reader(attach("8")).rest(), ElementsAre("[DONE]"));
}

TEST_F(ChatRoomTest, AConversationIsThereWhileItsModelLoads) {
  const auto file = bridge.folder() / "data/models/nonsense.gguf";
  ASSERT_TRUE(files::replace(file, json::encode(fakes::ModelFile{.loadingTime = 300, .answersFrom = model.address()})));
  auto isActive = [&] { return call("GET", "/chat/active?conversationId=7").find("true") != std::string::npos; };
  const auto patience = fakes::patience();
  Reader first(question("7"));
  // Hanging up before the chat knows the conversation could lose the question, so this waits until
  // it is listed as active.
  while (!isActive() && patience.sleep(1ms)) {
  }
  first.hangUp();
  EXPECT_THAT(Reader(attach("7")).rest(), ElementsAre("Hello", "[DONE]"));
  EXPECT_THAT(stored(1), ElementsAre("/chat/7/append Hello"));

  // A server that is already running would answer at once; it has to go before the loading time in
  // the new file can count.
  models.stopLanguageModels();
  ASSERT_TRUE(files::replace(file, json::encode(fakes::ModelFile{.loadingTime = 60'000})));
  Reader second(question("7"));
  while (!isActive() && patience.sleep(1ms)) {
  }
  EXPECT_EQ(stop("7"), R"(200 {"stopped":true})");
  EXPECT_THAT(second.rest(), ElementsAre("[DONE]"));

  ASSERT_TRUE(files::replace(file, json::encode(fakes::ModelFile{.says = "no memory", .exitCode = 3})));
  EXPECT_EQ(Reader(question("7")).head().status, 500);
}

TEST_F(ChatRoomTest, AModelThatCannotLoadEndsNoAnswer) {
  ASSERT_TRUE(files::replace(bridge.folder() / "data/models/broken.gguf",
                             json::encode(fakes::ModelFile{.says = "no memory", .exitCode = 3})));
  model.then(saysOneThenTwo());
  Reader first(question("7"));
  EXPECT_EQ(first.next(), "One");
  auto other = question("7");
  // The first "nonsense" in the body is the model's name, and 8 is its length. The conversation
  // stays 7, so this checks that a question whose model fails to load leaves the running answer
  // alone.
  other.body.replace(other.body.find("nonsense"), 8, "broken");
  EXPECT_EQ(Reader(other).head().status, 500);
  goOn.offer({});
  EXPECT_THAT(first.rest(), ElementsAre(" two", "[DONE]"));
}

TEST_F(ChatRoomTest, WithoutAConversationItEndsWithItsClient) {
  Event left;
  model.then([&](http::Request& request, http::ResponseWriter& reply) {
    (void)fakes::sayText(reply, "One");
    // Hanging up has to reach the model: its request ends here only because the chat lets go of it
    // once the reader has left.
    EXPECT_TRUE(request.context.awaitEnd(fakes::patience()));
    left.set();
  });
  Reader reader(question(""));
  EXPECT_EQ(reader.next(), "One");
  reader.hangUp();
  EXPECT_TRUE(left.await(fakes::patience()));
  EXPECT_TRUE(cloud.calls().empty());
}

TEST_F(ChatRoomTest, StoppingKeepsWhatWasSaid) {
  Event storing;
  // Holds the service's reply back until mayStore is offered, so the answer is over for its
  // readers while it is still being stored.
  cloud.replace("/chat/", [&](http::Request& request, http::ResponseWriter&) {
    storing.set();
    (void)mayStore.pop(request.context);
  });
  model.then(saysOneThenTwo());
  Reader reader(question("7"));
  EXPECT_EQ(reader.next(), "One");
  EXPECT_EQ(stop("7"), R"(200 {"stopped":true})");
  EXPECT_EQ(reader.next(), "[DONE]");

  // Nobody waits for the service to store it.
  ASSERT_TRUE(storing.await(fakes::patience()));
  EXPECT_THAT(Reader(attach("7")).rest(), ElementsAre("One", "[DONE]"));
  EXPECT_EQ(stop("7"), R"(200 {"stopped":false})");
  mayStore.offer({});
  EXPECT_THAT(stored(1), ElementsAre("/chat/7/append One"));
}

TEST_F(ChatRoomTest, QuittingLeavesWhatWasSaidAsUnfinished) {
  model.then(saysOneThenTwo());
  Reader reader(question("7"));
  EXPECT_EQ(reader.next(), "One");
  bridge->context().cancel();
  bridge->tasks().stop();
  // A second Answers on the same bridge takes the part of the next start. It finds what the first
  // one left, so unfinished text must outlast the object that gathered it, and it is stored with a
  // note on how it ended.
  Answers afterwards(*bridge);
  afterwards.flushPendingMessages(Context());
  EXPECT_THAT(stored(1), ElementsAre("/chat/7/append One\n\nPelora ended before this was finished."));
}

TEST_F(ChatRoomTest, ANewQuestionReplacesOneThatIsBeingAnswered) {
  model.then(saysOneThenTwo());
  Reader first(question("7"));
  EXPECT_EQ(first.next(), "One");
  Reader second(question("7"));
  EXPECT_THAT(first.rest(), ElementsAre("[DONE]"));
  EXPECT_THAT(second.rest(), ElementsAre("Hello", "[DONE]"));

  // One that follows the end at once doesn't.
  Reader third(question("7"));
  while (third.next() != "[DONE]") {
  }
  EXPECT_THAT(Reader(question("7")).rest(), ElementsAre("Hello", "[DONE]"));
  // One for each finished answer; the "One" of the replaced question is not stored.
  EXPECT_THAT(stored(3), ElementsAre("/chat/7/append Hello", "/chat/7/append Hello", "/chat/7/append Hello"));
}

TEST_F(ChatRoomTest, AnAnswerBelongsToWhoeverAsked) {
  auto signIn = [&](const std::string& token, int user) {
    ASSERT_TRUE(bridge->configuration().update([&](Config& config) {
      config.accessToken = token;
      config.userID = std::uint64_t(user);
    }));
  };
  cloud.signIn("other-token", 8);
  model.then([&](http::Request& request, http::ResponseWriter& reply) {
    (void)fakes::sayText(reply, "One");
    (void)goOn.pop(request.context);
    // Runs after the other user has signed in, so the tool is refused and the model is told why,
    // yet the reader who asked still gets the rest.
    fakes::wantsTool("pelora_list_spaces")(request, reply);
  });
  model.then(fakes::says({" two"}));
  Reader reader(question("7"));
  EXPECT_EQ(reader.next(), "One");
  signIn("other-token", 8);
  EXPECT_THAT(Reader(attach("7")).rest(), ElementsAre("[DONE]")) << "somebody else's";
  EXPECT_EQ(stop("7"), R"(200 {"stopped":false})");
  goOn.offer({});
  EXPECT_THAT(reader.rest(), ElementsAre(StartsWith("tool_call"), StartsWith("tool_call"), "\n\n", " two", "[DONE]"));
  EXPECT_EQ(model.questions().back()["messages"].back()["content"], "error: somebody else has signed in");
  EXPECT_THAT(stored(0), ElementsAre());
  signIn("access-token", 7);
  // The text was held back while user 8 was signed in; it goes out once user 7, who asked, is
  // back. The blank line parts the text before the tool from the text after it.
  answers.flushPendingMessages(Context());
  EXPECT_THAT(stored(1), ElementsAre("/chat/7/append One\n\n two"));
}

}  // namespace
}  // namespace pelora::chat
