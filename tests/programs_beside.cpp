#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

// By this function programs are looked for. No test finds those that happen to be installed on this machine, and that
// others lack: it makes its own, in folders of its own.
int access(const char* file, int mode) noexcept {
  constexpr std::string_view hidden[] = {
      "claude",   "codex",     "cursor-agent", "docker", "gh",          "glab",           "llama-server",
      "opencode", "osascript", "podman",       "uv",     "whisper-cli", "whisper-server", "x-terminal-emulator",
      "yt-dlp"};
  std::string_view path = file;
  auto name = path.substr(path.rfind('/') + 1);
  bool isHidden = std::find(std::begin(hidden), std::end(hidden), name) != std::end(hidden) &&
                  path.find("/Pelora's tests (") == path.npos;
  if (isHidden) errno = ENOENT;
  return isHidden ? -1 : ::faccessat(AT_FDCWD, file, mode, 0);
}
