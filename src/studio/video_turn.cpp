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
    "and tell the user which file is offline instead of cutting around it. Macs write blanks and accents in names "
    "otherwise than you: where a command doesn't find a listed file, use wildcards. Put finished films right into "
    "renders/, not into folders there: the user sees and publishes no others. Transcriptions and renders take long: "
    "wait until the tool has given its result, because whatever still runs when you answer is stopped. project.json "
    "belongs to Pelora: never change or replace it. Folders beside this one may be the user's copies of the project: "
    "leave them alone. When the user misses films or changes that such a copy may hold, name this folder, and say that "
    "Pelora goes on in the copy once the user has taken project.json out of this one.";

// Tells the watch whether a tool is at work: a transcription takes hours in which the agent says nothing else.
void follow(const runtime::EventEnvelope& event, std::set<std::string>& running, agents::TurnWatch& watch) {
  const auto& [kind, tool] = std::tie(event.kind, event.data.tool);
  if (kind.starts_with("message.") || kind == "reasoning.summary") running.clear();  // the others are in the background
  if (tool && kind == "tool.started") running.insert(tool->callID);
  if (tool && text::isOneOf(kind, {"tool.completed", "tool.failed"})) running.erase(tool->callID);
  watch.progress();
  watch.setBusy(!running.empty());
}

Result<runtime::Admission> admit(const VideoAgentTurn& turn, const runtime::ProviderInstance& instance) {
  const auto id = std::to_string(turn.conversationID);
  return turn.studio.store.admit(
      turn.session.account,
      {.clientRequestID = "video-conversation-" + id,
       .transitionClientRequestID = newUUID(),  // the user may take another agent at any time
       .logicalConversationID = "video:" + id,
       .feature = "video",
       .surface = "video",
       .providerInstanceID = instance.id,
       .permissionPosture = "auto",
       .toolProfile = "chat:video",
       .resourceType = "video-project",
       .resourceRef = std::to_string(turn.projectID)},
      instance);
}

Result<> askAgent(const VideoAgentTurn& turn, agents::TurnWatch& watch, const std::string& instructions) {
  const auto& account = turn.session.account;
  if (account.tenantID == 0 || account.userID == 0) {
    return fail(agents::notBegun, "sign in to Pelora before starting a video session");
  }
  auto provider = TRY_IN(fmt::format("resolve {} runtime adapter", turn.cli),
                         turn.studio.providers.resolve(turn.context, agents::providerInstanceOf(turn.cli)));
  if (!provider.instance.ready()) {
    return fail(agents::notBegun, "{} can't start: {}", agents::factsOf(turn.cli).product,
                provider.instance.health.message);
  }
  auto at = TRY_IN("admit the video runtime session", admit(turn, provider.instance));

  const auto id = std::to_string(turn.conversationID);
  agents::RunRecord run{.id = id,  // under which the user sees what it asks
                        .workspace = turn.workspace,
                        .cli = turn.cli,
                        .location = agents::ThreadPlace::checkout,
                        .conversationID = turn.conversationID,
                        .runtimeSessionID = at.sessionID,
                        .runtimeSegmentID = at.segmentID,
                        .cliModel = turn.model,
                        .account = account};
  auto earlier = agents::conversationBefore(turn.studio.store, run);
  agents::bindCodeAgentRuntime(turn.studio.bridge, turn.studio.store, *turn.generation, run,
                               {agents::runEvent("message.completed", {.text = turn.input, .role = "user"})});

  agents::RunInputs inputs{.access = {.cli = turn.cli, .reasoningEffort = turn.reasoningEffort},
                           .earlier = std::move(earlier)};
  const auto script = foreignAlignScript(turn.workspace);
  if (!script.empty()) inputs.neverUnasked = {"mcp__pelora__video_transcribe"};  // it would run that script
  std::set<std::string> running;                                                 // tools
  agents::TurnTask task{.run = std::move(run),
                        .inputs = std::make_shared<agents::RunInputs>(std::move(inputs)),
                        .credentials = std::make_shared<agents::RunCredentials>(),
                        .folder = turn.workspace,
                        .prompt = turn.input,
                        .generation = turn.generation,
                        .shape =
                            [&](runtime::ExecutionRequest& request) {
                              request.requestID = fmt::format("video-{}-{}", turn.projectID, request.requestID);
                              request.logicalConversationID = "video:" + id;
                              request.resourceType = "video-project";
                              request.resourceRef = std::to_string(turn.projectID);
                              request.instructions = instructions;
                              request.toolProfileID = "chat:video";
                              request.runID.clear();  // the chat shows the agent's own questions
                              request.askedTools = askedTools;
                              if (script.empty()) return;
                              request.askedTools.push_back("video_transcribe");
                              request.toolVariables[allowedScriptVariable] = script;
                            },
                        .onEvent = [&](const runtime::EventEnvelope& event) { follow(event, running, watch); },
                        .place = "video workspace",
                        .thread = "video session",
                        .runtime = "video runtime"};
  return turn.studio.adapterDriver.run(turn.context, task);
}

// What the agent reads of the wiki, the brand and the skills. An old copy is better than no turn.
Result<> refreshKnowledge(const VideoAgentTurn& turn) {
  auto& bridge = turn.studio.bridge;
  const auto& workspace = turn.workspace;
  const auto project = turn.projectID;
  if (accountOf(*bridge.config()) != turn.session.account) return {};  // somebody else has signed in
  std::vector<Result<>> renewed(4);
  auto next = renewed.begin();
  Tasks copies(turn.context.within(10s));  // side by side: nobody wants to wait for a service that hangs
  auto renew = [&](std::string_view what, auto materialize) {
    auto about = fmt::format("[video] {} materialization for project {}", what, project);
    orLog(about, copies.start("video files", [=, &turn, &done = *next++](const Context& context) {
      SignedInAs asker(turn.session);
      done = materialize(context);
      orLog(about, done);
    }));
  };
  renew("skill", [&](auto& context) { return materializeVideoSkills(context, turn.studio.skills, workspace); });
  renew("script", [&](auto& context) { return materializeVideoScript(bridge, context, workspace, project); });
  renew("brand", [&](auto& context) { return materializeVideoBrand(bridge, context, workspace, project); });
  renew("preferences", [&](auto& context) { return materializeVideoPreferences(bridge, context, workspace); });
  (void)copies.finish(Context());  // each ends with the context
  return allOf(renewed);
}

// Tells the user why there is no answer, or only a part of one. False when there is nothing to tell.
bool showFailure(const VideoAgentTurn& turn, const Result<>& done, bool stalled) {
  auto reason = done ? "" : done.error().text();
  auto message = agents::chatRunOutcome(turn.context, stalled, turn.generation->contentString());
  if (!done && !turn.context.ended()) {
    if (message.empty()) message = agents::brokenOff;
    if (done.error().is(agents::notBegun)) message = reason;  // trying again doesn't help
  }
  if (message.empty()) return false;
  if (!done) turn.studio.bridge.logf("[video] chat turn ended with no usable output: {}", reason);
  turn.generation->record(agents::chatErrorFrameDetailed(message, "runtime", "", reason));
  return true;
}

// Brings the workspace in order before the agent and after it.
Result<> work(const VideoAgentTurn& turn, agents::TurnWatch& watch) {
  const auto& workspace = turn.workspace;
  removeUnfinishedImports(workspace);
  linkVideoImportSources(turn.context, {}, workspace);  // the disks may have other names today
  auto manifest = readVideoProjectManifest(workspace);
  std::string instructions(videoStudioInstructions);
  if (auto renewed = refreshKnowledge(turn); !renewed) {
    instructions += fmt::format(
        " Not all copies from Pelora could be renewed: {}. Those that are there may be old; take no other file for "
        "them. "
        "Where one of the user's own is in the way, tell them that the copy comes once that has another name.",
        renewed.error().text());
  }
  auto asked = askAgent(turn, watch, instructions);
  removeUnfinishedImports(workspace);  // its tools have ended with it
  agents::removeLeftTurnFolders(*turn.studio.bridge.config());
  if (manifest) orLog("[video] project.json", restoreVideoProjectManifest(workspace, *manifest));
  return asked;
}

}  // namespace

void runVideoStudioChat(const VideoAgentTurn& turn) {
  auto& bridge = turn.studio.bridge;
  const auto& account = turn.session.account;
  auto start = Clock::now();
  const auto id = std::to_string(turn.conversationID);
  auto about = fmt::format("conversation={} project={} cli={}", text::quote(id), turn.projectID, text::quote(turn.cli));
  bridge.diagf("video_chat_start {} model={}", about, text::quote(turn.model));

  chat::AnswerUnderway answer(turn.studio.answers, {account, id, "video:" + turn.cli}, *turn.generation);
  std::optional<agents::TurnWatch> watch(
      std::in_place, turn.context, *turn.generation, turn.cli, [&] { return turn.studio.broker.isAsking(id); },
      turn.studio.times);
  auto held = turn.studio.conversations.take(turn.context, {account, turn.conversationID});
  auto done = held ? work(turn, *watch) : fail(held.error());
  bool stalled = watch->stalled();
  watch.reset();  // it must not add to a finished answer
  bool hasFailed = showFailure(turn, done, stalled);
  answer.end(Context(), done ? std::nullopt : std::optional(done.error()));

  auto result = agents::chatRunResult(turn.context, stalled, hasFailed);
  auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  bridge.diagf("video_chat_finish {} result={} output_bytes={} elapsed_ms={}", about, text::quote(result),
               turn.generation->contentString().size(), elapsed);
}

}  // namespace pelora::studio
