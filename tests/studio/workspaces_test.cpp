#include "studio/workspace/workspaces.h"

#include <gtest/gtest.h>

#include "fakes/machine.h"

namespace pelora::studio {
namespace {

using fakes::need;

class VideoWorkspacesTest : public testing::Test {
 protected:
  fs::path folder(const std::string& name) { return videoWorkspaceRoot() / name; }
  void describe(const std::string& name, const std::string& manifest) {
    need(files::makeFolders(folder(name)));
    need(files::replace(folder(name) / "project.json", manifest));
  }
  std::string found(std::uint64_t id) {
    auto workspace = need(findVideoWorkspace(*machine.bridge, id));
    return workspace ? workspace->folder.filename().string() : "";
  }

  fakes::Machine machine{{}, [](Config& config) { config.tenantID = 6; }};
};

TEST(VideoProjectSlug, KeepsSmallLettersAndDigits) {
  const std::tuple<std::string, std::uint64_t, std::string> cases[] = {
      {"  My New_Video!! 2024 ", 42, "my-new-video-2024-42"},
      {"Ünïcode Ångström", 7, "ncode-ngstrm-7"},
      {"a -- b", 9, "a-b-9"},
      {"- é -", 9, "video-9"},
      {"\u212A2 \u0130", 9, "k2-i-9"},
      {std::string(70, 'a'), 1, std::string(60, 'a') + "-1"},
  };
  for (const auto& [name, id, slug] : cases) EXPECT_EQ(videoProjectSlug(name, id), slug);
}

TEST_F(VideoWorkspacesTest, AreFoundByWhatIsInThem) {
  EXPECT_EQ(found(42), "");
  auto made = need(ensureVideoWorkspace(*machine.bridge, 42, "My Video"));
  EXPECT_TRUE(made.created);
  EXPECT_EQ(made.folder, folder("my-video-42"));
  EXPECT_EQ(fakes::modeOf(videoWorkspaceRoot()), 0700u);
  auto manifest = need(files::read(made.folder / "project.json"));
  EXPECT_TRUE(manifest.starts_with("{\n\t\"SchemaVersion\": 1,\n\t\"ProjectID\": 42,\n\t\"TenantID\": 6,\n"))
      << manifest;
  EXPECT_TRUE(manifest.ends_with("\t\t\"assets\"\n\t]\n}")) << manifest;

  fs::rename(made.folder, folder("mine"));
  EXPECT_EQ(found(42), "mine");
  for (auto copy : {"Copy of mine", "a"}) fs::copy(folder("mine"), folder(copy), fs::copy_options::recursive);
  EXPECT_EQ(found(42), "mine") << "it is the oldest";
  fs::rename(folder("a"), folder("my-video-42"));
  EXPECT_EQ(found(42), "my-video-42") << "somebody has put back what he had kept";
  fs::remove_all(folder("my-video-42"));
  fs::remove(folder("mine") / "renders");
  fs::rename(folder("mine"), machine.home() / "other disk");
  fs::create_directory_symlink(machine.home() / "other disk", folder("mine"));
  EXPECT_FALSE(need(ensureVideoWorkspace(*machine.bridge, 42, "Other")).created);
  EXPECT_TRUE(fs::exists(folder("mine") / "renders"));
}

TEST_F(VideoWorkspacesTest, OfOthersAreLeftAlone) {
  describe("my-video-1", R"({"ProjectID":43})");
  describe("my-video-1-2", R"({"ProjectID":1,"TenantID":5})");
  describe("my-video-1-3", R"({"ProjectID":1,"SchemaVersion":2})");
  describe("my-video-1-4", "broken");
  need(files::makeFolders(folder("my-video-1-5")));
  need(files::replace(folder("my-video-1-5") / "notes", "mine"));
  testing::internal::CaptureStderr();
  EXPECT_EQ(found(1), "");
  auto log = testing::internal::GetCapturedStderr();
  EXPECT_NE(log.find("newer than this bridge supports (1)"), log.npos) << log;
  EXPECT_EQ(need(ensureVideoWorkspace(*machine.bridge, 1, "My Video")).folder, folder("my-video-1-5"));
  EXPECT_EQ(need(files::read(folder("my-video-1-5") / "notes")), "mine");
}

TEST_F(VideoWorkspacesTest, KnowTheirFilesByWholePaths) {
  auto workspace = need(ensureVideoWorkspace(*machine.bridge, 1, "a")).folder;
  fs::create_directory_symlink(workspace, machine.home() / "film");
  const std::pair<std::string, std::string> cases[] = {
      {" renders/new/a.mp4 ", "renders/new/a.mp4"},
      {workspace / "renders/new/a.mp4", "renders/new/a.mp4"},
      {machine.home() / "film/renders/new/a.mp4", "renders/new/a.mp4"},
      {machine.home() / "film/../a.mp4", "../a.mp4"},
      {"/etc/passwd", "/etc/passwd"},
  };
  for (const auto& [written, path] : cases) EXPECT_EQ(pathInWorkspace(workspace, written), path);
}

TEST_F(VideoWorkspacesTest, LeadNowhereElse) {
  auto workspace = need(ensureVideoWorkspace(*machine.bridge, 1, "a")).folder;
  need(files::replace(machine.home() / "secret", "key"));
  need(files::replace(workspace / "renders/a.mp4", "film"));
  fs::create_symlink(machine.home() / "secret", workspace / "media/link.mp4");
  fs::create_directory_symlink(machine.home(), workspace / "media/home");
  EXPECT_EQ(need(resolveWorkspaceFile(workspace, "media/../renders/a.mp4")),
            fs::canonical(workspace / "renders/a.mp4"));
  EXPECT_TRUE(resolveWorkspaceFile(workspace, "renders/b.mp4").error().is(errors::notFound));
  for (auto path : {"", "/etc/passwd", "../a", "media/../../a", "media/link.mp4", "media/home/secret"}) {
    auto resolved = resolveWorkspaceFile(workspace, path);
    ASSERT_FALSE(resolved) << path;
    EXPECT_EQ(resolved.error().text(), "path escapes workspace");
  }
  need(files::replace(need(workspaceOutputPath(workspace, "renders/x/a.mp4")), "film"));
  EXPECT_EQ(need(files::read(workspace / "renders/x/a.mp4")), "film");
  EXPECT_EQ(workspaceOutputPath(workspace, "media/home/new/a").error().text(),
            "path escapes workspace: media/home/new/a");
  EXPECT_FALSE(fs::exists(machine.home() / "new"));
}

}  // namespace
}  // namespace pelora::studio
