/*
 * Runs turns of the built-in cloud and local adapters against a fake service and a fake chat
 * model, and checks the events each turn reports. The fixture installs a model file that leads to
 * the fake model, makes a request for the signed-in user, and renders events as short strings. A
 * turn normally goes from "running" through its text to a final status, after which its queue
 * closes. Other tests cover finding JSON in an answer, completions without a turn, and the choice
 * of a planner.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fakes/bridge.h"
#include "fakes/chat_model.h"
#include "fakes/cloud.h"
#include "fakes/model_file.h"
#include "fakes/patience.h"
#include "runtime/built_in_adapters.h"
#include "runtime/plain_completion.h"
#include "runtime/protocol/lifecycle_execution.h"
#include "runtime/store.h"

using testing::AnyOf;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace pelora::runtime {
namespace {

using fakes::need;
using fakes::reasonOf;
using Events = std::vector<std::string>;

// Sends one piece and then keeps the reply open until the request's context ends, so a test can
// break into an answer that has begun.
void saysOneAndWaits(http::Request& request, http::ResponseWriter& reply) {
  need(fakes::sayText(reply, "One"));
  (void)request.context.sleep(1h);
}

// The built-in models with a service and a local model that say what a test wants.
class CompletionsTest : public testing::Test {
 protected:
  CompletionsTest() {
    ::setenv("LLAMA_DIR", fakes::modelServers.c_str(), 1);
    // The file holds no model, only JSON that names where answers come from. It has to exist
    // before a test looks for installed models.
    need(files::makeFolders(file.parent_path()));
    need(files::replace(file, json::encode(fakes::ModelFile{.answersFrom = model.address()})));
    need(addBuiltInAdapters(adapters, patience, models));
    adapters.complete();
  }

  Provider provider(std::string_view id) { return need(adapters.resolve(patience, id)); }

  // Tenant 3, user 7 and the service are those the bridge is signed in with. Tests change one side
  // to make them differ.
  ExecutionRequest request(std::string input = "Why?") const {
    ExecutionRequest request;
    request.requestID = "r1";
    request.tenantID = 3;
    request.userID = 7;
    request.service = bridge.account().service;
    request.logicalConversationID = "chat:1";
    request.segmentID = "s1";
    request.instructions = "Be brief";
    request.input = std::move(input);
    return request;
  }

  // The next event of a turn as "status.changed running"; "closed" after the last one.
  std::string next(const SessionHandle& turn) {
    auto event = turn.events->pop(patience);
    if (!event) return patience.ended() ? "nothing" : "closed";
    // Each event must be valid, belong to the requested conversation and segment, and have a
    // higher sequence than the one before; exchange() hands over the old number while storing the
    // new one.
    EXPECT_EQ(reasonOf(validateEvent(*event)), "");
    EXPECT_EQ(event->logicalConversationID + event->segmentID, "chat:1s1");
    EXPECT_GT(event->sequence, std::exchange(sequence, event->sequence));
    // The four fields are simply joined. An event that fills none of them, such as the one for
    // usage, comes out as its kind and a space.
    const auto& data = event->data;
    return event->kind + " " + data.text + data.summary + data.status + data.message;
  }
  Events rest(const SessionHandle& turn) {
    Events events;
    while (events.empty() || events.back() != "closed") events.push_back(next(turn));
    // The next turn counts afresh, so a turn has to be read to its end before another is checked.
    sequence = 0;
    return events;
  }
  Events take(std::string_view id, const ExecutionRequest& request) {
    return rest(need(provider(id).adapter->start(life, request)));
  }

  // The limit on waiting applies to reads and calls. Turns started with the other context aren't
  // ended by it.
  const Context patience = fakes::patience(), life;
  std::uint64_t sequence = 0;
  Queue<char> goOn{10};
  fakes::Cloud cloud;
  fakes::ChatModel model;
  // The base address ends in two slashes, yet requests must arrive under plain paths such as
  // /chat/complete.
  fakes::TestBridge bridge{{}, [&](Config& config) { config.apiBase = cloud.apiBase() + "//"; }};
  const fs::path file = bridge.folder() / "data/models/nonsense.gguf";
  // The adapters are given the models and the models the bridge, so they are declared in this
  // order and go away in the reverse one.
  models::Models models{*bridge};
  AdapterRegistry adapters;
};

TEST_F(CompletionsTest, TheServiceAnswersWhoeverIsSignedIn) {
  auto hosted = provider("cloud-desktop").instance;
  EXPECT_TRUE(hosted.ready());
  EXPECT_EQ(hosted.location, "cloud");
  cloud.replace("/chat/complete", fakes::answers(200, R"({"Content":"Because."})"));
  // The service replies in one piece, so the single delta already has the whole text.
  EXPECT_THAT(take("cloud-desktop", request()),
              ElementsAre("status.changed running", "message.delta Because.", "message.completed Because.",
                          "status.changed completed", "closed"));
  auto asked = cloud.calls("/chat/complete");
  ASSERT_EQ(asked.size(), 1u);
  EXPECT_EQ(asked[0].body, R"({"System":"Be brief","User":"Why?","Feature":"general"})");

  // Somebody else's words aren't sent in the name of whoever has signed in meanwhile.
  need(bridge->configuration().update([](Config& config) { config.userID = 8; }));
  // Index 1 is the event after "status.changed running", which comes even when a turn is refused.
  EXPECT_EQ(take("cloud-desktop", request())[1], "error somebody else has signed in");
  need(bridge->configuration().update([](Config& config) { config.userID = 7; }));
  auto elsewhere = request();
  elsewhere.service = "https://other.test";  // where the same numbers are somebody else
  EXPECT_EQ(take("cloud-desktop", elsewhere)[1], "error somebody else has signed in");
  need(bridge->configuration().update([](Config& config) { config.accessToken = ""; }));
  EXPECT_EQ(provider("cloud-desktop").instance.health.state, "authentication-required");
  // Still the one call from the beginning, so neither refused turn reached the service.
  EXPECT_EQ(cloud.calls("/chat/complete").size(), 1u);
}

TEST_F(CompletionsTest, ATurnTellsWhatTheServiceDidWrong) {
  // A plain body is trimmed and quoted, and from JSON only its "error" is told: the trace in the
  // 500 stays out of the message. The reply that breaks off is recognised by the address in the
  // connection's error.
  const std::tuple<http::Handler, const char*> cases[] = {
      {fakes::answers(401), "session expired - sign in again in the web app"},
      {fakes::answers(503, " overloaded "), "cloud completion HTTP 503: overloaded"},
      {fakes::answers(500, R"({"trace":"main.go:7"})"), "cloud completion HTTP 500"},
      {fakes::answers(429, R"({"error":"monthly limit reached"})"), "cloud completion HTTP 429: monthly limit reached"},
      {fakes::answers(200, "<html>"), "malformed cloud completion response"},
      {fakes::answers(200, R"({"Content":" "})"), "the model gave an empty answer"},
      {fakes::cutsOff(R"({"Content":"Bec)"), "127.0.0.1"},
  };
  for (const auto& [handler, reason] : cases) {
    cloud.replace("/chat/complete", handler);
    auto events = take("cloud-desktop", request());
    // The shortest failed turn has four events: running, the error, failed and closed. The error
    // is therefore third from the end, whatever text came before it.
    ASSERT_GE(events.size(), 4u) << reason;
    EXPECT_THAT(events[events.size() - 3], AllOf(StartsWith("error "), HasSubstr(reason)));
    EXPECT_EQ(events[events.size() - 2], "status.changed failed");
  }
}

TEST_F(CompletionsTest, ALocalModelIsHeardWhileItSpeaks) {
  // 202 characters ending in a full stop, with no line feed after them.
  const auto slowly = "H" + std::string(200, 'm') + '.';
  model.then([&](http::Request& request, http::ResponseWriter& reply) {
    for (auto thought : {"I count", " up.\n", "\n", slowly.c_str(), " That", " is easy."}) {
      need(fakes::sayDelta(reply, fmt::format(R"({{"reasoning_content":{}}})", json::encode(thought))));
    }
    (void)goOn.pop(request.context);
    need(fakes::sayText(reply, "One"));
    (void)goOn.pop(request.context);
    fakes::says({" two"})(request, reply);
  });
  auto asked = request();
  asked.response = {"json", {R"({"type":"object"})"}};
  asked.modelID = "default";
  auto turn = need(provider("local-desktop").adapter->start(life, asked));
  EXPECT_EQ(next(turn), "status.changed running");
  EXPECT_EQ(next(turn), "reasoning.summary I count up.");
  EXPECT_EQ(next(turn), "reasoning.summary " + slowly);
  // The model waits for this before its first word, which shows that the two summaries above came
  // while it was still thinking.
  goOn.offer({});
  EXPECT_EQ(next(turn), "reasoning.summary That is easy.");
  EXPECT_EQ(next(turn), "message.delta One");
  goOn.offer({});
  // The first space is put in by next(), the second belongs to the model's " two".
  EXPECT_THAT(rest(turn),
              ElementsAre("message.delta  two", "message.completed One two", "status.changed completed", "closed"));
  auto question = model.questions().at(0);
  // The request said "default"; the server is asked for the installed model by its name.
  EXPECT_EQ(question["model"], "nonsense");
  // The wish for JSON goes out twice, as a response format with the schema and as words after the
  // instructions.
  EXPECT_EQ(question["response_format"].dump(), R"({"schema":{"type":"object"},"type":"json_object"})");
  EXPECT_THAT(std::string(question["messages"][0]["content"]), StartsWith("Be brief\n\nReturn only valid JSON."));
  EXPECT_EQ(question["messages"][1]["content"], "Why?");

  // The model turns down the constrained request once. The turn must ask again without the format
  // instead of failing, and the last question recorded is that second attempt.
  model.then(fakes::answers(400, R"({"error":{"message":"Failed to initialize samplers"}})"));
  EXPECT_THAT(take("local-desktop", asked), testing::Contains("message.completed Hello"));
  EXPECT_FALSE(model.questions().back().contains("response_format"));
}

// Models are chatty. What can only mean one thing is read, and nothing is made of the rest.
TEST(JSONInAnswers, IsFoundWhereOneTextCanBeMeant) {
  // White space and fences around the JSON are dropped, but a fence inside a string is left alone.
  // In the third row [1] and {} are taken for prose beside the larger object. The same object
  // twice counts as one, while two different objects, or one that breaks off, leave the answer as
  // it was.
  constexpr std::pair<std::string_view, std::string_view> cases[] = {
      {" {\"a\": [1]}\n", "{\"a\": [1]}"},
      {"```json\n{\"a\":\"```\"}\n```", "{\"a\":\"```\"}"},
      {"As in [1], {this} and {}:\n\n{\"a\":{\"b\":1}}\n\nGood luck!", "{\"a\":{\"b\":1}}"},
      {"[{\"a\":1},{\"a\":2}] it is", "[{\"a\":1},{\"a\":2}]"},
      {"{\"a\":1}\nAgain: {\"a\":1}", "{\"a\":1}"},
      {"```\n[1, 2]\n```", "[1, 2]"},
      {"{\"a\":1} or {\"a\":2}", "{\"a\":1} or {\"a\":2}"},
      {"{\"a\":[{\"b\":1},{\"b\"", "{\"a\":[{\"b\":1},{\"b\""},
      {"It is done.", "It is done."},
      {"", ""},
  };
  for (const auto& [answer, json] : cases) EXPECT_EQ(jsonIn(answer), json);
}

TEST_F(CompletionsTest, ALongConversationGoesOnInASmallModel) {
  need(bridge->configuration().update([](Config& config) { config.localModelCtxSize = 2048; }));
  model.takeAtMost(3000);  // less than usual texts of that size would be
  auto asked = request("Conversation so far:\n\n");
  for (int i = 0; i < 1000; ++i) asked.input += fmt::format("User: {}\n\n", i);
  // Marks how much of the input may be shortened: 22 characters of heading and 10,890 of turns,
  // 10,912 in all. The question added next lies outside it and has to arrive whole.
  asked.earlierConversation = asked.input.size();
  asked.input += "User: Why?";
  EXPECT_THAT(take("local-desktop", asked), testing::Contains("message.completed Hello"));
  std::string question = model.questions().at(0)["messages"][1]["content"];
  // The heading stays, a note says that something was left out, and the newest words are still at
  // the end.
  EXPECT_THAT(question, testing::AllOf(StartsWith("Conversation so far:\n\n(This isn't all of it"),
                                       testing::EndsWith("User: Why?")));

  auto told = request();
  // Here the length is in the instructions and no earlier conversation is marked, but the turn
  // must still reach an answer.
  told.instructions = std::string(9000, 'x');
  EXPECT_THAT(take("local-desktop", told), testing::Contains("message.completed Hello"));

  // Running out of room midway is a failure, yet the words already said are completed first, so
  // they aren't lost with it.
  model.then(fakes::saysUntilItIsFull({"One"}));
  EXPECT_THAT(take("local-desktop", request()),
              ElementsAre("status.changed running", "message.delta One", "message.completed One",
                          StartsWith("error The model had no room left"), "status.changed failed", "closed"));
}

TEST_F(CompletionsTest, AStoppedAnswerKeepsWhatWasSaid) {
  auto local = provider("local-desktop").adapter;
  // One waiting answer for each pass: the first is ended by stop(), the second by interrupt(),
  // with the same events expected.
  model.then(saysOneAndWaits).then(saysOneAndWaits);
  for (int i = 0; i < 2; ++i) {
    auto turn = need(local->start(life, request()));
    next(turn);
    EXPECT_EQ(next(turn), "message.delta One");
    // A second turn for the same conversation and segment is refused while the first is still
    // going.
    EXPECT_TRUE(local->start(life, request()).error().is(stillWorking));
    need(i == 0 ? turn.turn->stop(patience) : turn.turn->interrupt(patience));
    EXPECT_THAT(rest(turn), ElementsAre("message.completed One", "status.changed cancelled", "closed"));
    // Stopping a turn that is already over must succeed as well.
    need(turn.turn->stop(patience));
  }
  // Both waiting answers are used up, so the model gives its usual one, and the adapter has to be
  // free to take the turn.
  EXPECT_EQ(take("local-desktop", request())[1], "message.delta Hello");
}

TEST_F(CompletionsTest, NothingIsToldAfterTheEndOfATurnsContext) {
  std::atomic<int> said = 0;
  // Talks until the connection or the request ends, counting the pieces so that the test can tell
  // how far it has got.
  auto talks = [&](http::Request& request, http::ResponseWriter& reply) {
    while (fakes::sayText(reply, "a") && request.context.sleep(100us)) ++said;
  };
  auto local = provider("local-desktop").adapter;
  for (bool isGone : {false, true}) {
    auto context = life.child();
    model.then(talks);
    auto turn = need(local->start(context, request()));
    EXPECT_EQ(next(turn), "status.changed running");
    EXPECT_THAT(next(turn), StartsWith("message.delta a"));
    // Nobody reads events during this wait, so the turn is cancelled while it has more to tell
    // than the queue can take.
    for (said = 0; said < 100 && patience.sleep(1ms);) {  // more than fit into the queue
    }
    // The second pass also renews the registry and lets go of the adapter while its turn is going.
    if (isGone) adapters.renew(), local.reset();
    context.cancel();
    auto events = rest(turn);
    // Unlike stop(), the end of the context brings no completed message and no status. Pieces
    // already queued may still be read before the queue closes.
    EXPECT_THAT(events, Each(AnyOf(StartsWith("message.delta a"), "closed")));
  }
}

TEST_F(CompletionsTest, ATurnTellsWhyALocalModelIsSilent) {
  auto local = provider("local-desktop");
  model.then(saysOneAndWaits);
  auto turn = need(local.adapter->start(life, request()));
  next(turn);
  EXPECT_EQ(next(turn), "message.delta One");
  // Asks for the server that is running the answer, to make it crash midway. The result of the
  // fetch is ignored because only the turn's events matter.
  auto server = need(models.chatServer(patience, need(models.preferredInstalledModel())));
  (void)http::fetch(patience, {.url = server.baseURL + "/crash"});
  EXPECT_THAT(rest(turn), ElementsAre("message.completed One", HasSubstr("The model stopped before"),
                                      "status.changed failed", "closed"));

  EXPECT_EQ(local.instance.models.at(0).id, "nonsense");
  auto chosen = request();
  chosen.modelID = "nonsense";
  need(files::remove(file));
  // A model chosen by name is named in the error. Without a choice, the next line expects the
  // general advice instead.
  EXPECT_THAT(take("local-desktop", chosen)[1], StartsWith("error model \"nonsense\" not installed"));
  EXPECT_EQ(take("local-desktop", request())[1], "error no local model installed; visit Setup -> Local Models");
  EXPECT_EQ(provider("local-desktop").instance.health.message, "no local model installed; visit Setup -> Local Models");

  need(files::replace(file, "{}"));
  // The file is back, so only the setting can be the reason for the refusal.
  need(bridge->configuration().update([](Config& config) { config.localModelsDisabled = true; }));
  EXPECT_EQ(take("local-desktop", chosen)[1], "error local models are disabled on this device");
  EXPECT_EQ(provider("local-desktop").instance.health.state, "unavailable");
}

TEST_F(CompletionsTest, TheServiceCarriesOutARoleAsItWasChosen) {
  cloud.signIn("", 9);  // the call has a token of its own
  // The address given ends in lifecycle-profile, but the call is expected at lifecycle-complete
  // beside it. The spaces around the tenant's code must be gone from the header.
  LifecycleCloudExecution role{
      .delegation = {.url = cloud.apiBase() + "/task/5/lifecycle-profile", .token = "t0k", .tenantCode = " acme "},
      .role = "judge"};
  role.expectedExecutor.providerInstanceID = 12;
  // The capital letter here and the space before the model's name are deliberate: the service
  // answers "anthropic" and "m1", and these must count as equal.
  role.expectedExecutor.provider = "Anthropic";
  role.expectedExecutor.model = " m1";
  auto carryOut = [&](const LifecycleCloudExecution& execution) {
    auto asked = request();
    asked.modelID = "m1";
    asked.profile = "structured";
    // The adapter writes what the service really used into this shared copy, which is why it is
    // read only after the turn has been taken to its end.
    asked.cloudExecution = std::make_shared<LifecycleCloudExecution>(execution);
    auto events = take("cloud-desktop", asked);
    return std::pair(events, asked.cloudExecution->actualProvenance.modelID);
  };
  auto answer = [&](std::string provenance) {
    cloud.replace("/task/5/lifecycle-complete",
                  fakes::answers(200, fmt::format(R"({{"Content":"Met","Usage":{{"inputTokens":5}},"Provenance":{}}})",
                                                  provenance)));
  };

  answer(R"({"provider":"anthropic","modelId":"m1"})");
  auto [events, model] = carryOut(role);
  EXPECT_THAT(events, ElementsAre("status.changed running", "message.delta Met", "message.completed Met",
                                  "usage.updated ", "status.changed completed", "closed"));
  EXPECT_EQ(model, "m1");
  auto asked = cloud.calls("/task/5/lifecycle-complete").at(0);
  EXPECT_EQ(asked.headers.get("X-Code-Agent-Lifecycle-Profile-Token"), "t0k");
  EXPECT_EQ(asked.headers.get("X-Code-Agent-Tenant"), "acme");
  // The delegated token goes in a header of its own, and the user's sign-in isn't sent with it.
  EXPECT_FALSE(asked.headers.has("Authorization"));
  EXPECT_EQ(asked.body, R"({"Role":"judge","ProviderInstanceID":12,"Model":"m1","ReasoningEffort":"",)"
                        R"("System":"Be brief","User":"Why?"})");

  answer(R"({"provider":"anthropic","modelId":"m2"})");
  auto [refused, otherModel] = carryOut(role);
  // The error comes right after "running", so none of the other model's text is told, but the
  // model that answered is still recorded.
  EXPECT_THAT(refused[1], StartsWith("error the service had another model"));
  EXPECT_EQ(otherModel, "m2");

  auto incomplete = role, elsewhere = role;
  // The request asks for "m1", so an expected "m2" contradicts it and the turn ends before a call.
  incomplete.expectedExecutor.model = "m2";
  EXPECT_EQ(carryOut(incomplete).first[1], "error task-scoped cloud lifecycle execution is incomplete");
  elsewhere.delegation.url += "/";
  EXPECT_EQ(carryOut(elsewhere).first[1], "error task-scoped cloud lifecycle URL is invalid");
  // The first answer and the one from the wrong model make two; the last two turns sent nothing.
  EXPECT_EQ(cloud.calls("/task/5/lifecycle-complete").size(), 2u);
}

TEST_F(CompletionsTest, PlainLocalAnswersAreWholeOrAnError) {
  auto says = [](std::string text) { return fmt::format(R"({{"choices":[{{"message":{{"content":"{}"}}}}]}})", text); };
  // The reply around "a" has 41 characters, so 1,048,534 spaces and the line feed bring it to
  // exactly 1,048,576 bytes. The next row adds one more space and must be refused.
  auto longest = says("a") + std::string((1 << 20) - says("a").size() - 1, ' ');  // a line feed follows
  const std::tuple<int, std::string, const char*> cases[] = {
      {200, says(" yes "), "yes"},
      {200, longest, "a"},
      {200, longest + " ", "local model completion exceeded the response limit"},
      {200, says(" "), "local model returned an empty completion"},
      {200, R"({"choices":[]})", "malformed completion from local model"},
      {500, "no memory", "local model HTTP 500: no memory"},
      {500, R"({"error":{"code":500,"message":"no memory"}})", "local model HTTP 500: no memory"},
  };
  for (const auto& [status, body, outcome] : cases) {
    model.then(fakes::answers(status, body));
    // The last argument asks for JSON, so the rows with status 200 send a response format and
    // those with 500 don't.
    auto answer = localCompleteModel(patience, models, "nonsense", "s", "u", status == 200);
    EXPECT_EQ(answer ? *answer : answer.error().text(), outcome);
  }
  auto asked = model.questions();
  EXPECT_EQ(asked[0], json::Value::parse(R"({"model":"nonsense","stream":false,"messages":[
      {"role":"system","content":"s"},{"role":"user","content":"u"}],"response_format":{"type":"json_object"}})"));
  // Index 5 is the first row with status 500.
  EXPECT_FALSE(asked[5].contains("response_format"));
}

TEST_F(CompletionsTest, TheCloudPlansWhereNoLocalModelCan) {
  // This file is there in every row. It must not count as a model that can plan, or the third row
  // would give "local".
  need(files::replace(file.parent_path() / "an-embedding.gguf", ""));
  struct Case {
    const char* requested;
    bool installed, disabled;
    const char *preferred, *token, *planner;
  };
  // A named planner is trimmed and put in lower case, as " Claude " shows. "gpt" gives "local"
  // while a model is installed. Without a usable model the cloud takes over, but only with a
  // token: a blank one leaves "local" in the fourth row. In the last row the model is installed
  // but disabled, which counts as having none.
  const Case cases[] = {
      {" Claude ", false, false, "", "t", "claude"}, {"gpt", true, false, "", "t", "local"},
      {"local", false, false, "", "t", "cloud"},     {"local", false, false, "", " ", "local"},
      {"", false, false, "gone", "t", "cloud"},      {"", true, true, "", "t", "cloud"},
  };
  for (const auto& [requested, installed, disabled, preferred, token, planner] : cases) {
    // The file is already gone in the fourth and fifth rows, so removing it again has to succeed.
    need(installed ? files::replace(file, "{}") : files::remove(file));
    need(bridge->configuration().update([&](Config& config) {
      config.localModelsDisabled = disabled;
      config.preferredLocalModel = preferred;
      config.accessToken = token;
    }));
    EXPECT_EQ(effectivePlanner(models, requested), planner) << requested << installed << disabled << preferred;
  }
}

TEST_F(CompletionsTest, ALocalModelNeedsTheProgramThatRunsIt) {
  EXPECT_TRUE(provider("local-desktop").instance.ready());
  ::setenv("LLAMA_DIR", "/missing", 1);
  // The adapters were made before the variable changed, so the program must be looked for anew
  // each time health is asked for. The constructor sets the variable again for the next test.
  const auto health = provider("local-desktop").instance.health;
  EXPECT_EQ(health.state, "unavailable");
  EXPECT_THAT(health.message, StartsWith("install llama-server"));
  // The model's file is still installed, but without its program it can't plan.
  EXPECT_EQ(effectivePlanner(models, "local"), "cloud");
}

}  // namespace
}  // namespace pelora::runtime
