/*
 * Tells where a video project lies on disk, makes its folder when there is none, and turns paths
 * written by agents into ones that stay within it. A lookup reads the project.json of the folders
 * below the root anew each time, so nothing here has to be kept in step with the disk.
 * ensureVideoWorkspace looks first, then picks a name, makes the folders and writes project.json
 * last. Paths to read are followed through their links and then compared with the workspace; paths
 * to write are opened folder by folder and held by a descriptor.
 */
#include "studio/workspace/workspaces.h"

#include <fcntl.h>
#include <re2/re2.h>
#include <sys/stat.h>

#include <tuple>

#include "base/paths.h"
#include "base/product_settings.h"
#include "base/text.h"
#include "http/replies.h"
#include "studio/toolchain/tool_locator.h"

namespace pelora::studio {

// Also written into each new project.json. ensureVideoWorkspace makes those that are missing again
// in a workspace that it finds.
const std::vector<std::string> videoWorkspaceSubdirs = {"media", "intermediates", "renders", "research", "assets"};

namespace {

constexpr int schemaVersion = 1;
constexpr auto manifestName = "project.json";

// 0 on either side fits: 0 and 7 match, 7 and 7 match, 7 and 8 don't.
bool videoManifestTenantMatches(const VideoProjectManifest& manifest, std::uint64_t tenantID) {
  return manifest.tenantID == 0 || tenantID == 0 || manifest.tenantID == tenantID;
}

bool isOf(const VideoProjectManifest& manifest, std::uint64_t projectID, std::uint64_t tenantID) {
  return manifest.projectID == projectID && videoManifestTenantMatches(manifest, tenantID);
}

// People keep copies beside a project's folder, with the same project.json. The original is the one that still has the
// name it was given, else the one that was made first.
auto rankOf(const VideoWorkspace& workspace) {
  const auto& [folder, manifest] = workspace;
  struct statx status {};
  ::statx(AT_FDCWD, folder.c_str(), 0, STATX_BTIME, &status);  // zero where the disk doesn't know
  // The lowest tuple wins. false sorts before true, so a folder with its given name comes before a
  // renamed one of any age, and the time of making decides only between equals.
  return std::tuple(folder.filename() != videoProjectSlug(manifest.name, manifest.projectID),
                    std::int64_t(status.stx_btime.tv_sec), std::uint32_t(status.stx_btime.tv_nsec));
}

// A folder for a new project. One without a project.json is taken over with all that it holds.
Result<fs::path> freeVideoWorkspaceDir(const std::string& name, std::uint64_t projectID, std::uint64_t tenantID) {
  for (int number = 1; number <= 100; ++number) {
    auto folder = videoWorkspaceRoot() / (number == 1 ? name : fmt::format("{}-{}", name, number));
    auto manifest = readVideoProjectManifest(folder);
    // Free when it has no project.json, or that of this very project. One that can't be read
    // counts as taken, so that another project's manifest isn't overwritten: the next name, such
    // as "launch-42-2", is tried instead.
    if (manifest ? isOf(*manifest, projectID, tenantID) : manifest.error().is(errors::notFound)) return folder;
  }
  return fail("no free workspace folder name for {}", text::quote(name));
}

// For a new project this makes the folder itself too, as the parent of these.
Result<> makeSubdirs(const fs::path& folder) {
  for (const auto& name : videoWorkspaceSubdirs) {
    TRY_IN("create workspace folder", files::makeFolders(folder / name, 0755));
  }
  return {};
}

Failure escapes(std::string_view relative = {}) {
  return fail(errors::denied, "path escapes workspace{}{}", relative.empty() ? "" : ": ", relative);
}

// Makes the folders that are missing. Step by step, as an agent may put a link into the way at any moment.
Result<Descriptor> openBeneath(const fs::path& workspace, std::string_view folder, std::string_view relative) {
  // Comes before anything is opened, so that a refused path leaves no folder behind.
  if (!staysInside(relative)) return escapes(relative);
  constexpr int flags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
  // Opened without O_NOFOLLOW, unlike the steps below: the workspace itself may be a link to
  // another disk.
  Descriptor at(::open(workspace.c_str(), flags));
  if (!at) return fail(Error::ofSystem(errno).in(workspace.string()));
  for (const auto& step : fs::path(folder).lexically_normal()) {
    // "renders/" ends in an empty step, and "." is the workspace itself.
    if (step.empty() || step == ".") continue;
    ::mkdirat(at.number(), step.c_str(), 0755);
    // The result of mkdirat isn't looked at: mostly the folder is there already, and when it could
    // not be made, this open fails and tells why.
    Descriptor next(::openat(at.number(), step.c_str(), flags | O_NOFOLLOW));
    // What a link in the way gives. A plain file gives ENOTDIR as well, and is refused in the same
    // words.
    if (!next && (errno == ELOOP || errno == ENOTDIR)) return escapes(relative);
    if (!next) return fail(Error::ofSystem(errno).in(std::string(relative)));
    // The next step is looked up from this open folder, not by a path from the top, so that
    // swapping a folder already passed changes nothing.
    at = std::move(next);
  }
  return at;
}

// Behind all links. The folder exists.
Result<fs::path> realPath(const fs::path& path) {
  std::error_code error;
  auto real = fs::canonical(path, error);
  if (error) return fail(Error::ofSystem(error.value()).in(path.string()));
  return real;
}

}  // namespace

Result<VideoProjectManifest> readVideoProjectManifest(const fs::path& folder) {
  auto manifest = TRY(json::decode<VideoProjectManifest>(TRY(files::read(folder / manifestName, 1 << 20))));
  // A lower number is still read. A newer one is an error other than errors::notFound, so
  // freeVideoWorkspaceDir leaves such a folder alone.
  if (manifest.schemaVersion > schemaVersion) {
    return fail("manifest schema {} is newer than this bridge supports ({})", manifest.schemaVersion, schemaVersion);
  }
  if (manifest.projectID == 0) return fail("manifest has no project id");
  return manifest;
}

Result<> restoreVideoProjectManifest(const fs::path& folder, const VideoProjectManifest& manifest) {
  auto present = readVideoProjectManifest(folder);
  if (present && present->projectID == manifest.projectID) return {};
  auto file = folder / manifestName;
  // Takes the first free name, from "project (2).json" on. Once the file has been moved,
  // isThere(file) is false and the loop ends.
  for (int number = 2; isThere(file); ++number) {
    auto other = folder / fmt::format("project ({}).json", number);
    if (isThere(other)) continue;
    TRY_IN("move the agent's away", files::move(file, other));
  }
  return files::replace(file, json::encode(manifest, "\t"), 0644, files::Links::replace);
}

fs::path videoWorkspaceRoot() { return product::homeFolder() / "Movies" / "Pelora Video Projects"; }

Result<> makeVideoWorkspaceRoot() {
  const auto root = videoWorkspaceRoot();
  // "Movies" comes first, with a mode of its own: made along with the root, it would be closed to
  // others as well.
  TRY(files::makeFolders(root.parent_path(), 0755));
  return files::makeFolders(root);
}

// rankOf calls this again to tell an original from its copies, so with other rules here the
// folders made earlier would look renamed.
std::string videoProjectSlug(std::string_view name, std::uint64_t projectID) {
  // Two letters outside ASCII have a small one within.
  auto slug = text::lower(text::replaceAll(text::replaceAll(std::string(name), "\u0130", "i"), "\u212A", "k"));
  // The order matters: "My Launch: Video!" loses ":" and "!", then its spaces become single
  // dashes, and dashes left at the ends go last. With project 42 that makes "my-launch-video-42".
  for (auto [from, to] : {std::pair("[^a-z0-9 _-]", ""), {"[ _-]+", "-"}, {"^-|-$", ""}}) {
    RE2::GlobalReplace(&slug, from, to);
  }
  // Only the name is cut, so that a long one keeps its number. A name of which nothing is left
  // gives "video-42".
  return fmt::format("{}-{}", slug.empty() ? "video" : slug.substr(0, 60), projectID);
}

Result<std::optional<VideoWorkspace>> findVideoWorkspace(Bridge& bridge, std::uint64_t projectID) {
  std::optional<VideoWorkspace> original;
  std::string unreadable;
  for (const auto& folder : TRY(foldersIn(videoWorkspaceRoot()))) {
    auto manifest = readVideoProjectManifest(folder);
    if (manifest && isOf(*manifest, projectID, bridge.config()->tenantID)) {
      VideoWorkspace found{folder, std::move(*manifest)};
      // Goes on after a hit, as a copy may come before the original. Of two with equal rank the
      // first stays.
      if (!original || rankOf(found) < rankOf(*original)) original = std::move(found);
    } else if (!manifest && !manifest.error().is(errors::notFound)) {
      unreadable += fmt::format(" {}: {};", text::quote(folder.string()), manifest.error().text());
    }
  }
  // Matters only when nothing was found: the project may then be in one of these.
  if (!original && !unreadable.empty()) {
    bridge.logf("[video] skipping workspaces with an unreadable project.json:{}", unreadable);
  }
  return original;
}

Result<fs::path> requireVideoWorkspace(Bridge& bridge, std::uint64_t projectID) {
  auto found = TRY_IN("workspace lookup failed", findVideoWorkspace(bridge, projectID));
  if (!found) return fail("no workspace found for video project {}", projectID);
  return found->folder;
}

std::optional<fs::path> findVideoWorkspaceFor(http::ResponseWriter& reply, Bridge& bridge, std::uint64_t projectID,
                                              std::string_view what) {
  auto found = findVideoWorkspace(bridge, projectID);
  // Two layers: no Result means that the lookup failed, an empty optional in it that there is no
  // such project. Both have been answered when this returns nothing, so the caller must not write
  // a reply of its own.
  if (!found) {
    bridge.logf("[video] {} workspace lookup for project {} failed: {}", what, projectID, found.error().text());
    http::writeError(reply, 500, "workspace lookup failed");
  } else if (!*found) {
    http::writeError(reply, 404, "workspace not found");
  } else {
    return (*found)->folder;
  }
  return {};
}

Result<EnsuredVideoWorkspace> ensureVideoWorkspace(Bridge& bridge, std::uint64_t projectID, std::string_view name) {
  // A failed lookup returns here, and isn't taken for a missing project, which would get it a
  // second folder.
  if (auto found = TRY_IN("workspace lookup failed", findVideoWorkspace(bridge, projectID))) {
    TRY(makeSubdirs(found->folder));
    return EnsuredVideoWorkspace{found->folder};
  }
  auto tenantID = bridge.config()->tenantID;
  auto folder = TRY(freeVideoWorkspaceDir(videoProjectSlug(name, projectID), projectID, tenantID));
  TRY_IN("create workspace folder", makeVideoWorkspaceRoot());
  TRY(makeSubdirs(folder));
  const VideoProjectManifest manifest{.schemaVersion = schemaVersion,
                                      .projectID = projectID,
                                      .tenantID = tenantID,
                                      .name = text::trimmed(name),
                                      .installID = bridge.device().installID(),
                                      .createdAt = Time::now(),
                                      .subdirs = videoWorkspaceSubdirs};
  // Last, as this is what makes the folder a workspace. When a step before it fails, the folder
  // has no project.json, and the next call takes it over under the same name.
  TRY_IN("write project manifest",
         files::replace(folder / manifestName, json::encode(manifest, "\t"), 0644, files::Links::replace));
  return EnsuredVideoWorkspace{folder, true};
}

std::string pathInWorkspace(const fs::path& workspace, std::string_view written) {
  const fs::path path = text::trim(written);
  // Given back without a look at where it leads; resolveWorkspaceFile checks that.
  if (path.is_relative()) return path;
  std::error_code unknown;  // links may lead to the workspace, and agents know where they do
  // Upwards from the file's folder, short of the root. With /mnt/link leading to the workspace,
  // "/mnt/link/media/a.mov" gives "media/a.mov". The file needn't exist: a folder that can't be
  // compared just counts as another one.
  for (auto folder = path.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
    if (fs::equivalent(folder, workspace, unknown)) return path.lexically_relative(folder);
  }
  return path;
}

Result<fs::path> resolveWorkspaceFile(const fs::path& workspace, std::string_view relative) {
  if (!staysInside(relative)) return escapes();
  // Both sides have to be real paths, else each file of a workspace that is itself reached by a
  // link would seem to lie outside.
  auto root = TRY(realPath(workspace));
  auto file = TRY(realPath(root / relative));
  if (!isWithin(file, root)) return escapes();
  return file;
}

// The path goes through the open descriptor, as in "/proc/self/fd/7/SKILL.md", and so means that
// folder even after it was renamed. folder_ must stay declared before path_, which takes its
// number.
WorkspacePath::WorkspacePath(Descriptor folder, const fs::path& name)
    : folder_(std::move(folder)), path_(fmt::format("/proc/self/fd/{}", folder_.number())) {
  // Appending an empty name would leave a slash at the end.
  if (!name.empty()) path_ /= name;
}

Result<WorkspacePath> workspaceFolder(const fs::path& workspace, std::string_view relative) {
  return WorkspacePath(TRY(openBeneath(workspace, relative, relative)));
}

Result<WorkspacePath> workspaceOutputPath(const fs::path& workspace, std::string_view relative) {
  auto path = fs::path(relative).lexically_normal();
  // The check gets the path as it was written: in the normal form "a/../b" has lost its steps.
  return WorkspacePath(TRY(openBeneath(workspace, path.parent_path().string(), relative)), path.filename());
}

std::uint32_t videoProjectOf(const http::Request& request, http::ResponseWriter& reply) {
  auto id = text::toNumber<std::uint32_t>(text::trim(request.parameter("projectId"))).value_or(0);
  if (id == 0) http::writeError(reply, 400, "projectId is required");
  return id;
}

}  // namespace pelora::studio
