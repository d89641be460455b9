// How fast a streamed job hands its frames to many clients, beside just copying them into as many queues.

#include "bridge/generations.h"

#include <deque>

#include "measure.h"

namespace pelora {
namespace {

// Pushes one frame into 200 queues by two ways: as plain string copies, which is the floor, and
// through a Generation with 200 subscribers. Both run under rate(), which records 200 frames and
// then empties the queues, 20 times over, so that a queue holds at most one batch. main()
// alternates the two and asks for at least half of the floor's rate.
constexpr int clients = 200, framesAtOnce = 200, batches = 20;

// Frames a second.
template <class Record, class Drain>
double rate(Record record, Drain drain) {
  const std::string frame = "data: {\"choices\":[{\"delta\":{\"content\":\"a word or two \"}}]}\n\n";
  auto start = Clock::now();
  for (int batch = 0; batch < batches; ++batch) {
    for (int i = 0; i < framesAtOnce; ++i) record(frame);
    drain();
  }
  // A frame counts once, however many queues it reaches: 20 batches of 200 are 4,000 frames, so 2
  // s would give 2,000/s.
  return batches * framesAtOnce / std::chrono::duration<double>(Clock::now() - start).count();
}

double copyRate() {
  std::vector<std::deque<std::string>> queues(clients);
  auto record = [&](const std::string& frame) {
    for (auto& queue : queues) queue.push_back(frame);
  };
  auto drain = [&] {
    for (auto& queue : queues) {
      while (!queue.empty()) queue.pop_front();
    }
  };
  return rate(record, drain);
}

double generationRate() {
  Generation generation("model", nullptr);
  std::vector<Generation::Subscriber> queues;
  for (int i = 0; i < clients; ++i) queues.push_back(generation.subscribe().frames);
  auto drain = [&] {
    for (auto& queue : queues) {
      while (queue->poll()) {
      }
    }
  };
  return rate([&](const std::string& frame) { generation.record(frame); }, drain);
}

}  // namespace
}  // namespace pelora

int main() {
  using namespace pelora;
  auto measured = bench::alternate(copyRate, generationRate);
  bench::report("frames of a job with 200 clients", fmt::format("{:.0f}/s", measured.floor),
                fmt::format("{:.0f}/s", measured.reached), fmt::format("50 %: {:.0f} %", 100 * measured.ratio),
                measured.ratio >= 0.5);
}
