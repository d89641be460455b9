#include "base/json_object.h"
#include "base/product_settings.h"
#include "chat/builder_cloud.h"
#include "studio/tools/video_tools.h"
#include "studio/workspace/media_bin.h"

// The tools for what a project is made of: its script, documents of the wiki, and files.
namespace pelora::studio {

namespace {

using chat::localBuilderAnswer;
using Answer = Result<json::Raw>;

// Members of results stand in the order of their names.

struct SearchingDocuments {
  std::string query;
  WholeNumber limit;

  void members(auto&& json) {
    json("query", query);
    json("limit", limit);
  }
};

struct FoundDocument {
  std::uint64_t id = 0;
  std::string title, snippet;

  void members(auto&& json) {
    json("DocumentID", id);
    json("Title", title);
    json("Snippet", snippet);
  }
};

struct FoundDocuments {
  std::vector<FoundDocument> results;
  void members(auto&& json) { json("results", results); }
};

Answer searchDocuments(VideoSession& session, const Context& context, const SearchingDocuments& arguments) {
  constexpr std::int64_t most = 8;
  auto query = text::trim(arguments.query);
  if (query.empty()) return fail("query is required");
  auto limit = arguments.limit > 0 ? std::min<std::int64_t>(arguments.limit, most) : most;
  auto answer = TRY(localBuilderAnswer(
      session.bridge, context, "document search", "GET",
      fmt::format("{}?q={}&limit={}", product::cloud::documentSearch, http::percentEncode(query), limit)));
  auto found = TRY_IN("document search", json::decode<FoundDocuments>(answer)).results;
  std::string list = "Documents:\n";
  if (found.empty()) list += "  (no results)\n";
  for (const auto& document : found) {
    list += fmt::format("- [{}] {}\n", document.id, document.title);
    if (auto snippet = text::trim(document.snippet); !snippet.empty()) list += fmt::format("  {}\n", snippet);
  }
  return textResult(list);
}

Result<> videoProjectLinkScript(VideoSession& session, const Context& context, std::int64_t documentID) {
  TRY(localBuilderAnswer(session.bridge, context, "video project update", "POST",
                         fmt::format("{}{}", product::cloud::videoProjects, session.projectID),
                         json::encode(json::object("ScriptDocumentID", documentID))));
  return {};
}

struct LinkingScript {
  WholeNumber documentID{-1};
  void members(auto&& json) { json("documentId", documentID); }
};

Answer linkScript(VideoSession& session, const Context& context, const LinkingScript& arguments) {
  const std::int64_t id = arguments.documentID;
  if (id < 0) return fail("documentId is required (0 unlinks the script)");
  TRY(videoProjectLinkScript(session, context, id));
  return videoToolResult(json::object("documentId", id, "linked", id != 0, "projectId", session.projectID, "section",
                                      "script", "videoProjectUpdated", true));
}

struct DraftingScript {
  std::string title;
  void members(auto&& json) { json("title", title); }
};

Answer draftScript(VideoSession& session, const Context& context, const DraftingScript& arguments) {
  auto title = text::trimmed(arguments.title);
  if (title.empty()) return fail("title is required");
  auto [id, version] = TRY_IN("document creation failed", session.wiki.create(context, {.title = title}));
  TRY_IN(fmt::format("created document {} but could not link it as the script", id),
         videoProjectLinkScript(session, context, id));
  return videoToolResult(json::object("created", true, "documentId", id, "projectId", session.projectID, "section",
                                      "script", "version", version, "videoProjectUpdated", true));
}

struct ImportingFiles {
  std::vector<std::string> paths;
  std::string destination;

  void members(auto&& json) {
    json("paths", paths);
    json("dest", destination);
  }
};

Result<std::string> importFile(const Context& context, const std::string& source, const fs::path& workspace,
                               std::string_view section) {
  if (!source.empty() && !source.starts_with('/')) return fail("source path must be absolute");
  return fmt::format("{}/{}", section, TRY(copyVideoImportFile(context, source, workspace, section)));
}

Answer importFiles(VideoSession& session, const Context& context, const ImportingFiles& arguments) {
  auto section = text::trimmed(arguments.destination);
  if (!text::isOneOf(section, {"media", "research"})) return fail("dest must be media or research");
  if (arguments.paths.empty()) return fail("paths is required");
  auto workspace = TRY(session.workspace());
  removeUnfinishedImports(workspace);
  TRY_IN(fmt::format("prepare the {} folder", section), workspaceFolder(workspace, section));
  if (section == "media") TRY_IN("read the link manifest", readVideoLinks(workspace));
  int count = 0;
  std::vector<VideoImportResult> results;
  for (const auto& path : arguments.paths) {
    auto source = text::trimmed(path);
    auto name = importFile(context, source, workspace, section);
    if (context.ended()) return fail(context.cause());
    count += name ? 1 : 0;
    results.push_back(importResultOf(source, name));
  }
  return videoToolResult(
      json::object("count", count, "results", results, "section", section, "videoFilesImported", true));
}

}  // namespace

Tool searchDocumentsTool(VideoSession& session) {
  return {.name = "video_search_documents",
          .description =
              "Search Pelora documents (for example to find an existing script or reference notes for this video "
              "project). Returns document IDs, titles and snippets.",
          .inputSchema = {R"({"type":"object","properties":{
            "query":{"type":"string","description":"Search terms."},
            "limit":{"type":"integer","description":"Max results (default 8, capped at 8)."}},
            "required":["query"]})"},
          .run = calling(searchDocuments, session),
          .onlyReads = true};
}

Tool linkScriptTool(VideoSession& session) {
  return {.name = "video_link_script",
          .description =
              "Link an existing Pelora document as this video project's script. Pass documentId 0 to unlink the "
              "current script.",
          .inputSchema = {R"({"type":"object","properties":{
            "documentId":{"type":"integer","description":"The Pelora document ID to link. 0 unlinks."}},
            "required":["documentId"]})"},
          .run = calling(linkScript, session)};
}

Tool draftScriptTool(VideoSession& session) {
  return {.name = "video_draft_script",
          .description =
              "Create a new private Pelora document with the given title and link it as this video project's script.",
          .inputSchema = {R"({"type":"object","properties":{
            "title":{"type":"string","description":"Title for the new script document."}},
            "required":["title"]})"},
          .run = calling(draftScript, session)};
}

Tool importFilesTool(VideoSession& session) {
  return {.name = "video_import_files",
          .description =
              "Copy local files into this video project's workspace. Use dest media for footage and audio, dest "
              "research for reference material. Existing files are never overwritten; name collisions get a numbered "
              "variant.",
          .inputSchema = {R"({"type":"object","properties":{
            "paths":{"type":"array","items":{"type":"string"},"description":"Absolute paths of local files to copy."},
            "dest":{"type":"string","enum":["media","research"],"description":"Workspace folder to copy into."}},
            "required":["paths","dest"]})"},
          .run = calling(importFiles, session)};
}

}  // namespace pelora::studio
