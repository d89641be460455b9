/*
 * Checks how the output of a run becomes events for the service. Pieces of text go in through
 * output(), work() sends them until finish() is called, and what couldn't be sent is returned for
 * the caller to tell later. Some tests run work() in a thread of its own, to see what it sends
 * while the run still goes on.
 */
#include "remote/host/run_reporter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "remote/paired_machine.h"

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::UnorderedElementsAre;

namespace pelora::remote {
namespace {

class RunReporterTest : public testing::Test, public PairedMachine {
 protected:
  // The events in which all this is told.
  std::vector<std::string> told(const std::vector<std::string>& pieces) {
    // A test may call this twice, so the events of earlier calls are cut off at the end.
    auto before = service.events().size();
    const auto command = referenceOf(accountOf(*bridge.config()), service.send("message"));
    RunReporter reporter(host, command, 1ms);
    // All output is in before work() begins, which makes the result independent of timing.
    for (const auto& piece : pieces) reporter.output(piece);
    reporter.finish();
    // Events that the service didn't take come back here and are offered again until none is left
    // or patience ends.
    auto untold = reporter.work(machine.patience);
    while (!untold.empty() && !machine.patience.ended()) host.tellCommandEvents(machine.patience, command, untold);
    std::vector<std::string> texts;
    for (const auto& event : service.events()) texts.push_back(event["Content"]);
    texts.erase(texts.begin(), texts.begin() + std::ptrdiff_t(before));
    return texts;
  }
};

TEST_F(RunReporterTest, TellsWholeLines) {
  EXPECT_THAT(told({"Hel", "lo\nWor", "ld"}), ElementsAre("Hello", "World"));
  const std::string line(2000, 'a'), longLine(3400, 'b');
  // A newline may arrive in a later piece than its line. Even the line of 3400 characters stays
  // whole, and the rest without a newline is told at the end.
  EXPECT_THAT(told({line + "\n", line, "\n" + longLine + "\nEnd"}), ElementsAre(line, line, longLine, "End"));
}

TEST_F(RunReporterTest, TellsTheLastWordsBeforeALongSilence) {
  RunReporter reporter(host, referenceOf(accountOf(*bridge.config()), service.send("message")), 1ms);
  reporter.output("Now the tests.");
  std::thread telling([&] { reporter.work(machine.patience); });
  // Neither a newline nor finish() has come yet, so the pause alone must bring this out.
  EXPECT_EQ(service.events(1).back()["Content"], "Now the tests.");
  reporter.finish();
  telling.join();
}

// Also when the run has ended meanwhile.
TEST_F(RunReporterTest, TellsEachWordOnceTheServiceTakesIt) {
  const std::string posting = "/remote-desktop-host/12/command/event";
  cloud.replace(posting, fakes::answers(503));
  // The service refuses until it has seen three calls, then the usual answers return. Retried
  // events may arrive in another order, hence the unordered comparison above the join.
  std::thread returning([&] {
    cloud.calls(posting, 3);
    cloud.replace(posting);
  });
  EXPECT_THAT(told({"Nearly\nDone"}), UnorderedElementsAre("Nearly", "Done"));
  returning.join();
  auto calls = cloud.calls(posting);
  std::vector<std::string> ids;
  for (const auto& event : service.events()) ids.push_back(event["EventID"]);
  // A retry keeps its EventID, so a service that took the event but failed to answer can recognise
  // it.
  EXPECT_THAT(ids, testing::Contains(json::Value::parse(calls.at(0).body)["Event"]["EventID"]))
      << "it may have taken that";
}

TEST_F(RunReporterTest, TellsTheEndAlsoWhenOneWordIsRefusedForEver) {
  service.failAt("Bad");
  const auto command = referenceOf(accountOf(*bridge.config()), service.send("message"));
  RunReporter reporter(host, command, 1ms);
  reporter.output("Bad\n");
  std::vector<CommandEvent> untold;
  std::thread telling([&] { untold = reporter.work(machine.patience); });
  // Waits until the first line has been posted, so that both lines don't start out together.
  cloud.calls("/remote-desktop-host/12/command/event", 1);
  reporter.output("Good\n");
  EXPECT_EQ(service.events(1).back()["Content"], "Good");
  reporter.finish();
  telling.join();
  // The refused event is handed over with the end and must not keep the end from being told. It is
  // read after the join, as the thread writes it.
  EXPECT_TRUE(tellRunEnd(machine.patience, host, {.command = command, .eventID = "end", .untold = untold},
                         {.state = "cancelled", .summary = "The end"}));
  EXPECT_EQ(service.events().back()["Content"], "The end");
}

TEST_F(RunReporterTest, LeavesOutTheOldestOfTooMuch) {
  std::vector<std::string> pieces, expected;
  for (char letter = 'a'; letter <= 'p'; ++letter) {
    expected.push_back(std::string(2900, letter));
    pieces.push_back(expected.back() + "\n");
  }
  // Of the 16 lines from a to p the first six are dropped, which leaves g to p in their order.
  expected.erase(expected.begin(), expected.end() - 10);
  EXPECT_THAT(told(pieces), ElementsAreArray(expected));
}

}  // namespace
}  // namespace pelora::remote
