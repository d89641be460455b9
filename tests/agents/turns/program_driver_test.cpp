/*
 * Checks in which turns ProgramDriver puts the earlier conversation before the prompt. A fake
 * agent appends its input to a file, one line a turn, and the turns differ only in their segment.
 */
#include "agents/turns/program_driver.h"

#include <gmock/gmock.h>

#include "agents/machine.h"

using testing::ElementsAre;

namespace pelora::agents {
namespace {

TEST(ProgramDriverTest, TellsAnAgentWhatWasSaidWhileAnotherAnswered) {
  Machine machine;
  machine.program("path/claude", "cat >> ~/told; echo >> ~/told");
  ModelGateway gateway{*machine.bridge};
  auto turn = [&](const std::string& segment) {
    TurnTask task{.run = {.id = "run-1", .cli = "claude", .location = ThreadPlace::worktree, .conversationID = 42},
                  .inputs = std::make_shared<RunInputs>(RunInputs{.earlier = "Earlier. "}),
                  .credentials = std::make_shared<RunCredentials>(),
                  .folder = machine.home(),
                  .prompt = "Next",
                  .generation = std::make_shared<Generation>("claude", [] {}),
                  .output = [](std::string_view) {}};
    task.run.runtimeSegmentID = segment;
    // A new driver for each turn, so what a segment has been told must be remembered outside of
    // it.
    fakes::need(ProgramDriver(machine.launcher, gateway).run(machine.patience, task));
  };
  // The first turn of a segment gets "Earlier. Next", a repeated one just "Next".
  for (const auto* segment : {"", "", "one", "one", "two"}) turn(segment);
  auto told = text::trimmed(files::read(machine.home() / "told").value());
  EXPECT_THAT(text::split(told, "\n"), ElementsAre("Earlier. Next", "Next", "Earlier. Next", "Next", "Earlier. Next"));
}

}  // namespace
}  // namespace pelora::agents
