#include "studio/workspace/skill_files.h"

#include <algorithm>

#include "base/paths.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/workspace/managed_files.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

using VideoSkills = std::vector<std::shared_ptr<const chat::Skill>>;

constexpr std::string_view marker = "<!-- Synced from Pelora Video Studio - do not edit manually -->";
constexpr std::string_view indexStart = "<!-- PELORA_SKILLS_START -->";
constexpr std::string_view indexEnd = "<!-- PELORA_SKILLS_END -->";

// The folders that were made here, and go with their skills. The marker alone tells too little for that: users copy a
// skill to make their own of it.
constexpr auto ownFolders = ".claude/skills/.pelora-synced.json";

constexpr auto skillsFolder = ".claude/skills";

std::string skillFile(std::string_view key) { return fmt::format("{}/{}/SKILL.md", skillsFolder, key); }

bool has(const std::vector<std::string>& keys, std::string_view key) { return text::isOneOf(key, keys); }

// Whether it can name a folder.
bool validVideoSkillKey(std::string_view key) {
  constexpr std::string_view separators("/\\\0", 3);
  return !text::isOneOf(text::trim(key), {"", ".", ".."}) && key.find_first_of(separators) == key.npos;
}

std::string displayName(const chat::Skill& skill) {
  return text::onOneLine(text::isBlank(skill.name) ? skill.key : skill.name);
}

std::string yamlScalar(std::string_view text) {
  auto line = text::onOneLine(text);
  if (!line.empty() && line.find_first_of(":#?[]{}&*!|>'\"%@`,-") == line.npos) return line;
  return fmt::format("\"{}\"", text::replaceAll(text::replaceAll(line, "\\", "\\\\"), "\"", "\\\""));
}

std::string renderVideoSkillFile(const chat::Skill& skill) {
  std::string_view body = skill.body;
  body = body.substr(0, body.find_last_not_of(" \t\r\n") + 1);
  auto description = text::isBlank(skill.description) ? displayName(skill) : skill.description;
  return fmt::format("---\nname: {}\ndescription: {}\n---\n\n{}\n\n{}\n", yamlScalar(skill.key),
                     yamlScalar(description), body, marker);
}

std::string renderVideoSkillIndexBlock(const VideoSkills& skills, const fs::path& tools) {
  std::string block =
      "## Pelora video skills\n\n"
      "These org skills are synced from Pelora Video Studio and load on demand. Before doing work a skill covers, load "
      "it with the pelora MCP load_skill tool.\n\n";
  if (!tools.empty()) {
    block += fmt::format(
        "Managed video tools (ffmpeg, ffprobe, yt-dlp, whisper-cli, node) are installed under {}, one subfolder per "
        "tool. If a tool is not on PATH, invoke it from there by absolute path or prepend its subfolder to PATH for "
        "your commands.\n\n",
        tools.string());
  }
  for (const auto& skill : skills) {
    auto description = text::onOneLine(skill->description);
    block += fmt::format("- {} (key: {}){}{} Load with the pelora MCP load_skill tool.\n", displayName(*skill),
                         skill->key, description.empty() ? "" : ": ", description);
  }
  return block;
}

// The lines of the list in AGENTS.md for skills other than these.
std::string linesOfOthers(const fs::path& workspace, const VideoSkills& skills) {
  auto file = resolveWorkspaceFile(workspace, "AGENTS.md");
  auto text = file ? files::read(*file, 16 << 20).value_or("") : "";
  auto list = std::string_view(text).substr(std::min(text.rfind(indexStart), text.size()));
  std::string others;
  for (auto line : text::split(list.substr(0, list.find(indexEnd)), "\n")) {
    auto isOf = [&](const auto& skill) { return line.find(fmt::format("(key: {})", skill->key)) != line.npos; };
    if (line.starts_with("- ") && std::none_of(skills.begin(), skills.end(), isOf)) others += fmt::format("{}\n", line);
  }
  return others;
}

// The keys of the skills whose folders were made here.
std::vector<std::string> readOwn(const fs::path& workspace) {
  auto file = resolveWorkspaceFile(workspace, ownFolders);
  auto list = file ? files::read(*file, 1 << 20) : Result<std::string>(fail(file.error()));
  return json::decode<std::vector<std::string>>(list.value_or("[]")).value_or(std::vector<std::string>());
}

Result<> noteOwn(const fs::path& workspace, const std::vector<std::string>& keys) {
  return writeFileIfChanged(TRY(workspaceOutputPath(workspace, ownFolders)), json::encode(keys));
}

Result<> write(const fs::path& workspace, const chat::Skill& skill) {
  auto what = fmt::format("write SKILL.md for {}", text::quote(skill.key));
  auto file = TRY_IN(what, workspaceOutputPath(workspace, skillFile(skill.key)));
  TRY_IN(what, writeManagedVideoFile(file, marker, renderVideoSkillFile(skill)));
  return {};
}

// What the user has put beside the file stays, and the file too when they have taken the marker out.
Result<> prune(const fs::path& workspace, const std::string& key) {
  if (!isThere(workspace / skillFile(key))) return {};
  auto skills = workspaceFolder(workspace, skillsFolder);
  auto file = workspaceOutputPath(workspace, skillFile(key));
  if (!skills || !file) return {};  // led elsewhere since
  TRY(removeManagedVideoFile(*file, marker));
  std::error_code isNotEmpty;
  fs::remove(skills->path() / key, isNotEmpty);
  return {};
}

Result<> writeSkillFiles(const Context& context, const fs::path& workspace, const VideoSkills& skills, bool areAll) {
  auto lock = TRY(lockVideoWorkspace(context, workspace));
  auto own = readOwn(workspace);
  if (skills.empty() && own.empty()) return {};
  std::vector<std::string> keys;
  std::vector<Result<>> written;
  for (const auto& skill : skills) {
    keys.push_back(skill->key);
    written.push_back(write(workspace, *skill));
    if (written.back() && !has(own, skill->key)) own.push_back(skill->key);
  }
  std::erase_if(own, [&](const std::string& key) {
    if (!areAll || has(keys, key)) return false;
    auto pruned = prune(workspace, key);
    orLog(fmt::format("[video] could not prune stale skill {}", text::quote(key)), pruned);
    return pruned.has_value();
  });
  written.push_back(noteOwn(workspace, own));
  return allOf(written);
}

}  // namespace

VideoSkills videoSkillsOf(const chat::SkillsByKey& all) {
  VideoSkills skills;
  for (const auto& [key, skill] : all) {
    if (text::sameIgnoringCase(text::trim(skill->category), "video")) skills.push_back(skill);
  }
  return skills;
}

Result<> materializeVideoSkills(const Context& context, chat::Skills& skills, const fs::path& workspace) {
  auto& bridge = skills.bridge();
  skills.awaitAll(context);
  const bool areAll = skills.areComplete();  // asked first: the rest may arrive in between
  auto current = videoSkillsOf(skills.all());
  std::erase_if(current, [&](const auto& skill) {
    if (validVideoSkillKey(skill->key)) return false;
    bridge.logf("[video] skipping skill with unsafe key {}", text::quote(skill->key));
    return true;
  });
  auto index = renderVideoSkillIndexBlock(current, videoToolsDir(*bridge.config()));
  if (!areAll) index += linesOfOthers(workspace, current);  // they may only be late
  return allOf({writeSkillFiles(context, workspace, current, areAll),
                updateAgentsFile(context, workspace, indexStart, indexEnd, index)});
}

}  // namespace pelora::studio
