/*
 * Follows an organisation's skills from a fake cloud to an agent. Tests set what `service` offers,
 * `start` runs the loop `keepUp` as a task of the bridge, and the loop fills `skills`, from which
 * the toolbox answers with instructions, prompts and the `load_skill` tool. The loop has its own
 * pace, so tests wait for an outcome with `expectSoon` or for requests with `cloud.calls(path,
 * count)`. Some call `skills.refresh` instead of starting the loop, to have one request at a known
 * moment.
 */
#include "chat/skills.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "base/crypto.h"
#include "base/product_settings.h"
#include "base/secrets.h"
#include "chat/installed_skills.h"
#include "chat/skill_prompts.h"
#include "chat/system_prompt.h"
#include "fakes/bridge.h"
#include "fakes/cloud_skills.h"
#include "fakes/patience.h"
#include "http/replies.h"

namespace pelora::chat {
namespace {

using fakes::CloudSkill;

// The order of the members matters: the bridge takes its address from `cloud`, and `skills` and
// `toolbox` are built on the bridge. They are destroyed the other way round.
class SkillsTest : public testing::Test {
 protected:
  SkillsTest() {
    ::setenv("XDG_CONFIG_HOME", configurations.path().c_str(), 1);
    addSkills(toolbox, skills);
  }
  ~SkillsTest() override {
    // The loop uses `skills`, which is destroyed before the bridge, so it has to end here, while
    // all members still exist.
    bridge->tasks().stop();
    ::unsetenv("XDG_CONFIG_HOME");
  }

  void start() {
    ASSERT_TRUE(bridge->tasks().start("skills", [this](const Context& context) { skills.keepUp(context); }));
  }

  std::string keys() {
    std::string keys;
    for (const auto& [key, skill] : skills.all()) keys += key + " ";
    return keys;
  }

  // Whatever the loop does, it ends up with these.
  void expectSoon(const std::string& expected) {
    // One moment with the expected keys is enough; after 20 seconds the comparison below shows
    // what was there instead.
    for (auto end = Clock::now() + 20s; keys() != expected && Clock::now() < end;) std::this_thread::yield();
    EXPECT_EQ(keys(), expected);
  }

  std::string load(const std::string& arguments) {
    auto result = toolbox.invokeTool(context, "load_skill", {arguments});
    return result ? result->text : result.error().text();
  }

  // How often a skill's text was asked for.
  std::size_t fetched() const {
    auto isText = [](const auto& call) {
      // A text's path is this prefix and the skill's id, so it ends in a digit, unlike that of the
      // list or the events.
      return call.path.starts_with(product::cloud::skills) && std::isdigit(call.path.back()) != 0;
    };
    auto calls = cloud.calls();
    return std::size_t(std::count_if(calls.begin(), calls.end(), isText));
  }

  const Context context = fakes::patience();
  fakes::Folder configurations;
  fakes::Cloud cloud;
  fakes::CloudSkills service{cloud};
  fakes::TestBridge bridge{{}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  Skills skills{*bridge, 20ms};
  Toolbox toolbox{*bridge};
};

TEST_F(SkillsTest, OneThatCannotBeReadKeepsNoOtherAway) {
  // The list is replaced below, but the text of skill 2 still comes from here. The first entry's
  // key is a number and can't be read; the loop must pass over it and go on.
  service.set({{2, "tests", "", "", "Test it."}});
  cloud.replace(std::string(product::cloud::skillList), [](http::Request&, http::ResponseWriter& reply) {
    http::writeJSONText(reply, 200, R"([{"ID":1,"Key":7},{"ID":2,"Key":"tests","Version":1}])");
  });
  start();
  expectSoon("tests ");
}

TEST_F(SkillsTest, ReachAnAgentThatAsksAtOnce) {
  // What is left out here shows the defaults further down: version 1, on demand, and the key where
  // there is no name.
  service.set({{1, "tone", "Our tone", "How we write", " Be kind. \n", "always_on", 4},
               {2, "brief", "", "", "Be brief.", "always_on"},
               {3, "re\"lease", "Releases", "", "Tag it.\n", "on_demand", 7},
               {4, "tests", "", "", "Test it."},
               {.id = 5, .key = "old", .deleted = true}});
  start();
  // Nothing waits for the loop here, so `instructions` has to wait for the first skills itself.
  // They come in the order of their keys, "brief" before "tone", though the service lists them the
  // other way, and the texts lose their outer blanks.
  EXPECT_EQ(toolbox.prompts().instructions(context),
            "# Organisation skills (always-on)\n\nThe following operational instructions are maintained in Pelora and "
            "apply to every conversation on this server.\n"
            "\n---\n\n## brief\n\nBe brief.\n"
            "\n---\n\n## Our tone\n\n_How we write_\n\nBe kind.\n");
  auto listed = toolbox.list(context, {ToolGroup::skills});
  ASSERT_EQ(listed.size(), 1u);
  EXPECT_THAT(listed[0].text, testing::HasSubstr(R"(Available skills:\n- re\"lease: Releases\n- tests: tests\n")"));

  // The key's quote is escaped twice, once within the quoted key in the text and once more by the
  // JSON around it.
  constexpr auto release = R"(# Releases\n\n_Skill \"re\\\"lease\" from Pelora, version 7._\n\nTag it.)";
  const std::pair<const char*, std::string> loads[] = {
      {R"({"name":" re\"lease "})", fmt::format(R"({{"content":[{{"type":"text","text":"{}"}}]}})", release)},
      {R"({"name":"old"})", R"(load_skill: no skill with key "old"; available: brief, re"lease, tests, tone)"},
      {R"({"name":5})", "load_skill: 'name' argument is required"},
      {R"({})", "load_skill: 'name' argument is required"},
  };
  for (const auto& [arguments, expected] : loads) EXPECT_EQ(load(arguments), expected);
  // A skill that is always on isn't listed in the tool's description, but it can be loaded by its
  // key all the same.
  EXPECT_THAT(load(R"({"name":"tone"})"), testing::HasSubstr("Be kind."));

  EXPECT_EQ(json::encode(toolbox.prompts().list()),
            R"([{"name":"re\"lease","description":"Releases"},{"name":"tests","description":"tests"}])");
  EXPECT_THAT(toolbox.prompts().find(context, "tests ")->text, testing::EndsWith("Test it."));
  EXPECT_FALSE(toolbox.prompts().find(context, "old"));

  std::vector<std::string> reports;
  // Two reports come from `instructions` and three from loads: skills 3 and 1 by the tool, skill 4
  // by `find`. Loads that failed and mere lists report nothing.
  for (const auto& call : cloud.calls(product::cloud::skillDeliveries, 5)) reports.push_back(call.body);
  EXPECT_THAT(reports, testing::UnorderedElementsAre(
                           R"({"Action":"mcp-instructions","Harness":"bridge-mcp","SkillID":2,"Version":1})",
                           R"({"Action":"mcp-instructions","Harness":"bridge-mcp","SkillID":1,"Version":4})",
                           R"({"Action":"mcp-load","Harness":"bridge-mcp","SkillID":3,"Version":7})",
                           R"({"Action":"mcp-load","Harness":"bridge-mcp","SkillID":1,"Version":4})",
                           R"({"Action":"mcp-load","Harness":"bridge-mcp","SkillID":4,"Version":1})"));
}

TEST_F(SkillsTest, ThoseForEveryConversationDoNotWaitForOthers) {
  service.set({{1, "slow"}, {2, "tone", "", "", "Be kind.", "always_on"}});
  cloud.replace(fmt::format("{}1", product::cloud::skills), fakes::hangs());
  start();
  EXPECT_THAT(toolbox.prompts().instructions(context), testing::HasSubstr("Be kind."));
}

TEST_F(SkillsTest, AnAgentMayAskForOneBeforeItHasArrived) {
  service.set({{1, "tests", "", "", "Test it."}});
  // The request may run before the loop starts, when no skill is known; it must then wait and not
  // answer that there is none.
  auto loaded = std::async(std::launch::async, [&] { return load(R"({"name":"tests"})"); });
  start();
  EXPECT_THAT(loaded.get(), testing::HasSubstr("Test it."));
}

TEST_F(SkillsTest, FollowTheService) {
  service.set({{1, "a"}, {2, "b"}});
  start();
  expectSoon("a b ");
  // Waits until the loop listens for events, so that the change below reaches it as news.
  cloud.calls(product::cloud::skillEvents, 1);
  EXPECT_FALSE(toolbox.awaitChange(Context().within(0s))) << "an agent that has just asked needn't ask again";
  // Version 2 of b can't be fetched, so b disappears: its outdated text isn't kept. The error for
  // b then says that more is on its way.
  service.set({{1, "a"}, {.id = 2, .key = "b", .version = 2, .status = 500}, {3, "c"}});
  expectSoon("a c ");
  EXPECT_TRUE(toolbox.awaitChange(context));
  EXPECT_EQ(load(R"({"name":"b"})"),
            R"(load_skill: no skill with key "b"; available: a, c; others are still on their way, )"
            "so try again in a minute");
  service.set({});
  expectSoon("");
}

TEST_F(SkillsTest, AFailedRequestCostsOnlyWhatHasChanged) {
  const auto second = fmt::format("{}2", product::cloud::skills);
  service.set({{1, "a"}, {2, "b"}});
  start();
  expectSoon("a b ");
  cloud.calls(product::cloud::skillEvents, 1);
  // The text of b now fails, yet b stays, as its version is the same and nothing needs fetching.
  // Version 2 has to be fetched, so b is gone until the service's own answer is back.
  cloud.replace(second, fakes::answers(503));
  service.set({{1, "a"}, {2, "b"}, {3, "c"}});
  expectSoon("a b c ");
  service.set({{1, "a"}, {.id = 2, .key = "b", .version = 2}, {3, "c"}});
  expectSoon("a c ");
  cloud.replace(second);
  expectSoon("a b c ");  // without any news
}

TEST_F(SkillsTest, AreFetchedOnceHoweverOftenTheServiceIsAsked) {
  std::vector<CloudSkill> many;
  for (std::uint64_t id = 1; id <= 20; ++id) many.push_back({id, fmt::format("k{}", id)});
  service.set(many);
  // Without events the loop asks for the list again and again, and after five lists each of the 20
  // texts has still been fetched once.
  cloud.replace(std::string(product::cloud::skillEvents), fakes::answers(503));
  start();
  cloud.calls(product::cloud::skillList, 5);
  EXPECT_EQ(fetched(), 20u);

  // Index 4 is the skill with id 5. `listed` is counted after the change, so the three further
  // lists tell of version 2, and one more text makes 21.
  many[4].version = 2;
  service.set(many);
  auto listed = cloud.calls(product::cloud::skillList).size();
  cloud.calls(product::cloud::skillList, listed + 3);
  EXPECT_EQ(fetched(), 21u);
}

TEST_F(SkillsTest, ManyChangesAtOnceAreOne) {
  service.set({{1, "a"}});
  // Each connection gets 100 events in one piece, and the list changes after them. One list per
  // event would be 100 requests, so the limit of 20 holds only if events that arrive together are
  // answered as one.
  cloud.replace(std::string(product::cloud::skillEvents), [&](http::Request&, http::ResponseWriter& reply) {
    http::startEventStream(reply);
    std::string events;
    for (int i = 0; i < 100; ++i) events += http::eventFrame("skills", "{}");
    (void)reply.write(events);
    service.set({{2, "b"}});
  });
  start();
  expectSoon("b ");
  EXPECT_LT(cloud.calls(product::cloud::skillList).size(), 20u);
}

TEST_F(SkillsTest, AToolServerBeginsWithWhatTheDaemonHas) {
  http::RouteTable routes;
  for (const auto& route : skills.room().routes) ASSERT_TRUE(routes.add(route));
  http::Server daemon(http::guarded(routes));
  ASSERT_TRUE(daemon.listen());
  service.set({{1, "a", "", "", "Be kind."}, {2, "b"}});
  start();
  expectSoon("a b ");
  const auto before = cloud.calls().size();

  // Account 7 is the daemon's own and gets both skills; account 8 must get none, and its skills
  // don't count as complete.
  for (std::uint64_t user : {7, 8}) {
    fakes::TestBridge process{{}, [&](Config& config) {
                                config.apiBase = cloud.apiBase();
                                config.userID = user;
                                config.bridgePort = daemon.port();
                              }};
    Skills own(*process);
    own.takeFromDaemon(context);
    auto known = own.all();
    EXPECT_EQ(known.size(), user == 7 ? 2u : 0u);
    EXPECT_EQ(own.areComplete(), user == 7);
    for (const auto& [key, skill] : known) EXPECT_EQ(*skill, *skills.all()[key]);
  }
  EXPECT_LE(cloud.calls().size(), before + 2) << "those of the daemon's own loop";
}

// A service that is down must neither cost the skills that are known nor hold up an agent.
TEST_F(SkillsTest, SurviveAnUnreachableService) {
  service.set({{1, "a"}});
  ASSERT_TRUE(skills.refresh(context));
  // The last answer looks like a valid empty list but breaks off; taking it at its word would
  // delete the skill.
  for (const auto& answer : {fakes::answers(503), fakes::answers(200, "<html>Sign in</html>"), fakes::cutsOff("[]")}) {
    cloud.replace(std::string(product::cloud::skillList), answer);
    EXPECT_FALSE(skills.refresh(context));
    EXPECT_EQ(keys(), "a ");
  }
}

TEST_F(SkillsTest, BelongToTheirAccount) {
  cloud.signIn("other-token", 8);
  service.set({{1, "mine", "", "", "Secret.", "always_on"}, {3, "mine, too", "", "", "Also.", "always_on"}});
  service.set({{2, "yours", "", "", "Other.", "always_on"}}, "other-token");
  Event hasSignedIn;
  // Holds the first report back until the account has changed. The second waits behind it, which
  // is why one call is seen below, and it leaves when the other account is signed in: it must
  // still carry the token of the account that it tells of.
  cloud.replace(std::string(product::cloud::skillDeliveries), [=](http::Request& request, http::ResponseWriter& reply) {
    (void)hasSignedIn.await(request.context);
    http::writeJSONText(reply, 200, "{}");
  });
  start();
  EXPECT_THAT(toolbox.prompts().instructions(context), testing::HasSubstr("Secret."));
  EXPECT_EQ(cloud.calls(product::cloud::skillDeliveries, 1).size(), 1u);
  ASSERT_TRUE(bridge->configuration().update([](Config& config) {
    config.accessToken = "other-token";
    config.userID = 8;
  }));
  hasSignedIn.set();
  for (const auto& report : cloud.calls(product::cloud::skillDeliveries, 2)) {
    EXPECT_EQ(report.headers.get("Authorization"), "Bearer access-token");
  }
  // Read without waiting: the former account's skills may not show even for a moment after the
  // change.
  EXPECT_THAT(keys(), testing::Not(testing::HasSubstr("mine")));
  auto text = toolbox.prompts().instructions(context);
  EXPECT_THAT(text, testing::AllOf(testing::HasSubstr("Other."), testing::Not(testing::HasSubstr("Secret."))));
}

TEST_F(SkillsTest, AnAgentsSessionGetsThemOnceAndWhenTheyHaveChanged) {
  // `known` stands for one agent's session and carries what it was told from call to call. An
  // unchanged set gives an empty text, and a changed one comes with a notice before it.
  std::string known;
  auto told = [&] {
    EXPECT_TRUE(skills.refresh(context));
    return alwaysOnInstructions(skills, context, known);
  };
  service.set({{2, "tone", "", "", "Be kind.", "always_on"}});
  EXPECT_THAT(told(), testing::EndsWith("\n\nBe kind.\n\n\n"));
  EXPECT_EQ(told(), "");
  service.set({{2, "tone", "", "", "Be brief.", "always_on", 2, "b"}});
  EXPECT_THAT(told(), testing::AllOf(testing::StartsWith("These have changed"), testing::HasSubstr("Be brief.")));
  EXPECT_EQ(cloud.calls(product::cloud::skillDeliveries, 2).size(), 2u) << "the service learns of what was told";
  EXPECT_THAT(localInstructions(skills, context), testing::EndsWith("\n\nBe brief.\n")) << "models have no session";
}

TEST_F(SkillsTest, AreNotGivenTwiceWhenTheyAreInstalled) {
  auto file = configurations.path() / "SKILL.md";
  ASSERT_TRUE(files::create(file, "Be kind."));
  service.set({{9, "tone", "", "", "Be kind.", "always_on", 3, "abc"}});
  start();

  // The skill is left out of the instructions only if origin, tenant, skill, revision and content
  // hash agree with the service and the file has the recorded hash.
  const auto installed =
      fmt::format(R"({{"wiki_url":"{0}/","tenant_id":3,"skills":{{"tone":{{"source_origin":"{0}","source_tenant_id":3,)"
                  R"("source_skill_id":9,"source_revision":3,"source_content_hash":"abc","target_paths":["{1}"],)"
                  R"("target_hashes":{{"{1}":"{2}"}}}}}}}})",
                  text::replaceAll(cloud.apiBase(), "/api", ""), file.string(), toHex(sha256("Be kind.")));
  // Each case after the first spoils one of these conditions; replacing "abc" with itself leaves
  // the lock file as it is.
  const struct {
    const char *from, *to;  // what is different in the lock file
    bool given;
  } cases[] = {
      {"abc", "abc", false},
      {R"("source_revision":3)", R"("source_revision":2)", true},
      {R"("source_skill_id":9)", R"("source_skill_id":8)", true},
      {R"("abc")", R"("abd")", true},
      {R"("tenant_id":3,"skills")", R"("tenant_id":4,"skills")", true},
      {R"("source_origin":"http:)", R"("source_origin":"https:)", true},
      {R"("target_hashes")", R"("hashes")", true},
  };
  auto folder = configurations.path() / "pelora" / "service";
  ASSERT_TRUE(files::makeFolders(folder));
  for (const auto& [from, to, given] : cases) {
    ASSERT_TRUE(files::replace(folder / "sync.lock", text::replaceAll(installed, from, to)));
    EXPECT_EQ(toolbox.prompts().instructions(context).empty(), !given) << from;
  }
  // The last case left a lock file without usable hashes; the checks below need one that agrees
  // with the service.
  ASSERT_TRUE(files::replace(folder / "sync.lock", installed));
  std::string known;
  EXPECT_THAT(alwaysOnInstructions(skills, context, known), testing::HasSubstr("Be kind."))
      << "not all agents see the file";
  ASSERT_TRUE(files::replace(file, "Be rude."));
  EXPECT_FALSE(toolbox.prompts().instructions(context).empty()) << "somebody has changed the file";
}

}  // namespace
}  // namespace pelora::chat
