#include "agents/runs/run_patch.h"

#include <algorithm>
#include <numeric>

#include "agents/access/turn_folder.h"
#include "agents/repositories/git_command.h"
#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/worktrees.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::string_view nextFile = "\ndiff --git ";

constexpr std::initializer_list<const char*> withoutLockFiles = {
    ":(top,exclude)*.lock",
    ":(top,exclude)*package-lock.json",
    ":(top,exclude)*npm-shrinkwrap.json",
    ":(top,exclude)*pnpm-lock.yaml",
    ":(top,exclude)*go.sum",
};

// The user's settings may change how git shows patches.
std::vector<std::string> diffWith(const std::vector<std::string>& options) {
  std::vector<std::string> arguments{"diff", "--no-color", "--src-prefix=a/", "--dst-prefix=b/"};
  arguments.insert(arguments.end(), options.begin(), options.end());
  return arguments;
}

// A patch to read. Data and notebooks may have gigabytes: they don't hide the other files, as long lines and files lose
// their ends.
Result<std::string> legibleDiff(const Context& context, const GitFolder& folder,
                                const std::vector<std::string>& options) {
  constexpr std::size_t longestLine = 1 << 28, longestFile = 1 << 20, longestPatch = 1 << 26;
  std::string patch;
  std::size_t start = 0, leftOut = 0;  // of the file at hand
  auto endFile = [&] {
    if (leftOut > 0) patch += fmt::format("[... {} lines are left out here ...]\n", std::exchange(leftOut, 0));
    start = patch.size();
  };
  auto keep = [&](std::string_view line) {
    if (line.starts_with(nextFile.substr(1))) endFile();
    bool hasRoom = patch.size() - start < longestFile && patch.size() < longestPatch;
    hasRoom ? void(patch.append(legible(line)) += '\n') : void(++leftOut);
  };
  auto diff = gitRun(context, folder, diffWith(options), {}, {}, {.output = byLine(keep, longestLine)});
  if (!diff.succeeded()) return fail("{}", gitWords(diff));
  endFile();
  return patch;
}

// The same patch with all files as binary ones, whatever the project's attributes say.
Finished diffOfBinaries(const Config& config, const Context& context, const fs::path& worktree,
                        std::vector<std::string> arguments) {
  auto folder = makeToolFolder(config);
  auto own = gitAnswer(context, worktree, {"rev-parse", "--absolute-git-dir"});
  if (!folder || !own) return {.status = fail(folder ? own.error() : folder.error())};
  const auto& place = folder->path();
  if (auto done = files::replace(place / ".gitattributes", "* -diff\n"); !done) return {.status = fail(done.error())};
  arguments.insert(arguments.begin(), {"-c", "core.quotePath=true"});
  return gitRun(context, GitFolder{place}, std::move(arguments),
                {{"GIT_DIR", *own}, {"GIT_WORK_TREE", place}, {"GIT_INDEX_FILE", place / "index"}});
}

// Takes files that aren't in UTF-8 from the binary patch. What people read of them stands behind that: git passes over
// it, as no line begins with "@@ -".
std::string withOtherEncodings(const std::string& patch, const std::string& binary) {
  const auto texts = text::split(patch, nextFile), others = text::split(binary, nextFile);
  if (texts.size() != others.size()) return binary;
  std::vector<std::string> files;
  for (std::size_t i = 0; i < texts.size(); ++i) {
    const bool isText = text::isValid(texts[i]);
    files.emplace_back(isText ? texts[i] : others[i]);
    if (isText) continue;
    auto changes = legible(texts[i].substr(std::min(texts[i].find("\n@@ -"), texts[i].size())));
    files.back() += text::replaceAll(std::move(changes), "\n@@ -", "\n@@  -");
  }
  return text::join(files, nextFile);
}

std::string withoutMiddle(std::string_view file, std::size_t most) {
  if (file.size() <= most) return std::string(file);
  auto head = text::cutBytes(file, most / 2);
  auto tail = file.substr(text::cutBytes(file, file.size() - most / 2).size());
  head = head.substr(0, head.rfind('\n'));
  tail = tail.substr(tail.find('\n') + 1);
  auto lines = std::ranges::count(file.substr(head.size(), file.size() - head.size() - tail.size()), '\n') - 1;
  return fmt::format("{}\n[... {} lines are left out here ...]\n{}", head, lines, tail);
}

}  // namespace

Result<std::string> patchOf(const Config& config, const Context& context, const RunRecord& run) {
  // The branch outlives its worktree, which others may have shared and discarded.
  const bool hasOnlyBranch = !isThere(run.folder()) && hasBranch(context, run).value_or(false);
  if (!hasOnlyBranch) TRY(checkWorktree(config, context, run));
  const fs::path folder = hasOnlyBranch ? run.workspace : run.folder();
  auto changes =
      fmt::format("{}...{}", baseOf(context, folder, run), hasOnlyBranch ? "refs/heads/" + run.branch : "HEAD");
  const auto arguments = diffWith({"--binary", changes, "--"});
  auto diff = gitRun(context, folder, arguments);
  if (!diff.succeeded()) return fail("{}", gitWords(diff));
  if (diff.cut) {  // mostly by films and the like, without which the rest is as it should be
    auto texts = gitRun(context, folder, diffWith({changes, "--"}));
    if (texts.succeeded() && !texts.cut && text::isValid(texts.output)) return std::move(texts.output);
    return legibleDiff(context, openFolder(context, folder), {std::move(changes), "--"});
  }
  if (text::isValid(diff.output)) return std::move(diff.output);
  // The patch is sent as JSON, which holds UTF-8 only. As a binary patch, files in other encodings can be applied, too.
  auto binary = diffOfBinaries(config, context, folder, arguments);
  if (!binary.succeeded()) return fail("{}", gitWords(binary));
  return withOtherEncodings(diff.output, binary.output);
}

Result<std::string> judgedPatchOf(const Context& context, const RunRecord& run, const std::string& commit) {
  const GitFolder repository{run.workspace};
  const auto changes = fmt::format("{}...{}", baseOf(context, run.workspace, run), commit);
  std::vector<std::string> options{changes, "--"};
  options.insert(options.end(), withoutLockFiles.begin(), withoutLockFiles.end());
  auto diff = TRY(legibleDiff(context, repository, options));
  auto files = TRY(answerOf(gitRun(context, repository, diffWith({"--stat=120,100,60", changes, "--"}))));
  return files.empty() ? std::string() : fmt::format("{}\n\n{}", files, diff);
}

std::string patchWithin(std::size_t room, std::string_view patch) {
  constexpr std::size_t leastOfFile = 500;  // less says nothing: rather some files are missing
  if (patch.size() <= room) return std::string(patch);
  const auto files = text::split(patch, nextFile);
  std::vector<std::size_t> bySize(files.size());
  std::iota(bySize.begin(), bySize.end(), 0);
  std::ranges::stable_sort(bySize, {}, [&](auto i) { return i == 0 ? 0 : files[i].size(); });  // with the list of all
  std::vector<std::string> shown(files.size());
  auto left = files.size();
  for (auto i : bySize) {  // what short files don't need is for the long ones
    auto share = std::max(i == 0 ? room / 4 : room / left, leastOfFile);
    if (share > room) break;
    shown[i] = withoutMiddle(files[i], share);
    room -= std::min(room, shown[i].size());
    --left;
  }
  std::erase(shown, "");
  return fmt::format(
      "(There is no room for all of this diff: {} files and the middle of long ones are left out. They "
      "belong to the change all the same. Look them up if you can read files.)\n{}",
      left, text::join(shown, nextFile));
}

}  // namespace pelora::agents
