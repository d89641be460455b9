// What it costs that this machine can be used from elsewhere: until an agent begins, beside the same run that was
// started here, with thousands of stored answers, and while nobody asks for anything.

#include <fstream>

#include "agents/repositories/project_clones.h"
#include "agents/runs/run_request.h"
#include "base/json_value.h"
#include "base/queue.h"
#include "measure.h"
#include "models/models.h"
#include "programs/started_bridge.h"
#include "remote/host/relay.h"
#include "remote/paired_machine.h"
#include "runtime/protocol/adapter_registry.h"
#include "wiki/schema.h"

namespace pelora::bench {
namespace {

using fakes::need;

// Takes three measurements, each in a class that sets up its own bridge and a fake cloud. Starts
// lets the same task begin through direct calls and through a command from the cloud, and compares
// the times until the agent begins. StoredAnswers times a flush of the outbox when it is empty and
// when it holds 10,000 rows that need no delivery now. SilentRelay runs the program as a process
// of its own and counts how often its threads wake up with remote access off and on.
constexpr int storedAnswers = 10'000;
constexpr auto silence = 20s;

double millisecondsSince(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// An agent that only tells when it begins.
struct Beginner : agents::AgentDriver {
  bool takes(const agents::RunRecord&) const override { return true; }
  Result<> run(const Context&, const agents::TurnTask&) override {
    (void)begun.offer(Clock::now());
    return {};
  }
  Clock::time_point next() { return begun.pop(Context().within(30s)).value(); }

  Queue<Clock::time_point> begun{1};
};

class Starts : remote::PairedMachine {
 public:
  Starts() : PairedMachine({wiki::schema(), runtime::schema()}) {
    adapters_.complete();
    // This claude only prints a version. The runs themselves go to agent_, which takes every
    // record.
    machine.program("path/claude", "echo 2.0.0");
    machine.program("setup", R"(
      git config --global user.name Ann && git config --global user.email ann@example.com
      git init -q -b main "$HOME/app" && cd "$HOME/app" && echo first > code && git add . && git commit -qm First
      git config --global url."$HOME/app".insteadOf https://git.test/app)");
    need(pelora::run(machine.patience, {.program = machine.home() / "setup"}).succeeded());
    cloud.replace("/code-agent/repo-token",
                  fakes::answers(200, R"({"Token": "t0ken", "RepoURL": "https://git.test/app"})"));
    // Notes the time once for each command: exchange(false) gives true only for the first call
    // after fromElsewhere() has set the flag.
    service.whileAsked = [this] {
      if (isSent_.exchange(false)) received_ = Clock::now();
    };
    run(relay_.room());
  }
  // The tasks use the members below, so they are stopped before those are destroyed.
  ~Starts() { bridge.tasks().stop(); }

  void measure() {
    fromElsewhere();  // clones the repository
    auto times = alternate([this] { return fromHere(); }, [this] { return fromElsewhere(); });
    // Both are times, where less is better, so the difference counts: 120 ms here and 150 ms from
    // elsewhere are 30 ms more.
    auto more = times.reached - times.floor;
    report("a command until its agent begins", fmt::format("{:.0f} ms", times.floor),
           fmt::format("{:.0f} ms", times.reached), fmt::format("at most 50 ms more: {:.0f}", more), more <= 50);
  }

 private:
  // On the newest state of the same repository.
  double fromHere() {
    auto start = Clock::now();
    // Project 4, the task and claude are the same as in the command of fromElsewhere(), so that
    // both ways lead to equal runs.
    auto access = need(agents::fetchRepoToken(Context(), bridge, 4, 0));
    auto folder = bridge.config()->dataFolder() / "remote-project-repos";
    auto workspace = need(agents::cloneOrUpdate(
        Context(), [](auto&) { return false; }, folder, access, ""));
    auto run = need(agents::newRun(launcher_, Context(), runs_.registry(),
                                   {.access = {.cli = "claude"}, .workspace = workspace, .task = "Add it"}));
    need(runs_.start(Context(), run));
    return ended(run, start);
  }

  double fromElsewhere() {
    // Set before the command is sent; afterwards, the question that fetches the command could
    // already have passed unnoticed.
    isSent_ = true;
    // Each command gets a session of its own, 101 for the first.
    service.send("project.code-agent.run", R"({"ProjectID":4,"Prompt":"Add it","Harness":"cli:claude"})", ++session_);
    // started_ counts the commands so far, so the last of that many acknowledgements belongs to
    // this one and names its run.
    auto run = service.acknowledgements(++started_).back()["Result"]["BridgeRunID"].get<std::string>();
    // Counts from the service's being asked and not from the sending, so the wait for the relay's
    // next question is left out.
    return ended(runs_.registry().get(run), received_);
  }

  // The time ends when the agent begins. The run's end is still awaited, so that it does not
  // overlap with the next round.
  double ended(const std::shared_ptr<agents::AgentRun>& run, Clock::time_point start) {
    auto begun = agent_.next();
    (void)run->awaitEnd(Context().within(30s));
    return std::chrono::duration<double, std::milli>(begun - start).count();
  }

  std::atomic<bool> isSent_ = false;
  std::atomic<Clock::time_point> received_ = Clock::time_point();
  std::uint64_t session_ = 100;
  std::size_t started_ = 0;

  agents::Launcher launcher_{bridge, {.patience = 30s}};
  agents::CodexModels codexModels_{launcher_};
  runtime::AdapterRegistry adapters_;
  models::Models models_{bridge};
  chat::BuilderTools builder_{bridge};
  agents::Broker broker_{bridge};
  chat::Answers answers_{bridge};
  Beginner agent_;
  runtime::Store store_{bridge, need(runtime::loadOrCreateKey(*bridge.config()))};
  // Keeps a pointer to agent_, which is declared above and therefore outlives it.
  agents::Runs runs_{bridge, launcher_, broker_, answers_, store_, {&agent_}};
  agents::ModelGateway gateway_{bridge};
  remote::Relay relay_{host, launcher_, gateway_, runs_, adapters_, codexModels_, models_, builder_, {.claim = 2ms}};
};

// What a heartbeat pays for the answers that wait for their next try, have arrived or are somebody else's.
class StoredAnswers : remote::PairedMachine {
 public:
  void measure() {
    // Three reasons why a row is not to be sent: its next try is in 2999, it is delivered already,
    // or it has been due since 2001 but belongs to user 8 instead of 7.
    struct Case {
      std::string_view what, status, next;
      int user;
    } const cases[] = {
        {"that wait", "pending", "2999-01-01T00:00:00Z", 7},
        {"that have arrived", "delivered", "2999-01-01T00:00:00Z", 7},
        {"of somebody else", "pending", "2001-01-01T00:00:00Z", 8},
    };
    for (const auto& [what, status, next, user] : cases) {
      // Clears the rows of the case before, so that the first heartbeat finds an empty table.
      need(bridge.database().run({"DELETE FROM remote_assistant_terminal_outbox"}));
      auto none = heartbeat();
      fill(status, next, user);
      auto all = heartbeat();
      report(fmt::format("a heartbeat with {} answers {}", storedAnswers, what), fmt::format("{:.2f} ms", none),
             fmt::format("{:.2f} ms", all), "at most 1 ms more", all - none <= 1);
    }
  }

 private:
  void fill(std::string_view status, std::string_view next, int user) {
    const auto& service = bridge.config()->apiBase;
    // One statement makes all rows by counting i from 1 to 10,000. Each carries an event of 12,000
    // characters, 120 MB together, so a flush that read them all would show in the time. The
    // values are bound in the order of the question marks, and one date serves three columns.
    need(bridge.database().run({R"(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
        INSERT INTO remote_assistant_terminal_outbox (event_id, session_id, host_id, command_json, event_json,
          terminal_state, created_at, next_attempt_at, delivery_status, retain_until, service, tenant_id, user_id)
        SELECT 'e' || i, i, 12, '{}', ?, 'completed', ?, ?, ?, ?, ?, 3, ? FROM n)",
                                {storedAnswers, std::string(12'000, 'a'), next, next, status, next, service, user}}));
  }

  double heartbeat() {
    auto least = 1e9;  // others may keep the processor and the disk busy
    for (int i = 0; i < 15; ++i) {
      auto start = Clock::now();
      need(outbox_.flushDueRemoteAssistantOutbox(Context(), accountOf(*bridge.config())));
      least = std::min(least, millisecondsSince(start));
    }
    return least;
  }

  remote::Outbox outbox_{host};
};

// How often the program wakes up for a service that has nothing for it.
class SilentRelay {
 public:
  SilentRelay() {
    // The account is saved before measure() starts the program on this home.
    need(home_.configuration()->update([this](Config& config) {
      config.apiBase = cloud_.apiBase();
      config.accessToken = fakes::Cloud::usualToken;
      config.tenantID = 3;
      config.userID = 7;
    }));
  }

  void measure() {
    StartedBridge bridge(home_, {"--mode", "daemon", "--port", "0"});
    // The port is only open once the program has written this, so no call may come earlier.
    if (!bridge.wrote("listening on")) throw std::runtime_error("no bridge");
    auto identity = json::Value::parse(need(bridge.call("GET", "/remote-host/identity")).body);
    remote::RelayCloud service(cloud_, identity["install_id"], identity["signing_public_key"]);
    // Switches remote access, lets the program settle for 5 s, so that the switching is not
    // counted, and gives the wakes of the 20 s after that.
    auto wakesFor = [&](const std::string& enabled) {
      need(bridge.call("POST", "/remote-host/access", R"({"enabled":)" + enabled + "}",
                       {{"Authorization", std::string("Bearer ") + fakes::Cloud::usualToken}}));
      (void)Context().sleep(5s);
      auto before = wakesOf(bridge.child().pid());
      (void)Context().sleep(silence);
      return wakesOf(bridge.child().pid()) - before;
    };
    auto off = wakesFor("false");
    auto claims = service.claims();
    auto on = wakesFor("true");
    // The wakes that the relay adds, shared among its questions: 40 when off, 160 when on and 10
    // questions give 12 each. The maximum avoids a division by zero if no question came.
    auto each = double(on - off) / double(std::max<std::size_t>(service.claims() - claims, 1));
    report("20 s of a silent relay", fmt::format("{} wakes", off), fmt::format("{} wakes", on),
           fmt::format("at most 20 a question: {:.1f}", each), each <= 20);
    (void)bridge.askToEnd();
    (void)bridge.end();
  }

 private:
  // Sums over the threads, as each has a status file of its own. A voluntary switch happens when a
  // thread blocks, so the count grows with each wait that it goes back to. A thread that has ended
  // is missing from the sum.
  static long wakesOf(int process) {
    constexpr std::string_view name = "voluntary_ctxt_switches:";
    long all = 0;
    for (const auto& task : fs::directory_iterator(fmt::format("/proc/{}/task", process))) {
      std::ifstream lines(task.path() / "status");
      for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(name)) all += std::stol(line.substr(name.size()));
      }
    }
    return all;
  }

  fakes::Cloud cloud_;
  const Home home_;
};

}  // namespace
}  // namespace pelora::bench

// Each object lives only for its own statement, so the bridge and tasks of one measurement are
// gone before the next begins.
int main() {
  pelora::bench::Starts().measure();
  pelora::bench::StoredAnswers().measure();
  pelora::bench::SilentRelay().measure();
}
