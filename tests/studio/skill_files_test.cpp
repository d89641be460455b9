#include "studio/workspace/skill_files.h"

#include "studio/video_tools_test.h"

namespace pelora::studio {
namespace {

using fakes::need;
using testing::HasSubstr;
using testing::StartsWith;

class SkillFilesTest : public VideoToolsTest {
 protected:
  Result<> renew(std::vector<fakes::CloudSkill> current) {
    for (auto& skill : current) {
      if (skill.category.empty()) skill.category = " Video ";
    }
    service.set(std::move(current));
    need(skills.refresh(machine.patience));
    return materializeVideoSkills(machine.patience, skills, workspace);
  }
  std::string skill(const std::string& key) { return read(".claude/skills/" + key + "/SKILL.md"); }
};

TEST_F(SkillFilesTest, AreWrittenForTheAgent) {
  put("AGENTS.md", "mine\n");
  need(renew({{1, "lower-thirds", " Lower\nthirds ", "Names: \"who\" is it?", "Left.\n \n"},
              {2, "hook", "", "Begin strong", "Go."},
              {3, "..", "", "", "No."},
              {.id = 4, .key = "billing", .category = "finance"}}));
  EXPECT_EQ(skill("hook"),
            "---\nname: hook\ndescription: Begin strong\n---\n\nGo.\n\n"
            "<!-- Synced from Pelora Video Studio - do not edit manually -->\n");
  EXPECT_THAT(
      skill("lower-thirds"),
      StartsWith("---\nname: \"lower-thirds\"\ndescription: \"Names: \\\"who\\\" is it?\"\n---\n\nLeft.\n\n<!"));
  EXPECT_EQ(skill("billing"), "(none)");
  EXPECT_THAT(read("AGENTS.md"), StartsWith("mine\n\n<!-- PELORA_SKILLS_START -->\n## Pelora video skills\n\n"));
  EXPECT_THAT(read("AGENTS.md"),
              HasSubstr("- hook (key: hook): Begin strong Load with the pelora MCP load_skill tool.\n"
                        "- Lower thirds (key: lower-thirds): Names: \"who\" is it? Load with the pelora MCP load_skill "
                        "tool.\n<!-- PELORA_SKILLS_END -->\n"));

  auto before = fs::last_write_time(workspace / "AGENTS.md");
  need(materializeVideoSkills(machine.patience, skills, workspace));
  EXPECT_EQ(fs::last_write_time(workspace / "AGENTS.md"), before);
}

TEST_F(SkillFilesTest, OfTheUsersOwnStay) {
  need(renew({{1, "hook", "", "", "Go."}, {2, "cuts", "", "", "Cut."}, {3, "music", "", "", "Play."}}));
  auto copy = skill("hook") + "My way.";
  put(".claude/skills/my-hook/SKILL.md", copy);
  put(".claude/skills/cuts/notes.md", "mine");
  put(".claude/skills/titles/SKILL.md", "mine");

  auto renewed = renew({{3, "music", "", "", "Louder.", "", 2}, {4, "titles", "", "", "Big."}});
  ASSERT_FALSE(renewed);
  EXPECT_THAT(renewed.error().text(),
              HasSubstr("write SKILL.md for \"titles\": SKILL.md exists but was not written by"));
  EXPECT_EQ(skill("titles"), "mine");
  EXPECT_EQ(skill("my-hook"), copy);
  EXPECT_THAT(skill("music"), HasSubstr("Louder."));
  EXPECT_THAT(read("AGENTS.md"), HasSubstr("titles"));
  EXPECT_FALSE(fs::exists(workspace / ".claude/skills/hook"));
  EXPECT_EQ(skill("cuts"), "(none)");
  EXPECT_EQ(read(".claude/skills/cuts/notes.md"), "mine");

  (void)renew({});
  EXPECT_EQ(skill("music"), "(none)");
  EXPECT_EQ(skill("my-hook"), copy);
}

TEST_F(SkillFilesTest, OfEarlierReleasesAreRenewed) {
  put(".claude/skills/hook/SKILL.md", "Old.\n\n<!-- Synced from Pelora Video Studio - do not edit manually -->\n");
  need(renew({{1, "hook", "", "", "Go."}}));
  EXPECT_THAT(skill("hook"), HasSubstr("Go."));
  need(renew({}));
  EXPECT_EQ(skill("hook"), "(none)");
}

TEST_F(SkillFilesTest, AreAwaitedAfterAStartAndStayWhileTheServiceFails) {
  need(renew({{1, "hook", "", "", "Go."}, {2, "cuts", "", "Be quick", "Cut."}}));
  const auto list = read("AGENTS.md");
  auto start = [&](std::vector<fakes::CloudSkill> current) {
    service.set(std::move(current));
    chat::Skills atStart{*machine.bridge};
    Tasks loop(machine.patience);
    need(loop.start("skills", [&](const Context& context) { atStart.keepUp(context); }));
    need(materializeVideoSkills(machine.patience, atStart, workspace));
  };
  start({{.id = 1, .key = "hook", .status = 500}, {.id = 2, .key = "cuts", .status = 500}});
  EXPECT_EQ(read("AGENTS.md"), list);
  start({{.id = 1, .key = "hook", .body = "Go on.", .version = 2, .category = "video"},
         {.id = 2, .key = "cuts", .status = 500}});
  EXPECT_THAT(skill("hook"), HasSubstr("Go on."));
  EXPECT_THAT(skill("cuts"), HasSubstr("Cut."));
  EXPECT_THAT(read("AGENTS.md"), HasSubstr("- hook (key: hook) Load with the pelora MCP load_skill tool.\n"
                                           "- cuts (key: cuts): Be quick Load with"));
  start({{.id = 1, .key = "hook", .category = "video"}});
  EXPECT_THAT(read("AGENTS.md"), testing::Not(HasSubstr("cuts")));
}

TEST_F(SkillFilesTest, GoNowhereElse) {
  auto elsewhere = machine.home() / ".claude";
  need(files::makeFolders(elsewhere));
  fs::create_directory_symlink(elsewhere, workspace / ".claude");
  EXPECT_FALSE(renew({{1, "hook", "", "", "Go."}}));
  EXPECT_TRUE(fs::is_empty(elsewhere));
  EXPECT_THAT(read("AGENTS.md"), HasSubstr("hook"));
}

}  // namespace
}  // namespace pelora::studio
