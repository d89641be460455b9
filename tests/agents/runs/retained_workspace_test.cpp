#include "agents/runs/retained_workspace.h"

#include "agents/workplace.h"

namespace pelora::agents {
namespace {

TEST(RetainedWorkspace, IsKnownByAllThatGitDoesNotIgnore) {
  Workplace user;
  RunRecord run{.state = RunState::stopped, .worktreeDir = user.repository};
  auto inspect = [&] { return fakes::need(inspectAutomationWorkspace(*user.bridge->config(), user.patience, run)); };
  user.write("app/..notes", "");
  fs::create_symlink("code", user.repository / "link");
  auto first = inspect();
  EXPECT_EQ(first.progress, fmt::format(R"({{"filesInspected":3,"head":"{}","state":"stopped","workspaceFingerprint":)"
                                        R"("{}","workspacePresent":true}})",
                                        user.git({"rev-parse", "HEAD"}), first.fingerprint));
  user.write("app/.env", "ignored");
  EXPECT_EQ(inspect().fingerprint, first.fingerprint);

  std::set<std::string> known{first.fingerprint};
  const std::function<void()> changes[] = {
      [&] { user.write("app/code", "second\n"); },
      [&] {
        user.git({"add", "code"});
      },
      [&] { fs::permissions(user.repository / "code", fs::perms::owner_exec, fs::perm_options::add); },
      [&] { fs::remove(user.repository / "code"); },
      [&] { fs::remove(user.repository / "link"), fs::create_symlink("..notes", user.repository / "link"); },
      [&] { user.write("app/HEAD/file", ""), user.commitAll("Second"); },
      [&] { fs::remove_all(user.repository / "HEAD"), user.write("app/HEAD", ""); },
  };
  for (const auto& change : changes) {
    change();
    EXPECT_TRUE(known.insert(inspect().fingerprint).second) << known.size();
  }

  user.write("app/large", "");
  fs::resize_file(user.repository / "large", (256 << 20) + 1);
  EXPECT_EQ(inspectAutomationWorkspace(*user.bridge->config(), user.patience, run).error().text(),
            "The saved workspace is too large for automatic inspection");
  run.state = RunState::running;
  EXPECT_EQ(inspectAutomationWorkspace(*user.bridge->config(), user.patience, run).error().text(),
            "The stopped workspace is not available for inspection");
}

}  // namespace
}  // namespace pelora::agents
