/*
 * Plays both ends of a transcription against the routes behind a real server on this machine. A
 * POST creates a session and gives its id and pin, with which a page then opens the events socket
 * and a source the ingest socket. Sound goes in at the source, passes through a fake model server
 * and comes out at the page as JSON events, until the socket is closed. While a session is being
 * recorded it holds the only place, and another begin gets a 409.
 */
#include "models/transcription_routes.h"

#include <gmock/gmock.h>

#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/model_file.h"
#include "fakes/patience.h"
#include "http/client.h"
#include "http/server.h"
#include "http/web_socket.h"

using testing::Contains;
using testing::HasSubstr;

namespace pelora::models {
namespace {

// The origin of the app's page. Creating a session and opening the events socket are refused
// without it, while the ingest socket needs none.
constexpr const char* page = "pelora-app://localhost";

struct Created {
  std::string id, pin;

  // Names the keys for both directions: create decodes a reply with them, and a stop request can
  // carry the encoded whole as its body.
  void members(auto&& json) {
    json("SessionID", id);
    json("Pin", pin);
  }
};

// The routes behind a real server, with a speech model "ears" that hears one sentence.
class TranscriptionTest : public testing::Test {
 protected:
  // A constructor can't use ASSERT, which returns, so the steps here are EXPECTs. The routes are
  // added after the server was built around their table, but before it listens.
  TranscriptionTest() {
    ::setenv("WHISPER_DIR", fakes::modelServers.c_str(), 1);
    auto folder = bridge.folder() / "data/models";
    EXPECT_TRUE(files::makeFolders(folder));
    // The model file is itself the script of the fake: it holds, as JSON, what is to be answered.
    fakes::ModelFile ears{.replies = {{"/inference", {.body = {R"({"text":" So it is.\n"})"}}}}};
    EXPECT_TRUE(files::replace(folder / "ears.bin", json::encode(ears)));
    // Empty, but enough to be found as a model that isn't for speech.
    EXPECT_TRUE(files::replace(folder / "chat.gguf", ""));
    for (const auto& route : transcription.room().routes) EXPECT_TRUE(routes.add(route));
    EXPECT_TRUE(server.listen());
  }

  // A failed request gives an empty response, so callers can compare status and body without a
  // check of their own.
  http::ClientResponse post(const std::string& path, std::string body, std::string origin = page) {
    auto reply = http::fetch(patience, {.method = "POST",
                                        .url = fmt::format("http://127.0.0.1:{}/transcribe/{}", server.port(), path),
                                        .headers = {{"Origin", std::move(origin)}},
                                        .body = std::move(body)});
    return reply ? *reply : http::ClientResponse();
  }
  http::ClientResponse begin() { return post("session", R"({"channels":[" mic "],"model":"ears"})"); }
  Created create() {
    auto reply = begin();
    EXPECT_EQ(reply.status, 200) << reply.body;
    return json::decode<Created>(reply.body).value_or(Created());
  }
  Result<std::unique_ptr<http::WebSocket>> connect(std::string_view path, const Created& session,
                                                   const http::Headers& headers = {}) {
    return http::WebSocket::connect(
        patience,
        fmt::format("ws://127.0.0.1:{}/transcribe/{}?session={}&pin={}", server.port(), path, session.id, session.pin),
        headers);
  }
  // Null when the socket is refused, so look before using it.
  std::unique_ptr<http::WebSocket> openPage(const Created& session) {
    return connect("events", session, {{"Origin", page}}).value_or(nullptr);
  }
  // What the page is told until the end, which is the last line.
  std::vector<std::string> follow(http::WebSocket& events) {
    std::vector<std::string> lines;
    while (auto event = events.read(patience)) lines.push_back(event->data);
    // The loop drops the error that ended it, so this reads once more from the closed socket to
    // get its text. The result is therefore one longer than the number of events.
    lines.push_back(events.read(patience).error().text());
    return lines;
  }

  const Context patience = fakes::patience();
  // Later members refer to earlier ones, so their order counts: the server is destroyed first,
  // while the routes, the transcription and the bridge are still there.
  fakes::TestBridge bridge;
  Models models{*bridge};
  Transcription transcription{*bridge, models, 0s};
  http::RouteTable routes;
  http::Server server{http::guarded(routes)};
};

TEST_F(TranscriptionTest, SoundBecomesTextOnThePage) {
  auto session = create();
  auto events = openPage(session);
  ASSERT_TRUE(events);
  auto source = connect("ingest", session);
  ASSERT_TRUE(source) << source.error().text();
  // A channel byte, one second of 16-bit samples at 16 per millisecond, and half a sample too
  // much. The odd byte must not count: the segment below ends at 1000.
  std::string second(1 + 32'000 + 1, '\x7');
  // The channel that doesn't exist comes first, to show that its message leaves the connection
  // open for the good one.
  for (char channel : {'\1', '\0'}) {  // there is no second one
    second[0] = channel;
    EXPECT_TRUE((*source)->writeBinary(patience, second));
  }
  EXPECT_TRUE((*source)->writeText(patience, "END"));
  EXPECT_TRUE((*source)->writeText(patience, " end\n"));
  EXPECT_EQ((*source)->read(patience).error().text(), R"(closed with 1000 "ended")");

  auto lines = follow(*events);
  // The model gave no times, so the segment has those of the utterance. The space and the line
  // break around the text are gone, as are the spaces around the channel's name.
  EXPECT_THAT(lines, Contains(R"({"Type":"segment","Channel":"mic","StartMs":0,"EndMs":1000,"Text":"So it is."})"));
  EXPECT_EQ(lines.back(), R"(closed with 1000 "done")");
  EXPECT_EQ(lines.front(), R"({"Type":"status","StartMs":0,"EndMs":0,"State":"ready"})");
}

TEST_F(TranscriptionTest, OnlyItsOwnPageAndSourceTakePart) {
  auto session = create();
  auto stop = [&](const std::string& id, const std::string& pin) {
    return post("session/" + id + "/stop?pin=" + pin, "").status;
  };
  EXPECT_EQ(stop(session.id, "guess"), 403);
  EXPECT_EQ(stop("guess", session.pin), 404);
  EXPECT_THAT(connect("events", session).error().text(), HasSubstr("403")) << "no page";
  EXPECT_THAT(connect("ingest", {session.id, "guess"}).error().text(), HasSubstr("403"));
  EXPECT_THAT(connect("ingest", {"guess", session.pin}).error().text(), HasSubstr("404"));

  auto events = openPage(session);
  ASSERT_TRUE(events);
  // This time the pin comes in the body instead of the query, and the path ends in a slash.
  EXPECT_EQ(post("session/" + session.id + "/stop/", json::encode(session)).body, "{\"ok\":true}\n");
  EXPECT_EQ(post("session/" + session.id, "").body, "{\"error\":\"not found\"}\n");
  // Two events and the line for the close.
  EXPECT_EQ(follow(*events).size(), 3u);
  EXPECT_NE(create().id, session.id) << "the next one can begin";
}

TEST_F(TranscriptionTest, APageThatHasLeftHoldsUpNoOther) {
  auto session = create();
  auto events = openPage(session);
  ASSERT_TRUE(events);
  EXPECT_EQ(begin().status, 409);
  events.reset();
  // The server learns of the closed socket in its own time, so this asks until the answer is no
  // longer 409. The begin that succeeds makes a session itself, which is why the old one is
  // unknown below.
  while (begin().status == 409 && patience.sleep(1ms)) {
  }
  EXPECT_THAT(connect("ingest", session).error().text(), HasSubstr("404")) << "another one has its place";
}

TEST_F(TranscriptionTest, TheNextRecordingNeedNotWaitForTheTextOfTheLast) {
  // Declared before the server whose handler waits for it, so that it outlives the handler.
  Event goOn;
  http::Server slow([&](http::Request& request, http::ResponseWriter& reply) {
    (void)goOn.await(request.context);
    http::writeJSONText(reply, 200, R"({"text":"At last."})");
  });
  ASSERT_TRUE(slow.listen());
  const fakes::ModelFile ears{.answersFrom = fmt::format("http://127.0.0.1:{}", slow.port())};
  ASSERT_TRUE(files::replace(bridge.folder() / "data/models/ears.bin", json::encode(ears)));
  auto record = [&](const Created& session) {
    auto source = connect("ingest", session);
    ASSERT_TRUE(source);
    EXPECT_EQ(begin().status, 409) << "it is being recorded";
    EXPECT_TRUE((*source)->writeBinary(patience, std::string(1, '\0') + std::string(32'000, '\x7')));
    EXPECT_TRUE((*source)->writeText(patience, "end"));
    // Waits until the server closes the socket. After that the recording is over, though its text
    // is still held back by goOn.
    EXPECT_FALSE((*source)->read(patience));
  };
  auto first = create();
  auto page = openPage(first);
  record(first);
  // Expects a 200 while the model still owes the text of the first session.
  auto second = create();
  auto secondPage = openPage(second);
  record(second);
  goOn.set();
  for (auto* each : {&page, &secondPage}) EXPECT_THAT(follow(**each), Contains(HasSubstr("At last.")));
}

TEST_F(TranscriptionTest, AModelServerThatEndsTakesNoWordsAlong) {
  Event hasHeard;
  http::Server ending([&, requests = 0](http::Request&, http::ResponseWriter& reply) mutable {
    // The increment runs first and once per request. Request 1 is answered. Requests 2 and 3 crash
    // the fake model server that passed them on, so their answers are lost and the same speech is
    // asked about again. Request 4 gets through, hence "Answer 4." below.
    if (++requests == 2 || requests == 3) {
      // Asks for the server anew each time, since after a crash another has to take its place.
      // This relies on "ears" being the last model in the list.
      auto ears = listInstalled(*bridge->config())->back();
      (void)http::fetch(patience, {.url = models.speechServer(patience, ears)->baseURL + "/crash"});
    }
    http::writeJSONText(reply, 200, fmt::format(R"({{"text":"Answer {}."}})", requests));
    hasHeard.set();
  });
  ASSERT_TRUE(ending.listen());
  const fakes::ModelFile ears{.answersFrom = fmt::format("http://127.0.0.1:{}", ending.port())};
  ASSERT_TRUE(files::replace(bridge.folder() / "data/models/ears.bin", json::encode(ears)));
  auto session = create();
  auto page = openPage(session);
  auto source = connect("ingest", session);
  ASSERT_TRUE(page && source);
  const auto speech = std::string(1, '\0') + std::string(8 * 32'000, '\x7');
  EXPECT_TRUE((*source)->writeBinary(patience, speech));
  // Keeps the two stretches of speech apart: if both were waiting, they could go to the model as
  // one piece.
  EXPECT_TRUE(hasHeard.await(patience));
  EXPECT_TRUE((*source)->writeBinary(patience, speech));
  EXPECT_TRUE((*source)->writeText(patience, "end"));
  EXPECT_THAT(follow(*page), Contains(HasSubstr("Answer 4.")));
}

TEST_F(TranscriptionTest, TellsWhyNoSessionBegins) {
  // Channels are checked before the model, so a body without either complains of channels. Names
  // are measured after trimming: "sixteen letters" has 15 characters, 18 with its spaces, and so
  // gets as far as the missing model.
  const std::tuple<const char*, int, const char*> cases[] = {
      {"{", 400, "invalid JSON: "},
      {"{}", 400, "channels must have 1 to 2 entries"},
      {R"({"Channels":["a","b","c"]})", 400, "channels must have 1 to 2 entries"},
      {R"({"Channels":["a"," "]})", 400, "channel names must be 1 to 16 characters"},
      {R"({"Channels":["seventeen letters"]})", 400, "channel names must be 1 to 16 characters"},
      {R"({"Channels":[" sixteen letters  "],"Model":"gone"})", 404, "model not installed: gone"},
      {R"({"Channels":["a"],"Model":"chat"})", 400, "model chat is not a speech model"},
  };
  for (const auto& [body, status, error] : cases) {
    auto reply = post("session", body);
    EXPECT_EQ(reply.status, status) << body;
    EXPECT_THAT(reply.body, HasSubstr(error)) << body;
  }
  // The origin is checked before the body, or this would complain of channels.
  EXPECT_EQ(post("session", "{}", "").body, "{\"error\":\"origin not allowed\"}\n");

  ::setenv("WHISPER_DIR", "/missing", 1);
  // The engine is looked for when a session begins, so the change takes effect here. The
  // constructor sets the variable back for the next test.
  auto reply = begin();
  EXPECT_EQ(reply.status, 502);
  EXPECT_THAT(reply.body, HasSubstr("missing the transcription engine: install whisper-server, a program of"));
}

TEST_F(TranscriptionTest, NoSessionHoldsUpTheEndOfTheBridge) {
  auto session = create();
  auto source = connect("ingest", session);
  auto events = openPage(session);
  ASSERT_TRUE(source && events);
  bridge->requestShutdown();
  EXPECT_EQ(follow(*events).back(), R"(closed with 1000 "done")");
  // The source never said "end", so its read can end here just because the shutdown closes the
  // socket.
  EXPECT_FALSE((*source)->read(patience)) << "it is silent, and stays so";
  EXPECT_EQ(begin().status, 503);
}

}  // namespace
}  // namespace pelora::models
