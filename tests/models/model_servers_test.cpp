/*
 * Runs fake server processes through ModelServers and checks when one is started, shared, replaced
 * and ended. A plan names a model file whose JSON tells the fake how to behave, and ensureRunning
 * turns the plan into an endpoint. The endpoint's use keeps the server alive, so the tests release
 * it with use.reset() at the moment that matters. What the fakes were started with is read back
 * from a log for each model file.
 */
#include "models/model_servers.h"

#include <gmock/gmock.h>

#include <future>

#include "fakes/folder.h"
#include "fakes/model_file.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/variable.h"
#include "http/client.h"
#include "http/url.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace pelora::models {
namespace {

// The texts notFound and notReady open the error messages that the tests below compare, and
// logPrefix marks the lines passed on to stderr.
const ServerKind kind = {
    .program =
        [] {
          return ServerProgram{"llama-server", {fakes::modelServers}, "build it"};
        },
    .modelOption = "-m",
    .probePath = "/health",
    .needs200 = true,
    .keyVariable = "LLAMA_API_KEY",
    .logPrefix = "[test]",
    .notFound = "locate binary",
    .notReady = "not ready",
};

class ModelServersTest : public testing::Test {
 protected:
  // Writes the model file anew on each call, so a second plan for the same id also changes how the
  // next server for it behaves.
  ServerPlan plan(const fakes::ModelFile& model = {}, const std::string& id = "tiny") {
    EXPECT_TRUE(files::replace(fileOf(id), json::encode(model)));
    return {.modelID = id, .modelPath = fileOf(id), .engine = "cpu", .options = {"--jinja"}};
  }
  fs::path fileOf(const std::string& id) const { return folder.path() / (id + ".gguf"); }

  // Each start adds one line to the log, so the line breaks count the starts, failed and abandoned
  // ones included.
  std::size_t starts(const std::string& id = "tiny") {
    auto log = fakes::logOfServer(fileOf(id));
    return std::size_t(std::count(log.begin(), log.end(), '\n'));
  }

  // False means that patience ran out while the server was still warm.
  bool endsSoon(ModelServers& servers) {
    while (servers.isWarm("tiny") && patience.sleep(1ms)) {
    }
    return !servers.isWarm("tiny");
  }

  bool answers(const Endpoint& server) const {
    return http::fetch(patience, {.url = server.baseURL + "/health"}).has_value();
  }

  // Members are destroyed in reverse order: servers goes first, while the model files and mayStart
  // still exist.
  const Context patience = fakes::patience();
  Context mayStart;
  fakes::Folder folder;
  ModelServers servers{kind, mayStart};
};

TEST_F(ModelServersTest, OneServerForAllWhoAsk) {
  auto wanted = plan({.loadingTime = 100});
  EXPECT_FALSE(servers.isWarm("tiny"));
  // Asks from a second thread while the model is still loading, so that two callers meet during
  // one start.
  auto other = std::async(std::launch::async, [&] { return servers.ensureRunning(patience, wanted); });
  auto server = servers.ensureRunning(patience, wanted);
  ASSERT_TRUE(server) << server.error().text();
  EXPECT_EQ(other.get()->baseURL, server->baseURL);
  EXPECT_EQ(servers.ensureRunning(patience, wanted)->baseURL, server->baseURL);
  EXPECT_TRUE(servers.isWarm("tiny"));
  EXPECT_THAT(fakes::logOfServer(fileOf("tiny")),
              AllOf(StartsWith(fmt::format("-m {} --host 127.0.0.1 --port ", fileOf("tiny").string())),
                    EndsWith(" --jinja\n")));

  wanted.options = {"--embedding"};
  EXPECT_EQ(servers.ensureRunning(patience, wanted)->baseURL, server->baseURL) << "it is still answering";
  // This was the last use, as the other endpoints were temporaries. From here on the changed
  // options may replace the server.
  server->use.reset();
  auto next = servers.ensureRunning(patience, wanted);
  EXPECT_FALSE(answers(*server)) << "memory may not do for two";
  EXPECT_TRUE(answers(*next));

  (void)plan({.loadingTime = 1});
  EXPECT_EQ(servers.ensureRunning(patience, wanted)->baseURL, next->baseURL);
  next->use.reset();
  // Nobody uses the server now, so the changed file has its effect.
  EXPECT_TRUE(servers.ensureRunning(patience, wanted));
  EXPECT_FALSE(answers(*next)) << "it has loaded the file that was there before";
}

TEST_F(ModelServersTest, OneThatDiedIsReplaced) {
  auto wanted = plan();
  auto server = servers.ensureRunning(patience, wanted);
  ASSERT_TRUE(server);
  (void)http::fetch(patience, {.url = server->baseURL + "/crash"});
  EXPECT_TRUE(endsSoon(servers));
  auto next = servers.ensureRunning(patience, wanted);
  ASSERT_TRUE(next);
  EXPECT_TRUE(answers(*next));
}

TEST_F(ModelServersTest, OneThatHangsMakesRoomForTheNext) {
  auto wanted = plan();
  std::optional<ModelServers> strict;
  Result<Endpoint> server = fail("none yet");
  // One that has nothing to say lives. On a slow machine it needs longer to tell.
  for (Duration silent = 500ms; !server || !answers(*server); silent *= 2) {
    ASSERT_FALSE(patience.ended());
    // Making a new ModelServers is the way to change the limit. The server must still answer after
    // three quarters of it, 375 ms of the first 500, before the test goes on. Otherwise the limit
    // doubles.
    strict.emplace(kind, mayStart, ModelServers::Limits{.silent = silent});
    server = strict->ensureRunning(patience, wanted);
    (void)patience.sleep(silent * 3 / 4);
  }
  // From here on the process lives but does not reply, which its exit could not reveal. The loop
  // below asks until it gets a server that answers.
  EXPECT_FALSE(http::fetch(patience, {.url = server->baseURL + "/hang"}));
  while (!answers(fakes::need(strict->ensureRunning(patience, wanted)))) ASSERT_FALSE(patience.ended());
}

TEST_F(ModelServersTest, EndsOnceNobodyUsesIt) {
  ModelServers restless(kind, mayStart, {.idle = 50ms});
  auto server = restless.ensureRunning(patience, plan());
  ASSERT_TRUE(server);
  (void)patience.sleep(200ms);
  // Four idle times have passed, but the endpoint still holds its use.
  EXPECT_TRUE(answers(*server)) << "in use";
  restless.keepWarm(200ms);
  auto released = Clock::now();
  server->use.reset();
  EXPECT_TRUE(endsSoon(restless));
  // With the idle time of 50 ms alone it would end too early for this. The 200 ms count from
  // keepWarm, slightly before the release, hence the margin of 50.
  EXPECT_GE(Clock::now(), released + 150ms);
}

TEST_F(ModelServersTest, MakesRoomWithoutBreakingOffAnAnswer) {
  auto server = servers.ensureRunning(patience, plan());
  ASSERT_TRUE(server);
  // With the endpoint in use this takes effect at its release, not at once.
  servers.stopUnused();
  EXPECT_TRUE(answers(*server)) << "in use";
  server->use.reset();
  EXPECT_TRUE(endsSoon(servers));

  server = servers.ensureRunning(patience, plan());
  ASSERT_TRUE(server);
  servers.stopUnused();
  auto next = servers.ensureRunning(patience, plan());  // somebody has changed their mind
  server->use.reset();
  next->use.reset();
  // The request after stopUnused has withdrawn the stop, so the server outlives both releases.
  EXPECT_TRUE(answers(*server));
  servers.stopUnused();
  EXPECT_TRUE(endsSoon(servers));
}

TEST_F(ModelServersTest, TellsWhyOneDoesNotStart) {
  auto failed = servers.ensureRunning(patience, plan({.says = "loading\nno memory\n", .exitCode = 3}));
  EXPECT_EQ(failed.error().text(),
            "not ready: process exited before becoming ready: exit status 3; last stderr: loading\nno memory");
  EXPECT_TRUE(servers.ensureRunning(patience, plan())) << "the next one may do better";
  constexpr auto log = R"(0.00.066.013 I srv    load_model: loading model 'tiny.gguf'
0.00.315.304 E llama_model_load: error loading model: it is incomplete
0.00.355.440 E srv    load_model: failed to load model, 'tiny.gguf'
)";
  failed = servers.ensureRunning(patience, plan({.says = log, .exitCode = 1}, "half"));
  // Of the three lines the first one marked E is chosen, not the last, which names no cause. Time,
  // level and function name are cut off.
  EXPECT_THAT(failed.error().text(), testing::EndsWith("; last stderr: error loading model: it is incomplete"));
  constexpr auto killed = "0.00.066.013 I srv    load_model: loading\n0.00.315.304 W fit: too little memory\n";
  failed = servers.ensureRunning(patience, plan({.says = killed, .exitCode = 1}, "large"));
  // Without a line marked E, the one marked W is preferred to the one marked I.
  EXPECT_THAT(failed.error().text(), testing::EndsWith("; last stderr: too little memory"));

  auto missing = kind;
  missing.program = [] { return ServerProgram{"no-such-server", {"/missing"}, "build it"}; };
  auto error = ModelServers(missing, mayStart).ensureRunning(patience, plan()).error();
  EXPECT_TRUE(error.is(binaryNotFound));
  EXPECT_EQ(error.text(),
            "locate binary for engine cpu: no-such-server not found in [/missing] (engine=cpu) or $PATH: "
            "engine binary not found; build it");
}

// On a busy machine its threads would spin on the cores that the others need.
TEST_F(ModelServersTest, SpinsAsLongAsTheUserWantsOrNotForLong) {
  // Takes a model name because a server keeps the environment it was started with: a second model
  // makes sure of a new process after the variable is set.
  auto spins = [&](const std::string& model) {
    auto server = servers.ensureRunning(patience, plan({}, model));
    return server ? http::fetch(patience, {.url = server->baseURL + "/spins"})->body : server.error().text();
  };
  EXPECT_EQ(text::trimmed(spins("usual")), "1000");
  fakes::Variable wish("OMP_WAIT_POLICY", "active");
  EXPECT_EQ(text::trimmed(spins("chosen")), "");
}

// Web pages find ports, and may send forms there.
TEST_F(ModelServersTest, WhoOnlyFindsThePortGetsNothing) {
  auto withPath = kind;
  withPath.pathOption = "--request-path";
  ModelServers others(withPath, mayStart);
  const fakes::ModelFile model{.replies = {{"/load", {.body = {"{}"}}}}};
  // The two kinds keep strangers out differently: one wants a key with the request, the other has
  // a path in its baseURL that must be known.
  auto keyed = servers.ensureRunning(patience, plan(model)),
       hidden = others.ensureRunning(patience, plan(model, "ears"));
  ASSERT_TRUE(keyed && hidden);
  auto post = [&](const std::string& server, const std::string& key = {}) {
    const http::Headers headers{{"Authorization", "Bearer " + key}};
    return http::fetch(patience, {.method = "POST", .url = server + "/load", .headers = headers})->status;
  };
  EXPECT_EQ(post(keyed->baseURL, keyed->key), 200);
  EXPECT_EQ(post(keyed->baseURL), 401);
  EXPECT_EQ(post(hidden->baseURL), 200);
  // origin() drops the path, which leaves what a port scan would find.
  EXPECT_EQ(post(http::parseURL(hidden->baseURL)->origin()), 404);
}

TEST_F(ModelServersTest, WhatPeopleAskStaysOutOfTheLog) {
  // Must come before the start, so that all the server says is captured.
  testing::internal::CaptureStderr();
  auto server = servers.ensureRunning(patience, plan({.says = "loading\n"}));
  ASSERT_TRUE(server);
  // With the key the request gets past the check for it, so the 404 concerns the path.
  const http::Headers headers{{"Authorization", "Bearer " + server->key}};
  auto asked =
      http::fetch(patience, {.method = "POST", .url = server->baseURL, .headers = headers, .body = "a secret"});
  EXPECT_EQ(asked->status, 404);
  (void)http::fetch(patience, {.url = server->baseURL + "/crash"});
  EXPECT_TRUE(endsSoon(servers));  // and with it all that it has to say
  auto log = testing::internal::GetCapturedStderr();
  EXPECT_THAT(log, HasSubstr("[test] loading\n"));
  EXPECT_THAT(log, testing::Not(HasSubstr("a secret")));
}

TEST_F(ModelServersTest, AStartHoldsUpOnlyThoseWhoWaitForIt) {
  auto endless = plan({.loadingTime = 60'000}, "endless");
  Context first;
  auto waiting = std::async(std::launch::async, [&] { return servers.ensureRunning(first, endless); });
  auto alsoWaiting = std::async(std::launch::async, [&] { return servers.ensureRunning(patience, endless); });
  // Another model starts and answers while the endless one is still loading.
  ASSERT_TRUE(servers.ensureRunning(patience, plan()));
  EXPECT_FALSE(servers.isWarm("endless"));
  // Waits for the process itself, so that the cancelling below meets a start under way.
  while (starts("endless") == 0 && patience.sleep(1ms)) {
  }

  first.cancel(Error("stopped"));
  EXPECT_EQ(waiting.get().error().text(), "stopped");
  // One caller has left, but the start goes on for the other.
  EXPECT_EQ(alsoWaiting.wait_for(50ms), std::future_status::timeout);
  // Ends starts under way and prevents new ones, but leaves running servers alone.
  mayStart.cancel();
  EXPECT_EQ(alsoWaiting.get().error().text(), "not ready: context canceled");
  EXPECT_EQ(starts("endless"), 1u);
  EXPECT_TRUE(servers.isWarm("tiny")) << "an answer may still be under way";
  // No "not ready" in front this time, as no process was begun.
  EXPECT_EQ(servers.ensureRunning(patience, endless).error().text(), "context canceled");
}

TEST_F(ModelServersTest, AStartThatNobodyWaitsForIsGivenUp) {
  Context caller;
  // The plan is made in the capture, thus on this thread before the other one runs, and its file
  // is there before starts() looks for the log.
  auto waiting = std::async(std::launch::async, [&, endless = plan({.loadingTime = 60'000})] {
    return servers.ensureRunning(caller, endless);
  });
  while (starts() == 0 && patience.sleep(1ms)) {
  }
  caller.cancel();
  EXPECT_TRUE(waiting.get().error().is(errors::cancelled));
  EXPECT_TRUE(servers.ensureRunning(patience, plan()));
  // One start given up and one for the new request, which did not join the first.
  EXPECT_EQ(starts(), 2u);
}

}  // namespace
}  // namespace pelora::models
