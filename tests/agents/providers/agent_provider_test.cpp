#include "agents/providers/agent_provider.h"

#include "fakes/need.h"

namespace pelora::agents {
namespace {

using fakes::need;
using testing::ElementsAre;

// An agent's program that can be broken in each of the usual ways.
struct BreakableAgent {
  ManagedSetupStatus setup{.installed = true, .authenticated = true, .verified = true, .version = "1.5"};
  std::atomic<bool> starts = true, answers = true;
  std::atomic<int> dead = 0;  // so many of those that were started
  std::atomic<int> built = 0, described = 0;
  std::atomic<bool> slow = false, endsEarly = false, babbles = false;
  std::atomic<bool> newSignIn = false, refused = false;
  runtime::AdapterHealth health{.state = "ready", .protocolVersion = "2"};  // as the program itself has it
  Queue<std::string> told{100};
  Event answering;  // a slow one may answer
};

class Program : public AgentAdapter {
 public:
  explicit Program(BreakableAgent& machine) : machine_(machine), number_(++machine.built) {}
  ~Program() override { (void)tell("end"); }

  bool usable() const override { return number_ > machine_.dead; }
  bool refused() const override { return machine_.refused; }
  Result<runtime::ProviderInstance> describe(const Context& context) override {
    ++machine_.described;
    if (machine_.slow && !machine_.answering.await(context)) return fail(context.cause());
    if (!machine_.answers) return fail("no answer");
    if (machine_.babbles) throw std::runtime_error("no answer that anybody expects");
    return runtime::ProviderInstance{.provider = "inner",
                                     .capabilities = {.textOutput = true, .steer = true},
                                     .health = machine_.health,
                                     .models = {{.id = "small"}}};
  }
  Result<runtime::SessionHandle> begin(const Context&, const runtime::ExecutionRequest& request,
                                       bool resumed) override {
    if (resumed) return note("resume " + request.resumeCursor + request.instructions);
    if (machine_.endsEarly.exchange(false)) {
      machine_.dead = number_;
      return fail(programEnded, "it has ended");
    }
    return note("start " + request.modelID + request.instructions);
  }

 private:
  struct Turn : runtime::RunningTurn {
    explicit Turn(Program& its) : program(its) {}
    Result<> stop(const Context&) override { return program.tell("stop"); }
    Result<> steer(const Context&, const std::string& input) override { return program.tell("steer " + input); }
    Program& program;
  };

  Result<> tell(std::string what) {
    machine_.told.offer(std::move(what));
    return {};
  }
  Result<runtime::SessionHandle> note(std::string what) {
    TRY(tell(std::move(what)));
    return runtime::SessionHandle{.nativeSessionRef = "thread", .turn = std::make_shared<Turn>(*this)};
  }

  BreakableAgent& machine_;
  const int number_;
};

struct ManagedProvider : testing::Test {
  std::vector<std::string> told() {
    std::vector<std::string> all;
    while (auto one = machine.told.poll()) all.push_back(*one);
    return all;
  }

  AgentProvider::Options options() {
    return {
        .base = {.id = "codex-desktop",
                 .provider = "openai",
                 .label = "Codex",
                 .runnerID = "desktop:1",
                 .location = "desktop"},
        .setup = [this](const Context&) { return machine.setup; },
        .compatibility = {"1.0", "2.0"},
        .build = [this]() -> Result<std::shared_ptr<AgentAdapter>> {
          if (!machine.starts) return fail("can't start");
          return std::make_shared<Program>(machine);
        },
        .isOutdated = [this] { return machine.newSignIn.exchange(false); },
        .retryAfter = 0s,
        .patience = 10ms,
    };
  }

  Context context;
  BreakableAgent machine;
  AgentProvider provider{options()};
};

TEST_F(ManagedProvider, DescribesTheProgramAndKeepsItsModelsWhenItFails) {
  auto instance = need(provider.describe(context));
  EXPECT_TRUE(instance.ready());
  EXPECT_EQ(std::tie(instance.provider, instance.health.version, instance.health.protocolVersion),
            std::make_tuple("openai", "1.5", "2"));
  EXPECT_TRUE(instance.capabilities.steer && instance.catalogue->known && !instance.catalogue->stale);

  struct Case {
    std::function<void()> breaks;
    std::string_view code, health;
  };
  const Case cases[] = {
      {[&] { machine.answers = false; }, "discovery_failed", "Managed provider connection failed"},
      {[&] { machine.dead = 1, machine.starts = false; }, "provider_start_failed",
       "Managed provider process could not start: can't start"},
      {[&] { machine.setup.authenticated = false; }, "provider_not_ready", "Provider authentication is required"},
  };
  for (const auto& [breaks, code, health] : cases) {
    breaks();
    instance = need(provider.refreshCatalogue(context));
    EXPECT_FALSE(instance.ready());
    EXPECT_EQ(instance.health.message, health);
    EXPECT_EQ(instance.models.size(), 1);
    EXPECT_TRUE(instance.catalogue->stale && instance.catalogue->lastSuccessfulAt);
    EXPECT_EQ(instance.catalogue->error, code);
  }
}

TEST_F(ManagedProvider, WhoAsksWhileTheModelsAreFetchedLearnsThatTheAgentIsReady) {
  machine.slow = true;
  Tasks tasks;
  need(tasks.start("first", [&](const Context& own) { EXPECT_TRUE(need(provider.describe(own)).ready()); }));
  while (machine.described == 0) need(context.sleep(1ms));
  auto second = need(provider.describe(context));
  EXPECT_TRUE(second.ready() && second.catalogue->refreshing);
  machine.answering.set();
  tasks.finish(context);
  EXPECT_EQ(machine.described, 1);
}

TEST_F(ManagedProvider, OneThatSaysThatItCannotWorkIsNotReady) {
  auto able = std::exchange(machine.health, {.state = "unavailable", .message = "its settings are broken"});
  for (int i = 0; i < 2; ++i) {
    auto asked = need(provider.describe(context));
    EXPECT_EQ(std::tie(asked.health.state, asked.health.message),
              std::make_tuple("unavailable", "its settings are broken"));
  }
  machine.health = able;
  while (!need(provider.describe(context)).ready()) {
  }
}

TEST_F(ManagedProvider, OneThatHasBrokenLongAgoIsNotReady) {
  auto asked = options();
  EXPECT_TRUE(need(provider.describe(context)).ready());
  machine.answers = false;
  (void)need(provider.refreshCatalogue(context));
  EXPECT_TRUE(need(provider.describe(context)).ready()) << "it may be slow for once";

  machine.answers = true;
  asked.staleAfter = 0s;
  AgentProvider old(asked);
  EXPECT_TRUE(need(old.describe(context)).ready());
  machine.answers = false;
  while (need(old.describe(context)).ready()) {
  }
  machine.answers = true;
  while (!need(old.describe(context)).ready()) {
  }
}

TEST_F(ManagedProvider, WhoHasJustSignedInIsNotToldToDoSo) {
  machine.setup.authenticated = false;
  EXPECT_EQ(need(provider.refreshCatalogue(context)).health.state, "authentication-required");
  machine.setup.authenticated = machine.slow = true;
  EXPECT_TRUE(need(provider.describe(context.within(10ms))).ready());
}

TEST_F(ManagedProvider, OneThatIsNotUnderstoodIsAskedAgain) {
  machine.babbles = true;
  testing::internal::CaptureStderr();
  auto asked = need(provider.describe(context));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::StartsWith("Codex failed: no answer"));
  EXPECT_EQ(asked.health.message, "Managed provider connection failed");
  EXPECT_FALSE(asked.catalogue->refreshing);
  machine.babbles = false;
  while (!asked.ready()) asked = need(provider.describe(context));
  EXPECT_EQ(asked.models.size(), 1);
}

TEST_F(ManagedProvider, AProgramThatHasNeverAnsweredHoldsUpNobodyForLong) {
  machine.answers = false;
  EXPECT_FALSE(need(provider.describe(context)).ready());
  machine.answers = machine.slow = true;
  auto asked = need(provider.describe(context));
  EXPECT_EQ(asked.health.message, "Managed provider connection failed");
  machine.answering.set();
  while (!asked.ready()) asked = need(provider.describe(context));
  EXPECT_EQ(asked.models.size(), 1);
}

TEST_F(ManagedProvider, ARunningTurnHearsTheUserWhateverBecomesOfItsProgram) {
  auto turn = need(provider.start(context, {})).turn;
  machine.setup.installed = false;  // it is being updated
  EXPECT_EQ(provider.start(context, {}).error().text(), "managed desktop provider is not ready");
  need(turn->steer(context, "left"));
  machine.setup.installed = true;
  machine.dead = 1;
  need(provider.start(context, {}));  // with another one
  need(turn->stop(context));
  EXPECT_THAT(told(), ElementsAre("start ", "steer left", "start ", "stop"));
}

TEST_F(ManagedProvider, ANewSignInIsForANewProgram) {
  for (auto* news : {&machine.newSignIn, &machine.refused}) {
    auto before = need(provider.start(context, {})).turn;
    int built = machine.built;
    *news = true;
    need(provider.start(context, {}));
    EXPECT_EQ(machine.built, built + 1);
    need(before->steer(context, "on"));
    before.reset();
    EXPECT_THAT(told(), ElementsAre("start ", "start ", "steer on", "end")) << "the first one finishes its turn";
  }
}

TEST_F(ManagedProvider, AnAgentHearsOnlyWhatItsSessionLacks) {
  auto asked = options();
  asked.tellSkills = [](auto&, auto& request, std::string& known) {
    if (std::exchange(known, "tone") != "tone") request.instructions.insert(0, "[Be kind]");
  };
  AgentProvider telling(asked);
  auto session = need(telling.start(context, {.instructions = "A"})).nativeSessionRef;
  for (auto [page, retold] : {std::pair("A", 0u), {"B", 0u}, {"B", 0u}, {"B", 9u}}) {
    runtime::ExecutionRequest request{.instructions = page, .resumeCursor = session, .earlierConversation = retold};
    session = need(telling.resume(context, request)).nativeSessionRef;
  }
  EXPECT_THAT(told(), ElementsAre("start [Be kind]A", "resume thread", "resume threadB", "resume thread",
                                  "resume thread[Be kind]B"))
      << "it may never have got the message before that one";
}

TEST_F(ManagedProvider, ATurnOutlivesTheProviderThatAnotherHasReplaced) {
  auto replaced = std::make_shared<AgentProvider>(options());
  auto turn = need(replaced->start(context, {})).turn;
  replaced.reset();
  need(turn->steer(context, "on"));
  EXPECT_THAT(told(), ElementsAre("start ", "steer on"));
  turn.reset();
  EXPECT_THAT(told(), ElementsAre("end"));
}

TEST_F(ManagedProvider, AProgramThatHasEndedIsStartedAnew) {
  need(provider.start(context, {}));
  machine.dead = 1;
  machine.starts = false;
  EXPECT_EQ(provider.start(context, {}).error().text(), "can't start");
  machine.starts = true;
  need(provider.start(context, {}));
  EXPECT_EQ(machine.built, 2);
  EXPECT_THAT(told(), ElementsAre("start ", "end", "start "));
}

TEST_F(ManagedProvider, ATurnThatCouldNotBeginGetsANewProgram) {
  machine.endsEarly = true;
  need(provider.start(context, {}));
  EXPECT_EQ(machine.built, 2);
  EXPECT_THAT(told(), ElementsAre("end", "start "));
}

TEST_F(ManagedProvider, OneThatHasGoneWaitsForNoProgram) {
  machine.slow = true;
  AgentProvider leaving(options());
  (void)leaving.describe(context.within(10ms));
  while (machine.described == 0) need(context.sleep(1ms));
}

}  // namespace
}  // namespace pelora::agents
