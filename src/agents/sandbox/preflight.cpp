/*
 * Examines whether this machine can run sandboxes, and words each finding for the user, with
 * advice where a check made here fails. preflight collects the checks that need no container,
 * based on an engine that the caller has detected before. wallCheck stands apart because it starts
 * a real container, to see whether programs in it reach this machine's loopback address.
 */
#include "agents/sandbox/preflight.h"

#include "agents/sandbox/container.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/origins.h"
#include "http/server.h"

namespace pelora::agents {

namespace {

SandboxCheck engineCheck(const EngineInfo& engine) {
  constexpr auto label = "Container engine running";
  if (engine.available) return {"daemon", label, "pass", fmt::format("{} {}", engine.engine, engine.version)};
  return {"daemon", label, "fail", engine.error,
          "Install and start Docker Desktop (or Docker Engine), then re-run the checks."};
}

// With an error code fs::space doesn't throw. `available` is what an ordinary user may still fill,
// which can be less than what is free.
Result<std::uint64_t> freeBytesAt(const fs::path& folder) {
  std::error_code failed;
  auto space = fs::space(folder, failed);
  if (failed) return fail("{}", text::lower(failed.message()));
  return space.available;
}

SandboxCheck imageCheck(const Context& context, const EngineInfo& found, const ContainerEngine& engine) {
  constexpr auto label = "Sandbox image";
  // Comes first, as hasImage is also false without an engine, and the user would be told to
  // download an image that may be there.
  if (!found.available) {
    return {"image", label, "fail", "cannot check without a running container engine",
            "Start the container engine first."};
  }
  if (engine.hasImage(context)) return {"image", label, "pass", engine.image};
  return {"image", label, "fail", engine.image + " is not downloaded yet",
          "Download the sandbox image from the Enable Local Sandbox panel (a one-time pull)."};
}

// Whether programs in the container reach this machine's loopback address. There they could have the bridge run
// commands outside, so such a container doesn't isolate them.
bool reachesLoopback(const Context& context, const Container& container) {
  // Without a known address the answer is the cautious one.
  auto address = container.hostAddress(context);
  if (address.empty() || http::isLoopbackHost(address)) return true;
  // Listening works only at an address that this machine itself has. There, connections from the
  // container arrive at that address and not at loopback. If it fails, something of the engine's
  // may stand between and pass them on to loopback, so this counts as reaching it. The server is
  // temporary and gone after this line.
  return !http::Server([](auto&, auto&) {}).listen(address);
}

}  // namespace

std::vector<SandboxCheck> preflight(const Context& context, const EngineInfo& found, const ContainerEngine& engine,
                                    const fs::path& folder, SandboxCheck credential) {
  return {engineCheck(found), diskCheck(freeBytesAt(folder)), imageCheck(context, found, engine),
          std::move(credential)};
}

std::optional<SandboxCheck> wallCheck(const Context& context, const ContainerEngine& engine, const std::string& owner) {
  // One limit for both starting the container and questioning it.
  auto limit = context.within(20s);
  // The name is random because starting a container removes whatever bears its name: two checks at
  // once would end each other's. By `owner` a later process of the bridge finds a container that
  // was left. It works in "/", which every image has, and needs no mounts.
  auto container =
      Container::start(limit, engine, {.name = "pelora-sbx-check-" + randomHex(4), .owner = owner, .folder = "/"});
  if (!container) return {};  // why is told when an agent needs one
  if (!reachesLoopback(limit, **container)) {
    return SandboxCheck{
        "isolation", "Container isolation", "pass",
        "locks agents in; a build's install, build and test commands run outside, with what its agent wrote"};
  }
  return SandboxCheck{
      "isolation", "Container isolation", "warn",
      "with this engine a container is no wall: its programs reach what listens at this computer's address 127.0.0.1, "
      "Pelora included, and can run commands there",
      "Let only those agents and repositories work in the sandbox that you would also trust outside it."};
}

SandboxCheck diskCheck(const Result<std::uint64_t>& freeBytes) {
  // A gigabyte is 2^30 bytes here, so 5368709120 are needed. 4831838208 bytes are shown as "4.5 GB
  // free" and fail.
  constexpr std::uint64_t gigabyte = 1 << 30, needed = 5 * gigabyte;
  constexpr auto label = "Disk space";
  // Only a warning, since an unknown amount may well be enough.
  if (!freeBytes) return {"disk", label, "warn", "could not determine free space: " + freeBytes.error().text()};
  auto found = fmt::format("{:.1f} GB free", double(*freeBytes) / double(gigabyte));
  if (*freeBytes >= needed) return {"disk", label, "pass", found};
  return {"disk", label, "fail", found + ", 5 GB needed",
          "Free up at least 5 GB of disk space for the sandbox image and workspaces."};
}

}  // namespace pelora::agents
