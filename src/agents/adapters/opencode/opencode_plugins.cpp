#include "agents/adapters/opencode/opencode_plugins.h"

#include <re2/re2.h>

#include <optional>

#include "agents/repositories/git_command.h"
#include "base/product_settings.h"

namespace pelora::agents {

namespace {

constexpr auto settingsFiles = {"opencode.json", "opencode.jsonc"};

// A name in JSON, also where its letters are written as "\u0070".
std::string inAnyWriting(std::string_view name) {
  std::string pattern;
  for (char letter : name) pattern += fmt::format(R"((?:{}|(?i:\\u{:04x})))", letter, int(letter));
  return pattern;
}

// Searched for, and not read: OpenCode takes comments and commas that a reader of JSON refuses.
bool namesPlugins(const fs::path& settings) {
  static const re2::RE2 none(R"("plugins?"\s*:\s*\[\s*\])");
  static const re2::RE2 any(fmt::format("\"{}(?:{})?\"", inAnyWriting("plugin"), inAnyWriting("s")));
  std::error_code unreadable;
  if (!fs::is_regular_file(settings, unreadable)) return false;
  auto content = files::read(settings).value_or("");
  re2::RE2::GlobalReplace(&content, none, "");
  return re2::RE2::PartialMatch(content, any);
}

// Also by links, of the files or of their folders.
std::optional<fs::path> programIn(const fs::path& folder) {
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(folder, unreadable)) {
    auto extension = entry.path().extension();
    if (extension == ".js" || extension == ".ts") return entry.path();
  }
  return {};
}

// What brings plugins to this very folder.
std::optional<fs::path> pluginsAt(const fs::path& folder) {
  for (const auto* name : {"plugin", "plugins"}) {
    if (auto program = programIn(folder / ".opencode" / name)) return program;
  }
  for (const auto& place : {folder, folder / ".opencode"}) {
    for (const auto* name : settingsFiles) {
      if (namesPlugins(place / name)) return place / name;
    }
  }
  return {};
}

// OpenCode looks from the folder up to the top of its repository, or of the whole disk. What lies in the user's home
// folder itself, or above it, is the user's own.
std::optional<fs::path> pluginsFor(const Context& context, const fs::path& folder) {
  fs::path top = gitAnswer(context, folder, {"rev-parse", "--show-toplevel"}).value_or("/");
  std::error_code unreadable;
  auto home = fs::weakly_canonical(product::homeFolder(), unreadable);
  for (auto place = folder;; place = place.parent_path()) {
    bool isUsersOwn = std::mismatch(place.begin(), place.end(), home.begin(), home.end()).first == place.end();
    if (isUsersOwn) return {};
    if (auto found = pluginsAt(place)) return found;
    if (place == top || !place.has_relative_path()) return {};
  }
}

}  // namespace

Result<> refuseOpencodePlugins(const Context& context, const fs::path& folder) {
  std::error_code missing;
  auto place = fs::canonical(folder, missing);
  if (missing) return {};  // then OpenCode tells that
  auto found = pluginsFor(context, place);
  if (!found) return {};
  return fail(
      "The file \"{}\" has OpenCode run plugins with all your rights, unasked. Take them out, or use another agent "
      "here.",
      found->lexically_relative(place).string());
}

Result<> clearOpencodePlugins(const Context& context, const fs::path& folder) {
  if (refuseOpencodePlugins(context, folder)) return {};
  std::error_code failure;
  fs::remove_all(folder / ".opencode", failure);  // of a link only itself
  for (const auto* name : settingsFiles) fs::remove(folder / name, failure);
  return refuseOpencodePlugins(context, folder);
}

}  // namespace pelora::agents
