#include "studio/workspace/managed_files.h"

#include "base/text.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

constexpr std::size_t longestFile = 16 << 20;

// Empty for a file that isn't there.
Result<std::string> readIfThere(const fs::path& file) {
  auto content = files::read(file, longestFile);
  if (!content && content.error().is(errors::notFound)) return "";
  return content;
}

bool has(std::string_view text, std::string_view marker) { return text.find(marker) != text.npos; }

}  // namespace

Result<Descriptor> lockVideoWorkspace(const Context& context, const fs::path& workspace) {
  return files::lock(context, TRY(workspaceOutputPath(workspace, "intermediates/.pelora-lock")));
}

Result<> writeFileIfChanged(const fs::path& file, std::string_view content) {
  if (auto present = files::read(file, longestFile); present && *present == content) return {};
  return files::replace(file, content, 0644, files::Links::replace);
}

std::string upsertMarkerBlock(std::string_view existing, std::string_view start, std::string_view end,
                              std::string_view block) {
  if (text::isBlank(existing)) return fmt::format("{}\n", block);
  // The nearest start before an end: whoever has deleted one of the markers loses nothing that stands between others.
  auto first = existing.find(start);
  auto last = first == existing.npos ? first : existing.find(end, first);
  if (last == existing.npos) {
    return fmt::format("{}{}{}\n", existing, existing.ends_with('\n') ? "\n" : "\n\n", block);
  }
  auto from = existing.rfind(start, last);
  return fmt::format("{}{}{}", existing.substr(0, from), block, existing.substr(last + end.size()));
}

Result<> updateAgentsFile(const Context& context, const fs::path& workspace, std::string_view start,
                          std::string_view end, std::string text) {
  // A marker within it would end the block there, and leave its rest behind each time.
  for (auto marker : {start, end}) text = text::replaceAll(std::move(text), marker, "");
  auto block = fmt::format("{}\n{}{}", start, text, end);
  auto lock = TRY(lockVideoWorkspace(context, workspace));
  // Some keep it under another name in the folder, and the link stays. One that leads out would bring in what is there.
  auto file = resolveWorkspaceFile(workspace, "AGENTS.md");
  if (!file && file.error().is(errors::denied)) return fail("AGENTS.md leads out of the project's folder");
  std::error_code gone;
  auto place = file ? file->lexically_relative(fs::canonical(workspace, gone)) : fs::path("AGENTS.md");
  // An agent at work may put a link into the way at any moment.
  auto held = TRY_IN("write AGENTS.md", workspaceOutputPath(workspace, place.string()));
  auto existing = TRY_IN("read AGENTS.md", readIfThere(held));
  TRY_IN("write AGENTS.md", writeFileIfChanged(held, upsertMarkerBlock(existing, start, end, block)));
  return {};
}

Result<> writeManagedVideoFile(const fs::path& file, std::string_view marker, std::string_view content) {
  auto name = file.filename().string();
  auto present = files::read(file, longestFile);
  if (!present && !present.error().is(errors::notFound)) return fail(present.error().in("read " + name));
  if (present && !has(*present, marker)) {
    return fail("{} exists but was not written by Pelora; leaving the user's file untouched", name);
  }
  TRY_IN("write " + name, writeFileIfChanged(file, content));
  return {};
}

Result<> removeManagedVideoFile(const fs::path& file, std::string_view marker) {
  auto name = file.filename().string();
  if (!has(TRY_IN("read " + name, readIfThere(file)), marker)) return {};
  TRY_IN("remove " + name, files::remove(file));
  return {};
}

void annotateManagedVideoFile(const fs::path& file, std::string_view marker, std::string_view warning) {
  auto content = files::read(file, longestFile);
  if (!content || !has(*content, marker) || content->starts_with(warning)) return;
  (void)writeFileIfChanged(file, fmt::format("{}\n{}", warning, *content));  // it's a help, no more
}

Result<> allOf(const std::vector<Result<>>& written) {
  std::vector<std::string> failures;
  for (const auto& each : written) {
    if (!each) failures.push_back(each.error().text());
  }
  return failures.empty() ? Result<>() : fail("{}", text::join(failures, "; "));
}

}  // namespace pelora::studio
