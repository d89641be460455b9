#include "studio/workspace/managed_files.h"

#include <gtest/gtest.h>

#include "fakes/folder.h"
#include "fakes/need.h"

namespace pelora::studio {
namespace {

using fakes::need;

TEST(MarkerBlock, ReplacesNothingOfTheUsers) {
  const std::pair<std::string, std::string> cases[] = {
      {" \n", "<new>\n"},
      {"mine", "mine\n\n<new>\n"},
      {"mine\n", "mine\n\n<new>\n"},
      {"a <old> b", "a <new> b"},
      {"<old", "<old\n\n<new>\n"},                         // the user has deleted the end …
      {"<old\nmine\n\n<old>\n", "<old\nmine\n\n<new>\n"},  // … and what stands between is theirs
      {"a> mine <old>", "a> mine <new>"},
  };
  for (const auto& [before, after] : cases) {
    EXPECT_EQ(upsertMarkerBlock(before, "<", ">", "<new>"), after);
    EXPECT_EQ(upsertMarkerBlock(after, "<", ">", "<new>"), after);
  }
}

TEST(AgentsFile, StaysWhereTheUserHasIt) {
  fakes::Folder folder;
  auto workspace = folder.path() / "project";
  need(files::makeFolders(workspace));
  need(files::replace(workspace / "CLAUDE.md", "mine\n"));
  need(files::replace(folder.path() / "secret", "key"));
  fs::create_symlink("CLAUDE.md", workspace / "AGENTS.md");
  for (int turn = 0; turn < 2; ++turn) need(updateAgentsFile(Context(), workspace, "<", ">", "a > b\n"));
  EXPECT_TRUE(fs::is_symlink(workspace / "AGENTS.md"));
  EXPECT_EQ(need(files::read(workspace / "CLAUDE.md")), "mine\n\n<\na  b\n>\n");

  fs::remove(workspace / "AGENTS.md");
  fs::create_symlink(folder.path() / "secret", workspace / "AGENTS.md");
  EXPECT_FALSE(updateAgentsFile(Context(), workspace, "<", ">", "new"));
  EXPECT_EQ(need(files::read(folder.path() / "secret")), "key");
}

TEST(ManagedVideoFile, IsOursOnlyWithItsMarker) {
  fakes::Folder folder;
  auto file = folder.path() / "brand.md";
  need(writeManagedVideoFile(file, "<ours>", "red <ours>"));
  annotateManagedVideoFile(file, "<ours>", "<old>");
  annotateManagedVideoFile(file, "<ours>", "<old>");
  EXPECT_EQ(need(files::read(file)), "<old>\nred <ours>");
  need(removeManagedVideoFile(file, "<ours>"));
  EXPECT_FALSE(fs::exists(file));

  need(files::replace(file, "mine"));
  EXPECT_EQ(writeManagedVideoFile(file, "<ours>", "red <ours>").error().text(),
            "brand.md exists but was not written by Pelora; leaving the user's file untouched");
  annotateManagedVideoFile(file, "<ours>", "<old>");
  need(removeManagedVideoFile(file, "<ours>"));
  EXPECT_EQ(need(files::read(file)), "mine");
}

}  // namespace
}  // namespace pelora::studio
