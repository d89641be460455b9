#include "agents/repositories/branch_names.h"

namespace pelora::agents {
namespace {

TEST(BranchNames, AreMadeOfTheTask) {
  struct Case {
    std::string_view task, slug;
  };
  const Case cases[] = {{" Add: the LOGIN form!!", "add-the-login-form"},
                        {"...", "task"},
                        {"one two three four five six abc de", "one-two-three-four-five-six-abc"}};
  for (auto [task, slug] : cases) {
    auto name = deriveBranchName(task, 7);
    EXPECT_EQ(name.substr(0, name.size() - 36), fmt::format("pelora-agent/{}-7-", slug));
  }
}

TEST(BranchNames, ProtectWhatPeopleReleaseFrom) {
  for (const auto* name : {"main", " PRODUCTION", "trunk"}) EXPECT_TRUE(isProtectedBranch(name)) << name;
  for (const auto* name : {"main2", "feature/main", ""}) EXPECT_FALSE(isProtectedBranch(name)) << name;
  EXPECT_FALSE(isRevisionName("--output=/etc/passwd"));
  EXPECT_TRUE(isRevisionName("feature/a-b"));
}

}  // namespace
}  // namespace pelora::agents
