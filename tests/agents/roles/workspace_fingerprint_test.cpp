#include "agents/roles/workspace_fingerprint.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "agents/checkout.h"
#include "fakes/need.h"

namespace pelora::agents {
namespace {

struct Change {
  const char* what;
  std::function<void()> make;
  bool counts = true;
};

// Each change has to be seen after those before it.
void expectSeen(const fs::path& folder, const std::vector<Change>& changes) {
  auto last = fakes::need(lifecycleWorkspaceFingerprint({}, folder));
  for (const auto& [what, make, counts] : changes) {
    make();
    auto now = fakes::need(lifecycleWorkspaceFingerprint({}, folder));
    EXPECT_EQ(now != last, counts) << what;
    EXPECT_EQ(now, fakes::need(lifecycleWorkspaceFingerprint({}, folder))) << what;
    last = now;
  }
}

TEST(WorkspaceFingerprintTest, SeesWhateverGitDoesNotIgnore) {
  Checkout user;
  expectSeen(user.repository, {{"nothing", [] {}, false},
                               {"an ignored file", [&] { user.write("app/.env", "A=1"); }, false},
                               {"a tracked file", [&] { user.write("app/code", "second\n"); }},
                               {"the same file again", [&] { user.write("app/code", "third, longer\n"); }},
                               {"staged",
                                [&] {
                                  user.git({"add", "-A"});
                                }},
                               {"committed",
                                [&] {
                                  user.git({"commit", "-q", "-m", "Third"});
                                }},
                               {"a new file", [&] { user.write("app/new folder/ü", "1"); }},
                               {"its content", [&] { user.write("app/new folder/ü", "12"); }},
                               {"a repository within",
                                [&] {
                                  user.git({"init", "-q", user.repository / "inner"});
                                },
                                true},
                               {"a file there", [&] { user.write("app/inner/file", "1"); }},
                               {"a deleted file", [&] { fs::remove(user.repository / "code"); }}});
}

TEST(WorkspaceFingerprintTest, SeesFoldersWithoutGit) {
  Checkout user;
  auto folder = user.home() / "notes";
  fakes::need(files::makeFolders(folder));
  expectSeen(folder, {{"a file", [&] { user.write("notes/a/b", "1"); }},
                      {"a link", [&] { fs::create_symlink("nowhere", folder / "link"); }},
                      {"what is git's own", [&] { user.write("notes/.git/index", "1"); }, false}});
  ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0600), 0);
  EXPECT_FALSE(lifecycleWorkspaceFingerprint({}, folder));
  EXPECT_EQ(lifecycleWorkspaceFingerprint({}, "").error().text(), "workspace is required");
  EXPECT_FALSE(lifecycleWorkspaceFingerprint({}, user.repository / "code"));
}

}  // namespace
}  // namespace pelora::agents
