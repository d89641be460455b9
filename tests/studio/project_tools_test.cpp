#include "studio/video_tools_test.h"

namespace pelora::studio {
namespace {

using fakes::need;
using testing::HasSubstr;
using testing::StartsWith;

class ProjectToolsTest : public VideoToolsTest {
 protected:
  void keepSkills() {
    ASSERT_TRUE(machine.bridge->tasks().start("skills", [this](const Context& context) { skills.keepUp(context); }));
  }
};

TEST_F(ProjectToolsTest, WhatIsSavedIsInTheWorkspaceAtOnce) {
  answer("/video-project/42/brand-context", R"({"HasBrand":true,"BrandMarkdown":"Red."})");
  answer("/video-brand", R"({"VersionNo":3})");
  EXPECT_EQ(call(saveBrandTool(session), R"({"palette":{"bg":"#ffffff","accentSoft":"#aa0000"},"channelUrl":"u",
                                             "source":" channel ","mishears":[{"heard":"a","correct":"b"}]})"),
            "{\n  \"saved\": true,\n  \"version\": 3\n}");
  EXPECT_EQ(lastBody("/video-brand"),
            R"({"Palette":{"BG":"#ffffff","Rule":"","Accent":"","AccentSoft":"#aa0000","Ink":"","Muted":""},"Name":"",)"
            R"("ChannelURL":"u","DisplayFont":"","CaptionFont":"","CaptionVoice":"","DefaultHook":"","Notes":"",)"
            R"("Mishears":[{"Heard":"a","Correct":"b"}],"SourceKind":"channel"})");
  EXPECT_THAT(read("brand.md"), StartsWith("Red."));

  // Also when the copy can't be renewed.
  answer("/video-project/42/brand-context", "", 500);
  answer("/video-project/42/artifact/style", R"({"VersionNo":1})");
  EXPECT_THAT(call(saveStyleTool(session), R"({"markdown":" Fast. ","knobs":{"pace":[1],"Markdown":"no"}})"),
              HasSubstr("\"saved\": true"));
  EXPECT_EQ(lastBody("/video-project/42/artifact/style"),
            R"({"ContentJSON":"{\"Markdown\":\"Fast.\",\"pace\":[1]}","Note":""})");

  answer("/user-memory/video-preference", R"({"Pending":true})");
  answer("/user-memory/video-block", R"({"Block":"- Hard cuts."})");
  EXPECT_THAT(call(savePreferenceTool(session), R"({"rule":"Hard cuts."})"), HasSubstr("held for approval"));
  EXPECT_THAT(read("AGENTS.md"), HasSubstr("- Hard cuts."));
}

TEST_F(ProjectToolsTest, SkillsOfTheTeamChange) {
  keepSkills();
  service.set(
      {{.id = 5, .key = "Hook", .body = "Go.", .category = "video"}, {.id = 6, .key = "tone", .body = "Kind."}});
  answer("/ai-skill/6", "{}");
  cloud.replace("/ai-skill/5", [&](auto&, auto& reply) {
    service.set({{.id = 5, .key = "Hook", .body = "Go on.", .version = 2, .category = "video"}});
    reply.start(200);
  });
  auto update = updateSkillTool(session);
  EXPECT_EQ(call(update, R"({"key":"tone","body":"Rude."})"),
            "no video skill with key \"tone\" - check the AGENTS.md skill index");
  EXPECT_THAT(call(update, R"({"key":"hook","body":" Go on. "})"), HasSubstr("\"skill\": \"Hook\""));
  EXPECT_EQ(lastBody("/ai-skill/5"), R"({"Body":"Go on."})");
  EXPECT_THAT(read(".claude/skills/Hook/SKILL.md"), HasSubstr("Go on."));
}

TEST_F(ProjectToolsTest, ARefusalTellsWhatToDo) {
  service.set({{.id = 5, .key = "hook", .category = "video"}});
  keepSkills();
  for (auto path : {"/video-brand", "/video-project/42/artifact/style", "/ai-skill/5", "/video-project/42"}) {
    answer(path, R"({"Detail":"not allowed"})", 403);
  }
  const std::tuple<Tool (*)(VideoSession&), std::string, std::string> cases[] = {
      {saveBrandTool, R"({"palette":{}})", "this user cannot change the channel brand - describe the change"},
      {saveStyleTool, R"({"markdown":"a"})", "this user cannot change this project's style - describe the change"},
      {updateSkillTool, R"({"key":"hook","body":"a"})", "this user cannot edit team skills - offer to save it"},
      {linkScriptTool, R"({"documentId":1})", "video project update failed (HTTP 403): not allowed"},
      {draftScriptTool, R"({"title":"a"})", "created document 1 but could not link it as the script: video project"},
      {saveBrandTool, "{}", "palette is required, with bg, rule, accent, accentSoft, ink and muted"},
      {saveStyleTool, R"({"knobs":{}})", "markdown is required: "},
      {linkScriptTool, "{}", "documentId is required (0 unlinks the script)"},
      {importFilesTool, R"({"dest":"renders","paths":["/a"]})", "dest must be media or research"},
      {importFilesTool, R"({"dest":"media"})", "paths is required"},
  };
  for (const auto& [tool, arguments, expected] : cases)
    EXPECT_THAT(call(tool(session), arguments), StartsWith(expected));
}

TEST_F(ProjectToolsTest, ScriptsAreFoundLinkedAndDrafted) {
  answer("/search/documents", R"({"results":[{"DocumentID":9,"Title":"Intro","Snippet":" Hello "},{"DocumentID":8}]})");
  EXPECT_EQ(call(searchDocumentsTool(session), R"({"query":" a&b ","limit":20})"),
            "Documents:\n- [9] Intro\n  Hello\n- [8] \n");
  EXPECT_EQ(cloud.calls("/search/documents").back().query, "q=a%26b&limit=8");
  answer("/search/documents", "{}");
  EXPECT_EQ(call(searchDocumentsTool(session), R"({"query":"a","limit":"3"})"), "Documents:\n  (no results)\n");
  EXPECT_EQ(cloud.calls("/search/documents").back().query, "q=a&limit=3");

  answer("/video-project/42", "{}");
  EXPECT_THAT(call(linkScriptTool(session), R"({"documentId":0})"), HasSubstr("\"linked\": false"));
  EXPECT_EQ(lastBody("/video-project/42"), R"({"ScriptDocumentID":0})");
  EXPECT_THAT(call(draftScriptTool(session), R"({"title":"New"})"), HasSubstr("\"documentId\": 1"));
  EXPECT_EQ(lastBody("/video-project/42"), R"({"ScriptDocumentID":1})");
  EXPECT_EQ(cloud.documents().at(0).title, "New");
}

TEST_F(ProjectToolsTest, OneFileThatCannotBeImportedHoldsBackNoOther) {
  need(files::replace(machine.home() / "clip.mp4", "film"));
  fs::last_write_time(machine.home() / "clip.mp4", fs::file_time_type::clock::now() - 1h);
  put("media/clip.mp4", "mine");
  put("media/.links.json", R"([{"name":"CLIP (2).mp4","source":"/elsewhere"}])");
  auto paths = fmt::format(R"(["clip.mp4"," ","{}","{}"])", (machine.home() / "clip.mp4").string(), "/missing");
  auto told = call(importFilesTool(session), fmt::format(R"({{"dest":"media","paths":{}}})", paths));
  for (auto expected : {"\"error\": \"source path must be absolute\"", "\"error\": \"source path is required\"",
                        "\"dest\": \"media/clip (3).mp4\"", "\"error\": \"open source: ", "\"count\": 1"}) {
    EXPECT_THAT(told, HasSubstr(expected));
  }
  EXPECT_EQ(read("media/clip (3).mp4"), "film");
  EXPECT_EQ(read("media/clip.mp4"), "mine");
}

}  // namespace
}  // namespace pelora::studio
