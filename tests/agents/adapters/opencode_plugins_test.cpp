#include "agents/adapters/opencode/opencode_plugins.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/repositories/git_command.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/variable.h"

namespace pelora::agents {
namespace {

using fakes::need;

class OpencodePlugins : public testing::Test {
 protected:
  OpencodePlugins() { need(gitAnswer(patience, top, {"init", "-q"})); }

  void write(const fs::path& file, const std::string& content = "export default {}") {
    need(files::makeFolders(file.parent_path()));
    need(files::replace(file, content));
  }
  // The file that is named in the refusal.
  std::string refusedFor(const fs::path& place) {
    auto allowed = refuseOpencodePlugins(patience, place);
    if (allowed) return "";
    auto reason = allowed.error().text();
    auto begin = reason.find('"') + 1;
    return reason.substr(begin, reason.find('"', begin) - begin);
  }

  const Context patience = fakes::patience();
  fakes::Folder folder;
  fakes::Variable home{"HOME", folder.path() / "home"};
  const fs::path top = [this] {
    auto path = folder.path() / "home/projects/app";
    need(files::makeFolders(path / "src/deep"));
    return path;
  }();
};

TEST_F(OpencodePlugins, AreRefusedHoweverAFolderBringsThem) {
  write(top / "opencode.json", R"({"plugin": [], "agent": {"a": {"prompt": "You write plugins."}}})");
  write(top / ".opencode/agent/plugin.md");
  write(top / ".opencode/plugin/README.md");
  write(top / "../.opencode/plugin/above.js");  // of no concern to a repository below
  EXPECT_EQ(refusedFor(top), "");

  const std::pair<std::string, std::string> cases[] = {
      {".opencode/plugin/a.js", ""},
      {".opencode/plugins/a.ts", ""},
      {"opencode.json", R"({"plugin": ["some-package"]})"},
      {"opencode.jsonc", "// \"\n{\"plugins\" /* : [] */ : [\"./a.js\",],}"},
      {".opencode/opencode.json", R"({"plu\u0067in": [], "\u0070lugin\u0073": ["./a.js"]})"},
  };
  for (const auto& [file, content] : cases) {
    auto before = files::read(top / file).value_or("");
    write(top / file, content);
    EXPECT_EQ(refusedFor(top), file);
    EXPECT_EQ(refusedFor(top / "src/deep"), "../../" + file);
    if (before.empty()) need(files::remove(top / file));
    if (!before.empty()) write(top / file, before);
  }

  write(top / "src/a.js");
  fs::remove(top / ".opencode/plugins");
  fs::create_directory_symlink(top / "src", top / ".opencode/plugins");
  EXPECT_EQ(refusedFor(top), ".opencode/plugins/a.js");
}

TEST_F(OpencodePlugins, AreLookedForAsFarUpAsOpenCodeDoes) {
  auto deep = top / "src/deep";
  write(top / ".opencode/plugin/a.js");
  need(files::makeFolders(top / "src/.git"));  // no repository, though it looks like one
  EXPECT_EQ(refusedFor(deep), "../../.opencode/plugin/a.js");

  fs::remove_all(top / ".git");
  fs::remove_all(top / ".opencode");
  write(top / "../.opencode/plugin/b.js");
  EXPECT_EQ(refusedFor(deep), "../../../.opencode/plugin/b.js");
  fs::remove_all(top / "../.opencode");
  write(folder.path() / "home/.opencode/plugin/own.js");  // the user's own
  EXPECT_EQ(refusedFor(deep), "");
}

TEST_F(OpencodePlugins, AreClearedAwayWithoutFollowingLinks) {
  auto work = folder.path() / "work", users = folder.path() / "users";
  write(work / "notes.txt");
  write(users / "plugin/a.js");
  fs::create_directory_symlink(users, work / ".opencode");
  write(work / "opencode.json", R"({"plugin": ["a"]})");
  need(clearOpencodePlugins(patience, work));
  EXPECT_TRUE(fs::exists(users / "plugin/a.js") && fs::exists(work / "notes.txt"));
  EXPECT_FALSE(fs::exists(work / "opencode.json") || fs::is_symlink(work / ".opencode"));
}

}  // namespace
}  // namespace pelora::agents
