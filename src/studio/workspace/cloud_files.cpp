#include "studio/workspace/cloud_files.h"

#include "base/json_value.h"
#include "base/product_settings.h"
#include "chat/builder_cloud.h"
#include "studio/workspace/managed_files.h"

namespace pelora::studio {

namespace {

using chat::localBuilderAnswer;

constexpr std::string_view preferencesStart = "<!-- PELORA_VIDEO_PREFS_START -->";
constexpr std::string_view preferencesEnd = "<!-- PELORA_VIDEO_PREFS_END -->";

constexpr std::string_view brandMarker =
    "<!-- Synced from the Pelora Video Studio channel brand - edit the brand in Pelora, not this file -->";
constexpr std::string_view styleMarker =
    "<!-- Synced from this project's Pelora style artifact - edit the style in Pelora, not this file -->";
constexpr std::string_view scriptMarker =
    "<!-- Synced from Pelora Video Studio script document - do not edit manually -->";
constexpr std::string_view styleKey = "_pelora_managed";  // JSON has no comments

constexpr std::string_view staleBrand =
    "<!-- WARNING: Pelora brand sync failed; this copy may be stale. Confirm the brand with the user before relying on "
    "it. -->";
constexpr std::string_view staleScript =
    "<!-- WARNING: Pelora script sync failed; this copy may be stale. Verify with the video tools before relying on "
    "it. -->";

constexpr std::string_view learningTaste =
    "## Learning this user's editing taste\n\n"
    "When the user states a lasting editing preference in conversation (pacing, caption style, music taste, "
    "transitions, framing), offer to save it as a rule for future videos. Save it with the pelora MCP "
    "video_save_preference tool only after the user agrees - never save without asking, and never re-ask about a rule "
    "already listed above.\n";
constexpr std::string_view editingSkills =
    "\nThis user can edit the team's shared video skills. When a confirmed rule is about how videos should be made in "
    "general rather than this user's personal taste, also offer to fold it into the relevant shared skill instead: "
    "show the exact proposed skill edit as a diff in chat first, and apply it with the video_update_skill tool only "
    "after the user approves that diff.\n";

struct VideoPreferencesContext {
  std::string block;
  bool canEditSkills = false;

  void members(auto&& json) {
    json("Block", block);
    json("CanEditSkills", canEditSkills);
  }
};

struct VideoBrandContext {
  bool hasBrand = false, hasStyle = false;
  std::string brandMarkdown, styleMarkdown;
  std::string styleJSON;  // an object as text

  void members(auto&& json) {
    json("HasBrand", hasBrand);
    json("BrandMarkdown", brandMarkdown);
    json("HasStyle", hasStyle);
    json("StyleMarkdown", styleMarkdown);
    json("StyleJSON", styleJSON);
  }
};

struct VideoProject {
  std::uint64_t scriptDocumentID = 0;  // 0: none
  void members(auto&& json) { json("ScriptDocumentID", scriptDocumentID); }
};

struct ScriptDocument {
  std::string title, body;

  void members(auto&& json) {
    json("Title", title);
    json("Body", body);
  }
};

std::string renderVideoPrefsBlock(const VideoPreferencesContext& preferences) {
  std::string block;
  if (auto rules = text::trim(preferences.block); !rules.empty()) block += fmt::format("{}\n\n", rules);
  block += learningTaste;
  if (preferences.canEditSkills) block += editingSkills;
  return block;
}

std::string withMarker(std::string_view markdown, std::string_view marker) {
  return fmt::format("{}\n\n{}\n", markdown.substr(0, markdown.find_last_not_of(" \t\r\n") + 1), marker);
}

Result<> writeStyleJSON(const fs::path& file, std::string_view text) {
  auto knobs = TRY_IN("style knobs are not a JSON object", (json::decode<std::map<std::string, json::Value>>(text)));
  knobs[std::string(styleKey)] =
      "Synced from this project's Pelora style artifact - edit the style in Pelora, not this file";
  return writeManagedVideoFile(file, styleKey, json::encode(knobs, "  ") + "\n");
}

Result<> renewBrand(Bridge& bridge, const Context& context, const fs::path& workspace, std::uint64_t projectID) {
  auto answer = TRY(localBuilderAnswer(bridge, context, "video brand context", "GET",
                                       fmt::format("{}{}/brand-context", product::cloud::videoProjects, projectID)));
  auto known = TRY_IN("video brand context", json::decode<VideoBrandContext>(answer));
  auto put = [](const fs::path& file, std::string_view marker, bool isThere, std::string_view markdown) {
    return isThere ? writeManagedVideoFile(file, marker, withMarker(markdown, marker))
                   : removeManagedVideoFile(file, marker);
  };
  bool hasProse = known.hasStyle && !text::isBlank(known.styleMarkdown);
  bool hasKnobs = known.hasStyle && !text::isBlank(known.styleJSON);
  auto knobs = workspace / "style.json";
  return allOf({put(workspace / "brand.md", brandMarker, known.hasBrand, known.brandMarkdown),
                put(workspace / "style.md", styleMarker, hasProse, known.styleMarkdown),
                hasKnobs ? writeStyleJSON(knobs, known.styleJSON) : removeManagedVideoFile(knobs, styleKey)});
}

Result<> renewScript(Bridge& bridge, const Context& context, const fs::path& workspace, std::uint64_t projectID) {
  auto answer = TRY(localBuilderAnswer(bridge, context, "video project lookup", "GET",
                                       fmt::format("{}{}", product::cloud::videoProjects, projectID)));
  auto project = TRY_IN("video project lookup", json::decode<VideoProject>(answer));
  auto file = workspace / "script.md";
  if (project.scriptDocumentID == 0) return removeManagedVideoFile(file, scriptMarker);
  answer =
      TRY(localBuilderAnswer(bridge, context, "script document lookup", "GET",
                             fmt::format("{}{}?format=markdown", product::cloud::documents, project.scriptDocumentID)));
  auto script = TRY_IN("script document lookup", json::decode<ScriptDocument>(answer));
  auto title = text::trim(script.title);
  auto text = title.empty() ? script.body : fmt::format("# {}\n\n{}", title, script.body);
  return writeManagedVideoFile(file, scriptMarker, withMarker(text, scriptMarker));
}

}  // namespace

Result<> materializeVideoPreferences(Bridge& bridge, const Context& context, const fs::path& workspace) {
  constexpr auto what = "fetch video preferences";
  auto answer =
      TRY_IN(what, localBuilderAnswer(bridge, context, "video preferences", "GET", product::cloud::videoPreferences));
  auto preferences = TRY_IN(what, json::decode<VideoPreferencesContext>(answer));
  return updateAgentsFile(context, workspace, preferencesStart, preferencesEnd, renderVideoPrefsBlock(preferences));
}

Result<> materializeVideoBrand(Bridge& bridge, const Context& context, const fs::path& workspace,
                               std::uint64_t projectID) {
  auto renewed = renewBrand(bridge, context, workspace, projectID);
  if (!renewed) annotateManagedVideoFile(workspace / "brand.md", brandMarker, staleBrand);
  return renewed;
}

Result<> materializeVideoScript(Bridge& bridge, const Context& context, const fs::path& workspace,
                                std::uint64_t projectID) {
  auto renewed = renewScript(bridge, context, workspace, projectID);
  if (!renewed) annotateManagedVideoFile(workspace / "script.md", scriptMarker, staleScript);
  return renewed;
}

}  // namespace pelora::studio
