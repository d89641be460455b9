#include "agents/turns/agent_program.h"

#include <sys/wait.h>
#include <unistd.h>

#include <climits>

#include "agents/machine.h"
#include "base/stray_processes.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace pelora::agents {
namespace {

class AgentProgramTest : public testing::Test {
 protected:
  Result<> run(const std::string& script, const Context& context, std::string input = {}) {
    machine.program("path/" + agent, script);
    AgentProgram program{.agent = agent,
                         .folder = folder,
                         .invocation = {.arguments = {"exec"}, .input = std::move(input), .variables = {{"A", "1"}}},
                         .variables = {{"B", "2"}},
                         .key = "sk-of-the-service"};
    program.output = [this](std::string_view line) { output += std::string(line) + "|"; };
    program.errorOutput = [this](std::string_view line) { errorOutput += std::string(line) + "|"; };
    return runAgentProgram(machine.launcher, context, program);
  }

  // Until the process whose number the script has written there is no more.
  bool hasEnded(const std::string& file) {
    auto pid = text::toNumber<pid_t>(text::trim(files::read(machine.home() / file).value_or("")));
    if (!pid) return false;
    while (::kill(*pid, 0) == 0 &&
           files::read(fmt::format("/proc/{}/stat", *pid)).value_or(") Z").find(") Z") == std::string::npos) {
      if (!machine.patience.sleep(5ms)) return false;
    }
    return true;
  }

  Machine machine;
  fs::path folder = machine.home();
  std::string agent = "codex", output, errorOutput;
};

TEST_F(AgentProgramTest, HandsOverLinesAndTellsHowTheProgramEnded) {
  auto done = run("echo \"$2 $5 $A $B\"; pwd; echo oops >&2; printf last; exit 3", machine.patience);
  EXPECT_EQ(done.error().text(), "exit status 3");
  EXPECT_THAT(output,
              StartsWith(fmt::format("projects={{\"{}\"={{trust_level=\"untrusted\"}},", machine.home().string())));
  EXPECT_THAT(output, EndsWith(fmt::format("}} exec 1 2|{}|last|", machine.home().string())));
  EXPECT_EQ(errorOutput, "oops|");
}

// A repository may bring a "git" there, which the agent would run unasked.
TEST_F(AgentProgramTest, HasNoProgramsOfTheProject) {
  auto environment = (machine.home() / ".venv").string();
  fs::create_directory(environment);
  ASSERT_TRUE(files::replace(environment + "/pyvenv.cfg", ""));
  ASSERT_TRUE(run("echo \"$VIRTUAL_ENV $PATH $*\"", machine.patience));
  EXPECT_THAT(output, Not(HasSubstr(".venv")));
  EXPECT_THAT(output, HasSubstr(" -c allow_login_shell=false "));  // which begins with a PATH of its own
}

// Codex also takes over what lies above its folder, up to the repository's top.
TEST_F(AgentProgramTest, TrustsNoSettingsBehindALinkOrAbove) {
  auto app = machine.home() / "app";
  fs::create_directories(app / "web");
  folder = machine.home() / "link";
  fs::create_directory_symlink(app / "web", folder);
  ASSERT_TRUE(run("echo \"$2\"", machine.patience));
  auto untrusted = [](const fs::path& place) {
    return fmt::format(R"("{}"={{trust_level="untrusted"}})", place.string());
  };
  EXPECT_THAT(output, StartsWith(fmt::format("projects={{{},{},", untrusted(app / "web"), untrusted(app))));
}

TEST_F(AgentProgramTest, KeepsKeysToItself) {
  ASSERT_TRUE(
      run("echo \"secret=$PELORA_INTERNAL_SECRET\"; echo Bad key sk-of-the-service.; echo sk-of-the-service >&2",
          machine.patience));
  EXPECT_EQ(output, "secret=|Bad key [redacted].|");
  EXPECT_EQ(errorOutput, "[redacted]|");
}

// Larger than the pipes in both directions.
TEST_F(AgentProgramTest, ReadsWhileItFeeds) {
  std::string input;
  for (int line = 0; line < 50'000; ++line) input += "a line of the prompt\n";
  ASSERT_TRUE(run("cat", machine.patience, input));
  EXPECT_EQ(output.size(), input.size());
}

TEST_F(AgentProgramTest, LeavesNothingBehind) {
  const std::string inOtherSession =
      "setsid sh -c 'echo $$ > new; mv new left; exec sleep 600' & while ! [ -e left ]; do :; done; ";
  EXPECT_TRUE(run(inOtherSession + "echo done", machine.patience));
  EXPECT_EQ(output, "done|");
  EXPECT_TRUE(hasEnded("left"));

  ASSERT_TRUE(files::remove(machine.home() / "left"));
  Context stopped;
  machine.program("path/codex", "");
  std::jthread stopper([&] {
    while (!fs::exists(machine.home() / "left") && machine.patience.sleep(5ms)) {
    }
    stopped.cancel();
  });
  EXPECT_EQ(run(inOtherSession + "sleep 600", stopped).error().text(), "context canceled");
  EXPECT_TRUE(hasEnded("left"));
}

// Agents start git in their own session or in another one.
TEST_F(AgentProgramTest, LetsGitTakeItsLocksAwayWhenItIsStopped) {
  for (const auto* start : {"", "setsid "}) {
    Context stopped;
    std::jthread stopper([&] {
      while (!fs::exists(machine.home() / "editing") && machine.patience.sleep(5ms)) {
      }
      stopped.cancel();
    });
    auto ended = run(fmt::format("export GIT_EDITOR='touch \"$HOME/editing\"; sleep 600 #'\n"
                                 "git init -q app; cd app; echo 1 > code; git add code\n"
                                 "git config user.name A; git config user.email a@b.c; git commit -qm First\n"
                                 "echo 2 > code; {}git commit -qa",
                                 start),
                     stopped);
    EXPECT_EQ(ended.error().text(), "context canceled");
    EXPECT_TRUE(fs::exists(machine.home() / "app/.git"));
    EXPECT_FALSE(fs::exists(machine.home() / "app/.git/index.lock")) << start;
    fs::remove_all(machine.home() / "app");
    fs::remove(machine.home() / "editing");
  }
}

TEST_F(AgentProgramTest, EndsWhatAKilledBridgeHasLeft) {
  const auto [name, ours] = ProcessMark().variable();
  const auto space = ours.substr(0, ours.find(':') + 1);
  auto start = [&name = name](std::string_view space, pid_t bridge) {
    Command sleeping{.program = "sleep", .arguments = {"600"}, .environment = Environment::ofThisProcess()};
    sleeping.environment->set(name, fmt::format("{}{}-1", space, bridge));
    return fakes::need(Child::start(sleeping, {}));
  };
  auto dead = ::fork();
  if (dead == 0) ::_exit(0);
  siginfo_t ended;
  ::waitid(P_PID, id_t(dead), &ended, WEXITED | WNOWAIT);  // its parent is yet to look after it
  auto killed = start(space, INT_MAX), justKilled = start(space, dead), current = start(space, ::getpid());
  auto inContainer = start("1:", INT_MAX);  // where that number may live
  endLeftProcesses();
  ::waitpid(dead, nullptr, 0);
  EXPECT_EQ(fakes::need(killed->wait(machine.patience)).signal, SIGTERM);
  EXPECT_EQ(fakes::need(justKilled->wait(machine.patience)).signal, SIGTERM);
  EXPECT_FALSE(current->wait(Context().within(0s)));
  EXPECT_FALSE(inContainer->wait(Context().within(0s)));
}

TEST_F(AgentProgramTest, EndsWithABridgeThatIsKilled) {
  auto guard = fakes::need(guardAgainstKill(machine.home() / "killed"));
  Command sleeping{.program = "sleep", .arguments = {"600"}};
  ProcessMark().putOn(sleeping);
  auto agent = fakes::need(Child::start(sleeping, {}));
  EXPECT_FALSE(agent->wait(Context().within(0s)));
  guard->closeInput();  // as the end of this process does
  EXPECT_EQ(fakes::need(agent->wait(machine.patience)).signal, SIGTERM);
  EXPECT_TRUE(fs::exists(machine.home() / "killed"));
}

}  // namespace
}  // namespace pelora::agents
