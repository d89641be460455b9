/*
 * Drives Models through its HTTP routes and its own methods, with fake servers in place of the
 * real programs. A request goes through call() to the room's routes, changes the configuration or
 * the model files, and may begin background work that loads a model. The tests therefore wait with
 * awaitLoaded, or stop the bridge's tasks to be sure that such work is over. The logs of the fake
 * servers tell with which options a model was started.
 */
#include "models/models.h"

#include <gmock/gmock.h>

#include <future>

#include "base/crypto.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/model_file.h"
#include "fakes/patience.h"
#include "http/replies.h"
#include "http/server.h"
#include "models/model_catalogue.h"
#include "wiki/schema.h"
#include "wiki/wiki.h"

using testing::HasSubstr;
using testing::MatchesRegex;

namespace pelora::models {
namespace {

using namespace std::string_literals;

// With a chat model, one for embeddings and one for speech.
class ModelsTest : public testing::Test {
 protected:
  // An empty JSON object is a valid description for the fake servers, which then behave in their
  // default way.
  ModelsTest() {
    for (auto name : {"chat.gguf", "an-embedding.gguf", "ears.bin"}) {
      EXPECT_TRUE(files::makeFolders(fileOf(name).parent_path()));
      EXPECT_TRUE(files::replace(fileOf(name), "{}"));
    }
  }
  // models and wiki are destroyed before bridge, so work still running there could reach for them.
  // It has to end first.
  void TearDown() override { bridge->tasks().stop(); }

  // Runs once, before the first fixture is made, so both programs are found among the fakes from
  // the start.
  static void SetUpTestSuite() {
    ::setenv("LLAMA_DIR", fakes::modelServers.c_str(), 1);
    ::setenv("WHISPER_DIR", fakes::modelServers.c_str(), 1);
  }

  fs::path fileOf(const std::string& name) const { return bridge.folder() / "data/models" / name; }

  fakes::Recorder call(std::string method, std::string path, std::string body = {}) {
    return fakes::call(models.room(wiki), std::move(method), "/local-models/" + path, std::move(body));
  }

  void awaitLoaded(const std::string& model) {
    while (!models.isLoaded(model) && patience.sleep(1ms)) {
    }
    ASSERT_TRUE(models.isLoaded(model));
  }

  const Context patience = fakes::patience();
  fakes::TestBridge bridge{{wiki::schema()}};
  Models models{*bridge};
  wiki::Wiki wiki{*bridge, {}, &models};
};

TEST_F(ModelsTest, SettingsAnswer) {
  // The rows share one fixture and build on each other, so their order matters. Disabling comes
  // before the keepalive, which then loads nothing. Without a preference "chat" is the default,
  // although "an-embedding" sorts before it, and once "chat" is deleted there is no default at
  // all. An embedding model can still be chosen by name.
  const std::tuple<const char*, const char*, const char*, int, const char*> cases[] = {
      {"GET", "engine", "", 405, R"({"error":"PUT or POST only"})"},
      {"PUT", "engine", R"({"engine":"gpu"})", 400, R"({"error":"unrecognised engine: gpu"})"},
      {"PUT", "engine", "{", 400, R"({"error":"invalid JSON: )"},
      {"POST", "engine", R"({"engine":" CPU "})", 200, R"({"configured":"cpu","probed":"cpu",)"},
      {"PUT", "engine", "{}", 200, R"("effective":"cpu","available":["cpu"],"total)"},

      {"PUT", "preferred", R"({"model":"ears"})", 400, R"({"error":"model ears is not a chat model"})"},
      {"PUT", "preferred", R"({"model":"gone"})", 400, R"({"error":"model not installed: gone"})"},
      {"PUT", "enabled", "{}", 200, R"({"enabled":false})"},
      {"GET", "enabled", "", 200, R"({"enabled":false})"},
      {"DELETE", "enabled", "", 405, R"({"error":"GET or PUT only"})"},
      {"POST", "keepalive", "", 200, R"({"ok":true})"},
      {"PUT", "preferred", R"({"model":" an-embedding "})", 200, R"({"model":"an-embedding"})"},
      {"GET", "warm", "", 200, R"({"model":"an-embedding","warm":false})"},
      {"PUT", "preferred", "{}", 200, R"({"model":""})"},
      {"GET", "warm", "", 200, R"({"model":"chat","warm":false})"},

      {"DELETE", "", "", 400, R"({"error":"model id required"})"},
      {"DELETE", "a/b", "", 400, R"({"error":"model id required"})"},
      {"GET", "chat", "", 405, R"({"error":"DELETE only"})"},
      {"DELETE", "gone", "", 200, R"({"ok":true})"},
      {"DELETE", "chat/", "", 200, R"({"ok":true})"},
      {"GET", "warm", "", 200, R"({"model":"","warm":false})"},
      {"GET", "installed", "", 200, R"({"models":[{"id":"an-embedding","kind":"llm",)"},
  };
  for (const auto& [method, path, body, status, answer] : cases) {
    auto reply = call(method, path, body);
    EXPECT_EQ(reply.status, status) << method << " " << path << " " << body;
    // The expected texts are mere parts of the body, as some answers go on with values of this
    // machine.
    EXPECT_THAT(reply.body, HasSubstr(answer)) << method << " " << path << " " << body;
  }
}

TEST_F(ModelsTest, AnotherFileIsAnotherEditionOfAModelAndACopyIsNone) {
  // Both contents have the same length, so a difference in edition can't come from the size.
  auto editionWith = [&](char weight) {
    EXPECT_TRUE(files::replace(fileOf("chat.gguf"), std::string(100'000, weight)));
    return models.editionOf("chat");
  };
  auto edition = editionWith('a');
  fs::last_write_time(fileOf("chat.gguf"), fs::file_time_type::clock::now() - 24h);
  // The time was moved back by a day and the contents stayed, as with a copy.
  EXPECT_EQ(models.editionOf("chat"), edition);
  EXPECT_NE(editionWith('b'), edition);
}

TEST_F(ModelsTest, TheChosenModelIsLoadedAheadOfItsFirstChat) {
  EXPECT_EQ(call("PUT", "preferred", R"({"model":"chat"})").status, 200);
  awaitLoaded("chat");
  // The log has this one line, so choosing the model has started it once.
  EXPECT_THAT(fakes::logOfServer(fileOf("chat.gguf")),
              MatchesRegex("-m .*/chat.gguf --host 127.0.0.1 --port [0-9]+ --no-webui --ctx-size [0-9]+ --jinja\n"));
  EXPECT_EQ(call("GET", "warm").body, "{\"model\":\"chat\",\"warm\":true}\n");
  // Naming the engine already in effect must not cost a reload, while a different one below
  // unloads the model within the request.
  EXPECT_EQ(call("PUT", "engine", R"({"engine":"cpu"})").status, 200);
  EXPECT_TRUE(models.isLoaded("chat")) << "it has been that all along";
  EXPECT_EQ(call("PUT", "engine", R"({"engine":"vulkan"})").status, 200);
  EXPECT_FALSE(models.isLoaded("chat")) << "it would go on as before";

  EXPECT_EQ(call("POST", "keepalive").status, 200);
  awaitLoaded("chat");
  EXPECT_EQ(call("PUT", "enabled", R"({"enabled":false})").status, 200);
  // Unlike after the change of engine, the end may come a little later than the reply.
  while (models.isLoaded("chat") && patience.sleep(1ms)) {
  }
  EXPECT_FALSE(models.isLoaded("chat")) << "it takes much memory";

  auto started = fakes::logOfServer(fileOf("chat.gguf"));
  // The file grows to the size of the machine's whole memory without being written, as the new
  // part is a hole.
  fs::resize_file(fileOf("chat.gguf"), totalMemoryBytes());
  EXPECT_EQ(call("PUT", "enabled", R"({"enabled":true})").status, 200);
  EXPECT_EQ(call("POST", "keepalive").status, 200);
  bridge->tasks().stop();  // after what that has begun
  // A second start would have added a line to the log.
  EXPECT_EQ(fakes::logOfServer(fileOf("chat.gguf")), started) << "it would take all memory, and nobody has asked for it";
}

TEST_F(ModelsTest, OneModelForChatsIsLoadedAtATime) {
  ASSERT_TRUE(files::replace(fileOf("other.gguf"), "{}"));
  auto chatModels = [&] {
    std::vector<std::string> ids;
    for (const auto& model : models.chatModels().value_or(std::vector<Installed>())) ids.push_back(model.id);
    return ids;
  };
  // Neither the embedding model nor the speech model is offered for chats.
  EXPECT_THAT(chatModels(), testing::ElementsAre("chat", "other"));
  models.keepWarm();
  awaitLoaded("chat");
  // Choosing another model loads it and lets the former one go, without a further request.
  EXPECT_EQ(call("PUT", "preferred", R"({"model":"other"})").status, 200);
  awaitLoaded("other");
  while (models.isLoaded("chat") && patience.sleep(1ms)) {
  }
  EXPECT_FALSE(models.isLoaded("chat"));
  // The preferred model comes first, ahead of the alphabet.
  EXPECT_THAT(chatModels(), testing::ElementsAre("other", "chat"));
  EXPECT_EQ(call("PUT", "preferred", R"({"model":"other"})").status, 200);
  EXPECT_TRUE(models.isLoaded("other"));

  // Changes the setting past the route, which would have loaded "chat" itself. What is left to
  // check is the keepalive, which must not push out the model that is loaded.
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.preferredLocalModel = "chat"; }));
  EXPECT_EQ(call("POST", "keepalive").status, 200);
  bridge->tasks().stop();  // after what that has begun
  EXPECT_TRUE(models.isLoaded("other")) << "somebody chats with it";
}

TEST_F(ModelsTest, AChatThatWaitsGetsAServerByTheNewSettings) {
  // Loading takes long enough for the settings to change in between.
  ASSERT_TRUE(files::replace(fileOf("chat.gguf"), json::encode(fakes::ModelFile{.loadingTime = 300})));
  auto chat = findInstalledModel(*bridge->config(), "chat");
  auto waiting = std::async(std::launch::async, [&] { return models.chatServer(patience, *chat); });
  auto log = [&] { return fakes::logOfServer(fileOf("chat.gguf")); };
  // Once the log has a line, the first start is under way with the old context size.
  while (log().empty() && patience.sleep(1ms)) {
  }
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.localModelCtxSize = 4096; }));
  // Breaks off that start. The waiting caller gets no error but a second start, which reads the
  // new settings.
  models.stopLanguageModels();
  auto server = waiting.get();
  ASSERT_TRUE(server) << server.error().text();
  EXPECT_THAT(log(), HasSubstr("--ctx-size 4096"));
}

TEST_F(ModelsTest, OptionsFollowTheModelAndItsUse) {
  // A projector is found by its name beside the model and is passed on with --mmproj.
  ASSERT_TRUE(files::replace(fileOf("chat.mmproj.gguf"), "sees"));
  ASSERT_TRUE(bridge->configuration().update([](Config& config) {
    config.localModelEngine = "vulkan";
    config.localModelCtxSize = 4096;
  }));
  auto chat = findInstalledModel(*bridge->config(), "chat");
  auto server = models.chatServer(patience, *chat);
  ASSERT_TRUE(server) << server.error().text();
  // The -ngl and -fa options come with the vulkan engine, as the log of a CPU start above has
  // neither.
  EXPECT_THAT(fakes::logOfServer(fileOf("chat.gguf")),
              HasSubstr(" --no-webui --ctx-size 4096 --jinja -ngl 99 -fa on --mmproj " +
                        fileOf("chat.mmproj.gguf").string() + "\n"));

  EXPECT_EQ(server->contextSize, 4096);
  auto slots = http::fetch(patience, {.url = server->baseURL + "/props"});
  EXPECT_EQ(text::trimmed(slots ? slots->body : slots.error().text()), "1")
      << "a second answer would take the first one's room";
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.localModelCtxSize = 2048; }));
  // The first endpoint is still held, so its server stays and the answer must give its size, not
  // the 2048 just configured.
  EXPECT_EQ(models.chatServer(patience, *chat)->contextSize, 4096) << "that of the server that still answers";
  // Back to 4096, so that the 2048 in the embedding server's options below can't come from this
  // setting.
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.localModelCtxSize = 4096; }));

  auto embeddings = models.ensureRunning(patience, "an-embedding");
  ASSERT_TRUE(embeddings);
  EXPECT_THAT(fakes::logOfServer(fileOf("an-embedding.gguf")),
              HasSubstr(" --ctx-size 2048 --embedding --pooling last -ngl"));
  // isWarm asks about servers for embeddings and isLoaded about those for chats, so a running chat
  // server does not count here.
  EXPECT_TRUE(models.isWarm("an-embedding"));
  EXPECT_FALSE(models.isWarm("chat")) << "as a server for embeddings";

  auto installed = listInstalled(*bridge->config()).value();
  // The list is sorted by id, which puts "ears" last.
  ASSERT_TRUE(models.speechServer(patience, installed.back()));
  // A speech server is reached through a random path, which only its endpoint tells.
  EXPECT_THAT(fakes::logOfServer(fileOf("ears.bin")),
              MatchesRegex("--model .*/ears.bin --host 127.0.0.1 --port [0-9]+ --request-path /[0-9a-f]+\n"));
}

TEST_F(ModelsTest, CatalogueModelsAreInstalledOnRequest) {
  http::Server site([](http::Request& request, http::ResponseWriter& reply) {
    // The text goes out with a line break at its end, hence the hashes of "{}\n" below.
    if (request.path == "/model") return http::writeText(reply, 200, "{}");
    // Built from the request's Host header, as the port is not known before listen().
    auto url = fmt::format("http://{}/model", request.headers.get("Host"));
    auto entry = [&](std::string id, std::string use, std::string_view content) {
      // The hash for "broken" is that of "no", which the site never serves, so its download must
      // fail the check.
      return ManifestModel{
          .id = id, .bestFor = {use}, .modelURL = url, .modelSHA256 = toHex(sha256(content)), .mmprojURL = {}};
    };
    auto manifest =
        json::encode(Manifest{.version = 1,
                              .models = {entry("new", "Embeddings", "{}\n"), entry("broken", "chats", "no")},
                              .speechModels = {entry("whisper", "speech", "{}\n")}});
    // Adds an entry whose size is no whole number. It must not spoil the list, so the registry has
    // three models: this one, "new" and "broken".
    http::writeJSONText(reply, 200, manifest.insert(manifest.find('[') + 1, R"({"id":"odd","size_bytes":5.5},)"));
  });
  ASSERT_TRUE(site.listen());
  ASSERT_TRUE(bridge->configuration().update([&](Config& config) {
    config.localModelManifestURL = fmt::format("http://127.0.0.1:{}/manifest.json", site.port());
  }));

  auto registry = json::decode<Manifest>(call("GET", "registry").body);
  ASSERT_TRUE(registry);
  EXPECT_EQ(registry->models.size(), 3u);
  // The speech model is in the manifest, but the registry answer leaves it out.
  EXPECT_TRUE(registry->speechModels.empty());

  EXPECT_EQ(call("POST", "install/gone").body, "{\"error\":\"model id not in manifest: gone\"}\n");
  // The slash at the end is ignored, as in the DELETE of "chat/" above.
  auto installed = call("POST", "install/new/");
  EXPECT_TRUE(installed.body.ends_with(
      "data: {\"file\":\"model\",\"phase\":\"done\",\"bytes\":0,\"total\":0,\"percent\":100}\n\n"))
      << installed.body;
  EXPECT_TRUE(fs::exists(fileOf("new.gguf")));
  // The manifest calls the model best for embeddings, so installing it also makes it the embedding
  // model. The capital letter there does not matter.
  EXPECT_EQ(bridge->config()->embeddingModel, "new");

  auto failed = call("POST", "install/broken").body;
  // The failure arrives as the last event of the stream, so that is where to look for it.
  EXPECT_THAT(failed.substr(failed.rfind("data: ")), HasSubstr(R"("phase":"error")"));
  ASSERT_TRUE(files::replace(fileOf("new.gguf"), "GGUF"));
  // The id stays "new" although a model of that name is installed: the catalogue's files and the
  // imports lie in different folders.
  EXPECT_EQ(call("POST", "import", R"({"model_path":")" + fileOf("new.gguf").string() + R"("})").body,
            "{\"id\":\"new\"}\n");
}

TEST_F(ModelsTest, DeletingAModelForgetsThatItMadeEmbeddings) {
  ASSERT_TRUE(bridge->configuration().update([](Config& config) { config.embeddingModel = "an-embedding"; }));
  EXPECT_EQ(call("DELETE", "an-embedding").status, 200);
  // Otherwise the setting would name a model that is gone.
  EXPECT_EQ(bridge->config()->embeddingModel, "");
  EXPECT_FALSE(fs::exists(fileOf("an-embedding.gguf")));

  ::setenv("PELORA_BUNDLED_MODELS_DIR", fileOf("").c_str(), 1);
  // With the variable set, the models folder itself counts as bundled, and what is bundled can't
  // be deleted.
  EXPECT_EQ(call("DELETE", "chat").status, 403);
  ::unsetenv("PELORA_BUNDLED_MODELS_DIR");
  EXPECT_TRUE(fs::exists(fileOf("chat.gguf")));
}

TEST_F(ModelsTest, WhatAKilledImportHasLeftGoesWithTheNextStart) {
  auto left = fileOf("imported/" + std::string(Draft::prefix) + "x");
  ASSERT_TRUE(files::makeFolders(left.parent_path()));
  ASSERT_TRUE(files::replace(left, "as large as a model"));
  // Runs the room's loops directly instead of waiting for their turn.
  for (const auto& loop : models.room(wiki).loops) loop.work(patience);
  EXPECT_FALSE(fs::exists(left));
}

TEST_F(ModelsTest, WhatADownloadHasLeftCanBeDeleted) {
  // The third name begins like the others but belongs to the id "begun-2", so matching by prefix
  // would delete too much.
  const std::string left[] = {"begun.gguf.partial", "begun.mmproj.gguf.partial"}, other = "begun-2.gguf.partial";
  for (const auto& name : {left[0], left[1], other}) ASSERT_TRUE(files::replace(fileOf(name), "begun"));
  // There is no finished model of this id, and yet its partial files go.
  EXPECT_EQ(call("DELETE", "begun").status, 200);
  for (const auto& name : left) EXPECT_FALSE(fs::exists(fileOf(name))) << name;
  EXPECT_TRUE(fs::exists(fileOf(other)));
}

TEST(InferenceEngine, TheContextFitsTheMachine) {
  constexpr double GiB = 1 << 30;
  // The first pairs lie on both sides of a limit: with 32 GiB, a model of 6.5 instead of 6 halves
  // the context from 32768 to 16384. Memory of 0 gives the smallest choice, 8192. A configured
  // size overrides this, but 1000 is raised to 2048 and 40000 cut to 32768.
  const std::tuple<double, double, int, int> cases[] = {
      // memory, model, configured, chosen
      {32, 6, 0, 32768},   {32, 6.5, 0, 16384}, {16, 9, 0, 16384},   {16, 10, 0, 8192},     {8, 1, 0, 8192},
      {31.2, 6, 0, 32768}, {0, 1, 0, 8192},     {32, 1, 1000, 2048}, {8, 20, 40000, 32768}, {0, 1, 4096, 4096},
  };
  for (const auto& [memory, model, configured, chosen] : cases) {
    EXPECT_EQ(chooseContextSize(std::int64_t(model * GiB), configured, std::uint64_t(memory * GiB)), chosen)
        << memory << " " << model;
  }
}

TEST(InferenceEngine, AModelTellsForWhatItWasTrained) {
  // The first key also ends in "context_length" but holds another number, 256, which must not be
  // taken for the answer. The literals need the s suffix, as without it the text would end at the
  // first zero byte.
  const std::string start =
      "GGUF\3\0\0\0 llama.rope.scaling.original_context_length\4\0\0\0\0\1\0\0 llama.context_length"s;
  // Type 4 is a 32-bit number and type 10 a 64-bit one, lowest byte first, so 00 10 00 00 is
  // 0x1000, or 4096. A value of another type, a file that ends after the key and one that is no
  // GGUF all give 0.
  const std::pair<std::string, int> cases[] = {
      {start + "\4\0\0\0\0\x10\0\0 and more"s, 4096},
      {start + "\x0A\0\0\0\0\0\2\0\0\0\0\0"s, 131'072},
      {start + "\x8\0\0\0text"s, 0},
      {start, 0},
      {"{}", 0},
  };
  fakes::Folder folder;
  auto file = folder.path() / "model.gguf";
  for (const auto& [content, size] : cases) {
    ASSERT_TRUE(files::replace(file, content));
    EXPECT_EQ(trainedContextSize(file), size);
  }
}

}  // namespace
}  // namespace pelora::models
