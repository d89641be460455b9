// How fast events reach the disk: those of one busy task, beside a single transaction for all of them, and those
// of fifty tasks that wait for each event, beside the disk's own time for one.

#include <fcntl.h>
#include <unistd.h>

#include "base/queue.h"
#include "bridge/database.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "measure.h"

namespace pelora::bench {
namespace {

using fakes::need;

constexpr int events = 100'000, tasks = 50, eventsOfEach = 40;
const std::string event = R"({"kind":"text","text":"a word or two "})";

double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

struct Store {
  Store() { need(database->run({"CREATE TABLE events (id INTEGER PRIMARY KEY, body TEXT)"})); }
  fakes::Folder folder;
  std::unique_ptr<Database> database = need(Database::open(folder.path() / "cache.db"));
};

Result<> insert(Database::Transaction& transaction) {
  TRY(transaction.run({"INSERT INTO events (body) VALUES (?)", {event}}));
  return {};
}

// Events a second, when each transaction takes what `next` still has for it after its first event.
template <class Next>
double rate(Next next) {
  Store store;
  Queue<int> waiting(1000);
  auto start = Clock::now();
  std::jthread producer([&] {
    for (int i = 0; i < events; ++i) need(waiting.push(Context(), i));
    waiting.close();
  });
  while (waiting.pop(Context())) {
    need(store.database->transact([&](auto& transaction) -> Result<> {
      do {
        TRY(insert(transaction));
      } while (next(waiting));
      return {};
    }));
  }
  return events / secondsSince(start);
}

double rateAtOnce() {
  return rate([](auto& waiting) { return waiting.pop(Context()); });
}

// What has come while the last transaction went to the disk makes up the next one.
double rateAsTheyCome() {
  return rate([](auto& waiting) { return waiting.poll(); });
}

double millisecondsOfDisk() {
  fakes::Folder folder;
  Descriptor file(::open((folder.path() / "log").c_str(), O_WRONLY | O_CREAT, 0600));
  const std::string page(4096, 'x');
  auto start = Clock::now();
  for (int i = 0; i < eventsOfEach; ++i) {
    need(files::writeAll(file.number(), page));
    ::fdatasync(file.number());
  }
  return secondsSince(start) * 1000 / eventsOfEach;
}

double millisecondsSideBySide() {
  Store store;
  std::vector<std::jthread> running;
  auto start = Clock::now();
  for (int task = 0; task < tasks; ++task) {
    running.emplace_back([&] {
      for (int i = 0; i < eventsOfEach; ++i) {
        need(store.database->run({"INSERT INTO events (body) VALUES (?)", {event}}));
      }
    });
  }
  running.clear();
  return secondsSince(start) * 1000 / eventsOfEach;
}

void run() {
  auto rates = alternate(rateAtOnce, rateAsTheyCome, 5);
  report("events of one task", fmt::format("{:.0f}/s", rates.floor), fmt::format("{:.0f}/s", rates.reached),
         fmt::format("50 %: {:.0f} %", 100 * rates.ratio), rates.ratio >= 0.5);
  auto times = alternate(millisecondsOfDisk, millisecondsSideBySide, 5);
  report("an event of one of 50 tasks", fmt::format("{:.2f} ms", times.floor), fmt::format("{:.2f} ms", times.reached),
         "at most 10 ms, or 5 times", times.reached <= std::max(10.0, 5 * times.floor));
}

}  // namespace
}  // namespace pelora::bench

int main() { pelora::bench::run(); }
