#include "agents/sandbox/worktree_projection.h"

#include "agents/workplace.h"

using testing::HasSubstr;
using testing::Not;

namespace pelora::agents {
namespace {

TEST(WorktreeProjection, ShowTheHistoryWithoutTheUsersSecrets) {
  Workplace user;
  auto worktree = user.home() / "worktree";
  user.git({"worktree", "add", worktree.string()});
  user.git({"config", "remote.origin.url", "https://ann:s3cret@host/repo"});
  user.git({"config", "core.sshCommand", "ssh -i s3cret"});
  user.git({"config", "extensions.worktreeConfig", "true"});
  user.git({"config", "--worktree", "http.extraHeader", "s3cret"}, worktree);

  // What the container sees: "target file" for each mount.
  auto seen = [&](const fs::path& folder) {
    std::map<std::string, fs::path> places;
    auto mounts = projectWorktree(*user.bridge->config(), user.patience, folder);
    if (!mounts) return std::pair(std::move(mounts), places);
    for (const auto& mount : mounts->mounts) {
      EXPECT_EQ(mount.readOnly, mount.target != folder);
      places[mount.target] = mount.source;
    }
    return std::pair(std::move(mounts), places);
  };
  auto [mounts, places] = seen(worktree);
  // What the agent builds there contains its path, and the project's commands run outside.
  const auto git = user.repository / ".git";
  for (const auto& place : {worktree, worktree / ".git", git}) EXPECT_EQ(places[place], place);
  auto settings = user.read(places[git / "config"]);
  EXPECT_THAT(settings, Not(HasSubstr("s3cret")));
  EXPECT_EQ(user.read(places[git / "worktrees/worktree/config.worktree"]), "");
  EXPECT_THAT(settings, HasSubstr("[extensions]\nworktreeconfig = \"true\"\n"));

  user.write(worktree / ".git", "gitdir: ../app/.git/worktrees/worktree\n");
  EXPECT_EQ(seen(worktree).second[git], git);
  user.write("app/.git/worktrees/worktree/commondir", user.origin.string());
  EXPECT_THAT(seen(worktree).first.error().text(), HasSubstr("is outside common git dir " + user.origin.string()));
  EXPECT_THAT(seen(user.home()).first.error().text(), HasSubstr("not a git worktree"));
}

TEST(WorktreeProjection, ShowTheHistoryThatAClonedRepositoryBorrows) {
  Workplace user;
  const auto first = user.home() / "first", second = user.home() / "second";
  user.git({"clone", "-q", "--shared", user.repository, first});
  user.git({"clone", "-q", "--shared", first, second});
  auto projected = fakes::need(projectWorktree(*user.bridge->config(), user.patience, second));
  std::string borrowed;
  for (const auto& mount : projected.mounts) {
    if (mount.source == mount.target && mount.source.filename() == "objects") borrowed += mount.target + "\n";
  }
  EXPECT_EQ(borrowed, fmt::format("{0}/first/.git/objects\n{0}/app/.git/objects\n", user.home().string()));
}

}  // namespace
}  // namespace pelora::agents
