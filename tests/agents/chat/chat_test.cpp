#include "agents/chat/chat.h"

#include <gmock/gmock.h>

#include <list>

#include "agents/machine.h"
#include "fakes/call.h"
#include "fakes/cloud.h"
#include "wiki/schema.h"
#include "wiki/wiki.h"

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;

namespace pelora::agents {
namespace {

const std::string done = "data: [DONE]\n\n";

std::string content(std::string_view text) { return fmt::format(R"("content":"{}")", text); }

struct Service {
  fakes::Cloud cloud;
};

class ChatTest : public testing::Test, public Service, public Machine {
 protected:
  ChatTest() : Machine({wiki::schema()}, [this](Config& config) { config.apiBase = cloud.apiBase(); }) {
    cloud.replace("/chat/", fakes::answers(200, "{}"));
  }

  void TearDown() override { bridge->tasks().stop(); }

  // Passes for an agent's program, which also notes what it was told, a line for each start.
  void install(const std::string& agent, const std::string& script) {
    constexpr auto note =
        "cat > ~/prompt; told=\"$* $(cat ~/prompt)\"; echo \"$told\" | tr '\\n' ' ' >> \"{0}\"; echo >> \"{0}\"\n";
    program("path/" + agent, fmt::format(note, notes) + script);
  }
  std::vector<std::string> starts() const {
    auto text = files::read(notes).value_or("");
    std::vector<std::string> lines;
    for (auto line : text::split(text::trim(text), "\n")) lines.emplace_back(line);
    return lines;
  }

  // What the user and the agent have said in turn, and more members of the request.
  fakes::Recorder say(const std::vector<std::string>& said, const std::string& more = R"("ConversationID":" 42 ")") {
    std::string messages;
    for (std::size_t i = 0; i < said.size(); ++i) {
      messages += fmt::format(R"({}{{"Role":"{}","Content":"{}"}})", i == 0 ? "" : ",",
                              i % 2 == 0 ? "user" : "assistant", said[i]);
    }
    auto body = fmt::format(R"({{"Messages":[{}],"DisableGrounding":true,{}}})", messages, more);
    return fakes::call(asked->room(), "POST", "/code-agent/chat", body, {}, patience);
  }

  // The answers that the service has got.
  std::vector<std::string> stored(std::size_t atLeast = 0) {
    std::vector<std::string> answers;
    for (const auto& call : cloud.calls("/chat/42/append", atLeast)) answers.push_back(call.body);
    return answers;
  }

  const std::string notes = home() / "notes";
  Broker broker{*bridge};
  ModelGateway gateway{*bridge};
  wiki::Wiki wiki{*bridge, {}};
  chat::Skills skills{*bridge};
  chat::Answers answers{*bridge};
  chat::BuilderTools builder{*bridge};
  Chat chat{*bridge, launcher, broker, gateway, wiki, skills, answers, builder, {.between = 100ms}};
  Chat* asked = &chat;
};

TEST_F(ChatTest, RefusesWhatNoAgentCanAnswer) {
  install("codex", "");
  std::string images = R"({"Name":"a"})";
  for (int i = 0; i < 10; ++i) images += R"(,{"Name":"a"})";
  const std::pair<std::string, const char*> cases[] = {
      {R"("Cli":" Cursor")", "unsupported cli: cursor (expected claude or codex)"},
      {R"("Images":[{"Name":"a"}])", "direct image input is supported for Codex CLI chat only"},
      {fmt::format(R"("Cli":"codex","Images":[{}])", images), "too many images: maximum 10"},
      {R"("Cli":"codex","Messages":[{"Role":"assistant","Content":"Hi"}])", "at least one user message is required"},
      {R"("Cli":"codex","OpenRouterBaseURL":"http://x")", "OpenRouter execution credential is incomplete"},
      {R"("Cli":"claude")", "claude CLI not found on PATH. Install it and ensure it is signed in."},
      {R"("Cli":7)", "bad JSON: Cli: a text expected"},
  };
  for (const auto& [members, error] : cases) {
    auto reply = say({"Hi"}, members);
    EXPECT_EQ(reply.status, 400) << error;
    EXPECT_THAT(reply.body, HasSubstr(fmt::format(R"({{"error":"{})", error)));
  }
  EXPECT_THAT(starts(), ElementsAre(""));
}

TEST_F(ChatTest, StoresAnAnswerInAConversationOfTheService) {
  install("claude", "echo One; echo two >&2");
  auto reply = say({"Hi"});
  EXPECT_THAT(reply.body, AllOf(HasSubstr("Starting Claude..."), HasSubstr(content("One\\n")),
                                HasSubstr(content("two\\n")), EndsWith(done)));
  EXPECT_EQ(reply.headers().get("X-Pelora-Conversation-Id"), "42");
  EXPECT_EQ(reply.headers().get("X-Pelora-Bridge-Owns-Persistence"), "1");
  ASSERT_THAT(stored(1), SizeIs(1));
  EXPECT_THAT(stored()[0], AllOf(HasSubstr("One\\n"), HasSubstr(R"("Model":"cli:claude")")));

  for (const auto* none : {R"("ConversationID":"x\r\ny")", R"("ConversationID":"42","Mode":" Complete ")"}) {
    auto other = say({"Hi"}, none);
    EXPECT_THAT(other.body, EndsWith(done));
    EXPECT_THAT(other.headers().get("X-Pelora-Conversation-Id"),
                testing::AnyOf("x  y", testing::StartsWith("cli-chat-")));
    EXPECT_FALSE(other.headers().has("X-Pelora-Bridge-Owns-Persistence"));
  }
  bridge->tasks().finish(patience);
  EXPECT_THAT(stored(), SizeIs(1));
}

TEST_F(ChatTest, TheFirstOneHasTheSignInThatOnlyTheShellLeadsTo) {
  ::unsetenv("CLAUDE_CONFIG_DIR");
  ASSERT_TRUE(files::replace(home() / ".bash_profile", "export CLAUDE_CONFIG_DIR=~/firm\n"));
  ASSERT_TRUE(files::makeFolders(home() / "firm"));
  ASSERT_TRUE(files::create(home() / "firm/settings.json", R"({"env":{"ANTHROPIC_API_KEY":"of the firm"}})"));
  install("claude", "echo \"$ANTHROPIC_API_KEY\"");
  EXPECT_THAT(say({"Hi"}).body, HasSubstr(content("of the firm\\n")));
}

TEST_F(ChatTest, AnAgentGoesOnWithWhatItKnows) {
  install("claude", "case \"$told\" in *broken*) exit 1;; esac; echo ok");
  auto sessionAfter = [](const std::string& start, std::string_view option) {
    auto at = start.find(option);
    return at == start.npos ? "" : start.substr(at + option.size(), 36);
  };
  say({"broken"});  // the program may never have known this session
  say({"one"});
  say({"one", "ok", "two"});
  say({"one", "ok", "two", "ok", "asked another agent", "ok", "three"});
  say({"one", "ok", "two", "ok", "asked another agent", "ok", "three", "ok", "broken"});
  say({"one", "ok", "two", "ok", "asked another agent", "ok", "three", "ok", "broken", "ok", "four"});
  auto all = starts();
  ASSERT_THAT(all, SizeIs(6));
  auto first = sessionAfter(all[1], "--session-id ");
  EXPECT_THAT(first, SizeIs(36));
  EXPECT_NE(first, sessionAfter(all[0], "--session-id "));
  EXPECT_EQ(sessionAfter(all[2], "--resume "), first);
  EXPECT_THAT(all[2], Not(HasSubstr("Conversation so far")));
  auto second = sessionAfter(all[3], "--session-id ");
  EXPECT_THAT(all[3], HasSubstr("User: asked another agent"));
  EXPECT_EQ(sessionAfter(all[4], "--resume "), second);
  EXPECT_NE(sessionAfter(all[5], "--session-id "), "") << "the one that failed isn't used again";
}

TEST_F(ChatTest, AnAgentHearsOfAnswersThatAreNotItsOwn) {
  install("claude", "echo ok");
  install("codex", R"(
    echo '{"type":"thread.started","thread_id":"0190c1a2-1111-7222-8333-444455556666"}'
    echo '{"type":"item.completed","item":{"type":"agent_message","text":"ok"}}')");
  const std::string codex = R"("Cli":"codex","ConversationID":"42")";
  say({"Shorten"});
  say({"Shorten", "by claude", "Shorten"}, codex);
  say({"Shorten", "by claude", "Shorten", "by codex", "Translate"});
  say({"Shorten"}, codex);  // instead of all that
  say({"Shorten", "by codex", "Translate"});
  auto all = starts();
  ASSERT_THAT(all, SizeIs(5));
  EXPECT_THAT(all[2], HasSubstr("by codex"));
  EXPECT_THAT(all[4], HasSubstr("by codex"));
}

TEST_F(ChatTest, AnAgentHearsOfTheOpenDocumentWhenItHasChanged) {
  install("claude", "echo ok");
  const std::string large(60'000, 'x');
  std::string said;
  auto promptWith = [&](const std::string& document) {
    said += R"(,{"Role":"user","Content":"Next"})";
    auto body = fmt::format(R"({{"ConversationID":"42","Messages":[{{"Role":"system","Content":"Be kind."}},)"
                            R"({{"Role":"System","Content":"{}"}}{}]}})",
                            document, said);
    fakes::call(asked->room(), "POST", "/code-agent/chat", body, {}, patience);
    return files::read(home() / "prompt").value();
  };
  EXPECT_THAT(promptWith("Draft"), HasSubstr("Conversation so far:\n\nContext: Be kind.\n\nContext: Draft\n\n"));
  EXPECT_EQ(promptWith("Draft"), "Next");
  EXPECT_EQ(promptWith("Final"),
            "Each \"Context:\" given before is out of date.\n\n"
            "Context: Be kind.\n\nContext: Final\n\nUser request:\nNext");
  EXPECT_EQ(promptWith("Final"), "Next");
  EXPECT_EQ(promptWith("Draft"),
            "Each \"Context:\" given before is out of date.\n\n"
            "Context: Be kind.\n\nContext: Draft\n\nUser request:\nNext");
  EXPECT_THAT(promptWith(large), HasSubstr("Conversation so far")) << "a few of these would be too much for a session";
  EXPECT_EQ(promptWith(large), "Next");
}

TEST_F(ChatTest, AnAgentIsToldTheSkillsThatItsSessionLacks) {
  install("claude", "echo ok");
  std::string skills = "Be kind.";
  auto tell = [&](const Context&, std::string& known) {
    return std::exchange(known, skills) == skills ? "" : skills + "\n\n";
  };
  Launcher telling{*bridge, {.patience = 30s}, tell};
  Chat told{*bridge, telling, broker, gateway, wiki, this->skills, answers, builder};
  asked = &told;
  const std::string prompt = home() / "prompt";
  auto lastPrompt = [&] { return files::read(prompt).value(); };
  say({"one"});
  EXPECT_THAT(lastPrompt(), StartsWith("Be kind.\n\nYou are Pelora"));
  say({"one", "ok", "two"});
  EXPECT_EQ(lastPrompt(), "two");
  skills = "Be brief.";
  say({"one", "ok", "two", "ok", "three"});
  EXPECT_EQ(lastPrompt(), "Be brief.\n\nthree");
  say({"one", "ok", "two", "ok", "three", "ok", "four"});
  EXPECT_EQ(lastPrompt(), "four");
  say({"one"}, R"("Mode":"complete")");
  EXPECT_THAT(lastPrompt(), StartsWith("You are Pelora")) << "a single answer for a program";
  bridge->tasks().stop();  // the last one still uses `told`
}

TEST_F(ChatTest, EachConversationHasAFolderOfItsOwn) {
  install("claude", "ls; pwd > notes.md");
  say({"one"});
  EXPECT_THAT(say({"two"}, R"("ConversationID":"43")").body, Not(HasSubstr("notes.md")));
  EXPECT_THAT(say({"three"}).body, HasSubstr("notes.md"));
}

TEST_F(ChatTest, ForgetsWhatTheUserHasTakenBack) {
  install("claude", "echo ok");
  say({"My password is hunter2"});
  say({"What is a wiki?"});
  ASSERT_THAT(starts(), SizeIs(2));
  EXPECT_THAT(starts()[1], HasSubstr("--session-id"));
}

TEST_F(ChatTest, LeavesARunAloneWhoseNameItIsGiven) {
  install("claude", "echo ok");
  bool stopped = false;
  auto run = bridge->generations().add(bridge.account(), "run-1", "claude", [&] { stopped = true; });
  EXPECT_THAT(say({"Hi"}, R"("ConversationID":"run-1")").body, HasSubstr(content("ok\\n")));
  EXPECT_FALSE(stopped);
}

TEST_F(ChatTest, EndsAnAnswerThatHasNoEnd) {
  install("claude", "yes \"$(head -c 60000 /dev/zero | tr '\\0' x)\"");
  auto reply = say({"Hi"});
  EXPECT_LT(reply.body.size(), 20'000'000);
  EXPECT_THAT(reply.body.substr(reply.body.size() - 500), HasSubstr("the agent's answer had no end"));
  EXPECT_THAT(stored(), IsEmpty());
}

TEST_F(ChatTest, ABrokenAnswerIsKeptButNeverToldAsWhole) {
  install("claude", R"(
    echo '{"type":"stream_event","event":{"delta":{"type":"text_delta","text":"Build the login page, then"}}}'
    exit 1)");
  EXPECT_THAT(say({"Hi"}).body, AllOf(HasSubstr("login page, then"), HasSubstr("event: error"), HasSubstr("broke off"),
                                      HasSubstr(R"("code":"cli_error")"), EndsWith(done)));
  EXPECT_THAT(stored(1), ElementsAre(HasSubstr("Build the login page, then")));

  install("claude", R"(
    echo '{"type":"assistant","message":{"model":"<synthetic>","content":[{"type":"text","text":"Credit balance is too low"}]}}'
    exit 1)");
  EXPECT_THAT(say({"Hi"}).body, AllOf(HasSubstr("did not return a response"), HasSubstr(R"("code":"cli_usage")")));
  bridge->tasks().finish(patience);
  EXPECT_THAT(stored(), SizeIs(1));
}

TEST_F(ChatTest, TellsAtOnceWhatIsWrong) {
  install("codex", R"(
    echo '{"type":"turn.failed","error":{"message":"No such model"}}'
    echo Warning >&2
    exit 3)");
  auto reply = say({"Hi"}, R"("Cli":"codex","Images":[{"Name":"a.png","ContentType":"image/png","Data":"aGk="}])");
  EXPECT_THAT(reply.body, AllOf(HasSubstr("event: error\ndata: {\"error\":\"The assistant did not return a response."),
                                HasSubstr(R"("code":"input","hint":"Check that each image)"), EndsWith(done)));
  EXPECT_THAT(say({"Hi"}, R"("Cli":"codex")").body,
              AllOf(HasSubstr(R"("detail":"No such model\nWarning\nexit status 3")"), EndsWith(done)));

  install("claude", "echo 'Not logged in. Please run /login'; exit 1");
  EXPECT_THAT(say({"Hi"}).body, AllOf(HasSubstr(R"("code":"cli_auth")"), EndsWith(done)));
  install("claude", "exec sleep 600");
  const std::pair<WatchTimes, const char*> limits[] = {
      {{.silence = 100ms}, "The assistant stopped responding."},
      {{.whole = 100ms}, "The assistant timed out before responding."},
  };
  std::list<Chat> impatient;  // whose turns end after their answers
  for (const auto& [times, message] : limits) {
    asked = &impatient.emplace_back(*bridge, launcher, broker, gateway, wiki, skills, answers, builder, times);
    EXPECT_THAT(say({"Hi"}).body, AllOf(HasSubstr(message), EndsWith(done)));
  }
  bridge->tasks().finish(patience);
  EXPECT_THAT(stored(), IsEmpty());
}

TEST_F(ChatTest, ShowsTheAnswerOfCodexWhenItIsComplete) {
  install("codex", R"(
    echo '{"type":"thread.started","thread_id":"0190c1a2-1111-7222-8333-444455556666"}'
    echo '{"type":"item.started","item":{"type":"mcp_tool_call","tool":"search"}}'
    echo a warning >&2
    echo '{"type":"item.completed","item":{"type":"agent_message","text":"I look."}}'
    echo '{"type":"item.completed","item":{"type":"agent_message","text":" It is so. "}}'
    echo '{"type":"turn.completed"}'
    exec sleep 600)");
  auto reply = say({"Is it?"}, R"("Cli":"codex","ConversationID":"42","Model":"gpt-5-codex")");
  EXPECT_THAT(reply.body, AllOf(HasSubstr("Inspecting the relevant Pelora content..."), HasSubstr(content("It is so.")),
                                Not(HasSubstr("warning")), Not(HasSubstr("I look.")), Not(HasSubstr("event: error"))));
  EXPECT_THAT(files::read(home() / "prompt").value(), HasSubstr("User: Is it?\n"));
  say({"Is it?", "It is so.", "- Really?"}, R"("Cli":"codex","ConversationID":"42")");
  EXPECT_EQ(files::read(home() / "prompt").value(), "- Really?");
  EXPECT_THAT(starts()[1], HasSubstr("resume -- 0190c1a2-1111-7222-8333-444455556666 -"));
}

TEST_F(ChatTest, ANewerMessageEndsTheTurnBefore) {
  install("claude", "case \"$told\" in *first*) echo begun; exec sleep 60;; esac; echo second answer");
  auto interrupt = [&](bool isStopped) {
    std::string first;
    Tasks page;
    EXPECT_TRUE(page.start("page", [&](const Context&) { first = say({"first"}).body; }));
    auto& generations = bridge->generations();
    auto begun = [&] {
      auto generation = generations.get(bridge.account(), "42");
      return generation && generation->contentString() == "begun\n";
    };
    while (!begun()) fakes::need(patience.sleep(5ms));
    if (isStopped) (void)generations.cancel(bridge.account(), "42");
    EXPECT_THAT(say({"other"}).body, HasSubstr(content("second answer\\n")));
    EXPECT_TRUE(page.finish(patience));
    EXPECT_THAT(first, AllOf(HasSubstr(content("begun\\n")), Not(HasSubstr("event: error")), EndsWith(done)));
  };
  interrupt(false);
  EXPECT_THAT(stored(1), ElementsAre(HasSubstr("second answer")));
  interrupt(true);
  EXPECT_THAT(stored(3), Contains(HasSubstr("begun"))) << "the user has read it, and stopped it there";
}

}  // namespace
}  // namespace pelora::agents
