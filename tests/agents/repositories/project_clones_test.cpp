#include "agents/repositories/project_clones.h"

#include <atomic>

#include "agents/checkout.h"
#include "base/secrets.h"
#include "fakes/cloud.h"
#include "fakes/variable.h"
#include "http/replies.h"
#include "http/server.h"

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::agents {
namespace {

class ProjectClones : public testing::Test {
 protected:
  ProjectClones() {
    user.git({"config", "--global", "url." + user.origin.string() + ".insteadOf", "https://git.test/app"}, user.home());
  }
  Result<fs::path> update(const std::string& branch = "main") {
    return cloneOrUpdate(user.patience, isBusy, user.home() / "clones", {"t0ken", "https://git.test/app"}, branch);
  }
  void push(const std::string& content) {
    user.write("app/code", content);
    user.commitAll("Change");
    user.git({"push", "-q"});
  }

  Checkout user;
  fs::path busy;
  const IsCheckoutBusy isBusy = [this](const fs::path& checkout) { return checkout == busy; };
};

TEST_F(ProjectClones, FollowTheRemoteAndLoseNothing) {
  auto clone = fakes::need(update());
  EXPECT_EQ(clone, user.home() / "clones/git-test-app");
  push("second\n");
  user.git({"push", "-q", "origin", "main:topic"});
  EXPECT_EQ(fakes::need(update("topic")), clone);
  EXPECT_EQ(user.git({"branch", "--show-current"}, clone), "topic");
  EXPECT_EQ(user.read(clone / "code"), "second\n");
  fakes::need(update());

  user.write(clone / "code", "unsaved\n");
  push("third\n");
  EXPECT_THAT(update().error().text(), StartsWith("git reset --hard origin/main failed: error: "));
  EXPECT_EQ(user.read(clone / "code"), "unsaved\n");
}

// Runs begin with what is checked out there.
TEST_F(ProjectClones, FollowTheDefaultBranchWhenNoneIsNamed) {
  user.git({"config", "--global", "clone.defaultRemoteName", "upstream"}, user.home());
  auto clone = fakes::need(update(""));
  push("second\n");
  fakes::need(update(""));
  EXPECT_EQ(user.read(clone / "code"), "second\n");

  user.git({"push", "-q", "origin", "main:next"});
  user.git({"--git-dir=" + user.origin.string(), "symbolic-ref", "HEAD", "refs/heads/next"});
  fakes::need(update(""));
  EXPECT_EQ(user.git({"branch", "--show-current"}, clone), "next");

  busy = clone;
  EXPECT_EQ(update("").error().text(), "git checkout next failed: an agent is at work there");
}

TEST_F(ProjectClones, KeepWhatTheUserHasMergedThereUntilTheRemoteHasIt) {
  auto clone = fakes::need(update(""));
  for (const auto* file : {"own", "more"}) {
    user.write(clone / file, "by hand");
    user.git({"add", file}, clone);
    user.git({"commit", "-q", "-m", file}, clone);
  }
  push("second\n");
  for (const auto* branch : {"", "main"}) {
    fakes::need(update(branch));
    EXPECT_EQ(user.read(clone / "own"), "by hand") << branch;
  }

  user.git({"fetch", "-q", clone, "main"});
  user.git({"merge", "-q", "--squash", "FETCH_HEAD"});
  push("third\n");
  fakes::need(update(""));
  EXPECT_EQ(user.git({"rev-parse", "HEAD"}, clone), user.git({"rev-parse", "HEAD"}));

  user.git({"remote", "add", "fork", user.origin}, clone);
  user.git({"fetch", "-q", "fork"}, clone);
  user.git({"branch", "-q", "-u", "fork/main"}, clone);
  auto replaced = user.git({"rev-parse", "HEAD"});
  user.git({"reset", "-q", "--hard", "HEAD~2"});
  user.git({"push", "-q", "--force"});
  fakes::need(update(""));
  EXPECT_EQ(user.read(clone / "code"), "first\n") << "nobody has committed here since";
  EXPECT_THAT(user.git({"for-each-ref", "--format=%(objectname)", "refs/pelora-agent/lost"}, clone),
              HasSubstr(replaced));
  EXPECT_EQ(user.git({"rev-parse", "--abbrev-ref", "@{u}"}, clone), "fork/main");
}

// Worktrees get copies of them: an agent may have no network to fetch its own.
TEST_F(ProjectClones, HaveTheSubmodulesThatTheBranchNeeds) {
  auto change = [this](const fs::path& module, const std::string& content) {
    user.write(module / "code", content);
    user.git({"commit", "-q", "-a", "-m", "Change"}, module);
  };
  const auto library = user.repository / "lib";
  user.git({"config", "--global", "protocol.file.allow", "always"}, user.home());
  user.git({"clone", "-q", "--bare", user.origin, user.home() / "lib.git"}, user.home());
  user.git({"submodule", "--quiet", "add", user.home() / "lib.git", "lib"});
  push("with a library\n");
  auto clone = fakes::need(update());
  EXPECT_EQ(user.read(clone / "lib/code"), "first\n");
  change(library, "second\n");
  user.git({"push", "-q"}, library);
  push("with a newer one\n");
  fakes::need(update());
  EXPECT_EQ(user.read(clone / "lib/code"), "second\n");

  change(clone / "lib", "committed here only\n");
  change(library, "third\n");
  user.git({"push", "-q"}, library);
  push("with the newest\n");
  fakes::need(update());
  EXPECT_EQ(user.read(clone / "lib/code"), "committed here only\n");

  user.write(clone / ".git/modules/lib/HEAD", "ref: refs/heads/none\n");  // as when its clone was cut off
  fakes::need(update());
  EXPECT_EQ(user.read(clone / "lib/code"), "third\n");

  fs::remove_all(clone);
  user.git({"config", "--global", "protocol.file.allow", "user"}, user.home());  // as if its server were away
  EXPECT_EQ(user.read(fakes::need(update()) / "code"), "with the newest\n");
}

TEST_F(ProjectClones, ShowTheTokenToNobodyButTheirServer) {
  const auto known = "Basic " + toBase64("x-access-token:t0ken");
  std::atomic<int> sentOn = 0, told = 0;
  // Has what git wants first of a repository, and so hears more of it.
  http::Server other([&](http::Request& request, http::ResponseWriter& reply) {
    told += request.headers.has("Authorization");
    if (request.path == "/app/info/refs") (void)reply.write(std::string(40, '1') + "\trefs/heads/main\n");
  });
  http::Server server([&](http::Request& request, http::ResponseWriter& reply) {
    bool isKnown = request.headers.get("Authorization") == known;
    sentOn += isKnown;
    reply.headers().set("WWW-Authenticate", "Basic");
    reply.headers().set("Location", fmt::format("http://127.0.0.1:{}/app/info/refs?{}", other.port(), request.query));
    reply.start(isKnown ? 302 : 401);
  });
  fakes::need(other.listen());
  fakes::need(server.listen());
  user.program("path/git", R"(echo "$*" >> "$HOME/calls"; exec /usr/bin/git "$@")");
  user.git({"config", "--global", "credential.helper", "store"}, user.home());
  auto url = fmt::format("http://127.0.0.1:{}/app", server.port());
  EXPECT_FALSE(cloneOrUpdate(user.patience, isBusy, user.home() / "clones", {"t0ken", url}, "main"));
  EXPECT_GT(sentOn, 0);
  EXPECT_EQ(told, 0);
  EXPECT_THAT(user.read("calls"), AllOf(HasSubstr("clone --quiet"), Not(HasSubstr("t0ken"))));
  EXPECT_EQ(user.read(".git-credentials"), "(none)");
}

// Hosts tell only who has the token where a renamed repository is.
TEST_F(ProjectClones, AreMadeOfRenamedRepositories) {
  http::Server server([&](http::Request& request, http::ResponseWriter& reply) {
    reply.headers().set("WWW-Authenticate", "Basic");
    if (!request.headers.has("Authorization")) return (void)reply.start(401);
    auto path = request.path + (request.query.empty() ? "" : "?" + request.query);
    reply.headers().set("Location", "/new" + path.substr(path.find('/', 1)));
    if (request.path.starts_with("/old/")) return (void)reply.start(302);
    bool isFirst = request.method == "GET";
    Command command{.program = "git", .arguments = {"upload-pack", "--stateless-rpc", user.origin}};
    if (isFirst) command.arguments.insert(command.arguments.end() - 1, "--advertise-refs");
    auto said = run(user.patience, command, request.body().value_or(""));
    reply.headers().set("Content-Type", isFirst ? "application/x-git-upload-pack-advertisement"
                                                : "application/x-git-upload-pack-result");
    (void)reply.write((isFirst ? "001e# service=git-upload-pack\n0000" : "") + said.output);
  });
  fakes::need(server.listen());
  auto url = fmt::format("http://127.0.0.1:{}/old/app", server.port());
  auto clone = fakes::need(cloneOrUpdate(user.patience, isBusy, user.home() / "clones", {"t0ken", url}, "main"));
  EXPECT_EQ(user.git({"rev-parse", "HEAD"}, clone), user.git({"rev-parse", "HEAD"}));
}

TEST_F(ProjectClones, CanBePushedFromWithATokenOfTheirOwn) {
  fakes::Cloud cloud;
  cloud.replace("/code-agent/repo-token",
                fakes::answers(200, R"({"Token": "new", "RepoURL": "https://git.test/app"})"));
  fakes::need(user.bridge->configuration().update([&](Config& config) { config.apiBase = cloud.apiBase(); }));
  auto token = [&](const fs::path& folder) {
    return fakes::need(signInFor(user.patience, *user.bridge, folder))["PELORA_REPOSITORY_TOKEN"];
  };
  EXPECT_EQ(token(user.repository), "");
  auto clone = fakes::need(
      cloneOrUpdate(user.patience, isBusy, user.home() / "clones", {"old", "https://git.test/app", 7, 4}, "main"));
  EXPECT_EQ(token(clone), "new");
  EXPECT_EQ(cloud.calls("/code-agent/repo-token").back().body, R"({"ConnectorID":4,"ProjectID":7})");
  user.git({"remote", "set-url", "origin", "https://elsewhere.test/app"}, clone);
  EXPECT_EQ(token(clone), "");
}

TEST_F(ProjectClones, TellWhatIsWrong) {
  EXPECT_EQ(update("--output=x").error().text(), "not the name of a branch: --output=x");
  EXPECT_EQ(update("none").error().text(), "git clone failed: fatal: Remote branch none not found in upstream origin");
  EXPECT_FALSE(fs::exists(user.home() / "clones/git-test-app"));
  user.write("clones/git-test-app/file", "");
  EXPECT_THAT(update().error().text(), HasSubstr("already exists and is not an empty directory"));
}

TEST(WayTo, AsksForTheProxyThatTheServerNeeds) {
  fakes::Variable proxy("https_proxy", "http://office:3128"), direct("no_proxy", ".corp");
  EXPECT_EQ(wayTo(Context(), "https://far.test/app")["https_proxy"], "http://office:3128");
  EXPECT_EQ(wayTo(Context(), "https://git.corp/app")["https_proxy"], "");
  EXPECT_TRUE(wayTo(Context(), "git@far.test:app").empty()) << "its large files may need one";
}

TEST(RepoToken, IsLentByTheService) {
  fakes::Cloud cloud;
  fakes::TestBridge bridge({}, [&](Config& config) { config.apiBase = cloud.apiBase(); });
  auto fetched = [&](int status, const std::string& body) {
    cloud.replace("/code-agent/repo-token", fakes::answers(status, body));
    auto access = fetchRepoToken({}, *bridge, 0, 4);
    return access ? access->token + " " + access->url : access.error().text();
  };
  EXPECT_EQ(fetched(200, R"({"Token": "t", "RepoURL": "https://host/a"})"), "t https://host/a");
  EXPECT_EQ(cloud.calls("/code-agent/repo-token").back().body, R"({"ConnectorID":4,"ProjectID":0})");
  EXPECT_EQ(fetched(200, R"({"Token": "t"})"), "the backend returned no usable repo credential");
  EXPECT_EQ(fetched(200, "<html>"), "malformed repo token response");
  EXPECT_EQ(fetched(404, "{}"), "repo token request failed (HTTP 404)");
  fakes::need(bridge->configuration().update([](Config& config) { config.accessToken = ""; }));
  EXPECT_EQ(fetched(200, "{}"), "not signed in - open the app and sign in first");
}

}  // namespace
}  // namespace pelora::agents
