/*
 * Lets the agent save the channel's brand, a project's style, a user's preference or a team skill.
 * Each save takes the same path: the arguments are checked, the change is posted to the service,
 * and then the copy in the workspace is written anew from there. The order matters, because the
 * service holds the truth: a failed post ends the call with the copy untouched, while a failed
 * renewal is only logged. The functions at the end describe the tools to the agent, and their
 * schemas have to fit the argument structs above.
 */
#include "base/json_object.h"
#include "base/product_settings.h"
#include "bridge/logs.h"
#include "chat/builder_cloud.h"
#include "studio/tools/video_tools.h"
#include "studio/workspace/cloud_files.h"
#include "studio/workspace/skill_files.h"

// The tools that change how videos are made: brand, style, the user's taste and the team's skills. All of it is the
// service's; the workspace has copies.
namespace pelora::studio {

namespace {

using chat::localBuilderAnswer;
using Answer = Result<json::Raw>;

// For what only some users may do: `advice` is what the agent of another one reads.
Result<std::string> postIfAllowed(VideoSession& session, const Context& context, std::string_view action,
                                  std::string_view path, std::string body, std::string_view advice) {
  // Only a denial is reworded, and it keeps its kind, so callers can still tell it from other
  // failures. Those pass through as they are.
  auto answer = localBuilderAnswer(session.bridge, context, action, "POST", path, std::move(body));
  if (!answer && answer.error().is(errors::denied)) return fail(errors::denied, "{}", advice);
  return answer;
}

// What was saved is saved, also when the workspace's copy of it can't be renewed.
void renewCopy(VideoSession& session, std::string_view what,
               const std::function<Result<>(const fs::path& workspace)>& materialize) {
  auto workspace = findVideoWorkspace(session.bridge, session.projectID);
  // The search can fail or find nothing, hence the two checks. In both cases there is no copy to
  // renew, and the save still counts as done.
  if (workspace && *workspace) orLog(fmt::format("[video] {}", what), materialize((*workspace)->folder));
}

void renewBrand(VideoSession& session, const Context& context, std::string_view what) {
  renewCopy(session, what, [&](const fs::path& workspace) {
    return materializeVideoBrand(session.bridge, context, workspace, session.projectID);
  });
}

// Members of results stand in the order of their names.

struct Version {
  std::int64_t number = 0;
  void members(auto&& json) { json("VersionNo", number); }
};

json::Raw savedVersion(std::string_view answer) {
  // An answer that can't be decoded gives version 0 rather than an error: the post has succeeded
  // by then, and an error could lead the agent to save the same thing again.
  return videoToolResult(
      json::object("saved", true, "version", json::decode<Version>(answer).value_or(Version()).number));
}

struct Palette {
  std::string background, rule, accent, softAccent, ink, muted;

  void members(auto&& json) {
    json("BG", background);
    json("Rule", rule);
    json("Accent", accent);
    json("AccentSoft", softAccent);
    json("Ink", ink);
    json("Muted", muted);
  }
};

struct Mishear {
  std::string heard, correct;

  void members(auto&& json) {
    json("Heard", heard);
    json("Correct", correct);
  }
};

// With the names that the service has. Those of the tool's arguments only differ in the case of letters.
struct Brand {
  // Optional so that saveBrand can tell a palette that wasn't given from one with blank colours.
  std::optional<Palette> palette;
  std::string name, channelURL, displayFont, captionFont, captionVoice, defaultHook, notes;
  // Left out of the request when the agent gave none. The other members are sent even when blank.
  std::optional<std::vector<Mishear>> mishears;

  void members(auto&& json) {
    json("Palette", palette);
    json("Name", name);
    json("ChannelURL", channelURL);
    json("DisplayFont", displayFont);
    json("CaptionFont", captionFont);
    json("CaptionVoice", captionVoice);
    json("DefaultHook", defaultHook);
    json("Notes", notes);
    json("Mishears", mishears, json::OmitEmpty);
  }
};

// What the agent passes. The brand's members are listed on the same level as "source", not in an
// object of their own, as the tool's schema has them.
struct SavingBrand {
  Brand brand;
  std::string source;

  void members(auto&& json) {
    brand.members(json);
    json("source", source);
  }
};

// What the service gets: the same flat brand, but the source goes by the name "SourceKind" and is
// left out when blank. This is why arguments and request are two types around one Brand.
struct BrandRequest {
  Brand brand;
  std::string sourceKind;

  void members(auto&& json) {
    brand.members(json);
    json("SourceKind", sourceKind, json::OmitEmpty);
  }
};

Answer saveBrand(VideoSession& session, const Context& context, const SavingBrand& arguments) {
  // The schema requires the palette as well, but a call that comes without one gets an answer here
  // that names what to add.
  if (!arguments.brand.palette) {
    return fail("palette is required, with bg, rule, accent, accentSoft, ink and muted");
  }
  const BrandRequest request{arguments.brand, text::trimmed(arguments.source)};
  auto answer = TRY(postIfAllowed(session, context, "save brand", product::cloud::videoBrand, json::encode(request),
                                  "this user cannot change the channel brand - describe the change and ask them to "
                                  "save it from the Brand card"));
  // Reached only when the post has succeeded, as TRY returns before it otherwise.
  renewBrand(session, context, "brand rematerialization after save");
  return savedVersion(answer);
}

struct SavingStyle {
  std::string markdown, note;
  // Kept as raw JSON, so that knobs of whatever name and shape reach the service without this code
  // knowing them.
  std::map<std::string, json::Raw> knobs;

  void members(auto&& json) {
    json("markdown", markdown);
    json("knobs", knobs);
    json("note", note);
  }
};

Answer saveStyle(VideoSession& session, const Context& context, const SavingStyle& arguments) {
  auto markdown = text::trimmed(arguments.markdown);
  if (markdown.empty()) {
    return fail(
        "markdown is required: the prose creative direction a new video could be cut from without rewatching the "
        "reference");
  }
  // The prose is put among the knobs as one more member, so both are stored as one version. It is
  // set last and therefore wins over a knob that is also called "Markdown". From the markdown
  // "Fast cuts" and the knob "hook" with the value true comes {"Markdown":"Fast
  // cuts","hook":true}.
  auto content = arguments.knobs;
  content["Markdown"] = {json::encode(markdown)};
  // The content is encoded twice: "ContentJSON" is a string that holds JSON, not an object. With
  // the markdown "Fast cuts" and no knobs, the request has "ContentJSON":"{\"Markdown\":\"Fast
  // cuts\"}".
  const auto request = json::encode(json::object("ContentJSON", json::encode(content), "Note", arguments.note));
  // No slash is put between the first two parts, so the constant has to end with one.
  auto path = fmt::format("{}{}/artifact/style", product::cloud::videoProjects, session.projectID);
  auto answer =
      TRY(postIfAllowed(session, context, "save style", path, request,
                        "this user cannot change this project's style - describe the change and ask them to save it"));
  // The style has no renewal of its own: the one for the brand is given the project's ID and
  // serves for both.
  renewBrand(session, context, "style rematerialization after save");
  return savedVersion(answer);
}

struct SavingPreference {
  std::string rule;
  void members(auto&& json) { json("rule", rule); }
};

struct PreferenceReply {
  bool pending = false;
  void members(auto&& json) { json("Pending", pending); }
};

// Saves a rule for this user alone. It posts without postIfAllowed, so a denial comes back in its
// own words, with no advice added. The service may hold the rule for approval; the result then has
// "saved" and "pending" both true, and a note that asks the agent to send the user to the
// settings.
Answer savePreference(VideoSession& session, const Context& context, const SavingPreference& arguments) {
  auto rule = text::trimmed(arguments.rule);
  if (rule.empty()) return fail("rule is required");
  auto answer = TRY(localBuilderAnswer(session.bridge, context, "save preference", "POST",
                                       product::cloud::videoPreference, json::encode(json::object("Text", rule))));
  renewCopy(session, "preferences refresh after save",
            [&](const fs::path& workspace) { return materializeVideoPreferences(session.bridge, context, workspace); });
  // A reply that can't be decoded counts as not pending, and the note is left out.
  bool pending = json::decode<PreferenceReply>(answer).value_or(PreferenceReply()).pending;
  constexpr auto held = "held for approval - tell the user to approve it in Settings > Memory before it applies";
  return videoToolResult(
      json::object("note", pending ? held : "", json::OmitEmpty, "pending", pending, "rule", rule, "saved", true));
}

struct UpdatingSkill {
  std::string key, body;

  void members(auto&& json) {
    json("key", key);
    json("body", body);
  }
};

// Replaces the body of a team skill. The key is looked up among the video skills only, so other
// skills can't be changed from here, and the service is addressed by the ID of the skill that was
// found. The new body is sent whole, not as a difference, so text that the agent leaves out is
// gone from the skill.
Answer updateSkill(VideoSession& session, const Context& context, const UpdatingSkill& arguments) {
  auto key = text::trimmed(arguments.key), body = text::trimmed(arguments.body);
  if (key.empty() || body.empty()) return fail("key and body are required");
  auto skills = videoSkillsOf(session.skills.awaitAll(context));
  // The case of letters doesn't matter: "Pacing" finds a skill with the key "pacing", and the
  // result then names it as "pacing".
  auto skill = std::find_if(skills.begin(), skills.end(),
                            [&](const auto& each) { return text::sameIgnoringCase(each->key, key); });
  if (skill == skills.end()) {
    return fail("no video skill with key {} - check the AGENTS.md skill index", text::quote(key));
  }
  TRY(postIfAllowed(session, context, "update skill", fmt::format("{}{}", product::cloud::editedSkills, (*skill)->id),
                    json::encode(json::object("Body", body)),
                    "this user cannot edit team skills - offer to save it as a personal preference instead"));
  // Has to come before the copy is renewed, which is made from session.skills: without it the
  // workspace would get the old body again. If the refresh fails, that is logged and the copying
  // goes on with what is there.
  orLog("[video] skill refresh after edit", session.skills.refresh(context));
  renewCopy(session, "skill rematerialization after edit",
            [&](const fs::path& workspace) { return materializeVideoSkills(context, session.skills, workspace); });
  return videoToolResult(json::object("skill", (*skill)->key, "updated", true));
}

}  // namespace

// The handler gets nothing but the rule's text. That the user has to agree first is therefore told
// to the agent in the description, which should keep saying so when it is reworded.
Tool savePreferenceTool(VideoSession& session) {
  return {.name = "video_save_preference",
          .description =
              "Save one of this user's lasting video editing preferences (pacing, caption style, music taste, "
              "transitions, framing) as a rule applied to future videos. Only call this after the user has explicitly "
              "agreed to save the rule.",
          .inputSchema = {R"({"type":"object","properties":{
            "rule":{"type":"string","description":"The preference as one short plain-text rule, e.g. 'Prefer hard cuts over crossfades between talking segments.'"}},
            "required":["rule"]})"},
          .run = calling(savePreference, session)};
}

// The schema asks for the complete body because updateSkill replaces the old one with it. Both
// members are required here, and updateSkill also refuses them when they are blank after trimming.
Tool updateSkillTool(VideoSession& session) {
  return {.name = "video_update_skill",
          .description =
              "Replace the body of one of the team's shared video skills. Requires the skill-edit permission. Always "
              "show the user the exact proposed edit as a diff in chat and get their approval before calling this.",
          .inputSchema = {R"({"type":"object","properties":{
            "key":{"type":"string","description":"The skill key, as listed in the AGENTS.md skill index."},
            "body":{"type":"string","description":"The complete new markdown body of the skill."}},
            "required":["key","body"]})"},
          .run = calling(updateSkill, session)};
}

// The names in this schema differ from Brand's in the case of letters, such as "accentSoft" and
// "AccentSoft"; one that differed in more would not reach its member. Only "source" has another
// name in the request, by way of SavingBrand and BrandRequest. A new member needs a place both
// here and in Brand.
Tool saveBrandTool(VideoSession& session) {
  return {.name = "video_save_brand",
          .description =
              "Save a new version of the channel brand: the six colour tokens, the two fonts, how captions should "
              "sound, the default hook and the mishear list. This changes what every future video inherits, so show "
              "the user the exact palette and fonts and get their agreement before calling it. Set source to channel "
              "when the values were extracted from the user's own channel, described when they came from a "
              "conversation.",
          .inputSchema = {R"({"type":"object","properties":{
            "palette":{"type":"object","description":"The six colour tokens, each a six digit hex value like #1c1917.",
              "properties":{
                "bg":{"type":"string","description":"Background base."},
                "rule":{"type":"string","description":"Thin lines, grid, hairlines."},
                "accent":{"type":"string","description":"The one loud colour."},
                "accentSoft":{"type":"string","description":"A quieter tint of the accent."},
                "ink":{"type":"string","description":"Dark title text."},
                "muted":{"type":"string","description":"Subheads and labels."}},
              "required":["bg","rule","accent","accentSoft","ink","muted"]},
            "name":{"type":"string","description":"Channel or brand name."},
            "channelUrl":{"type":"string","description":"The user's own channel this was taken from, when it was seeded from one."},
            "displayFont":{"type":"string","description":"Font for titles and graphics."},
            "captionFont":{"type":"string","description":"Font for burned-in captions."},
            "captionVoice":{"type":"string","description":"A couple of sentences on how captions should sound."},
            "defaultHook":{"type":"string","description":"Default opening hook text."},
            "notes":{"type":"string","description":"Free-form identity notes."},
            "source":{"type":"string","enum":["described","channel"],"description":"How this version was authored."},
            "mishears":{"type":"array","description":"Brand vocabulary corrections: what transcription hears and how the brand spells it.",
              "items":{"type":"object","properties":{"heard":{"type":"string"},"correct":{"type":"string"}},
                "required":["heard","correct"]}}},
            "required":["palette"]})"},
          .run = calling(saveBrand, session)};
}

// Only the markdown is required. Without knobs the stored content is the prose alone, and without
// a note a blank one is sent. The schema leaves the members of "knobs" open, in keeping with
// SavingStyle, which passes them on undecoded.
Tool saveStyleTool(VideoSession& session) {
  return {.name = "video_save_style",
          .description =
              "Save this project's style: the prose creative direction plus the machine-readable knobs, stored "
              "together as one version. The prose must be complete enough that a new video could be cut in the style "
              "from the file alone, without rewatching any reference. Reference brand colours as $accent or $bg "
              "tokens, never as hex.",
          .inputSchema = {R"({"type":"object","properties":{
            "markdown":{"type":"string","description":"The style.md body: scene types and their names, the transition mechanic at every kind of boundary, picture-in-picture geometry, title card anatomy, camera behaviour inside a scene, texture specs, which font does which job, and measured pacing."},
            "knobs":{"type":"object","description":"The style.json body: formats served, colour tokens, caption settings, hook behaviour, graphics knobs, audio levels."},
            "note":{"type":"string","description":"Short note describing this version."}},
            "required":["markdown"]})"},
          .run = calling(saveStyle, session)};
}

}  // namespace pelora::studio
