/*
 * Reduces addresses of remote repositories to forms that can be compared and to names for folders.
 * cloneFolder joins the two: it takes the wanted name, reads the origin of a clone that is already
 * there, and compares both addresses by gitRemoteHostPath. A clone of something else leads to a
 * longer name with a hash. The rest is work on strings alone; only cloneFolder looks at the disk
 * and runs git.
 */
#include "agents/repositories/repository_slug.h"

#include "agents/repositories/branch_names.h"
#include "agents/repositories/git_command.h"
#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/message.h"

namespace pelora::agents {

namespace {

constexpr auto schemes = {"https://", "http://", "ssh://", "git://"};

bool drop(std::string_view& url, std::string_view beginning) {
  if (!url.starts_with(beginning)) return false;
  url.remove_prefix(beginning.size());
  return true;
}

std::string_view withoutEnding(std::string_view url) {
  url = text::trim(url);
  if (url.ends_with('/')) url.remove_suffix(1);
  if (url.ends_with(".git")) url.remove_suffix(4);
  return url;
}

// "name:password" in a web address.
std::string_view signInOf(std::string_view url) {
  url = text::trim(url);
  if (!drop(url, "https://") && !drop(url, "http://")) return {};
  auto host = url.substr(0, url.find('/'));
  auto end = host.rfind('@');
  return end == host.npos ? "" : host.substr(0, end);
}

}  // namespace

std::string gitRemoteHostPath(std::string_view url) {
  url = withoutEnding(url);
  for (auto* scheme : schemes) drop(url, scheme);
  if (auto user = url.substr(0, url.find('/')).rfind('@'); user != url.npos) url.remove_prefix(user + 1);
  std::string address(url);
  if (auto colon = address.find(':'); colon != address.npos) address[colon] = '/';
  if (address.ends_with('/')) address.pop_back();
  return text::lower(http::percentDecode(address));
}

std::string repoLastSegment(std::string_view url) {
  url = withoutEnding(url);
  return std::string(url.substr(url.find_last_of("/:\\") + 1));
}

std::string repoSlug(std::string_view url) {
  auto signIn = signInOf(url);
  url = text::trim(url);
  if (url.ends_with(".git")) url.remove_suffix(4);
  for (auto* scheme : schemes) drop(url, scheme);
  drop(url, "git@");
  if (!signIn.empty()) url.remove_prefix(signIn.size() + 1);
  return slugOf(url, 80, "repo");
}

fs::path cloneFolder(const Context& context, const fs::path& root, const std::string& name, std::string_view url) {
  auto folder = root / name;
  std::error_code missing;
  if (!fs::exists(folder / ".git", missing)) return folder;
  // The address in the settings: git may rewrite it. In a broken clone, git must not find a repository further up.
  auto origin =
      gitAnswer(context, folder, {"config", "--get", "remote.origin.url"}, {{"GIT_CEILING_DIRECTORIES", root.string()}})
          .value_or("");
  auto address = gitRemoteHostPath(url);
  auto signIn = signInOf(url);  // one that the clone doesn't have may have replaced it
  if (gitRemoteHostPath(origin) == address && (signIn.empty() || signIn == signInOf(origin))) return folder;
  // The hash depends on the sign-in and the address alone, so the same request finds the same
  // folder again. It also keeps the sign-in itself out of the folder's name.
  return root / fmt::format("{}-{}", name, toHex(sha256(fmt::format("{}@{}", signIn, address))).substr(0, 8));
}

}  // namespace pelora::agents
