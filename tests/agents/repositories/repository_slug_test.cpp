#include "agents/repositories/repository_slug.h"

#include "agents/checkout.h"

namespace pelora::agents {
namespace {

TEST(RepositorySlug, NamesARepositoryHoweverItIsWritten) {
  struct Case {
    std::string url, slug, hostPath, last;
  };
  for (const Case& c : std::vector<Case>{
           {"https://host/Org/My.Repo.git", "host-org-my-repo", "host/org/my.repo", "My.Repo"},
           {" git@host:Org/Repo.git\n", "host-org-repo", "host/org/repo", "Repo"},
           {"ssh://git@host/org/repo/", "host-org-repo", "host/org/repo", "repo"},
           {"https://user:t0ken@host/org/repo", "host-org-repo", "host/org/repo", "repo"},
           {"https://host/org/re@po", "host-org-re-po", "host/org/re@po", "re@po"},
           {"https://host/M%C3%BCller%20%26%20Sohn/My%20App.git", "host-m-c3-bcller-20-26-20sohn-my-20app",
            "host/müller & sohn/my app", "My%20App"},
           {"git@host:Müller & Sohn/My App.git", "host-m-ller-sohn-my-app", "host/müller & sohn/my app", "My App"},
           {"git@", "repo", "", "git@"},
           {"https://host/" + std::string(66, 'a') + "/-b", "host-" + std::string(66, 'a') + "-b",
            "host/" + std::string(66, 'a') + "/-b", "-b"},
           {"https://host/" + std::string(74, 'a') + "/b", "host-" + std::string(74, 'a'),
            "host/" + std::string(74, 'a') + "/b", "b"},
       }) {
    EXPECT_EQ(repoSlug(c.url), c.slug);
    EXPECT_EQ(gitRemoteHostPath(c.url), c.hostPath);
    EXPECT_EQ(repoLastSegment(c.url), c.last);
  }
}

TEST(RepositorySlug, GivesEachRepositoryAFolderOfItsOwn) {
  Checkout user;
  auto folderFor = [&](std::string_view url) {
    return cloneFolder(user.patience, user.home(), repoSlug(url), url).filename();
  };
  EXPECT_EQ(folderFor("https://host/a/b-c"), "host-a-b-c");
  auto clone = user.home() / "host-a-b-c";
  user.git({"init", "-q", clone}, user.home());
  user.git({"remote", "add", "origin", "https://old@host/a/b-c.git"}, clone);
  EXPECT_EQ(folderFor("git@host:A/b-c"), "host-a-b-c");
  EXPECT_EQ(folderFor("https://old@host/a/b-c"), "host-a-b-c");
  auto ownName = testing::MatchesRegex("host-a-b-c-[0-9a-f]{8}");
  EXPECT_THAT(folderFor("https://new@host/a/b-c").string(), ownName);
  EXPECT_THAT(folderFor("https://host/a-b/c").string(), ownName);
  EXPECT_NE(folderFor("https://host/a-b/c"), folderFor("https://host/a/b/c"));
}

}  // namespace
}  // namespace pelora::agents
