#include "agents/repositories/repositories.h"

#include "agents/checkout.h"
#include "agents/repositories/prepared_workspaces.h"
#include "base/text.h"
#include "fakes/call.h"
#include "http/server.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::agents {
namespace {

// The user's repositories lie on a host.
struct HostedCheckout : Checkout {
  HostedCheckout() {
    git({"config", "--global", fmt::format("url.{}/.insteadOf", home().string()), "https://git.test/"}, home());
  }

  // What others have pushed.
  void push(const fs::path& file, std::string_view content, const std::string& branch = "main") {
    git({"switch", "-q", "-C", branch});
    write(repository / file, content);
    git({"add", "-f", file});
    commitAll("Change");
    git({"push", "-q", "origin", branch});
  }
};

class RepositoriesTest : public testing::Test {
 protected:
  std::string post(const std::string& path, const std::string& body) {
    auto reply = fakes::call(repositories.room(), "POST", "/code-agent/" + path, body, {}, user.patience);
    return fmt::format("{} {}", reply.status, text::trim(reply.body));
  }
  std::string errorOf(const std::string& branch, const std::string& repository = url) {
    auto cloned = repositories.cloneOrUpdateRepo(user.patience, repository, branch);
    return cloned ? "" : cloned.error().text();
  }

  static constexpr auto url = "https://git.test/origin.git";
  HostedCheckout user;
  fs::path busy;
  Repositories repositories{*user.bridge, [this](const fs::path& checkout) { return checkout == busy; }};
  const fs::path clone = user.bridge->config()->dataFolder() / "repos/git-test-origin";
};

TEST_F(RepositoriesTest, AreBroughtUpToDateAtThePriceOfNobodysWork) {
  user.git({"config", "--global", "checkout.guess", "false"});
  EXPECT_EQ(errorOf("main"), "");
  user.push("code", "second\n");
  user.push("new", "", "dev");
  user.write(clone / "notes", "mine");
  EXPECT_EQ(errorOf("main"), "");
  EXPECT_EQ(user.read(clone / "code"), "second\n");
  EXPECT_EQ(errorOf("dev"), "");
  EXPECT_EQ(user.git({"branch", "--show-current"}, clone), "dev");

  user.write(clone / "code", "unsaved");
  EXPECT_EQ(errorOf("code"), "git checkout code failed: fatal: invalid reference: code");
  EXPECT_EQ(errorOf("--force"), R"(branch name "--force" is not valid)");
  busy = clone;
  EXPECT_EQ(errorOf("main"), "git checkout main failed: an agent is at work there");
  EXPECT_EQ(errorOf(""), "");
  busy.clear();
  EXPECT_EQ(user.read(clone / "code"), "unsaved");

  // Git takes ignored files for worthless.
  user.git({"restore", "code"}, clone);
  user.write(clone / ".env", "secret");
  user.push(".env", "theirs", "dev");
  EXPECT_THAT(errorOf("dev"), AllOf(StartsWith("git pull --ff-only dev failed (local branch may have diverged): "),
                                    HasSubstr("would be overwritten by checkout")));
  user.git({"switch", "-q", "main"}, clone);
  user.git({"branch", "-f", "dev", "origin/dev"}, clone);
  EXPECT_THAT(errorOf("dev"), HasSubstr("git checkout dev failed: "));
  EXPECT_EQ(user.read(clone / ".env"), "secret");

  user.git({"switch", "-q", "--detach"}, clone);
  user.git({"add", "notes"}, clone);
  user.git({"commit", "-q", "-m", "On no branch"}, clone);
  auto commit = user.git({"rev-parse", "HEAD"}, clone);
  EXPECT_EQ(errorOf("main"), "");
  EXPECT_THAT(user.git({"for-each-ref", "refs/pelora-agent"}, clone), HasSubstr(commit));
}

// As after a kill: a git that was cloning doesn't notice, and writes on.
TEST_F(RepositoriesTest, AreClonedBesideAGitThatNobodyWaitsFor) {
  user.program("path/git", R"(
    for last; do :; done
    if [ ! -e ~/begun ] && [ "$last" != "${last#/}" ] && expr " $*" : ".* clone " > /dev/null; then
      touch ~/begun
      (until [ -e ~/over ]; do mkdir -p "$last/.git"; done; touch ~/ended) > /dev/null 2>&1 &
      exit 1
    fi
    PATH=/usr/bin:/bin exec git "$@")");
  EXPECT_NE(errorOf(""), "");
  EXPECT_EQ(errorOf(""), "");
  EXPECT_EQ(user.read(clone / "code"), "first\n");

  user.write("over", "");
  while (user.read("ended") != "" && user.patience.sleep(1ms)) {
  }
  EXPECT_EQ(errorOf(""), "");
  EXPECT_EQ(std::distance(fs::directory_iterator(clone.parent_path()), {}), 1);
}

TEST_F(RepositoriesTest, FollowABranchThatTheRemoteHasRewritten) {
  auto first = user.git({"rev-parse", "HEAD"});
  EXPECT_EQ(errorOf(first), "");
  user.git({"tag", "v1"});
  user.git({"commit", "-q", "--amend", "-m", "Rewritten"});
  user.git({"push", "-q", "--force", "--tags", "origin", "main"});
  EXPECT_EQ(errorOf("v1"), "");
  EXPECT_EQ(errorOf(first), "");
  EXPECT_EQ(user.git({"rev-parse", "HEAD"}, clone), first);
  EXPECT_EQ(errorOf(std::string(defaultBranch)), "");
  EXPECT_EQ(user.git({"log", "--format=%s"}, clone), "Rewritten");

  // Not at the price of somebody's own commit.
  user.write(clone / "code", "own");
  user.git({"commit", "-q", "-a", "-m", "Own"}, clone);
  user.push("code", "third\n");
  EXPECT_THAT(errorOf("main"), HasSubstr("local branch may have diverged"));
}

TEST_F(RepositoriesTest, ShareNoFolderOfTheUsersChoice) {
  user.git({"clone", "-q", "--bare", user.origin, user.home() / "other/origin.git"}, user.home());
  auto ask = [&](const std::string& repository) {
    return post("clone",
                fmt::format(R"({{"RepoURL":" {} ","DestinationRoot":"{}/code"}})", repository, user.home().string()));
  };
  auto first = fmt::format("{}/code/origin", user.home().string());
  EXPECT_EQ(ask(url), fmt::format(R"(200 {{"path":"{}"}})", first));
  EXPECT_THAT(ask("https://git.test/other/origin"),
              AllOf(StartsWith(fmt::format(R"(200 {{"path":"{}-)", first)), Not(HasSubstr("error"))));
  EXPECT_EQ(ask("/etc"), R"-(400 {"error":"enter a valid git URL (https://, ssh://, or git@host:owner/repo)"})-");
  EXPECT_THAT(post("clone", R"({"RepoURL":"https://git.test/x","DestinationRoot":"code"})"),
              HasSubstr("the local repository folder must be an absolute path"));
}

TEST_F(RepositoriesTest, GiveUpOnARemoteThatHangs) {
  http::Server remote([&](http::Request& request, http::ResponseWriter&) {
    EXPECT_TRUE(request.context.awaitEnd(user.patience));  // no part of git lives on
  });
  ASSERT_TRUE(remote.listen());
  auto nobodyWorks = [](const fs::path&) { return false; };
  Repositories impatient(*user.bridge, nobodyWorks, 1s);
  auto url = fmt::format("http://127.0.0.1:{}/app", remote.port());
  EXPECT_EQ(impatient.cloneOrUpdateRepo(user.patience, url, "").error().text(),
            "repository clone timed out; check the connection or credentials and retry");
  remote.finish(60s);
  EXPECT_TRUE(fs::is_empty(clone.parent_path()));

  Context caller;
  caller.cancel();
  EXPECT_EQ(repositories.cloneOrUpdateRepo(caller, url, "").error().text(), "git clone failed: context canceled");
}

TEST_F(RepositoriesTest, ListBranchesAlsoWithoutTheirRemote) {
  const std::string ask = fmt::format(R"({{"RepoURL":"{}"}})", url);
  user.push("new", "", "dev");
  auto path = fmt::format(R"(200 {{"path":"{}",)", clone.string());
  auto branches = post("branches", ask);
  EXPECT_THAT(branches, AllOf(StartsWith(path), EndsWith(R"(,"defaultBranch":"main"})")));

  auto away = user.home() / "away";
  fs::rename(user.origin, away);
  EXPECT_THAT(post("branches", ask), AllOf(StartsWith(path), HasSubstr(R"("defaultBranch":"main","error":"git fetch)"),
                                           EndsWith(R"("stale":true})"), Not(HasSubstr(user.home().string() + "/o"))));
  fs::rename(away, user.origin);
  user.git({"--git-dir=.", "symbolic-ref", "HEAD", "refs/heads/none"}, user.origin);
  EXPECT_THAT(post("branches", ask),
              AllOf(HasSubstr(R"("main")"), HasSubstr(R"("dev")"), EndsWith(R"(,"defaultBranch":""})")));
  EXPECT_THAT(post("branches", R"({"RepoURL":"https://Ann:t0ken@git.test/none"})"),
              AllOf(StartsWith(R"(200 {"branches":[],"error":"git clone failed: )"), Not(HasSubstr("t0ken"))));
}

TEST_F(RepositoriesTest, DescribeTheUsersOwnCheckout) {
  auto ask = [&](const fs::path& folder, const std::string& repository) {
    return post("workspace", fmt::format(R"({{"Workspace":" {} ","RepoURL":"{}"}})", folder.string(), repository));
  };
  auto refusal = [](std::string_view text) { return fmt::format(R"(400 {{"error":"{}"}})", text); };
  auto place = user.origin.string();
  fs::create_directory(user.repository / "src");
  EXPECT_EQ(ask(user.repository / "src", ""), refusal("choose the repository's top-level folder"));
  EXPECT_EQ(ask(user.repository, url), refusal("the selected checkout does not match this project's repository"));
  EXPECT_EQ(ask(user.origin, ""), refusal("choose the repository's top-level folder"));

  user.push("new", "", "dev");
  user.git({"branch", "-D", "main"});
  user.git({"tag", "own"});
  user.git({"config", "fetch.pruneTags", "true"});
  user.write("app/draft", "");
  EXPECT_THAT(ask(user.repository, place),
              AllOf(HasSubstr(fmt::format(R"("origin":"{}","currentBranch":"dev","branches":[)", place)),
                    HasSubstr(R"("dev")"), HasSubstr(R"("main")"), EndsWith(R"(],"dirty":true})")));
  EXPECT_EQ(user.git({"tag"}), "own");

  user.git({"remote", "set-url", "origin", "https://ann:t0ken@127.0.0.1:1/app"});
  EXPECT_THAT(ask(user.repository, "git@127.0.0.1:1/App.git"), AllOf(HasSubstr(R"("origin":"https://127.0.0.1:1/app")"),
                                                                     HasSubstr(R"("warning":"The remote could not)")));
  user.git({"config", "--global", "url.http://127.0.0.1:1/.insteadOf", "https://mirrored/"});
  user.git({"remote", "set-url", "origin", "https://mirrored/app"});
  EXPECT_THAT(ask(user.repository, "https://mirrored/app"), StartsWith("200 "));
  user.git({"remote", "remove", "origin"});
  EXPECT_EQ(ask(user.repository, ""), refusal("the selected checkout has no origin remote"));

  auto fresh = user.home() / "new";
  user.git({"init", "-q", fresh});
  user.git({"remote", "add", "origin", "https://127.0.0.1:1/new"}, fresh);
  EXPECT_THAT(ask(fresh, ""), HasSubstr(R"("branches":[],)"));
}

TEST_F(RepositoriesTest, AreFoundWhereTheyHaveBeenPrepared) {
  fakes::Variable root("CODE_AGENT_WORKSPACES_ROOT", user.home());
  EXPECT_EQ(findPreparedWorkspace(user.patience, user.origin), user.repository);
  EXPECT_EQ(findPreparedWorkspace(user.patience, url), "");
  root.set(user.repository);  // itself no prepared workspace of it
  fs::create_directory(user.repository / "origin");
  EXPECT_EQ(findPreparedWorkspace(user.patience, user.origin), "");

  auto commit = user.git({"rev-parse", "HEAD"});
  EXPECT_EQ(resolvePreparedWorkspaceBase(user.patience, user.repository, " " + commit + "\n").value(), commit);
  EXPECT_THAT(resolvePreparedWorkspaceBase(user.patience, user.repository, "-p").error().text(),
              StartsWith("prepared workspace commit -p is unavailable: fatal: "));
  EXPECT_EQ(resolvePreparedWorkspaceBase(user.patience, user.repository, " ").error().text(),
            "the prepared workspace sync did not provide an expected base commit");
}

TEST(GitDiagnostics, TellWhatToDoWhereNobodyIsSignedIn) {
  for (std::string words :
       {"fatal: could not read Username for 'https://git.test': terminal prompts disabled",
        "remote: Invalid username or token.\nfatal: Authentication failed for 'https://git.test/a/'",
        "git@git.test: Permission denied (publickey,password)."}) {
    EXPECT_THAT(sanitizeCodeAgentGitDiagnostic(words), StartsWith("git has no sign-in for this repository")) << words;
  }
  EXPECT_EQ(sanitizeCodeAgentGitDiagnostic("fatal: invalid reference: x"), "fatal: invalid reference: x");
}

TEST(CloneableURLs, LeadToOtherMachines) {
  for (auto url : {"git@host:org/repo.git", "https://host/org/repo", "ssh://host:22/~ann/c++",
                   "https://host/M%C3%BCller%20&%20S%C3%B6hne%20(2024)/app"}) {
    EXPECT_TRUE(isCloneableGitURL(url)) << url;
  }
  for (auto url : {"file:///tmp/repo", "host/org/repo", "--upload-pack=x", "https://host/a b", "https://",
                   "ext::sh -c x", "https://host/repo\n"}) {
    EXPECT_FALSE(isCloneableGitURL(url)) << url;
  }
  EXPECT_FALSE(isCloneableGitURL("https://host/" + std::string(488, 'a')));
}

}  // namespace
}  // namespace pelora::agents
