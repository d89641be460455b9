#include <fcntl.h>

#include <random>
#include <thread>

#include "fakes/patience.h"
#include "fakes/process.h"
#include "http/client.h"
#include "http/event_stream.h"
#include "turns_daemon.h"

namespace pelora::runtime {
namespace {

using fakes::Process;

constexpr int clients = 3, kills = 24;

// What was done for good, by whom ever, one line each.
void note(const fs::path& folder, std::string_view line) {
  Descriptor done(::open((folder / "done").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600));
  need(files::writeAll(done.number(), fmt::format("{}\n", line)));
}

// Works on turns. Its agent notes each request that it gets, and each that it shall go on with.
void serveTurns(const fs::path& folder, const std::string& apiBase, int output) {
  auto agent = std::make_shared<fakes::ScriptedAdapter>();
  agent->usual = [&](Stage& stage) {
    const auto& request = stage.request;
    bool again = request.input.starts_with("The previous run was interrupted.");
    note(folder,
         fmt::format("{} {} {}", again ? "on with" : "given", request.logicalConversationID, request.requestID));
    stage.tell("approval.requested", {.approval = ApprovalEvent{.requestID = "a", .action = "run"}});
    for (int i = 0; i < 10 && stage.life.sleep(500us); ++i) stage.tell("message.delta", {.text = "a"});
    stage.say("Done");
    stage.status("completed");
  };
  TurnsDaemon daemon(folder, apiBase, agent);
  http::RouteTable routes;
  for (const auto& route : daemon.room.routes) need(routes.add(route));
  http::Server server(http::guarded(routes));
  need(server.listen());
  daemon.startLoops();
  need(files::writeAll(output, fmt::format("http://127.0.0.1:{}/ai-runtime/session\n", server.port())));
  while (true) ::pause();
}

// Somebody who takes one turn after the other, answers what it asks, hangs up or stops it now and then, and asks again
// for what is missing.
class Client {
 public:
  Client(int number, fs::path folder) : number_(number), folder_(std::move(folder)), random_(unsigned(number)) {}

  // Until the bridge is gone or the context ends.
  void use(const Context& context, const std::string& address) {
    address_ = address;
    while (!context.ended() && (session_.empty() ? admit(context) : takeTurn(context))) {
    }
  }

  // What it was told, against what is there.
  void check(TurnsDaemon& daemon) const {
    auto account = accountOf(*daemon.bridge->config());
    auto stored = need(daemon.store.readEvents(Context(), account, session_, 0, 1'000'000, 1 << 30));
    for (std::size_t i = 0; i < stored.size(); ++i) ASSERT_EQ(stored[i].sequence, i + 1);
    for (const auto& [sequence, id] : seen_) {
      ASSERT_LE(sequence, stored.size());
      EXPECT_EQ(stored[sequence - 1].eventID, id);
    }
    EXPECT_FALSE(need(daemon.store.lastTurn(Context(), account, session_))->running());
  }

  const std::string& session() const { return session_; }
  bool hasFinishedATurn() const { return turn_ > 1; }

 private:
  http::ClientRequest post(std::string_view path, std::string body) const {
    return {.method = "POST",
            .url = fmt::format("{}{}", address_, path),
            .headers = {{"Origin", "pelora-app://localhost"}},
            .body = std::move(body)};
  }

  bool admit(const Context& context) {
    auto body = fmt::format(R"({{"logicalConversationId":"chat:{}","providerInstanceId":"codex-desktop"}})", number_);
    auto reply = http::fetch(context, post("", body));
    if (!reply) return false;
    session_ = need(json::decode<json::Value>(reply->body))["id"].get<std::string>();
    return true;
  }

  // False when the bridge doesn't answer.
  bool takeTurn(const Context& context) {
    const int turn = turn_;
    auto body = fmt::format(R"({{"requestId":"{}","input":"hello"}})", turn);
    std::uint64_t last = 0;
    bool answered = false;
    auto look = [&](const http::ServerEvent& event) -> Result<> {
      answered = true;
      if (event.name == "done") {
        ++turn_;
        tries_ = 0;
        return http::enough();
      }
      auto told = TRY(json::decode<EventEnvelope>(event.data));
      EXPECT_TRUE(last == 0 || told.sequence == last + 1);
      last = told.sequence;
      EXPECT_EQ(seen_.emplace(last, told.eventID).first->second, told.eventID);
      if (told.kind == "approval.requested" && chance(2)) {
        (void)http::fetch(context, post("/" + session_ + "/approval", R"({"requestId":"a","decision":"allow"})"));
      }
      return {};
    };
    const int longest = 40 + 2 * tries_++;  // or a slow machine would never get to the end of a turn
    auto patience = context.within(std::chrono::milliseconds(std::uniform_int_distribution(1, longest)(random_)));
    auto reply = http::fetch(patience, post("/" + session_ + "/turn", body), {}, http::eachEvent(look));
    EXPECT_TRUE(!reply || reply->status == 200) << reply->status;
    if (answered && patience.ended() && chance(4)) stopTurn(context, turn);
    return answered || reply || patience.ended();
  }

  void stopTurn(const Context& context, int turn) const {
    auto reply = http::fetch(context, post("/" + session_ + "/stop", ""));
    if (reply && reply->status == 200) note(folder_, fmt::format("stopped chat:{} {}", number_, turn));
  }

  bool chance(int of) { return std::uniform_int_distribution(1, of)(random_) == 1; }

  const int number_;
  const fs::path folder_;
  std::minstd_rand random_;
  std::string address_, session_;
  int turn_ = 1, tries_ = 0;
  std::map<std::uint64_t, std::string> seen_;  // ids of events by their sequences
};

TEST(KilledBridge, LosesRepeatsAndForgetsNothing) {
  fakes::Folder folder;
  std::vector<Client> people;
  for (int number = 0; number < clients; ++number) people.emplace_back(number, folder.path());
  std::minstd_rand random(std::random_device{}());
  Process service([](int output) {
    fakes::Cloud cloud;
    need(files::writeAll(output, cloud.apiBase() + "\n"));
    while (true) ::pause();
  });
  const auto doneByAgents = folder.path() / "done";
  auto finished = [&] {
    return fs::exists(doneByAgents) &&
           std::all_of(people.begin(), people.end(), std::mem_fn(&Client::hasFinishedATurn));
  };
  const auto enough = fakes::patience();  // for a machine that is slow
  for (int kill = 0; (kill < kills && !enough.ended()) || !finished(); ++kill) {
    const auto started = Clock::now();
    Process bridge([&](int output) { serveTurns(folder.path(), service.line, output); });
    const auto life = Clock::now() - started + std::chrono::milliseconds(100 + 5 * kill);  // as all takes longer there
    Context alive;
    std::vector<std::jthread> together;
    for (auto& client : people) together.emplace_back([&] { client.use(alive, bridge.line); });
    std::this_thread::sleep_for(life * std::uniform_real_distribution(0.0, 1.0)(random));
    bridge.kill();
    alive.cancel();
  }

  TurnsDaemon daemon(folder.path(), service.line, std::make_shared<fakes::ScriptedAdapter>());
  daemon.startLoops();
  for (const auto& client : people) {
    daemon.ask("GET", fmt::format("/{}/events", client.session()));  // until no turn runs
    client.check(daemon);
  }
  std::set<std::string_view> once;
  auto done = need(files::read(doneByAgents));
  for (auto line : text::split(done, "\n")) {
    bool isStop = line.starts_with("stopped ");  // of a turn that may just have ended, and so be stopped again
    EXPECT_TRUE(once.insert(line).second || isStop) << line;
    constexpr std::string_view again = "on with ";
    if (!line.starts_with(again)) continue;
    EXPECT_FALSE(once.contains(fmt::format("stopped {}", line.substr(again.size())))) << line;
  }
}

}  // namespace
}  // namespace pelora::runtime
