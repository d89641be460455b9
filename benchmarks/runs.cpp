// How long an agent waits for its workspace, beside git alone: in a repository of 50,000 files with dependencies.

#include <fstream>

#include "agents/managed/git_command.h"
#include "agents/runs/dependencies.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/worktrees.h"
#include "fakes/bridge.h"
#include "measure.h"

namespace pelora {
namespace {

constexpr int folders = 2'500, filesEach = 20, rounds = 3;

fs::path makeRepository(const fs::path& folder, const std::function<void(std::vector<std::string>)>& git) {
  for (int i = 0; i < folders; ++i) {
    auto below = folder / fmt::format("src/{}/{}", i / 50, i);
    fs::create_directories(below);
    for (int j = 0; j < filesEach; ++j) {
      std::ofstream(below / fmt::format("{}.txt", j)) << std::string(2'000, 'a') << i << j;
    }
  }
  std::ofstream(folder / ".gitignore") << "node_modules/\n";
  for (const auto* package : {"", "src/1", "src/2"}) fs::create_directories(folder / package / "node_modules/a");
  git({"init", "-q", "-b", "main"});
  git({"add", "-A"});
  git({"-c", "user.name=Ann", "-c", "user.email=ann@example.com", "commit", "-q", "-m", "First"});
  return folder;
}

int measure() {
  fakes::TestBridge bridge;
  fakes::Folder home;
  auto git = [&](std::vector<std::string> arguments) {
    fakes::need(agents::gitAnswer(Context(), home.path(), std::move(arguments)));
  };
  auto repository = makeRepository(home.path(), git);
  auto milliseconds = [](const std::function<void()>& work) {
    auto start = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
  };
  int number = 0;
  auto bare = [&] {
    auto name = std::to_string(++number);
    return milliseconds([&] { git({"worktree", "add", bridge.folder() / name, "-b", name, "main"}); });
  };
  auto whole = [&] {
    auto name = std::to_string(++number);
    agents::RunRecord run{.id = "run-" + name, .workspace = repository, .baseBranch = "main", .branch = name};
    return milliseconds([&] {
      run.worktreeDir = fakes::need(agents::setupWorktree(*bridge, Context(), run));
      agents::prepareWorktreeDependencies(Context(), repository, run.worktreeDir, run.baseBranch);
      fakes::need(agents::persistRunManifest(*bridge->config(), run));
    });
  };
  auto measured = bench::alternate(bare, whole, rounds);
  bench::report("the workspace of a run, 50,000 files", fmt::format("{:.0f} ms", measured.floor),
                fmt::format("{:.0f} ms", measured.reached), "at most 100 ms more",
                measured.reached - measured.floor <= 100);
  return 0;
}

}  // namespace
}  // namespace pelora

int main() { return pelora::measure(); }
