#include "studio/workspace/cloud_files.h"

#include "studio/video_tools_test.h"

namespace pelora::studio {
namespace {

using fakes::need;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class CloudFilesTest : public VideoToolsTest {
 protected:
  Result<> brand(const std::string& known) {
    answer("/video-project/42/brand-context", known);
    return materializeVideoBrand(*machine.bridge, machine.patience, workspace, 42);
  }
  Result<> script(const std::string& project) {
    answer("/video-project/42", project);
    return materializeVideoScript(*machine.bridge, machine.patience, workspace, 42);
  }
};

TEST_F(CloudFilesTest, BrandAndStyleFollowTheService) {
  need(brand(R"({"HasBrand":true,"BrandMarkdown":"Red. \n\n","HasStyle":true,"StyleMarkdown":"Fast.",
                 "StyleJSON":"{\"z\":{\"b\":1.5,\"a\":\"<x>\"},\"_pelora_managed\":1,\"a\":[1]}"})"));
  EXPECT_THAT(read("brand.md"), StartsWith("Red.\n\n<!-- Synced from the Pelora Video Studio channel brand - "));
  EXPECT_THAT(read("style.md"), StartsWith("Fast.\n\n<!-- Synced from this project's Pelora style artifact - "));
  EXPECT_EQ(read("style.json"),
            "{\n  \"_pelora_managed\": \"Synced from this project's Pelora style artifact - edit the style in Pelora, "
            "not this file\",\n  \"a\": [\n    1\n  ],\n  \"z\": {\n    \"a\": \"\\u003cx\\u003e\",\n    \"b\": 1.5\n  "
            "}\n}\n");

  auto knobs = read("style.json");
  auto renewed = brand(R"({"HasBrand":true,"BrandMarkdown":"Blue.","HasStyle":true,"StyleJSON":"[1]"})");
  ASSERT_FALSE(renewed);
  EXPECT_THAT(renewed.error().text(), StartsWith("style knobs are not a JSON object: "));
  EXPECT_THAT(read("brand.md"), StartsWith("<!-- WARNING: Pelora brand sync failed; "));
  EXPECT_THAT(read("brand.md"), HasSubstr("\nBlue."));
  EXPECT_EQ(read("style.md"), "(none)");
  EXPECT_EQ(read("style.json"), knobs);

  need(brand("{}"));
  EXPECT_EQ(read("brand.md"), "(none)");
  EXPECT_EQ(read("style.json"), "(none)");
}

TEST_F(CloudFilesTest, TheUsersOwnHoldBackNoOthers) {
  put("brand.md", "mine");
  put("style.json", "{}");
  auto renewed = brand(R"({"HasBrand":true,"HasStyle":true,"StyleMarkdown":"Fast.","StyleJSON":"{}"})");
  ASSERT_FALSE(renewed);
  EXPECT_EQ(renewed.error().text(),
            "brand.md exists but was not written by Pelora; leaving the user's file untouched; "
            "style.json exists but was not written by Pelora; leaving the user's file untouched");
  EXPECT_EQ(read("brand.md"), "mine");
  EXPECT_THAT(read("style.md"), StartsWith("Fast."));
}

TEST_F(CloudFilesTest, NothingIsTakenFromARefusal) {
  need(brand(R"({"HasBrand":true,"BrandMarkdown":"Red."})"));
  answer("/video-project/42/brand-context", R"({"detail":"not yours"})", 404);
  EXPECT_EQ(materializeVideoBrand(*machine.bridge, machine.patience, workspace, 42).error().text(),
            "video brand context failed (HTTP 404): not yours");
  EXPECT_FALSE(brand("<html>Sign in</html>"));
  EXPECT_THAT(read("brand.md"), HasSubstr("\nRed."));
}

TEST_F(CloudFilesTest, TheScriptIsTheLinkedDocument) {
  answer("/document/9", R"({"Title":" Intro ","Body":"Hello.\n"})");
  need(script(R"({"ScriptDocumentID":9})"));
  EXPECT_EQ(read("script.md"),
            "# Intro\n\nHello.\n\n<!-- Synced from Pelora Video Studio script document - do not edit manually -->\n");
  EXPECT_EQ(cloud.calls("/document/9").back().query, "format=markdown");
  answer("/document/9", "", 503);
  EXPECT_FALSE(script(R"({"ScriptDocumentID":9})"));
  EXPECT_THAT(read("script.md"), StartsWith("<!-- WARNING: Pelora script sync failed; "));
  need(script(R"({"ScriptDocumentID":null})"));
  EXPECT_EQ(read("script.md"), "(none)");

  put("script.md", "mine");
  EXPECT_FALSE(script(R"({"ScriptDocumentID":9})"));
  need(script("{}"));
  EXPECT_EQ(read("script.md"), "mine");
}

TEST_F(CloudFilesTest, PreferencesStandInAgentsFile) {
  auto renew = [&](const std::string& known) {
    answer("/user-memory/video-block", known);
    return materializeVideoPreferences(*machine.bridge, machine.patience, workspace);
  };
  put("AGENTS.md", "mine\n");
  need(renew(R"({"Block":" - Hard cuts.\n","CanEditSkills":true})"));
  EXPECT_THAT(read("AGENTS.md"), StartsWith("mine\n\n<!-- PELORA_VIDEO_PREFS_START -->\n- Hard cuts.\n\n## Learning"));
  EXPECT_THAT(read("AGENTS.md"), HasSubstr("\n\nThis user can edit the team's shared video skills."));
  need(renew("{}"));
  EXPECT_THAT(read("AGENTS.md"), StartsWith("mine\n\n<!-- PELORA_VIDEO_PREFS_START -->\n## Learning"));
  EXPECT_THAT(read("AGENTS.md"), Not(HasSubstr("This user can edit")));
}

}  // namespace
}  // namespace pelora::studio
