#include "agents/sandbox/iteration_loop.h"

#include <gmock/gmock.h>

using testing::StartsWith;

namespace pelora::agents {
namespace {

const auto quiet = [](std::string_view) {};

std::string outcome(const Result<int>& iterations) {
  return iterations ? std::to_string(*iterations) : iterations.error().text();
}

TEST(IterationLoop, GoesOnUntilTheAgentIsDone) {
  constexpr std::string_view unfinished = "sandbox: the agent did not signal completion within {} iterations";
  struct Case {
    int limit;
    std::vector<std::string> said;  // all in the second iteration
    std::string outcome;
  };
  const Case cases[] = {
      {0, {"I print <promise>COM", "PLETE</promise>."}, "2"},
      {0, {"<promise>COMPLETE"}, fmt::format(fmt::runtime(unfinished), 5)},
      {50, {}, fmt::format(fmt::runtime(unfinished), 10)},
      {1, {"<promise>COMPLETE</promise>"}, fmt::format(fmt::runtime(unfinished), 1)},
  };
  for (const auto& [limit, said, expected] : cases) {
    auto work = [&](const Context&, SandboxIteration& iteration) -> Result<> {
      for (const auto& piece : said) {
        if (iteration.number == 2) iteration.withoutMarker(piece);
      }
      return {};
    };
    EXPECT_EQ(outcome(runLoop({}, {.iterations = limit}, work, quiet)), expected);
  }
}

TEST(IterationLoop, KeepsItsSignFromThoseWhoRead) {
  SandboxIteration iteration({}, 1);
  std::string read;
  for (auto piece : {"a <b> <pro", "mise>COMP", "LETE</promise>\n<prom"}) read += iteration.withoutMarker(piece);
  EXPECT_EQ(read, "a <b> \n");
  EXPECT_EQ(iteration.rest(), "<prom");
}

TEST(IterationLoop, EndsAnAgentThatIsSilent) {
  std::string said;
  auto emit = [&](std::string_view text) { said += text; };
  auto hang = [](const Context& context, SandboxIteration&) -> Result<> {
    (void)context.sleep(60s);
    return fail("killed");
  };
  EXPECT_EQ(outcome(runLoop({}, {.idle = 1ms}, hang, emit)),
            "sandbox: agent produced no output within the idle timeout");
  EXPECT_EQ(said, "\n[sandbox] iteration 1/5\n");
  auto hangWhenDone = [&](const Context& context, SandboxIteration& iteration) {
    iteration.withoutMarker("<promise>COMPLETE</promise>");
    return hang(context, iteration);
  };
  EXPECT_EQ(outcome(runLoop({}, {.idle = 1ms}, hangWhenDone, quiet)), "1");

  Context context;
  auto stop = [&](const Context& working, SandboxIteration& iteration) {
    context.cancel();
    return hang(working, iteration);
  };
  EXPECT_TRUE(runLoop(context, {}, stop, quiet).error().is(errors::cancelled));
  EXPECT_EQ(outcome(runLoop(
                {}, {}, [](auto&, auto&) -> Result<> { return fail("exit status 1"); }, quiet)),
            "exit status 1");
}

TEST(IterationLoop, TellsTheAgentToGoOn) {
  EXPECT_THAT(iterationPrompt(" Add it\n", 1), StartsWith("TASK:\nAdd it\n\nWhen, and only when,"));
  EXPECT_THAT(iterationPrompt("Add it", 2), StartsWith("Continue working on the task below."));
}

}  // namespace
}  // namespace pelora::agents
