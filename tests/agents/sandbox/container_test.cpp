#include "agents/sandbox/container.h"

#include "agents/sandbox/preflight.h"
#include "agents/turns/agent_driver.h"
#include "engine.h"
#include "fakes/variable.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

namespace pelora::agents {
namespace {

class ContainerTest : public testing::Test {
 protected:
  Result<std::unique_ptr<Container>> start(std::vector<Mount> more = {}) {
    ContainerPlan plan{
        .name = "box", .owner = "bridge-1", .folder = work, .mounts = {{work, work}}, .variables = {{"A", "1"}}};
    plan.mounts.insert(plan.mounts.end(), more.begin(), more.end());
    return Container::start(machine.patience, engine, plan);
  }

  // As the last container's label has it.
  std::string process() const {
    auto calls = docker.calls();
    auto value = calls.substr(calls.find("process=") + 8);
    return value.substr(0, value.find(' '));
  }

  fakes::Variable direct{"no_proxy", ""};
  fakes::Machine machine;
  FakeEngine docker{machine};
  const ContainerEngine engine{"docker", "image:1"};
  const fs::path work = machine.home();
};

TEST_F(ContainerTest, IsLockedDownAndGoesWithItsOwner) {
  auto container = fakes::need(start({{"/a,b", "/c", true}}));
  EXPECT_THAT(docker.calls(),
              HasSubstr(fmt::format(
                  "rm -f box\n"
                  "run -d --init --name box --label pelora.bridge=bridge-1 --label pelora.process={0} --cap-drop=ALL "
                  "--security-opt=no-new-privileges --pids-limit=512 --memory=4g "
                  "--cpus=2 --tmpfs=/tmp:rw,nosuid,nodev,size=512m --user agent "
                  "--mount type=bind,source={1},target={1} --mount type=bind,\"source=/a,b\",target=/c,readonly "
                  "-w {1} -e A=1 -e no_proxy=host.docker.internal -e NO_PROXY=host.docker.internal "
                  "--add-host=host.docker.internal:host-gateway image:1 sleep infinity\n",
                  process(), work.string())));
  auto said = run(machine.patience, container->command({{"sh", "-c", "pwd; echo $KEY"}, {{"KEY", "s3cret"}}}));
  EXPECT_EQ(said.output, work.string() + "\ns3cret\n");
  EXPECT_THAT(docker.calls(), Not(HasSubstr("s3cret"))) << "everybody can see arguments";

  EXPECT_TRUE(removeLeftContainers(machine.patience, "docker", "bridge-1"));
  endAllChildren();  // as a bridge does that is in a hurry
  EXPECT_THAT(docker.calls(), Not(HasSubstr("rm -f b0c5")));
  EXPECT_TRUE(container->stop(30s));
  EXPECT_THAT(docker.calls(), EndsWith("stop -t 5 box\nrm -f box\n"));
}

TEST_F(ContainerTest, OfAnEarlierProcessIsRemovedByTheNext) {
  fakes::need(files::create(machine.home() / "labels", "run --label pelora.bridge=bridge-1 --label pelora.process=2 "));
  EXPECT_TRUE(removeLeftContainers(machine.patience, "docker", "bridge-2"));
  EXPECT_THAT(docker.calls(), Not(HasSubstr("rm -f"))) << "it is another bridge's";
  fakes::need(files::create(machine.home() / "trouble", "[ $1 != rm ] || exit 1"));
  EXPECT_THAT(removeLeftContainers(machine.patience, "docker", "bridge-1").value(), ElementsAre("b0c5"));
  fs::remove(machine.home() / "trouble");
  EXPECT_THAT(removeLeftContainers(machine.patience, "docker", "bridge-1").value(), IsEmpty());
  EXPECT_THAT(docker.calls(), EndsWith("rm -f b0c5\n"));
}

// Its agent would work on for ever.
TEST_F(ContainerTest, GoesAsSoonAsTheEngineLetsIt) {
  for (const auto* trouble : {"exit 1", "while [ -e ~/trouble ]; do sleep 0.05; done"}) {
    for (bool isAwaited : {true, false}) {
      auto container = fakes::need(start());
      fakes::need(files::create(machine.home() / "trouble", trouble));
      EXPECT_TRUE(container->stop(100ms).error().is(stillWorks));
      EXPECT_TRUE(fs::exists(machine.home() / "labels"));
      if (!isAwaited) container.reset();
      fs::remove(machine.home() / "trouble");
      EXPECT_TRUE(!isAwaited || container->stop(30s));
      while (fs::exists(machine.home() / "labels")) ASSERT_TRUE(machine.patience.sleep(5ms));
    }
  }
}

// Somebody may quit or remove it while a run is at work, which would wait for ever. Podman's containers don't end then.
TEST_F(ContainerTest, IsGoneWithItsEngine) {
  auto container = fakes::need(start());
  auto monitor = machine.program("path/conmon", "/bin/sleep 100; :");
  auto alive = fakes::need(Child::start({.program = monitor, .arguments = {"-n", "box", "--full-attach"}}, {}));
  machine.program("path/sleep", "");
  machine.program("path/docker", "exit 1");
  EXPECT_TRUE(container->stop(30s));
  EXPECT_TRUE(alive->wait(machine.patience));
}

TEST_F(ContainerTest, TellsWhyThereIsNone) {
  machine.program("path/docker", R"([ "$1" = run ] && echo "no space left" >&2; exit 125)");
  EXPECT_EQ(start().error().text(), "could not start the sandbox container: exit status 125: no space left");
}

TEST_F(ContainerTest, NeedsAnEngineThatAnswers) {
  struct Case {
    std::string docker, podman, found;
  };
  const Case cases[] = {
      {R"(echo "Docker version 27.3.1, build 1")", "exit 1", "docker 27.3.1 "},
      {R"([ "$1" = version ] && echo 27.3.1)", "exit 1", "docker  daemon not responding"},
      {"echo 'Cannot connect.\nIs it running?' >&2; exit 1", "exit 1", "docker  Cannot connect."},
      {"exit 1", R"([ "$*" = "--log-level=error info --format {{.Version.Version}}" ] && echo 4.3.1)", "podman 4.3.1 "},
  };
  for (const auto& [docker, podman, found] : cases) {
    machine.program("path/docker", docker);
    machine.program("path/podman", podman);
    auto info = detectEngine(machine.patience);
    EXPECT_EQ(fmt::format("{} {} {}", info.engine, info.version, info.error), found);
    EXPECT_EQ(info.available, info.error.empty());
  }
  machine.program("path/podman", "echo 'no storage' >&2; exit 1");
  machine.program("path/docker", "sleep 600");
  EXPECT_THAT(detectEngine(Context().within(100ms)).error, HasSubstr("may still be starting"));
  fs::remove(machine.home() / "path/docker");
  if (findProgram("docker", environmentVariable("PATH"))) return;  // of the machine
  auto info = detectEngine(machine.patience);
  EXPECT_EQ(info.engine + ": " + info.error, "podman: no storage");
  EXPECT_EQ(EngineInfo().engine, "podman") << "also before it has answered";
}

TEST_F(ContainerTest, GetsItsImageWhenThatIsMissing) {
  machine.program("path/docker", R"([ "$1" = pull ] && echo "layer 1" && echo "denied" >&2; exit 1)");
  std::string progress;
  auto ensured = engine.ensureImage(machine.patience, [&](auto line) { progress += line; });
  EXPECT_EQ(ensured.error().text(), "could not pull the sandbox image image:1: layer 1\ndenied");
  EXPECT_EQ(progress, "layer 1denied");
}

TEST_F(ContainerTest, IsNoWallWhereItReachesTheBridge) {
  auto check = wallCheck(machine.patience, engine, "bridge-1");  // the name of this machine leads nowhere else
  ASSERT_TRUE(check);
  EXPECT_EQ(check->status, "warn");
  while (fs::exists(machine.home() / "labels")) ASSERT_TRUE(machine.patience.sleep(5ms)) << "it stays";
}

TEST(SandboxPreflight, WantsRoomOnTheDisk) {
  const std::uint64_t needed = std::uint64_t(5) << 30;
  EXPECT_EQ(diskCheck(needed).status, "pass");
  EXPECT_EQ(diskCheck(needed - 1).detail, "5.0 GB free, 5 GB needed");
  EXPECT_EQ(diskCheck(fail("gone")).status, "warn");
}

}  // namespace
}  // namespace pelora::agents
