#include "agents/sandbox/preflight.h"

#include <algorithm>

#include "base/text.h"

namespace pelora::agents {

namespace {

SandboxCheck engineCheck(const EngineInfo& engine) {
  SandboxCheck check{"daemon", "Container engine running"};
  if (engine.available) {
    check.detail = fmt::format("{} {}", engine.engine, engine.version);
    return check;
  }
  check.status = "fail";
  check.detail = engine.error;
  check.fixIt = "Install and start Docker Desktop (or Docker Engine), then re-run the checks.";
  return check;
}

Result<std::uint64_t> freeBytesAt(const fs::path& folder) {
  std::error_code failed;
  auto space = fs::space(folder, failed);
  if (failed) return fail("{}", text::lower(failed.message()));
  return space.available;
}

SandboxCheck imageCheck(const Context& context, const EngineInfo& engine, const std::string& image) {
  SandboxCheck check{"image", "Sandbox image", "fail"};
  if (!engine.available) {
    check.detail = "cannot check without a running container engine";
    check.fixIt = "Start the container engine first.";
  } else if (!ContainerEngine{engine.engine, image}.hasImage(context)) {
    check.detail = image + " is not downloaded yet";
    check.fixIt = "Download the sandbox image from the Enable Local Sandbox panel (a one-time pull).";
  } else {
    check.status = "pass";
    check.detail = image;
  }
  return check;
}

}  // namespace

SandboxPreflight preflight(const Context& context, const EngineInfo& engine, const std::string& image,
                           const fs::path& folder, SandboxCheck credential) {
  SandboxPreflight result{.checks = {engineCheck(engine), diskCheck(freeBytesAt(folder)),
                                     imageCheck(context, engine, image), std::move(credential)}};
  result.ok = std::none_of(result.checks.begin(), result.checks.end(),
                           [](const SandboxCheck& check) { return check.status == "fail"; });
  return result;
}

SandboxCheck diskCheck(const Result<std::uint64_t>& freeBytes) {
  constexpr std::uint64_t gigabyte = 1 << 30, needed = 5 * gigabyte;
  SandboxCheck check{"disk", "Disk space"};
  if (!freeBytes) {
    check.status = "warn";
    check.detail = "could not determine free space: " + freeBytes.error().text();
    return check;
  }
  check.detail = fmt::format("{:.1f} GB free", double(*freeBytes) / double(gigabyte));
  if (*freeBytes >= needed) return check;
  check.status = "fail";
  check.detail += ", 5 GB needed";
  check.fixIt = "Free up at least 5 GB of disk space for the sandbox image and workspaces.";
  return check;
}

}  // namespace pelora::agents
