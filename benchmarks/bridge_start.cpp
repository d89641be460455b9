// How long the bridge takes to its first answer, beside a start of the same program that does nothing, and
// what it costs while nobody asks anything.

#include <csignal>
#include <fstream>

#include "http/plain_client.h"
#include "http/server.h"
#include "measure.h"
#include "programs/started_bridge.h"

namespace pelora {
namespace {

template <class Work>
double milliseconds(Work work) {
  auto start = Clock::now();
  work();
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

int freePort() {
  http::Server server([](http::Request&, http::ResponseWriter&) {});
  return server.listen() ? server.port() : 0;
}

double emptyStart(const Home& home) {
  return milliseconds([&] { (void)run(Context(), home.command({"--version"})); });
}

double firstInfo(const Home& home) {
  int port = freePort();
  std::unique_ptr<Child> bridge;
  auto time = milliseconds([&] {
    bridge = Child::start(home.command({"--mode", "daemon", "--port", std::to_string(port)}), {}).value();
    while (true) {
      http::PlainClient client(port);
      if (!client.connected()) continue;
      client.send("GET /info HTTP/1.1\r\nHost: localhost\r\n\r\n");
      if (client.readAnswer().status() == "200") return;
    }
  });
  bridge->signal(SIGTERM);
  (void)bridge->wait(Context().within(10s));
  return time;
}

double firstInitialize(const Home& home) {
  Context answered;
  std::unique_ptr<Child> bridge;
  auto time = milliseconds([&] {
    Child::Handlers handlers{.output = [&](const Context&, std::string_view) { answered.cancel(); }, .errorOutput = {}};
    bridge = Child::start(home.command({"--mode", "stdio"}), std::move(handlers)).value();
    (void)bridge->write(Context(), R"({"jsonrpc":"2.0","id":1,"method":"initialize","params":{}})"
                                   "\n");
    (void)answered.sleep(30s);
  });
  bridge->closeInput();
  (void)bridge->wait(Context().within(10s));
  return time;
}

// MiB of its own, without the files of programs and libraries that happen to be in memory, and how often the process
// woke up within two seconds.
struct Idle {
  double memory = 0;
  long wakes = 0;
};

Idle measureIdle(const Home& home) {
  StartedBridge bridge(home, {"--mode", "daemon"});
  if (!bridge.wrote("listening on")) std::abort();
  (void)Context().sleep(5s);  // what it does once, after its start, is over by then
  auto count = [&](const fs::path& file, std::string_view name) {
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);) {
      if (line.starts_with(name)) return std::stol(line.substr(name.size()));
    }
    return 0L;
  };
  fs::path process = fmt::format("/proc/{}", bridge.child().pid());
  auto wakes = [&] {
    long all = 0;
    for (const auto& task : fs::directory_iterator(process / "task")) {
      all += count(task.path() / "status", "voluntary_ctxt_switches:");
    }
    return all;
  };
  auto before = wakes();
  (void)Context().sleep(2s);
  return {.memory = double(count(process / "status", "RssAnon:")) / 1024, .wakes = wakes() - before};
}

}  // namespace
}  // namespace pelora

int main() {
  using namespace pelora;
  Home home;
  firstInfo(home);  // makes the files
  auto report = [&](std::string_view what, auto measure) {
    auto times = bench::alternate([&] { return emptyStart(home); }, [&] { return measure(home); });
    auto more = times.reached - times.floor;
    bench::report(what, fmt::format("{:.1f} ms", times.floor), fmt::format("{:.1f} ms", times.reached),
                  fmt::format("+30 ms: +{:.1f} ms", more), more <= 30);
  };
  report("start to the answer to /info", firstInfo);
  report("start to the answer to initialize", firstInitialize);
  auto idle = measureIdle(home);
  bench::report("idle daemon", "-", fmt::format("{:.1f} MiB", idle.memory),
                fmt::format("5 MiB of its own, no wakes: {}", idle.wakes), idle.memory < 5 && idle.wakes == 0);
}
