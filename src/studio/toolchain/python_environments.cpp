/*
 * Builds Python environments with uv, each in its own folder below the tools folder, and tells
 * which ones are installed. The receipt marks an environment as whole: a build writes it last, and
 * a removal takes it away first. An install moves a whole environment aside and builds in its
 * place, then drops the old one or brings it back. What is installed is read from the disk at each
 * call.
 */
#include "studio/toolchain/python_environments.h"

#include <tuple>

#include "base/json_object.h"
#include "base/paths.h"
#include "base/text.h"
#include "studio/toolchain/tool_locator.h"

namespace pelora::studio {

namespace {

// First what tells that it is whole: this may be cut short.
Result<> removeEnvironment(const fs::path& folder) {
  std::error_code error;
  TRY(removeVideoToolReceipt(folder));
  // A folder that isn't there is no error for remove_all, so this also serves for clearing a place
  // that may be empty.
  fs::remove_all(folder, error);
  if (error) return fail(Error::ofSystem(error.value()).in(folder.string()));
  return {};
}

// Passes on what the command says. Its last lines explain a failure.
Result<> runVideoEnvCommand(const Context& context, const fs::path& program, std::vector<std::string> arguments,
                            const std::function<void(std::string_view line)>& onLine) {
  constexpr std::size_t kept = 12, longestLine = 256 << 10;
  std::vector<std::string> lastLines;
  auto keepLine = [&](std::string_view said) {
    auto line = text::trim(said);
    if (line.empty()) return;
    // With 12 lines kept, the 13th pushes out the first. Blank lines are neither kept nor passed
    // on.
    if (lastLines.size() == kept) lastLines.erase(lastLines.begin());
    lastLines.emplace_back(line);
    onLine(line);
  };
  const Command command{.program = program, .arguments = std::move(arguments), .oneOutput = true};
  auto done = run(context, command, {}, {byLine(keepLine, longestLine), {}}).succeeded();
  // A command that failed without a word returns its bare error; otherwise the kept lines are
  // added to it.
  if (done || lastLines.empty()) return done;
  return fail("{}: {}", done.error().text(), text::join(lastLines, " | "));
}

Result<> buildEnvironment(const Context& context, const fs::path& uv, const fs::path& folder,
                          const VideoToolsEnvironment& environment, const VideoEnvPlatform& platform,
                          const ReportVideoToolProgress& report) {
  const auto& [version, packages] = std::tie(environment.pythonVersion, environment.packages);
  // Made once, so both uv calls together have to fit into the 45 minutes.
  auto patience = context.within(45min);
  auto runUv = [&](std::string_view phase, std::vector<std::string> arguments) {
    auto onLine = [&](std::string_view line) {
      report({.file = environment.key, .phase = phase, .message = std::string(line)});
    };
    return runVideoEnvCommand(patience, uv, std::move(arguments), onLine);
  };
  TRY_IN(fmt::format("create python {} environment", version),
         runUv("extracting", {"venv", "--python", version, folder.string()}));
  const auto python = folder / "bin" / "python";
  // Naming the new interpreter makes uv install into this environment and not into another that it
  // might find.
  std::vector<std::string> install{"pip", "install", "--python", python.string()};
  if (!text::isBlank(platform.indexURL)) install.insert(install.end(), {"--extra-index-url", platform.indexURL});
  install.insert(install.end(), packages.begin(), packages.end());
  TRY_IN("install " + text::join(packages, " "), runUv("downloading", install));
  // Has to come before the receipt, or a folder without an interpreter would be marked as whole.
  if (!videoToolFileIsRegular(python)) return fail("the environment reported success but has no interpreter");
  TRY_IN("write version receipt", writeVideoToolReceipt(folder, environment.version));
  return {};
}

}  // namespace

// With an empty key this is the folder that holds all environments, which videoEnvInstalledItems()
// goes through.
fs::path videoEnvDir(const Config& config, std::string_view key) {
  auto tools = videoToolsDir(config);
  return tools.empty() ? tools : tools / "environments" / key;
}

// Without a tools folder this is the relative path "bin/python", so check videoEnvDir() for empty
// first, as videoEnvInstalledVersion() does.
fs::path videoEnvPythonPath(const Config& config, std::string_view key) {
  return videoEnvDir(config, key) / "bin" / "python";
}

// Asks for both the interpreter and the receipt: a build that was cut short may have the first but
// not the second.
std::string videoEnvInstalledVersion(const Config& config, std::string_view key) {
  auto folder = videoEnvDir(config, key);
  if (folder.empty() || !videoToolFileIsRegular(videoEnvPythonPath(config, key))) return "";
  return readVideoToolReceipt(folder);
}

json::Raw videoEnvListItem(const Config& config, const VideoToolsEnvironment& environment) {
  const auto installedVersion = videoEnvInstalledVersion(config, environment.key);
  auto missing = environment.needs;
  // A needed tool counts as present wherever resolveVideoTool() finds it, even if it is only on
  // the PATH.
  std::erase_if(missing, [&](const auto& tool) { return resolveVideoTool(config, tool).has_value(); });
  return {json::encode(json::object(
      "key", environment.key, "name", environment.name, "version", environment.version, "description",
      environment.description, json::OmitEmpty, "required", environment.required, "license", environment.license,
      json::OmitEmpty, "licenseURL", environment.licenseURL, json::OmitEmpty, "approxBytes", environment.approxBytes,
      json::OmitEmpty, "available", environment.platforms.contains(videoToolsPlatformKey()), "installed",
      !installedVersion.empty(), "installedVersion", installedVersion, json::OmitEmpty, "missingRequires", missing,
      json::OmitEmpty))};
}

// Makes up entries from the folders themselves, with the installed version as the offered one.
// They name no platforms, so each is shown as installed but not available. The ".previous" folder
// drops out, since its environments lie one level deeper and it has no interpreter of its own.
std::vector<json::Raw> videoEnvInstalledItems(const Config& config) {
  std::vector<json::Raw> items;
  for (const auto& folder : foldersIn(videoEnvDir(config, "")).value_or(std::vector<fs::path>())) {
    VideoToolsEnvironment found{.key = folder.filename()};
    found.version = videoEnvInstalledVersion(config, found.key);
    found.name = found.key == "whisperx-align" ? "WhisperX aligner" : found.key;
    if (!found.version.empty()) items.push_back(videoEnvListItem(config, found));
  }
  return items;
}

Result<> installVideoEnvironment(const Context& context, const Config& config, const VideoToolsEnvironment& environment,
                                 const VideoEnvPlatform& platform, const ReportVideoToolProgress& report) {
  auto uv = resolveVideoTool(config, "uv");
  if (!uv) return fail("uv is not installed yet - install it first, it is what builds this environment");
  if (environment.packages.empty()) return fail("this environment declares no packages to install");
  // One that works is kept until the new one is whole, which has to be built in its place: programs in it know that.
  const auto folder = videoEnvDir(config, environment.key);
  const auto kept = folder.parent_path() / ".previous" / environment.key;
  TRY_IN("create environments directory", files::makeFolders(kept.parent_path(), 0755));
  bool works = !readVideoToolReceipt(folder).empty();  // else a killed build may have left one that does
  // If the folder has a receipt, an old copy in `kept` must make way for it. If it has none, it is
  // the rest of an unfinished build and is cleared itself, while `kept` stays, as it may hold the
  // last environment that works.
  TRY_IN("clear previous environment", removeEnvironment(works ? kept : folder));
  if (works) TRY_IN("keep previous environment", files::move(folder, kept));
  auto built = buildEnvironment(context, uv->path, folder, environment, platform, report);
  if (built) {
    // The new environment is already whole, so a failure here is only logged; the next install
    // clears what is left.
    orLog("[video] clear previous environment", removeEnvironment(kept));
  } else if (isThere(kept)) {
    // Also reached when `kept` comes from an earlier install that was killed. With nothing kept,
    // the unfinished folder stays, but without a receipt it doesn't count as installed.
    TRY_IN("clear unfinished environment", removeEnvironment(folder));
    TRY_IN("bring back previous environment", files::move(kept, folder));
  }
  if (built) report({.file = environment.key, .phase = "done"});
  return built;
}

}  // namespace pelora::studio
