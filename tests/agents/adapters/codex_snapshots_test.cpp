/*
 * Checks that the clean-up of shell snapshots under CODEX_HOME deletes a file that declares
 * PELORA_AGENT_PROCESS and keeps one that doesn't.
 */
#include "agents/adapters/codex/codex_settings.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/variable.h"

namespace pelora::agents {
namespace {

TEST(CodexSnapshots, OnlyThoseOfOurAgentsAreRemoved) {
  fakes::Folder folder;
  fakes::Variable home{"CODEX_HOME", folder.path()};
  removeLeftCodexSnapshots();  // there are none
  auto snapshots = folder.path() / "shell_snapshots";
  fakes::need(files::makeFolders(snapshots));
  // Both files hold the same KEY line, so the PELORA_AGENT_PROCESS line alone decides which of
  // them goes.
  fakes::need(files::create(snapshots / "ours.sh", "declare -x KEY=\"k\"\ndeclare -x PELORA_AGENT_PROCESS=\"17-1\"\n"));
  fakes::need(files::create(snapshots / "users.sh", "declare -x KEY=\"k\"\n"));
  removeLeftCodexSnapshots();
  EXPECT_FALSE(fs::exists(snapshots / "ours.sh"));
  EXPECT_TRUE(fs::exists(snapshots / "users.sh"));
}

}  // namespace
}  // namespace pelora::agents
