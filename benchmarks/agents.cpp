// How fast an agent's words become events, beside reading and parsing alone, and what an idle agent costs.

#include <sys/resource.h>

#include "agents/adapters/codex/codex_adapter.h"
#include "base/shell_command.h"
#include "base/text.h"
#include "fakes/need.h"
#include "fakes/scripted_agent.h"
#include "measure.h"

namespace pelora::bench {
namespace {

using fakes::need;

// The number of lines that answer() makes. rateOfTurn counts events up to it, so the two must
// agree.
constexpr int pieces = 50'000;

double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// The words go into the JSON unescaped, so they must hold no quote or backslash. The thread and
// turn ids repeat those in greeting and in rateOfTurn's script, which ties the lines to the turn
// under way.
std::string answer() {
  constexpr std::string_view words[] = {"The", " test", " in", " src/a", ".cpp", " fails", ",", " as", " it", " waits"};
  std::string lines;
  for (int i = 0; i < pieces; ++i) {
    lines += fmt::format(
        R"({{"method":"item/agentMessage/delta","params":{{"threadId":"01a2ab73-c845-7742-a238-f7a221edb305",)"
        R"("turnId":"01a2ab73-c898-78a2-80b3-3afee6bba40f","itemId":"msg_3","delta":"{}"}}}})"
        "\n",
        words[i % std::size(words)]);
  }
  return lines;
}

// Lines a second from a pipe into records.
double rateOfParsing(const fs::path& file) {
  int parsed = 0;
  json::Values values([&](std::string_view line) -> Result<> {
    parsed += TRY(json::decode<json::Value>(line)).contains("method");
    return {};
  });
  // The time includes the start of cat. What is divided by it is the number of lines found to have
  // a method, not the number sent.
  auto start = Clock::now();
  auto read = [&](const Context&, std::string_view bytes) { (void)values.feed(bytes); };
  need(run(Context(), {"cat", {file}}, {}, {read, {}}).succeeded());
  return parsed / secondsSince(start);
}

// The order of the members matters: program must exist before the adapter is started with its
// command, and it is destroyed after this hold on the adapter is gone.
struct Agent {
  explicit Agent(std::string_view script) : program(script) {
    agents::CodexOptions options;
    options.instance = {.id = "codex-desktop",
                        .provider = "codex",
                        .label = "Codex",
                        .runnerID = "runner",
                        .location = "desktop",
                        .capabilities = {.textOutput = true, .tools = true, .sessions = true}};
    options.instance.health = {.state = "ready", .checkedAt = Time::now()};
    options.command = program.command();
    options.workingDirectory = "/work";
    adapter = need(agents::CodexAdapter::start(std::move(options)));
  }

  fakes::ScriptedAgent program;
  std::shared_ptr<agents::CodexAdapter> adapter;
};

constexpr std::string_view greeting = R"({"standing": "initialize", "say": {"id": "$/id", "result": {}}}
{"standing": "thread/start", "say": {"id": "$/id", "result": {"thread": {"id": "01a2ab73-c845-7742-a238-f7a221edb305"}}}}
)";

// Lines a second from a pipe to whoever started the turn.
double rateOfTurn(const fs::path& file) {
  // Once the turn is answered, cat takes the place of the shell and sends the file down the pipe.
  // The path is quoted for the shell first and the whole command then encoded as JSON, because the
  // JSON is read first.
  Agent agent(std::string(greeting) + R"({"await": "turn/start"}
{"say": {"id": "$/id", "result": {"turn": {"id": "01a2ab73-c898-78a2-80b3-3afee6bba40f"}}}}
{"run": )" + json::encode("exec cat " + shellQuoted(file.string())) +
              "}\n");
  const runtime::ExecutionRequest request{.requestID = "request",
                                          .tenantID = 1,
                                          .userID = 1,
                                          .logicalConversationID = "talk",
                                          .segmentID = "segment",
                                          .providerInstanceID = "codex-desktop",
                                          .runnerID = "runner",
                                          .profile = "chat",
                                          .permissionPosture = "auto",
                                          .input = "hi"};
  auto events = need(agent.adapter->start(Context(), request)).events;
  // Waits for the first event, so that the start of the agent is not timed. This event is why told
  // begins at 1.
  events->pop(Context());
  auto start = Clock::now();
  for (std::size_t told = 1; told < pieces;) {
    (void)Context().sleep(200us);  // about what it takes to store some
    told += events->pollAll().size();
  }
  return pieces / secondsSince(start);
}

// User and system time of this process with all its threads. RUSAGE_SELF leaves out children, so
// the scripted agent's own process does not count.
double processorSeconds() {
  rusage usage{};
  ::getrusage(RUSAGE_SELF, &usage);
  auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

void measure() {
  fakes::Folder folder;
  auto file = folder.path() / "answer";
  need(files::create(file, answer()));
  // Both sides read the same file. These are rates, so a higher ratio is better: 300,000/s beside
  // 500,000/s gives 0.60 and meets the goal.
  auto rates = alternate([&] { return rateOfParsing(file); }, [&] { return rateOfTurn(file); }, 7);
  report("an agent's lines to events", fmt::format("{:.0f}/s", rates.floor), fmt::format("{:.0f}/s", rates.reached),
         "at least half", rates.ratio >= 0.5);

  // No turn is started here, and the pause that follows keeps the work of starting out of the two
  // readings.
  Agent idle(greeting);
  (void)Context().sleep(200ms);
  auto before = processorSeconds();
  (void)Context().sleep(2s);
  auto used = (processorSeconds() - before) * 1000;
  report("an idle agent, processor time in 2 s", "0.0 ms", fmt::format("{:.1f} ms", used), "none", used < 0.5);
}

}  // namespace
}  // namespace pelora::bench

int main() { pelora::bench::measure(); }
