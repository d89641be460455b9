#include "agents/sandbox/preflight.h"

#include <algorithm>

#include "agents/sandbox/sandbox_session.h"
#include "base/secrets.h"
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

SandboxCheck imageCheck(const Context& context, const EngineInfo& found, const ContainerEngine& engine) {
  SandboxCheck check{"image", "Sandbox image", "fail"};
  if (!found.available) {
    check.detail = "cannot check without a running container engine";
    check.fixIt = "Start the container engine first.";
  } else if (!engine.hasImage(context)) {
    check.detail = engine.image + " is not downloaded yet";
    check.fixIt = "Download the sandbox image from the Enable Local Sandbox panel (a one-time pull).";
  } else {
    check.status = "pass";
    check.detail = engine.image;
  }
  return check;
}

}  // namespace

SandboxPreflight preflight(const Context& context, const EngineInfo& found, const ContainerEngine& engine,
                           const fs::path& folder, SandboxCheck credential) {
  SandboxPreflight result{.checks = {engineCheck(found), diskCheck(freeBytesAt(folder)),
                                     imageCheck(context, found, engine), std::move(credential)}};
  result.ok = std::none_of(result.checks.begin(), result.checks.end(),
                           [](const SandboxCheck& check) { return check.status == "fail"; });
  return result;
}

std::optional<SandboxCheck> wallCheck(const Context& context, const ContainerEngine& engine, const std::string& owner) {
  auto limit = context.within(20s);
  auto container = Container::start(
      limit, engine, {.name = "pelora-sbx-check-" + randomHex(4), .owner = owner, .folder = "/", .mounts = {}});
  if (!container) return {};  // why is told when an agent needs one
  if (!reachesLoopback(limit, **container)) {
    return SandboxCheck{
        .id = "isolation",
        .label = "Container isolation",
        .detail = "locks agents in; a build's install, build and test commands run outside, with what its agent wrote"};
  }
  return SandboxCheck{
      "isolation", "Container isolation", "warn",
      "with this engine a container is no wall: its programs reach what listens at this computer's address 127.0.0.1, "
      "Pelora included, and can run commands there",
      "Let only those agents and repositories work in the sandbox that you would also trust outside it."};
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
