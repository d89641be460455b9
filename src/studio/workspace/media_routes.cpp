/*
 * Answers the requests by which pages list, preview, import, upload and publish the files of a
 * video project. A handler first checks what the request says, then finds the project's workspace,
 * and touches files last; a step that fails writes its reply and ends the handler. Import and
 * upload also pass takesMedia, which prepares the `media` folder and stops both when the link list
 * can't be read. The disk work lies in the calls to media_bin and publish, whose errors are turned
 * into status codes here. Nothing is kept between requests.
 */
#include "studio/workspace/media_routes.h"

#include <algorithm>

#include "base/json_object.h"
#include "base/product_settings.h"
#include "base/text.h"
#include "http/file_serving.h"
#include "http/origins.h"
#include "http/replies.h"
#include "studio/workspace/media_bin.h"
#include "studio/workspace/publish.h"

namespace pelora::studio {

namespace {

using http::writeError;

// 34,359,738,368 bytes. The cast comes before the shift because 32 << 30 doesn't fit in an int. A
// file of exactly this size is still taken, as saveBody compares with >.
constexpr std::uint64_t longestUpload = std::uint64_t(32) << 30;

// `dir` has to equal one of four fixed names before it is joined to the workspace, so a request
// can't list another folder by sending a path.
void handleVideoStudioFiles(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  auto project = videoProjectOf(request, reply);
  if (project == 0) return;
  auto name = text::trimmed(request.parameter("dir"));
  if (!text::isOneOf(name, {"media", "renders", "intermediates", "research"})) {
    return writeError(reply, 400, "dir must be one of media, renders, intermediates, research");
  }
  auto workspace = findVideoWorkspaceFor(reply, bridge, project, "files");
  if (!workspace) return;
  auto entries = videoFileEntries(*workspace / name);
  if (!entries) return writeError(reply, 500, "could not read the folder");
  // Links belong to `media` alone, so the other three folders are listed without reading the link
  // list. If the list can't be read, the request fails as a whole, since a shorter answer would
  // look as if the linked files were gone.
  if (name == "media") {
    auto linked = linkedVideoFileEntries(*workspace);
    if (!linked) {
      bridge.logf("[video] link manifest unreadable for {}: {}", workspace->string(), linked.error().text());
      return writeError(
          reply, 500, "the link manifest could not be read, so the media list is incomplete - check media/.links.json");
    }
    std::move(linked->begin(), linked->end(), std::back_inserter(*entries));
  }
  // Neither source is sorted, and the linked entries were just appended behind the regular ones.
  // The order is by bytes, so B.mp4 comes before a.mp4.
  std::sort(entries->begin(), entries->end(), [](auto& a, auto& b) { return a.name < b.name; });
  http::writeJSON(reply, 200, *entries);
}

// Takes a path in the workspace or the name of a linked file. The workspace is asked first, so a
// file that lies there wins over a link.
void handleVideoStudioPreview(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  auto project = videoProjectOf(request, reply);
  if (project == 0) return;
  auto name = text::trimmed(request.parameter("file"));
  if (name.empty()) return writeError(reply, 400, "file is required");
  auto workspace = findVideoWorkspaceFor(reply, bridge, project, "preview");
  if (!workspace) return;
  auto file = resolveWorkspaceFile(*workspace, name);
  // Only notFound leads on to the links. A path refused for another reason keeps its error and
  // ends as 400 below. When the links don't know the name either, `file` still holds notFound,
  // which gives 404.
  if (!file && file.error().is(errors::notFound)) {
    if (auto linked = resolveVideoMediaSource(*workspace, name)) file = std::move(linked);
  }
  std::error_code unreadable;
  // Two cases share the 404: something was found but is a folder or other special file, or nothing
  // was found. With the error_code, a failed status query counts as not regular and doesn't throw.
  if (file ? !fs::is_regular_file(*file, unreadable) : file.error().is(errors::notFound)) {
    return writeError(reply, 404, "file not found");
  }
  if (file) return http::serveFile(request, reply, *file);
  bridge.logf("[video] preview rejected path {} for project {}: {}", text::quote(name), project, file.error().text());
  writeError(reply, 400, "invalid file path");
}

struct VideoImportRequest {
  std::uint64_t projectID = 0;
  std::vector<std::string> paths;
  std::string mode;

  void members(auto&& json) {
    json("projectId", projectID);
    json("paths", paths);
    json("mode", mode);
  }
};

// False when nothing can come into `media`, which has been answered then.
bool takesMedia(http::ResponseWriter& reply, Bridge& bridge, const fs::path& workspace) {
  // Comes before new data is written, so that the room taken by leftovers is free again for this
  // import.
  removeUnfinishedImports(workspace);
  if (!workspaceFolder(workspace, "media")) {
    writeError(reply, 500, "could not prepare the media folder");
    return false;
  }
  // The links themselves aren't used here. Reading them early shows whether the list is usable
  // before any file is copied or linked; a workspace without a list passes.
  auto links = readVideoLinks(workspace);
  if (links) return true;
  bridge.logf("[video] import to {}: {}", workspace.string(), links.error().text());
  writeError(reply, 500, "the link manifest could not be read, so nothing was imported - check media/.links.json");
  return false;
}

// Answers 200 with one result per file even if some of them failed, so a page has to look at each
// `error`. Three clips in a folder and one unusable path give four results.
void handleVideoStudioImport(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  auto wanted = http::readJSON<VideoImportRequest>(request, 1 << 20);
  if (!wanted) return writeError(reply, 400, "bad JSON: " + wanted.error().text());
  if (wanted->projectID == 0) return writeError(reply, 400, "projectId is required");
  if (wanted->paths.empty()) return writeError(reply, 400, "paths is required");
  auto workspace = findVideoWorkspaceFor(reply, bridge, wanted->projectID, "import");
  if (!workspace) return;
  auto mode = text::trim(wanted->mode);
  // An empty mode means copy: below, the code asks only whether the mode is "link".
  if (!text::isOneOf(mode, {"", "copy", "link"})) return writeError(reply, 400, "mode must be copy or link");
  if (!takesMedia(reply, bridge, *workspace)) return;
  std::vector<VideoImportResult> results;
  for (const auto& path : wanted->paths) {
    auto sources = collectVideoImportSources(request.context, path);
    if (!sources) {
      // A path that can't be collected gets a result of its own, and the paths after it are still
      // imported.
      results.push_back(importResultOf(path, fail(sources.error())));
      continue;
    }
    // names[i] must belong to sources[i]. Linking fills the whole vector in one call, in the order
    // of the sources; copying adds one name per turn, just before it is read.
    std::vector<Result<std::string>> names;
    if (mode == "link") names = linkVideoImportSources(request.context, *sources, *workspace);
    for (std::size_t i = 0; i < sources->size(); ++i) {
      if (mode != "link") names.push_back(copyVideoImportFile(request.context, (*sources)[i], *workspace, "media"));
      results.push_back(importResultOf((*sources)[i], names[i]));
    }
  }
  http::writeJSON(reply, 200, results);
}

// Passes the body on in pieces of at most 256 KiB, so memory use doesn't grow with the file. A
// read of zero bytes is the end; a failed read or write leaves through TRY.
Result<> saveBody(const http::Request& request, Draft& draft) {
  std::string buffer(256 << 10, '\0');
  std::uint64_t taken = 0;
  while (auto size = TRY(request.stream->read(buffer.data(), buffer.size()))) {
    // Counts the bytes that really arrive and compares before writing, so the draft never holds
    // more than the limit.
    taken += size;
    if (taken > longestUpload) return fail(errors::tooLarge, "the file is larger than {} bytes", longestUpload);
    TRY(draft.write(std::string_view(buffer).substr(0, size)));
  }
  return {};
}

// The body is the file itself, and its name comes as a parameter. Name and type are checked before
// the body is read.
void handleVideoStudioUpload(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  auto project = videoProjectOf(request, reply);
  if (project == 0) return;
  auto name = videoImportDestName(request.parameter("filename"));
  if (!name) return writeError(reply, 400, name.error().text());
  if (!videoMediaFile(*name)) return writeError(reply, 400, "that file type does not belong in the media bin");
  auto workspace = findVideoWorkspaceFor(reply, bridge, project, "upload");
  if (!workspace || !takesMedia(reply, bridge, *workspace)) return;
  auto stored = writeVideoMediaFile(request.context, *workspace, "media", *name,
                                    [&](Draft& draft) { return saveBody(request, draft); });
  // `dest` may differ from `source`: if clip.mp4 is taken, the file is stored as "clip (2).mp4",
  // and the page must go on with that name.
  if (stored) return http::writeJSON(reply, 200, VideoImportResult{.source = *name, .dest = *stored});
  bridge.logf("[video] upload {} for project {} failed: {}", text::quote(*name), project, stored.error().text());
  writeError(reply, 500, "the file could not be written to the media bin. Check free disk space, then try again.");
}

// The keys are capitalised here, unlike the `projectId` of an import.
struct VideoPublishRequest {
  std::uint64_t projectID = 0;
  std::string file, uploadURL, contentType;

  void members(auto&& json) {
    json("ProjectID", projectID);
    json("File", file);
    json("UploadURL", uploadURL);
    json("ContentType", contentType);
  }
};

// Path, address and content type are judged from the request alone, before the workspace is looked
// up. uploadVideoRender judges the file again once it is open, because the text of a path doesn't
// show where a link leads.
void handleVideoStudioPublish(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  auto wanted = http::readJSON<VideoPublishRequest>(request);
  if (!wanted) return writeError(reply, 400, "invalid JSON: " + wanted.error().text());
  auto name = text::trimmed(wanted->file);
  if (wanted->projectID == 0) return writeError(reply, 400, "ProjectID is required");
  if (name.empty()) return writeError(reply, 400, "File is required");
  if (!videoPublishRelativeAllowed(name)) return writeError(reply, 400, "only files under renders/ can be published");
  if (auto target = validateVideoPublishTarget(wanted->uploadURL, product::objectStorageDomain); !target) {
    return writeError(reply, 400, target.error().text());
  }
  if (text::isBlank(wanted->contentType)) return writeError(reply, 400, "ContentType is required");
  auto workspace = findVideoWorkspaceFor(reply, bridge, wanted->projectID, "publish");
  if (!workspace) return;
  auto file = resolveWorkspaceFile(*workspace, name);
  if (!file && file.error().is(errors::notFound)) return writeError(reply, 404, "render not found");
  if (!file) {
    bridge.logf("[video] publish rejected path {} for project {}: {}", text::quote(name), wanted->projectID,
                file.error().text());
    return writeError(reply, 400, "invalid file path");
  }
  auto sent = uploadVideoRender(request.context, *workspace, *file, wanted->uploadURL, text::trim(wanted->contentType));
  if (!sent) {
    bridge.logf("[video] publish of {} for project {} failed: {}", text::quote(name), wanted->projectID,
                sent.error().text());
    return writeError(reply, 502, sent.error().text());
  }
  // Replies with the last part of the path: renders/final/cut.mp4 becomes cut.mp4. A slash is
  // certain to be there, since the check above demanded renders/ at the start.
  auto path = text::withSlashes(name);
  http::writeJSON(reply, 200, json::object("ok", true, "name", path.substr(path.rfind('/') + 1), "sizeBytes", *sent));
}

}  // namespace

// The five routes share one origin check. Publish also names http::writeError next to it.
void addMediaRoutes(Room& room, Bridge& bridge) {
  const http::Askers pages{http::desktopSetupOriginAllowed};
  room.answer("GET", "/video-studio/files", http::with(handleVideoStudioFiles, bridge), pages);
  room.answer("GET", "/video-studio/preview", http::with(handleVideoStudioPreview, bridge), pages);
  room.answer("POST", "/video-studio/import", http::with(handleVideoStudioImport, bridge), pages);
  room.answer("POST", "/video-studio/upload", http::with(handleVideoStudioUpload, bridge), pages);
  room.answer("POST", "/video-studio/publish", http::with(handleVideoStudioPublish, bridge),
              {http::desktopSetupOriginAllowed, http::writeError});
}

}  // namespace pelora::studio
