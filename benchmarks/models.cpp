// What local models cost beside the models themselves: their downloads, their chats, and a transcription that hears
// nothing. With a number as its argument: that many documents in the wiki instead of 100,000.

#include <sys/resource.h>

#include <thread>

#include "base/crypto.h"
#include "base/process.h"
#include "base/secrets.h"
#include "base/tasks.h"
#include "chat/local_chat.h"
#include "fakes/bridge.h"
#include "fakes/model_file.h"
#include "http/file_serving.h"
#include "http/plain_client.h"
#include "http/server.h"
#include "http/sockets.h"
#include "http/url.h"
#include "large_wiki.h"
#include "models/model_download.h"
#include "models/transcription_session.h"
#include "wiki/schema.h"
#include "wiki/tools.h"
#include "wiki/vector_memory.h"

namespace pelora::bench {
namespace {

// An install beside a download that is only checked.
void measureInstall() {
  constexpr std::size_t MiB = 1 << 20, size = 1024 * MiB;
  fakes::Folder folder;
  auto file = folder.path() / "served";
  // Taken piece by piece while the file is written, so the whole GiB is never in memory; it
  // becomes the SHA-256 that the manifest states for the download.
  Sha256 digest;
  auto content = Draft::of(file).value();
  for (std::size_t written = 0; written < size; written += MiB) {
    auto piece = randomBytes(MiB);
    digest.add(piece);
    (void)content.write(piece);
  }
  (void)content.replace();

  http::Server server(
      [&](http::Request& request, http::ResponseWriter& reply) { http::serveFile(request, reply, file); });
  (void)server.listen();
  auto url = fmt::format("http://127.0.0.1:{}/", server.port());
  const models::ManifestModel model{.id = "model", .modelURL = url, .modelSHA256 = toHex(digest.digest())};
  // Downloads and hashes the same bytes through a pipe, without storing them.
  auto check = [&] { (void)run(Context(), {"/bin/sh", {"-c", "curl -s " + url + " | sha256sum"}}); };
  // The file of the round before is removed first, so that each round installs anew. The removal
  // falls into the measured time.
  auto install = [&] {
    (void)files::remove(folder.path() / "model.gguf");
    auto installed = models::installModel(Context(), folder.path(), model, [](const auto&) {});
    if (!installed) fmt::print(stderr, "{}\n", installed.error().text());
  };
  // The size in MiB over the seconds: 1,024 MiB in 2 s give 512 MiB/s.
  auto rate = [&](auto& work) { return double(size / MiB) / secondsOf(work); };
  auto rates = alternate([&] { return rate(check); }, [&] { return rate(install); }, 5);
  report("install a model", fmt::format("{:.0f} MiB/s", rates.floor), fmt::format("{:.0f} MiB/s", rates.reached),
         fmt::format("{:.0f} %, at least 90 %", 100 * rates.ratio), rates.ratio >= 0.9);
}

// User and kernel time of the whole process, all threads included, in milliseconds: 2 s and
// 500,000 µs make 2,500 ms.
double processorTime() {
  rusage usage{};
  ::getrusage(RUSAGE_SELF, &usage);
  return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1e3 +
         double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e3;
}

// With a page that follows it, while no sound comes.
void measureSilence() {
  models::TranscriptionSession session({"mic"});
  session.markIngestAttached();
  Tasks tasks;
  (void)tasks.start("session", [&](const Context& context) { session.run(context, {}); });
  (void)tasks.start("page", [&](const Context& context) { (void)session.event(context, 1); });
  (void)Context().sleep(100ms);
  // The 100 ms before this let both tasks start, so that their start is not counted. This thread
  // then only sleeps until the second reading, so it adds next to nothing itself.
  auto before = processorTime();
  (void)Context().sleep(5s);
  auto used = processorTime() - before;
  report("5 s of a silent transcription session", "0 ms", fmt::format("{:.1f} ms", used), "nothing", used < 1);
}

// The least that has to stand between a model server and its client: bytes are passed on as they come.
class BareRelay {
 public:
  explicit BareRelay(models::Endpoint model)
      : listener_(need(http::openPort("127.0.0.1", 0))), model_(std::move(model)) {
    std::thread([this] { serve(); }).detach();
  }
  int port() const { return http::portOf(listener_); }

 private:
  void serve() const {
    // Serves one client after the other; a second one waits in the listener's queue until the
    // first answer has ended. That suffices for ask(), which holds a single connection.
    while (Context().waitReadable(listener_.number())) {
      Descriptor client(::accept4(listener_.number(), nullptr, nullptr, SOCK_CLOEXEC));
      http::PlainClient model(need(http::parseURL(model_.baseURL)).port);
      std::string buffer(64 << 10, 0);
      // Only one read is made for the request, so it has to arrive whole and fit into the 64 KiB.
      auto asked = ::recv(client.number(), buffer.data(), buffer.size(), 0);
      std::string question(buffer, 0, std::size_t(std::max<ssize_t>(asked, 0)));
      // The key goes in as a header line in front of Host:, so the client can send the same
      // request here as to the bridge, without knowing the key.
      model.send(question.insert(question.find("Host:"), fmt::format("Authorization: Bearer {}\r\n", model_.key)));
      // A size of 0 means that the model's server has closed. The client's descriptor is then
      // closed at the end of the round, which tells the client that the answer is complete.
      while (auto size = model.readInto(buffer.data(), buffer.size())) {
        if (::send(client.number(), buffer.data(), size, MSG_NOSIGNAL) < 0) break;
      }
    }
  }

  const Descriptor listener_;
  const models::Endpoint model_;
};

constexpr std::size_t dimensions = 1024;

// The room with two chat models, whose answers tell when each piece of them was sent, and one for embeddings.
class ChatRoom {
 public:
  ChatRoom() {
    auto folder = bridge.folder() / "data/models";
    need(files::makeFolders(folder));
    // "fast" sends its pieces without a pause and shows the throughput. "steady" pauses between
    // its 200 pieces, so that a delay comes from the way and not from a queue of earlier pieces.
    need(files::replace(folder / "fast.gguf", json::encode(fakes::ModelFile{.pieces = 50'000})));
    need(files::replace(folder / "steady.gguf", json::encode(fakes::ModelFile{.pieces = 200, .pause = 2000})));
    // Every text gets the same embedding, 1,024 times 0.5; its content does not matter for the
    // time.
    auto vector = json::encode(std::vector<double>(dimensions, 0.5));
    need(files::replace(
        folder / "embedding.gguf",
        json::encode(fakes::ModelFile{
            .replies = {{"/v1/embeddings", {.body = {R"({"data":[{"embedding":)" + vector + "}]}"}}}}})));
    need(toolbox.add(wiki::tools(wiki)));
    for (const auto& route : chat.room().routes) need(routes.add(route));
    need(server.listen());
  }
  ~ChatRoom() {
    // Requests and tasks use the members below, so they are ended here, before those are
    // destroyed. Cancelling comes first, so that what waits on the context can return before the
    // server and the tasks are stopped.
    bridge->context().cancel();
    server.shutdown();
    bridge->tasks().stop();
  }

  // Gives the address and key of the model's own server, with which a BareRelay goes around the
  // bridge.
  models::Endpoint serverOf(const std::string& name) {
    return need(models.chatServer(Context(), need(models::findInstalledModel(*bridge->config(), name))));
  }

  // The order of the members matters: later ones are built with references to earlier ones, and
  // are destroyed before them. The apiBase is a port of this machine, so no public service is
  // asked.
  fakes::TestBridge bridge{{wiki::schema()}, [](Config& config) { config.apiBase = "http://127.0.0.1:1"; }};
  models::Models models{*bridge};
  wiki::Wiki wiki{*bridge, {}, &models};
  chat::Answers answers{*bridge};
  Toolbox toolbox{*bridge};
  chat::Skills skills{*bridge};
  chat::LocalChat chat{*bridge, toolbox, wiki, skills, models, answers};
  http::RouteTable routes;
  http::Server server{http::guarded(routes)};
};

// Asks the model, and hands out each piece of the answer's text as it arrives.
template <class Take>
void ask(int port, std::string_view model, Take take) {
  auto question = fmt::format(
      R"({{"model":"{}","stream":true,"conversation_id":"1","messages":[{{"role":"user","content":"When?"}}]}})",
      model);
  http::PlainClient client(port);
  client.send(
      fmt::format("POST /v1/chat/completions HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\n"
                  "Content-Length: {}\r\n\r\n{}",
                  question.size(), question));
  constexpr std::string_view before = R"("content":")";
  std::string rest;
  // The request says Connection: close, so an empty read marks the end of the answer.
  for (auto bytes = client.readOnce(); !bytes.empty(); bytes = client.readOnce()) {
    rest += bytes;
    // Only whole lines are searched, and the rest waits for more bytes: of "ab\ncd" the first
    // three characters are taken and "cd" stays. Without a newline, npos + 1 wraps to 0 and
    // nothing is taken yet.
    std::string_view lines(rest.data(), rest.rfind('\n') + 1);
    for (auto at = lines.find(before); at != lines.npos; at = lines.find(before, at + 1)) {
      // The view runs on to the end of the lines, not just to the closing quote, and is valid only
      // during the call, because rest is erased afterwards.
      take(lines.substr(at + before.size()));
    }
    rest.erase(0, lines.size());
  }
}

// Pieces of text a second.
double rateOf(int port) {
  std::vector<Clock::time_point> arrivals;
  ask(port, "fast", [&](std::string_view) { arrivals.push_back(Clock::now()); });
  // Counts from the first piece to the last, so the wait for the first one is left out: 50,000
  // pieces within 0.5 s are 100,000 a second. It needs at least two pieces.
  return double(arrivals.size()) / Seconds(arrivals.back() - arrivals.front()).count();
}

// How long the slowest piece was under way, in milliseconds.
double delayOf(int port) {
  Duration slowest{};
  ask(port, "steady", [&](std::string_view text) {
    // A piece's text begins with the moment it was sent, in ticks of Clock's duration up to the
    // first space. The difference is only meaningful because sender and receiver read the same
    // clock.
    auto sent = text::toNumber<std::int64_t>(text.substr(0, text.find(' '))).value();
    slowest = std::max(slowest, Clock::now().time_since_epoch() - Duration(sent));
  });
  return Seconds(slowest).count() * 1000;
}

void measurePieces(ChatRoom& room) {
  BareRelay fast(room.serverOf("fast")), steady(room.serverOf("steady"));
  int port = room.server.port();
  auto rates = alternate([&] { return rateOf(fast.port()); }, [&] { return rateOf(port); });
  report("pieces of a model's answer", fmt::format("{:.0f}/s", rates.floor), fmt::format("{:.0f}/s", rates.reached),
         fmt::format("{:.0f} %, at least 80 %", 100 * rates.ratio), rates.ratio >= 0.8);
  // Here the difference of the medians counts, not the ratio: 0.30 ms and 1.10 ms are 0.80 ms
  // more, which is within the goal.
  auto delays = alternate([&] { return delayOf(steady.port()); }, [&] { return delayOf(port); }, 9);
  report("the slowest piece of 200", fmt::format("{:.2f} ms", delays.floor), fmt::format("{:.2f} ms", delays.reached),
         "at most 2 ms more", delays.reached - delays.floor <= 2);
}

// Gives each document a vector, as if the model had made it.
void storeVectors(ChatRoom& room) {
  // Each stored vector is the first four bytes of a packed one, shared by all rows, and 1,024
  // random bytes: 1,028 together. In SQL, || gives text, hence the cast back to a blob.
  auto head = wiki::packVector({1}).substr(0, sizeof(float));
  need(room.bridge->database().run({R"(INSERT INTO document_embeddings (row_id, model, vector)
                                       SELECT row_id, 'embedding', CAST(? || randomblob(?) AS BLOB) FROM documents)",
                                    {SQLBytes{head}, dimensions}}));
  // Started here, so that the first timed question does not pay for it.
  need(room.models.ensureRunning(Context(), "embedding"));
}

void measurePrompt(ChatRoom& room, int documents) {
  storeAll(*room.bridge, documents);
  storeVectors(room);
  std::vector<std::string> questions = {"den go fi lor ke mi hal zo per ro"};  // the commonest words
  // With 100,000 documents the questions come from the documents 5,000, 10,000 and so on up to
  // 100,000. Fewer than 20 documents would make the step 0.
  for (int i = 1; i <= 20; ++i) questions.push_back(wordsFrom(documents / 20 * i, 12));
  PlainSearch plain(room.bridge.folder() / "data" / "cache.db");
  auto floor = slowestOf(questions, [&](const std::string& question) { plain.rank(question); });
  auto reached = slowestOf(questions, [&](const std::string& question) {
    chat::Messages messages;
    chat::add(messages, {.role = "user", .content = question});
    // Each question assembles two prompts, with tools and without, so the report halves the time:
    // 60 ms for both count as 30 ms.
    for (bool useTools : {true, false}) {
      chat::assembleMessages(room.wiki, room.skills, Context(), messages, {.useTools = useTools});
    }
  });
  report(fmt::format("system prompt with {} documents", documents), fmt::format("{:.2f} ms", floor),
         fmt::format("{:.2f} ms", reached / 2), "at most 50 ms", reached / 2 <= 50);
}

}  // namespace
}  // namespace pelora::bench

int main(int count, char** arguments) {
  using namespace pelora::bench;
  measureInstall();
  // Has to come before the room is built: the processor time is that of the whole process, and the
  // room's server and tasks would add theirs.
  measureSilence();
  ::setenv("LLAMA_DIR", pelora::fakes::modelServers.c_str(), 1);
  ChatRoom room;
  measurePieces(room);
  measurePrompt(room, count > 1 ? std::atoi(arguments[1]) : 100'000);
}
