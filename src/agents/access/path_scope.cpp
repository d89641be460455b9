#include "agents/access/path_scope.h"

#include <fnmatch.h>
#include <re2/re2.h>

#include "agents/access/agent_facts.h"
#include "base/paths.h"
#include "base/product_settings.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

using re2::RE2;

// Below the user's home.
constexpr std::string_view secretFiles =
    ".ssh/id_rsa,.ssh/id_ed25519,.aws/credentials,.netrc,.git-credentials,.npmrc,.pypirc,.kube/config,.env,"
    ".codex/auth.json,.claude/.credentials.json,.claude.json,.local/share/opencode/auth.json,"
    ".docker/config.json,.config/gh/hosts.yml,.config/gcloud/access_tokens.db,Library/Application "
    "Support/Pelora/config.json";

bool startsWithDrive(std::string_view path) {
  static const RE2 drive(R"(^[A-Za-z]:[/\\])");
  return RE2::PartialMatch(path, drive);
}

std::string cleaned(std::string_view path) {
  auto clean = fs::path(text::withSlashes(path)).lexically_normal().string();
  if (clean.size() > 1 && clean.ends_with('/')) clean.pop_back();
  return clean;
}

// Also for a file that doesn't exist yet: writing to a link creates the file that it names.
std::string withoutLinks(const fs::path& path) {
  std::error_code unreadable, none;
  auto real = fs::weakly_canonical(path, unreadable);
  for (int links = 0; !unreadable && links < 40; ++links) {
    auto link = real;
    while (link.has_relative_path() && !fs::is_symlink(link, none)) link = link.parent_path();
    if (!link.has_relative_path()) return real.string();
    auto target = link.parent_path() / fs::read_symlink(link, unreadable);
    real = fs::weakly_canonical(link == real ? target : target / real.lexically_relative(link), unreadable);
  }
  return path.string();  // nothing can be written there
}

bool fits(const std::string& name, const std::string& pattern) {
  return ::fnmatch(pattern.c_str(), name.c_str(), FNM_PERIOD) == 0;
}

// The names in a pattern for paths, one for each folder and each choice in braces.
std::vector<std::string> namesIn(std::string_view pattern) {
  std::vector<std::string> names;
  for (auto rest = text::lower(text::withSlashes(pattern)); !rest.empty();) {
    auto end = std::min(rest.find_first_of("/{},"), rest.size());
    if (end > 0) names.push_back(rest.substr(0, end));
    rest.erase(0, end + 1);
  }
  return names;
}

}  // namespace

bool looksSecret(std::string_view path) {
  auto named = text::withSlashes(path);
  auto isSignInOf = [&](const AgentFacts& agent) {
    return agent.signIn && named.find(agent.signIn->folder + "/" + agent.signIn->name) != named.npos;
  };
  // Whole names, as "environment.ts" and "secretStore.ts" are none.
  static const RE2 names(
      R"((?i)\.(?:env|ssh|aws|gcp|netrc|npmrc|pgpass|pypirc|kube|vault|git-credentials)(?:$|[^a-z])|)"
      R"(\.azure(?:$|/)|\.(?:pem|key)$|\.tfstate(?:$|\.)|id_rsa|id_ed25519|)"
      // Programs and their tests bear such names, too.
      R"((?:^|[^a-z])(?:secrets?|credentials?)(?:[^a-z].*)?\.(?:json|ya?ml|toml|ini|txt|db)$|)"
      R"(^credentials?$|^[/~].*/(?:secrets?|credentials?)(?:/[^.\s]*)?$|)"
      // Sign-ins of agents and of this program, and the variables of processes in /proc.
      R"((?:codex|opencode|cursor)/auth\.json|\.claude\.json|pelora/config\.json|\.docker/config\.json|gh/hosts\.yml|/environ$|:_auth)");
  static const RE2 harmless(R"((?i).*\.(?:example|sample|template))");
  bool isSecret = RE2::PartialMatch(named, names) || std::any_of(allAgents().begin(), allAgents().end(), isSignInOf);
  return isSecret && !RE2::FullMatch(path, harmless);
}

bool looksForSecrets(std::string_view pattern) {
  if (looksSecret(pattern)) return true;
  static const auto secrets = namesIn(secretFiles);
  auto names = namesIn(pattern);
  return std::any_of(names.begin(), names.end(), [&](const std::string& name) {
    if (std::count(name.begin(), name.end(), '*') > 4) return true;  // matching it would take too long
    auto letters = std::count_if(name.begin(), name.end(), [](char c) { return c != '*' && c != '?'; });
    if (letters == std::ssize(name) || letters < (name.starts_with('.') ? 1 : 2)) return false;
    auto isMeant = [&](const auto& secret) { return fits(secret, name) && looksSecret(secret); };
    return std::any_of(secrets.begin(), secrets.end(), isMeant);
  });
}

bool holdsSecrets(std::string_view folder, std::string_view names) {
  auto home = product::homeFolder().string();
  auto place = cleaned(withHome(folder));
  auto wanted = namesIn(names);
  auto files = text::split(secretFiles, ",");
  return std::any_of(files.begin(), files.end(), [&](std::string_view file) {
    auto name = text::lower(file.substr(file.rfind('/') + 1));
    bool isWanted = wanted.empty() || ::fnmatch(wanted.back().c_str(), name.c_str(), 0) == 0;
    auto path = fmt::format("{}/{}", home, file);
    return isWanted &&
           (isWithin(path, place) || ::fnmatch(place.c_str(), path.c_str(), FNM_PATHNAME | FNM_PERIOD) == 0);
  });
}

std::string changedPlace(std::string_view path, std::string_view worktreeDir) {
  bool isKnown = path.starts_with('/') || !worktreeDir.empty();  // else it isn't below this process's folder
  if (path.starts_with('~') || !isKnown) return std::string(path);
  return withoutLinks(cleaned((fs::path(worktreeDir) / path).string()));
}

bool liesInside(std::string_view path, std::string_view worktreeDir, PathUse use) {
  if (worktreeDir.empty() || path.starts_with("~/") || path == "~") return false;  // agents put the home in its place
  auto isWindows = [](std::string_view text) { return text.find('\\') != text.npos || startsWithDrive(text); };
  bool isAbsolute = path.starts_with('/') || path.starts_with('\\') || startsWithDrive(path);
  auto worktree = cleaned(worktreeDir);
  auto place = cleaned(isAbsolute ? std::string(path) : fmt::format("{}/{}", worktree, path));
  if (isWindows(path) || isWindows(worktreeDir)) {
    worktree = text::lower(worktree);
    place = text::lower(place);
  } else if (use == PathUse::read) {
    return isWithin(place, worktree) || isWithin(place, withoutLinks(worktree));
  } else {
    worktree = withoutLinks(worktree);
    place = withoutLinks(place);
  }
  static const RE2 gitsOwn(R"((?i).*/(?:\.git|\.husky/_)(?:/.*)?)");  // and the hooks that no commit has
  return isWithin(place, worktree) && (use == PathUse::read || !RE2::FullMatch(place.substr(worktree.size()), gitsOwn));
}

PathScope classifyPath(std::string_view path, std::string_view worktreeDir, PathUse use) {
  if (looksSecret(path)) return PathScope::secrets;
  return liesInside(path, worktreeDir, use) ? PathScope::inside : PathScope::outside;
}

}  // namespace pelora::agents
