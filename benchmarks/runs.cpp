// What runs cost beside their agents: until an agent begins, while it speaks, between the iterations of a build, and to
// list them all.

#include <fcntl.h>
#include <sys/stat.h>

#include <fstream>
#include <thread>

#include "agents/builds/builds.h"
#include "agents/repositories/git_command.h"
#include "agents/roles/workspace_fingerprint.h"
#include "agents/runs/run_manifests.h"
#include "agents/worktrees/worktrees.h"
#include "base/json_value.h"
#include "fakes/bridge.h"
#include "fakes/need.h"
#include "fakes/variable.h"
#include "http/plain_client.h"
#include "http/replies.h"
#include "http/server.h"
#include "measure.h"
#include "models/models.h"
#include "programs/started_bridge.h"
#include "runtime/protocol/adapter_registry.h"

namespace pelora::bench {
namespace {

using fakes::need;

// 2,500 folders of 20 files make the 50,000 files that the report of measureStart names in fixed
// text. Building asks for 1,000 folders, which gives its 20,000. Whoever changes these numbers has
// to change those texts too.
constexpr int folders = 2'500, filesEach = 20;
constexpr int lines = 100'000, clients = 3, runs = 1'000;

double millisecondsFor(const std::function<void()>& work) {
  auto start = Clock::now();
  work();
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// By which an agent and the measurement wait for each other.
class Signal {
 public:
  // mkfifo fails where something has that name already, so a path serves for one Signal.
  explicit Signal(const fs::path& path) {
    if (::mkfifo(path.c_str(), 0600) != 0) throw std::runtime_error("no pipe");
    // Open for reading and writing, the pipe has both its ends here: opening does not wait for the
    // script, and a script that closes its end leaves no end of file behind. O_CLOEXEC keeps the
    // descriptor out of the programs that are started.
    pipe_ = Descriptor(::open(path.c_str(), O_RDWR | O_CLOEXEC));
  }
  // Reads byte by byte up to one newline, so that a second signal stays in the pipe for the next
  // call. A signal that was given before anyone waits is kept there as well.
  void await() const {
    char byte = 0;
    while (byte != '\n' && ::read(pipe_.number(), &byte, 1) == 1) {
    }
  }
  void give() const { need(files::writeAll(pipe_.number(), "\n")); }

 private:
  Descriptor pipe_;
};

void git(const fs::path& repository, std::vector<std::string> arguments) {
  need(agents::gitAnswer(Context(), repository, std::move(arguments)));
}

// The identity comes with the command, so the commit does not depend on a git configuration in the
// current home. Git refuses a commit without changes, so something must have been written before.
void commitAll(const fs::path& repository) {
  git(repository, {"add", "-A"});
  git(repository, {"-c", "user.name=Ann", "-c", "user.email=ann@example.com", "commit", "-q", "-m", "Work"});
}

// With files in so many folders.
void makeRepository(const fs::path& repository, int folders) {
  for (int i = 0; i < folders; ++i) {
    // Fifty folders share a parent: number 120 becomes src/2/120. Workplace relies on src/1 and
    // src/2 being there.
    auto below = repository / fmt::format("src/{}/{}", i / 50, i);
    fs::create_directories(below);
    for (int j = 0; j < filesEach; ++j) {
      std::ofstream(below / fmt::format("{}.txt", j)) << std::string(2'000, 'a') << i << j;
    }
  }
  std::ofstream(repository / ".gitignore") << "node_modules/\n";
  // The branch is named here because measureStart makes its bare worktrees from "main", whatever
  // git's own default is.
  git(repository, {"init", "-q", "-b", "main"});
  commitAll(repository);
}

// A user with a repository and with an agent that tells when it begins, and then prints lines if it is asked to.
struct Workplace {
  // The members are complete before this body runs, so the home, both variables and the three
  // pipes exist when the script and the repository are made.
  Workplace() {
    // The script takes its task from its arguments if they are just "Print", or from the first
    // line of its input if they contain "-p"; with others it exits without a signal. After
    // "begun", a task with "Begin" ends. Another one waits for "go", prints its lines and signals
    // "said". The raw string is interrupted to put in the number of lines. The stream is a
    // temporary, so the file is closed before anyone runs it.
    std::ofstream(home.path() / "claude") << R"(#!/bin/sh
case "$*" in Print) task=Print;; *-p*) read -r task;; *) exit;; esac
echo > "$HOME/begun"
case "$task" in *Begin*) exit;; esac
read go < "$HOME/go"
i=0
while [ $i -lt )" << lines << R"( ]; do
  echo '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"type":"text_delta","text":"a word "}}}'
  i=$((i+1))
done
echo > "$HOME/said"
)";
    fs::permissions(home.path() / "claude", fs::perms::owner_all);
    makeRepository(repository, folders);
    // The empty name stands for the root of the repository. These folders come after the commit
    // and are ignored through .gitignore, so a worktree that git makes does not contain them.
    for (const auto* package : {"", "src/1", "src/2"}) fs::create_directories(repository / package / "node_modules/a");
    leaveRuns();
  }

  // Of earlier days.
  void leaveRuns() const {
    auto config = home.configuration()->snapshot();
    for (int i = 1; i <= runs; ++i) {
      // The 500 characters of each task are what measureList counts on when it checks the size of
      // its answer.
      agents::RunRecord run{.id = fmt::format("run-{}", i), .workspace = repository, .task = std::string(500, 'a')};
      run.state = agents::RunState::done;
      run.startedAt = run.finishedAt = Time::now();
      run.files = {"src/a", "src/b", "src/c"};
      run.worktreeDir = agents::worktreesFolder(*config) / run.id;
      fs::create_directories(run.worktreeDir);
      need(agents::persistRunManifest(*config, run));
    }
  }

  // The order matters: the variables, the repository's path and the pipes are all derived from
  // home. PATH begins with that folder, so "claude" is found as the script, and HOME is where the
  // script looks for its pipes.
  const Home home;
  const fakes::Variable homeVariable{"HOME", home.path()}, path{"PATH", home.path().string() + ":/usr/bin:/bin"};
  const fs::path repository = home.path() / "app";
  const Signal begun{home.path() / "begun"}, go{home.path() / "go"}, said{home.path() / "said"};
};

class Measurement {
 public:
  Measurement() {
    // The requests below need a bridge that listens already.
    if (!bridge_.wrote("listening on")) throw std::runtime_error("no bridge");
  }
  // The bridge is ended here, before the members go and with them the home it works in.
  ~Measurement() {
    (void)bridge_.askToEnd();
    (void)bridge_.end();
  }

  // The answer is fetched once and then served unchanged by a server that does nothing else. Both
  // sides thus carry the same bytes, and the difference is what the bridge needs to put the list
  // together.
  void measureList() {
    auto list = need(bridge_.call("GET", "/code-agent/runs")).body;
    http::Server ready([&](http::Request&, http::ResponseWriter& reply) { http::writeJSONText(reply, 200, list); });
    need(ready.listen());
    auto fetch = [](int port) {
      return millisecondsFor([&] {
        http::PlainClient client(port);
        client.send("GET /code-agent/runs HTTP/1.1\r\nHost: localhost\r\n\r\n");
        // With 1,000 runs the body has at least 500,000 bytes. A shorter one, such as an error,
        // would otherwise count as a very fast answer.
        if (client.readAnswer().body.size() < runs * 500) throw std::runtime_error("no list");
      });
    };
    auto times = alternate([&] { return fetch(ready.port()); }, [&] { return fetch(port()); });
    report(fmt::format("the list of {} runs", runs), fmt::format("{:.1f} ms", times.floor),
           fmt::format("{:.1f} ms", times.reached), "at most 20 ms", times.reached <= 20);
  }

  // How long the agent takes to print.
  void measureOutput() {
    // The agent has to be waiting for "go" already. Since it writes to a pipe, a reader that falls
    // behind blocks it and so delays "said": that is how the cost of following shows.
    auto print = [&] {
      place_.go.give();
      return millisecondsFor([&] { place_.said.await(); });
    };
    auto alone = [&] {
      auto ignore = [](const Context&, std::string_view) {};
      auto agent = need(Child::start({place_.home.path() / "claude", {"Print"}, {}, {}}, {ignore, {}}));
      place_.begun.await();
      auto time = print();
      // Waits for the process to end, so that it does not run on into the next measurement.
      need(agent->wait(Context()));
      return time;
    };
    // The clients attach between "begun" and "go", while the agent is held. The time therefore
    // covers neither the start of the run nor the connecting.
    auto followed = [&] {
      auto run = start("Print", "ask");
      place_.begun.await();
      std::vector<std::jthread> following;
      std::atomic<int> complete = 0;
      for (int i = 0; i < clients; ++i) {
        auto client = std::make_shared<http::PlainClient>(port());
        client->send(fmt::format("GET /code-agent/attach?runId={} HTTP/1.1\r\nHost: localhost\r\n\r\n", run));
        // With the headers read, the bridge has answered this client before the first line is
        // printed.
        client->readUntil("\r\n\r\n");
        // The client is captured by value, which keeps its connection alive after this pass of the
        // loop.
        following.emplace_back([&complete, client] {
          auto heard = client->readUntil("[DONE]");
          std::size_t pieces = 0;
          for (auto at = heard.find("a word "); at != heard.npos; at = heard.find("a word ", at + 1)) ++pieces;
          complete += pieces == lines;
        });
      }
      auto time = print();
      // Destroying the threads joins them, so the count is final before it is compared. Each
      // client must have heard exactly 100,000 pieces, or the time is worth nothing.
      following.clear();
      if (complete != clients) throw std::runtime_error("a client has missed something");
      return time;
    };
    auto times = alternate(alone, followed, 5);
    report(fmt::format("{} lines of an agent, to {} clients", lines, clients), fmt::format("{:.0f} ms", times.floor),
           fmt::format("{:.0f} ms", times.reached), fmt::format("at most 110 %: {:.0f} %", 100 * times.ratio),
           times.ratio <= 1.1);
  }

  // From the request to the agent's first instruction.
  void measureStart() {
    // Counts on over the rounds, since git refuses a folder or a branch that exists: bare-1,
    // bare-2 and so on.
    int number = 0;
    auto bare = [&] {
      auto name = fmt::format("bare-{}", ++number);
      return millisecondsFor([&] {
        git(place_.repository, {"worktree", "add", place_.home.path() / name, "-b", name, "main"});
      });
    };
    // The clock stops at the agent's signal. The run is then followed to its end outside the
    // measured time, so that it does not overlap with the next round.
    auto whole = [&] {
      std::string run;
      auto time = millisecondsFor([&] {
        run = start("Begin", "edit");
        place_.begun.await();
      });
      (void)bridge_.call("GET", "/code-agent/attach?runId=" + run);  // until its end
      return time;
    };
    auto times = alternate(bare, whole, 3);
    report("an agent begins, with 50,000 files", fmt::format("{:.0f} ms", times.floor),
           fmt::format("{:.0f} ms", times.reached), "at most 100 ms more", times.reached - times.floor <= 100);
  }

 private:
  int port() const { return place_.home.config().bridgePort; }

  // Doubled braces are single ones in the result. The values are put in as they are, so they must
  // not contain quotes or backslashes. The id that comes back is what attach asks for.
  std::string start(const std::string& task, const std::string& mode) {
    auto body = fmt::format(R"({{"Workspace":"{}","Task":"{}","Mode":"{}"}})", place_.repository.string(), task, mode);
    return json::Value::parse(need(bridge_.call("POST", "/code-agent/run", body)).body)["id"];
  }

  // Declared before the bridge, which thus starts with the variables set and the earlier runs on
  // disk.
  const Workplace place_;
  StartedBridge bridge_{place_.home, {"--mode", "daemon", "--port", "0"}};
};

// Builds whose agent only writes a line, and whose judge has seen enough after one look: never all that was asked for.
class Building {
 public:
  Building() { makeRepository(repository_, 1'000); }
  // Runs before the members are destroyed, so that tasks of the bridge are stopped while the
  // builds, runs and stores they use still exist.
  ~Building() { bridge_->tasks().stop(); }

  // What git needs for an iteration, which is committed and compared before its gates and after them.
  void measureIteration() {
    // HEAD~1 needs a second commit, which the line written here provides in the first round. The
    // last add finds nothing new but still has to look through the files.
    auto bare = [&] {
      return millisecondsFor([&] {
        write(repository_);
        commitAll(repository_);
        for (const auto* changes : {"HEAD~1...HEAD", "HEAD~1...HEAD"}) git(repository_, {"diff", changes});
        git(repository_, {"add", "-A"});
      });
    };
    auto times = alternate(
        bare, [&] { return timeOfIteration(); }, 3);
    report("an iteration of a build, with 20,000 files", fmt::format("{:.0f} ms", times.floor),
           fmt::format("{:.0f} ms", times.reached), "at most 100 ms more", times.reached - times.floor <= 100);
  }

  void measureFingerprint() {
    auto status = [&] {
      return millisecondsFor([&] { git(repository_, {"status", "--porcelain", "--untracked-files=all"}); });
    };
    auto fingerprint = [&] {
      return millisecondsFor([&] { need(agents::lifecycleWorkspaceFingerprint(Context(), repository_)); });
    };
    auto times = alternate(status, fingerprint);
    report("a fingerprint of 20,000 files", fmt::format("{:.1f} ms", times.floor),
           fmt::format("{:.1f} ms", times.reached), fmt::format("at most 120 %: {:.0f} %", 100 * times.ratio),
           times.ratio <= 1.2);
  }

 private:
  struct Writer : agents::AgentDriver {
    bool takes(const agents::RunRecord&) const override { return true; }
    Result<> run(const Context&, const agents::TurnTask& task) override {
      write(task.folder);
      return {};
    }
  };
  // The id has to be that of the criterion in timeOfIteration. As "c1" stays unmet, the build goes
  // on to its next iteration.
  struct Judge : agents::Roles {
    using Roles::Roles;
    agents::RoleAnswer askOnce(const Context&, const agents::RoleTask&, const agents::RoleQuestion&) override {
      return {R"({"results":[{"id":"c1","status":"unmet","reason":"There is more to write"}]})", {}};
    }
  };

  // Appending changes the file on each call, so that there is something to commit every time.
  static void write(const fs::path& folder) { std::ofstream(folder / "code", std::ios::app) << "a line\n"; }

  // Notes when each iteration begins and takes the median of the distances: beginnings at 0, 300
  // and 650 ms give 300 and 350. Six iterations give five distances, as the last has no successor.
  double timeOfIteration() {
    std::vector<Clock::time_point> begun;
    // Cancelled when the build has finished, which ends the wait below. The callbacks refer to
    // local variables, so this function must not return earlier.
    Context over;
    agents::BuildRequest request{.access = {.cli = "claude"},
                                 .planner = {.planner = "claude"},
                                 .workspace = repository_,
                                 .spec = "Write",
                                 .criteria = {{"c1", "It is written"}},
                                 .testCmd = "true",
                                 .caps = {.maxIterations = 6, .maxWallClockSecs = 600}};
    need(builds_.start(Context(), std::move(request),
                       {.onIteration = [&](std::int64_t) { begun.push_back(Clock::now()); },
                        .onFinished = [&](const agents::RunRecord&) { over.cancel(); }}));
    (void)over.awaitEnd(Context());
    std::vector<double> times;
    for (std::size_t i = 1; i < begun.size(); ++i) {
      times.push_back(std::chrono::duration<double, std::milli>(begun[i] - begun[i - 1]).count());
    }
    return median(times);
  }

  // Later members hold references to earlier ones, so this order is also that of construction. The
  // builds come last because they use nearly all the others.
  fakes::TestBridge bridge_{{runtime::schema()}};
  const fs::path repository_ = bridge_.folder() / "app";
  agents::Launcher launcher_{*bridge_};
  models::Models models_{*bridge_};
  runtime::Store store_{*bridge_, need(runtime::loadOrCreateKey(*bridge_->config()))};
  runtime::AdapterRegistry adapters_;
  chat::Skills skills_{*bridge_};
  chat::Answers answers_{*bridge_};
  agents::Broker broker_{*bridge_};
  Writer writer_;
  agents::Runs runs_{*bridge_, launcher_, broker_, answers_, store_, {&writer_}};
  agents::Repositories repositories_{*bridge_, [](auto&) { return false; }};
  Judge judge_{*bridge_, store_, adapters_, skills_};
  agents::Builds builds_{*bridge_, launcher_, models_, store_, runs_, repositories_, judge_};
};

}  // namespace
}  // namespace pelora::bench

int main() {
  // Stays alive until the end of main, because its variables are what lets Building find "claude".
  pelora::bench::Measurement measurement;
  measurement.measureList();
  measurement.measureOutput();
  measurement.measureStart();
  pelora::bench::Building building;  // with the other's agent
  building.measureIteration();
  building.measureFingerprint();
}
