#include "agents/runs/run_registry.h"
#include "agents/workplace.h"
#include "fakes/folder.h"

namespace pelora::agents {
namespace {

std::shared_ptr<AgentRun> runIn(ThreadPlace location, const fs::path& workspace, const std::string& id) {
  return std::make_shared<AgentRun>(RunRecord{.id = id, .workspace = workspace, .location = location});
}

TEST(RunRecord, ComesBackFromItsManifest) {
  const std::string manifest =
      R"({"id":"run-7","workspace":"/work","task":"Add","cli":"codex","baseBranch":"main","branch":"b",)"
      R"("state":"stopped","startedAt":"2026-03-04T05:06:07.5Z","finishedAt":"0001-01-01T00:00:00Z",)"
      R"("conversationId":42,"criteria":[{"ID":"1","Text":"works"}],"report":{"b":1,"a":[2]},"posture":"ask","backendCredentialNeeded":true})";
  EXPECT_EQ(json::encode(fakes::need(json::decode<RunRecord>(manifest))), manifest);
  EXPECT_TRUE(json::decode<RunRecord>(R"({"id":"run-7","state":"resting"})")) << "also from another version";
}

TEST(AgentRun, KeepsNewerCredentialsWhenAnEarlierTurnEnds) {
  auto credentials = [](const std::string& key) { return RunCredentials{.service = {.model = "m", .apiKey = key}}; };
  AgentRun run({.id = "run-1"});
  auto first = run.installCredentialState(credentials("first"));
  auto second = run.installCredentialState(credentials("second"));
  EXPECT_EQ(first->service.apiKey, "first");
  run.releaseCredentialState(first);
  EXPECT_EQ(run.credentials()->service.apiKey, "second");
  std::weak_ptr<const RunCredentials> held = second;
  run.releaseCredentialState(second);
  second.reset();
  EXPECT_TRUE(held.expired());
  EXPECT_EQ(run.credentials()->service.apiKey, "");
  EXPECT_EQ(run.credentials()->service.model, "m");  // with which a next run goes on
}

TEST(AgentRun, StopsOnlyWhileItRuns) {
  AgentRun run({.id = "run-1"});
  auto task = run.begin(Context());
  EXPECT_TRUE(run.stop());
  EXPECT_TRUE(task.ended());
  EXPECT_FALSE(run.awaitStop(Context().within(10ms)));
  run.update([](RunRecord& record) { record.state = RunState::stopped, record.finishedAt = Time::now(); });
  EXPECT_TRUE(run.awaitStop(Context()));
  EXPECT_FALSE(run.stop());

  auto resumed = run.begin(Context());
  EXPECT_FALSE(resumed.ended());
  EXPECT_TRUE(run.record().running());
  EXPECT_FALSE(run.record().finishedAt);

  AgentRun accepted({.id = "run-2", .state = RunState::running});  // its task is yet to start
  EXPECT_TRUE(accepted.stop());
  EXPECT_TRUE(accepted.begin(Context()).ended());
}

TEST(RunRegistry, LetsOneAgentIntoACheckout) {
  fakes::Folder folder;
  auto repository = folder.path() / "repo";
  fs::create_directory(repository);
  fs::create_directory_symlink(repository, folder.path() / "link");
  RunRegistry runs;
  auto first = runIn(ThreadPlace::checkout, repository, "run-1");
  EXPECT_TRUE(runs.putUnlessCheckoutBusy(first));
  EXPECT_FALSE(runs.putUnlessCheckoutBusy(runIn(ThreadPlace::checkout, folder.path() / "x/../REPO/", "run-2")));
  EXPECT_FALSE(runs.putUnlessCheckoutBusy(runIn(ThreadPlace::checkout, folder.path() / "link", "run-2")));
  EXPECT_EQ(runs.get("run-2"), nullptr);
  EXPECT_TRUE(runs.putUnlessCheckoutBusy(runIn(ThreadPlace::worktree, repository, "run-3")));
  first->update([](RunRecord& record) { record.state = RunState::done; });
  EXPECT_TRUE(runs.putUnlessCheckoutBusy(runIn(ThreadPlace::checkout, repository, "run-2")));
}

TEST(RunRegistry, KnowsACheckoutByEachOfItsFolders) {
  Workplace user;
  fs::create_directory(user.repository / "web");
  fs::create_directory(user.repository / "api");
  RunRegistry runs;
  auto first = runIn(ThreadPlace::checkout, user.repository / "web", "run-1");
  auto task = first->begin(Context());
  EXPECT_TRUE(runs.putUnlessCheckoutBusy(first));
  EXPECT_FALSE(runs.putUnlessCheckoutBusy(runIn(ThreadPlace::checkout, user.repository / "api", "run-2")));
  EXPECT_TRUE(runs.isCheckoutBusy(user.repository));
  first->stop();
  EXPECT_TRUE(runs.putUnlessCheckoutBusy(runIn(ThreadPlace::checkout, user.repository / "api", "run-2")));
  EXPECT_TRUE(runs.isCheckoutBusy(user.repository));
}

TEST(RunRegistry, ListsNewRunsFirstAndGivesNoNumberTwice) {
  RunRegistry runs;
  for (int minute : {0, 5, 1}) {
    runs.put(std::make_shared<AgentRun>(RunRecord{.id = std::to_string(minute), .startedAt = Time::at(60 * minute)}));
  }
  std::string order;
  for (const auto& run : runs.list()) order += run.id;
  EXPECT_EQ(order, "510");

  runs.skipNumber(41);
  runs.skipNumber(3);
  EXPECT_EQ(runs.nextNumber(), 42);
}

}  // namespace
}  // namespace pelora::agents
