#include "agents/access/tool_call.h"

#include <re2/re2.h>

#include "base/files.h"
#include "base/shell_command.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

namespace {

using re2::RE2;

constexpr std::string_view secretPathMarkers[] = {
    ".env",    ".ssh",       ".aws",  ".gcp", "credentials",      ".netrc",
    "id_rsa",  "id_ed25519", ".pem",  ".key", ".git-credentials", ".npmrc",
    ".pypirc", ".kube",      "secret"};

bool looksSecret(std::string_view text) {
  auto lowered = text::lower(text);
  return std::any_of(std::begin(secretPathMarkers), std::end(secretPathMarkers),
                     [&](std::string_view marker) { return lowered.find(marker) != lowered.npos; });
}

std::string withSlashes(std::string_view path) { return text::replaceAll(std::string(path), "\\", "/"); }

bool startsWithDrive(std::string_view path) {
  static const RE2 drive(R"(^[A-Za-z]:[/\\])");
  return RE2::PartialMatch(path, drive);
}

std::string cleaned(std::string_view path) {
  auto clean = fs::path(withSlashes(path)).lexically_normal().string();
  if (clean.size() > 1 && clean.ends_with('/')) clean.pop_back();
  return clean;
}

bool touchesOutside(std::string_view command) {
  static const RE2 elsewhere(R"(~|\$HOME|(?:^|\s)/(?:usr|etc|bin|sbin|var|root|opt|lib|boot|dev|sys|proc|home)\b)");
  return RE2::PartialMatch(command, elsewhere);
}

std::string textOf(const ToolInput& input, std::string_view name) {
  auto found = input.find(std::string(name));
  return found == input.end() ? std::string() : json::decode<std::string>(found->second.text).value_or("");
}

std::vector<std::string> pathsIn(const ToolInput& input) {
  std::vector<std::string> paths;
  for (auto name : {"file_path", "path", "notebook_path", "filePath", "filepath"}) {
    if (auto path = textOf(input, name); !path.empty()) paths.push_back(std::move(path));
  }
  auto list = input.find("paths");
  if (list == input.end()) return paths;
  for (const auto& item : json::decode<std::vector<json::Raw>>(list->second.text).value_or(std::vector<json::Raw>())) {
    auto path = json::decode<std::string>(item.text).value_or("");
    if (!text::isBlank(path)) paths.push_back(std::move(path));
  }
  return paths;
}

void readCommand(const std::string& given, PermissionSignals& signals) {
  static const RE2 reaches(R"(\b(?:curl|wget|nc|ncat|telnet|ssh|scp|sftp|rsync|ftp)\b)");
  signals.command = withoutShell(given).value_or(given);
  signals.isIncomplete = text::isBlank(given) || runtime::isCutCommand(given);
  signals.network = RE2::PartialMatch(signals.command, reaches);
  if (looksSecret(signals.command)) signals.pathScopes.push_back("secrets");
  signals.pathScopes.push_back(touchesOutside(signals.command) ? "outside-worktree" : "inside-worktree");
}

// The program that a command starts, behind variables that are set for it.
std::string headOf(std::string_view command) {
  static const RE2 head(R"(^(?:\s*[^\s=/\\]+=\S*)*\s*(\S*))");
  std::string program;
  RE2::PartialMatch(command, head, &program);
  return program;
}

}  // namespace

bool PermissionSignals::isShell() const { return text::sameIgnoringCase(tool, "Bash"); }

PathScope PermissionSignals::primaryScope() const {
  for (auto scope : {"secrets", "outside-worktree"}) {
    if (text::isOneOf(scope, pathScopes)) return scope;
  }
  return "inside-worktree";
}

PermissionSignals deriveSignals(const std::string& tool, const ToolInput& input, std::string_view worktreeDir) {
  constexpr std::string_view webTools[] = {"webfetch", "web_fetch", "websearch", "web_search"};
  PermissionSignals signals{.tool = tool, .isIncomplete = text::isBlank(tool)};
  if (signals.isShell()) {
    readCommand(textOf(input, "command"), signals);
  } else if (text::isOneOf(text::lower(tool), webTools)) {
    signals.network = true;
  } else {
    for (const auto& path : pathsIn(input)) signals.pathScopes.push_back(classifyPath(path, worktreeDir));
    signals.writeSize = std::int64_t(textOf(input, "content").size());
  }
  return signals;
}

PathScope classifyPath(std::string_view path, std::string_view worktreeDir) {
  if (looksSecret(path)) return "secrets";
  bool inHome = path == "~" || path.starts_with("~/");  // agents put the home folder in its place
  if (worktreeDir.empty() || inHome) return "outside-worktree";
  auto isWindows = [](std::string_view text) { return text.find('\\') != text.npos || startsWithDrive(text); };
  bool isAbsolute = path.starts_with('/') || path.starts_with('\\') || startsWithDrive(path);
  auto worktree = cleaned(worktreeDir);
  auto place = cleaned(isAbsolute ? std::string(path) : fmt::format("{}/{}", worktree, path));
  if (isWindows(path) || isWindows(worktreeDir)) {
    worktree = text::lower(worktree);
    place = text::lower(place);
  }
  return place == worktree || place.starts_with(worktree + "/") ? "inside-worktree" : "outside-worktree";
}

std::string sessionSignature(const PermissionSignals& signals) {
  if (signals.isIncomplete) return {};
  if (!signals.isShell()) return fmt::format("{}:{}", signals.tool, signals.primaryScope());
  static const RE2 deletes(R"re((?:^|[^\w-])rm\s|\bgit\s.*\bclean\b|-delete\b)re");
  if (RE2::PartialMatch(signals.command, deletes)) return {};
  constexpr std::string_view runners[] = {"sudo", "doas",  "env",  "xargs",   "eval",   "exec",
                                          "time", "nohup", "nice", "timeout", "command"};
  auto head = headOf(signals.command);
  bool runsOthers =
      isShell(head) || text::isOneOf(head, runners) || signals.command.find_first_of(";&|<>`$(\n") != std::string::npos;
  return fmt::format("Bash:{}:{}", runsOthers ? signals.command : head, signals.primaryScope());
}

}  // namespace pelora::agents
