#include "studio/video_turn.h"

#include <set>

#include "agents/access/agent_facts.h"
#include "agents/access/turn_folder.h"
#include "agents/chat/chat_frames.h"
#include "agents/turns/run_events.h"
#include "base/secrets.h"
#include "base/tasks.h"
#include "bridge/process_context.h"
#include "chat/answer_underway.h"
#include "studio/tools/alignment.h"
#include "studio/workspace/cloud_files.h"
#include "studio/workspace/managed_files.h"
#include "studio/workspace/media_bin.h"
#include "studio/workspace/skill_files.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

// Those of our tools that reach beyond the project's folder, or what others share.
const std::vector<std::string> askedTools = {"video_find_music",    "video_save_preference", "video_update_skill",
                                             "video_save_brand",    "video_save_style",      "video_overlay_text",
                                             "video_overlay_image", "video_import_files"};

// Agents that read no AGENTS.md by themselves get to know it by this.
constexpr std::string_view videoStudioInstructions =
    "Read AGENTS.md in this folder before anything else: it lists this team's video skills and the user's editing "
    "preferences. Video Studio MCP tools: video_search_documents finds Pelora documents. video_find_music finds "
    "playable, royalty-free music: call it whenever the user wants a soundtrack or background track instead of naming "
    "songs from memory, because a track named in chat is not playable. It downloads real candidates into the workspace "
    "and the app shows playable cards the user can audition, so don't paste the file paths or list the tracks again as "
    "text; wait for the user to pick a card, then use that card's previewPath as the music bed. video_link_script "
    "links an existing document as the project's script (documentId 0 unlinks); video_draft_script creates a new "
    "private document and links it as the script; video_import_files copies absolute local file paths into the "
    "workspace (dest media for footage and audio, dest research for reference material). video_save_preference saves a "
    "lasting editing preference the user has agreed to keep; video_update_skill applies a user-approved edit to a "
    "shared video skill, with the diff shown in chat first; video_save_brand saves a new channel brand version; "
    "video_save_style saves the project's creative direction. video_transcribe transcribes one bin file into "
    "intermediates/transcript.json; tell it the language that is spoken, since music at the start misleads its own "
    "guess. Always read the alignment it reports: word means cuts may be placed on exact word boundaries; segment "
    "means they may not, and then tell the user, before cutting, that cuts will land up to a second off. "
    "video_overlay_text burns branded text (titles, lower thirds, cards) into a video and video_overlay_image "
    "composites a logo or image for a time window; always use them instead of hand-written drawtext or subtitles "
    "filters, which break on this FFmpeg build. Brand font files dropped into assets/ are resolved by family name. "
    "When a script document is linked, its content is materialised at script.md before each turn; edit the script in "
    "Pelora, not in script.md. brand.md, style.md and style.json are materialised the same way from the channel brand "
    "and the project's style artifact: read them before drafting, hook writing, b-roll selection or research, and "
    "change them only through video_save_brand and video_save_style, never by writing those files yourself. The brand "
    "informs content and never decides it: when the user's request conflicts with the brand, say so and let the user "
    "choose rather than silently rewriting either. media/.links.json lists linked source files that live outside the "
    "workspace: read each entry's absolute source path in place (ffmpeg reads absolute paths) and never assume that a "
    "bin file exists physically in media/. When a linked source is unreachable or has another size than listed, stop "
    "and tell the user which file is offline instead of cutting around it. Transcriptions and renders take long: wait "
    "until the tool has given its result, because whatever still runs when you answer is stopped. project.json belongs "
    "to Pelora: never change or replace it. Folders beside this one may be the user's copies of the project: leave "
    "them alone. When the user misses films or changes that such a copy may hold, name this folder, and say that "
    "Pelora goes on in the copy once the user has taken project.json out of this one.";

// Knows whether a tool is at work, from what an agent tells: a transcription takes hours in which nothing else comes.
class ToolsAtWork {
 public:
  explicit ToolsAtWork(agents::TurnWatch& watch) : watch_(watch) {}

  void onEvent(const runtime::EventEnvelope& event) {
    watch_.progress();
    bool speaks = event.kind.starts_with("message.") || event.kind == "reasoning.summary";
    if (speaks) running_.clear();  // what still runs does so in the background
    if (speaks) watch_.setBusy(false);
    if (!event.kind.starts_with("tool.") || !event.data.tool) return;
    const auto& id = event.data.tool->callID;
    if (event.kind == "tool.started") {
      running_.insert(id);
    } else if (event.kind == "tool.completed" || event.kind == "tool.failed") {
      running_.erase(id);
    }
    watch_.setBusy(!running_.empty());
  }

 private:
  agents::TurnWatch& watch_;
  std::set<std::string> running_;
};

}  // namespace

void VideoTurn::run() {
  auto& bridge = ground_.bridge;
  const auto& account = order_.session.account;
  auto start = Clock::now();
  const auto id = std::to_string(order_.conversationID);
  auto about =
      fmt::format("conversation={} project={} cli={}", text::quote(id), order_.projectID, text::quote(order_.cli));
  bridge.diagf("video_chat_start {} model={}", about, text::quote(order_.model));

  chat::AnswerUnderway answer(ground_.answers, {account, id, "video:" + order_.cli}, *generation_);
  std::optional<agents::TurnWatch> watch(
      std::in_place, context_, *generation_, order_.cli, [&] { return ground_.broker.isAsking(id); }, ground_.times);
  auto held = ground_.conversations.take(context_, {account, order_.conversationID});
  auto done = held ? work(*watch) : fail(held.error());
  bool stalled = watch->stalled();
  watch.reset();  // it must not add to a finished answer
  bool hasFailed = showFailure(done, stalled);
  answer.end(Context(), done ? std::nullopt : std::optional(done.error()));

  auto result = agents::chatRunResult(context_, stalled, hasFailed);
  auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  bridge.diagf("video_chat_finish {} result={} output_bytes={} elapsed_ms={}", about, text::quote(result),
               generation_->contentString().size(), elapsed);
}

// Brings the workspace in order before the agent and after it.
Result<> VideoTurn::work(agents::TurnWatch& watch) const {
  const auto& workspace = order_.workspace;
  removeUnfinishedImports(workspace);
  linkVideoImportSources(context_, {}, workspace);  // the disks may have other names today
  auto manifest = readVideoProjectManifest(workspace);
  std::string instructions(videoStudioInstructions);
  if (auto renewed = refreshKnowledge(); !renewed) {
    instructions += fmt::format(
        " Not all copies from Pelora could be renewed: {}. Those that are there may be old; take no other file for "
        "them. "
        "Where one of the user's own is in the way, tell them that the copy comes once that has another name.",
        renewed.error().text());
  }
  auto asked = askAgent(watch, instructions);
  removeUnfinishedImports(workspace);  // its tools have ended with it
  agents::removeLeftTurnFolders(*ground_.bridge.config());
  if (manifest) orLog("[video] project.json", restoreVideoProjectManifest(workspace, *manifest));
  return asked;
}

// Tells the user why there is no answer, or only a part of one. False when there is nothing to tell.
bool VideoTurn::showFailure(const Result<>& done, bool stalled) const {
  auto reason = done ? "" : done.error().text();
  auto message = agents::chatRunOutcome(context_, stalled, generation_->contentString());
  if (!done && !context_.ended()) {
    if (message.empty()) message = agents::brokenOff;
    if (done.error().is(agents::notBegun)) message = reason;  // trying again doesn't help
  }
  if (message.empty()) return false;
  if (!done) ground_.bridge.logf("[video] chat turn ended with no usable output: {}", reason);
  generation_->record(agents::chatErrorFrameDetailed(message, "runtime", "", reason));
  return true;
}

// What the agent reads of the wiki, the brand and the skills. An old copy is better than no turn.
Result<> VideoTurn::refreshKnowledge() const {
  auto& bridge = ground_.bridge;
  const auto& workspace = order_.workspace;
  const auto project = order_.projectID;
  if (accountOf(*bridge.config()) != order_.session.account) return {};  // somebody else has signed in
  std::vector<Result<>> renewed(4);
  auto next = renewed.begin();
  Tasks copies(context_.within(10s));  // side by side: nobody wants to wait for a service that hangs
  auto renew = [&](std::string_view what, auto materialize) {
    auto about = fmt::format("[video] {} materialization for project {}", what, project);
    orLog(about, copies.start("video files", [=, this, &done = *next++](const Context& context) {
      SignedInAs asker(order_.session);
      done = materialize(context);
      orLog(about, done);
    }));
  };
  renew("skill", [&](auto& context) { return materializeVideoSkills(context, ground_.skills, workspace); });
  renew("script", [&](auto& context) { return materializeVideoScript(bridge, context, workspace, project); });
  renew("brand", [&](auto& context) { return materializeVideoBrand(bridge, context, workspace, project); });
  renew("preferences", [&](auto& context) { return materializeVideoPreferences(bridge, context, workspace); });
  (void)copies.finish(Context());  // each ends with the context
  return allOf(renewed);
}

Result<> VideoTurn::askAgent(agents::TurnWatch& watch, const std::string& instructions) const {
  const auto& account = order_.session.account;
  if (account.tenantID == 0 || account.userID == 0) {
    return fail(agents::notBegun, "sign in to Pelora before starting a video session");
  }
  auto provider = TRY_IN(fmt::format("resolve {} runtime adapter", order_.cli),
                         ground_.providers.resolve(context_, agents::providerInstanceOf(order_.cli)));
  if (!provider.instance.ready()) {
    return fail(agents::notBegun, "{} can't start: {}", agents::factsOf(order_.cli).product,
                provider.instance.health.message);
  }
  auto at = TRY_IN("admit the video runtime session", admit(provider.instance));

  const auto id = std::to_string(order_.conversationID);
  agents::RunRecord run{.id = id,  // under which the user sees what it asks
                        .workspace = order_.workspace,
                        .cli = order_.cli,
                        .location = "checkout",
                        .conversationID = order_.conversationID,
                        .runtimeSessionID = at.sessionID,
                        .runtimeSegmentID = at.segmentID,
                        .cliModel = order_.model,
                        .account = account};
  auto earlier = agents::conversationBefore(ground_.store, run);
  agents::bindCodeAgentRuntime(ground_.bridge, ground_.store, *generation_, run,
                               {agents::runEvent("message.completed", {.text = order_.input, .role = "user"})});

  agents::RunInputs inputs{.access = {.cli = order_.cli, .reasoningEffort = order_.reasoningEffort},
                           .earlier = std::move(earlier)};
  const auto script = foreignAlignScript(order_.workspace);
  if (!script.empty()) inputs.neverUnasked = {"mcp__pelora__video_transcribe"};  // it would run that script
  ToolsAtWork tools(watch);
  agents::TurnTask task{.run = std::move(run),
                        .inputs = std::make_shared<agents::RunInputs>(std::move(inputs)),
                        .credentials = std::make_shared<agents::RunCredentials>(),
                        .folder = order_.workspace,
                        .prompt = order_.input,
                        .generation = generation_,
                        .shape =
                            [&](runtime::ExecutionRequest& request) {
                              request.requestID = fmt::format("video-{}-{}", order_.projectID, request.requestID);
                              request.logicalConversationID = "video:" + id;
                              request.resourceType = "video-project";
                              request.resourceRef = std::to_string(order_.projectID);
                              request.instructions = instructions;
                              request.toolProfileID = "chat:video";
                              request.runID.clear();  // the chat shows the agent's own questions
                              request.askedTools = askedTools;
                              if (script.empty()) return;
                              request.askedTools.push_back("video_transcribe");
                              request.toolVariables[allowedScriptVariable] = script;
                            },
                        .onEvent = [&](const runtime::EventEnvelope& event) { tools.onEvent(event); },
                        .place = "video workspace",
                        .thread = "video session",
                        .runtime = "video runtime"};
  return ground_.adapterDriver.run(context_, task);
}

Result<runtime::Admission> VideoTurn::admit(const runtime::ProviderInstance& instance) const {
  const auto id = std::to_string(order_.conversationID);
  return ground_.store.admit(order_.session.account,
                             {.clientRequestID = "video-conversation-" + id,
                              .transitionClientRequestID = newUUID(),  // the user may take another agent at any time
                              .logicalConversationID = "video:" + id,
                              .feature = "video",
                              .surface = "video",
                              .providerInstanceID = instance.id,
                              .permissionPosture = "auto",
                              .toolProfile = "chat:video",
                              .resourceType = "video-project",
                              .resourceRef = std::to_string(order_.projectID)},
                             instance);
}

}  // namespace pelora::studio
