/*
 * Checks the workspace folder, the free disk space and the video tools, and answers a request with
 * the results as JSON. Each check has a status, a summary for the user and evidence for it. Only a
 * "fail" turns the overall `ok` to false; a "warn" leaves it true.
 */
#include "studio/toolchain/doctor.h"

#include <algorithm>

#include "base/json_object.h"
#include "http/replies.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

// Finds out whether the folder is writable by making a folder in it, which also meets obstacles
// that permission bits don't show, such as a full or read-only disk.
VideoDoctorCheck rootCheck(const fs::path& root) {
  auto failed = [&](std::string_view summary, const Error& error) {
    return VideoDoctorCheck{"workspace.root", "fail", std::string(summary), {{"path", root}, {"error", error.text()}}};
  };
  auto made = makeVideoWorkspaceRoot();
  if (!made) return failed("The video workspace folder could not be created.", made.error());
  auto written = TemporaryFolder::make(".pelora-probe-", root);
  if (!written) return failed("The video workspace folder is not writable.", written.error());
  return {"workspace.root", "pass", "Video workspace folder is ready.", {{"path", root}}};
}

// Starts as the bad result with an unfinished summary, which each early return completes, as in
// "Optional tool uv is not installed." Only a tool that runs gets a new status and summary.
VideoDoctorCheck videoToolCheck(const Context& context, const VideoToolsManifestTool& tool,
                                const Result<VideoToolResolution>& found) {
  auto kind = tool.required ? "Required" : "Optional", failure = tool.required ? "fail" : "warn";
  VideoDoctorCheck check{fmt::format("tool.{}", tool.key), failure, fmt::format("{} tool {} ", kind, tool.key)};
  if (!found) {
    check.summary += tool.required ? "is not installed. Run the video toolchain setup." : "is not installed.";
    return check;
  }
  check.evidence = {{"path", found->path}, {"source", std::string(found->source)}};
  // A file that is there may still be broken or built for another machine, so it has to run. The
  // limit keeps one that hangs from holding up the page.
  auto version = videoToolVersionLine(context, found->path, 3s);
  if (!version) {
    check.summary += "was found but could not be run.";
    if (tool.required) check.summary += " Reinstall the video toolchain.";
    check.evidence["error"] = version.error().text();
    return check;
  }
  if (!version->empty()) check.evidence["version"] = *version;
  check.status = "pass";
  check.summary = fmt::format("{} is installed.", tool.key);
  return check;
}

}  // namespace

// Each bound belongs to the better side: 20 GiB passes, 5 GiB warns. With 12 GiB the first return
// is passed over, the status becomes "warn" and the second return ends it.
VideoDoctorCheck videoDiskCheck(std::uint64_t freeBytes) {
  constexpr std::uint64_t gibibyte = 1 << 30;
  VideoDoctorCheck check{"disk.free", "pass", "Enough free disk space for video work."};
  check.evidence["freeBytes"] = std::to_string(freeBytes);
  if (freeBytes >= 20 * gibibyte) return check;
  check.status = "warn";
  check.summary = "Disk space is low for long-form video projects.";
  if (freeBytes >= 5 * gibibyte) return check;
  check.status = "fail";
  check.summary = "Not enough free disk space for video work. Free up space before importing media.";
  return check;
}

// The reply is a 200 even when checks fail, as the failures are its content.
void handleVideoStudioDoctor(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  const auto config = bridge.config();
  const auto root = videoWorkspaceRoot();
  const auto freeBytes = files::freeDiskBytesAt(root);
  std::vector<VideoDoctorCheck> checks = {rootCheck(root), videoDiskCheck(freeBytes)};
  for (const auto& tool : videoTools()) {
    auto found = resolveVideoTool(*config, tool.key);
    // One that can't be installed here matters only when somebody has it.
    if (!found && !videoToolIsOffered(tool, videoToolsPlatformKey())) continue;
    checks.push_back(videoToolCheck(request.context, tool, found));
  }
  bool ok = std::none_of(checks.begin(), checks.end(), [](auto& each) { return each.status == "fail"; });
  http::writeJSON(reply, 200, json::object("ok", ok, "root", root.string(), "freeBytes", freeBytes, "checks", checks));
}

}  // namespace pelora::studio
