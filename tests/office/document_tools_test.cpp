/*
 * Checks the names and specs of office documents, and then how a document that an agent asks for
 * reaches its reader. A tool call makes an artifact, which surfaceArtifacts takes to the daemon,
 * and the room's route there hands it to whoever subscribed to the run or the conversation, or
 * else to a callback for readers elsewhere. If nobody takes it, the agent is told so. The last
 * test calls the route directly, with artifacts that must not pass.
 */
#include "office/document_tools.h"

#include <gmock/gmock.h>

#include "base/json_value.h"
#include "bridge/generations.h"
#include "bridge/process_context.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/patience.h"
#include "fakes/variable.h"
#include "http/server.h"
#include "office/artifacts.h"
#include "office/document_spec.h"

using testing::HasSubstr;

namespace pelora::office {
namespace {

using fakes::need;

TEST(DocumentName, IsThatOfAFileOfItsKind) {
  // The second text is the expected error, empty for a good name. Spaces around the name and the
  // case of its extension don't matter. The limit includes the extension: 123 + 5 is 128 and
  // passes, 124 + 5 is one too many. In the last case a dot and a space are left before the
  // extension, which is no name.
  const std::pair<std::string, std::string> cases[] = {
      {" Q3 report.DOCX ", ""},
      {std::string(123, 'a') + ".docx", ""},
      {std::string(124, 'a') + ".docx", "filename must be 128 characters or fewer"},
      {" ", "filename is required"},
      {"a/b.docx", "filename must be a basename without directory components"},
      {"a\\b.docx", "filename must be a basename without directory components"},
      {"a\tb.docx", "filename contains a control character"},
      {"report.xlsx", "filename must end in .docx"},
      {"..", "filename must end in .docx"},
      {" . .docx", "filename must include a name before the extension"},
  };
  for (const auto& [name, error] : cases) {
    auto valid = validateOfficeArtifactFilename(name, ".docx");
    EXPECT_EQ(valid ? "" : valid.error().text(), error) << name;
  }
}

TEST(DocumentSpec, TellsWhereItIsWrong) {
  auto repeat = [](std::string_view item, int count) {
    return text::join(std::vector<std::string>(count, std::string(item)), ",");
  };
  // Three of these make 720 characters, more than the 700 of a slide's body, though three items
  // are fewer than the 8 allowed.
  const std::string line(240, 'a');
  // Positions in officeArtifactKinds, so they must follow its order.
  constexpr int word = 0, sheet = 1, slides = 2;
  // Indexes in the errors count from 0. A null title is fine for word, but for a spreadsheet the
  // key itself is refused. Sheet names are compared without regard to case, beyond ASCII too. "
  // +1" looks like a formula despite its spaces, "5-3" doesn't. The nine notes have 89,991
  // characters, so the byte limit is passed because "<" counts in its escaped form: at six bytes
  // each they make 539,946.
  const std::tuple<int, std::string, std::string> cases[] = {
      {word, R"({"title":null,"sections":[{}]})", ""},
      {word, "[]", "spec must be an object"},
      {word, R"({"sections":[]})", "spec.sections must be a non-empty array"},
      {word, R"({"sections":[{}],"font":1})", "spec.font is not supported for word"},
      {word, R"({"sections":[{"image":1}]})", "spec.sections[0]: image is not supported"},
      {word, R"({"sections":[{},{"bullets":["a",1]}]})", "spec.sections[1].bullets[1] must be a string"},
      {word, fmt::format(R"({{"sections":[{}]}})", repeat("{}", 101)),
       "spec.sections must contain at most 100 sections"},
      {sheet, R"({"sheets":[{"name":"A","rows":[]},{"name":"B","rows":[[null,1.5,true," ","5-3"]]}]})", ""},
      {sheet, R"({"title":null,"sheets":[{"name":"A","rows":[]}]})", "spec.title is not supported for spreadsheet"},
      {sheet, R"({"sheets":[{"name":"Übersicht","rows":[]},{"name":"ÜBERSICHT","rows":[]}]})",
       "spec.sheets[1].name must be unique"},
      {sheet, R"({"sheets":[{"name":"a/b","rows":[]}]})",
       "spec.sheets[0].name contains an invalid spreadsheet character"},
      {sheet, R"({"sheets":[{"name":"A","rows":[[],[1,2,"  +1"]]}]})",
       "spec.sheets[0].rows[1][2]: formula-like string cells are not supported"},
      {sheet, R"({"sheets":[{"name":"A","rows":[[[]]]}]})",
       "spec.sheets[0].rows[0][0]: cell must be a string, number, boolean, or null"},
      {slides, fmt::format(R"({{"slides":[{{"body":["{0}","{0}","{0}"]}}]}})", line),
       "spec.slides[0].body must contain at most 700 characters"},
      {slides, fmt::format(R"({{"slides":[{{"body":[{}]}}]}})", repeat(R"("a")", 9)),
       "spec.slides[0].body must contain at most 8 items"},
      {slides,
       fmt::format(R"({{"slides":[{}]}})",
                   repeat(fmt::format(R"({{"speakerNotes":"{}"}})", std::string(9999, '<')), 9)),
       "spec exceeds the 524288 byte limit"},
  };
  for (const auto& [kind, spec, error] : cases) {
    auto valid = validateOfficeArtifactSpec(officeArtifactKinds[kind], {spec});
    // The longest spec is far too long for a message, so its start has to do.
    EXPECT_EQ(valid ? "" : valid.error().text(), error) << spec.substr(0, 99);
  }
}

// This process as both: the daemon, and the MCP server of an agent that works in conversation 12.
class DocumentTools : public testing::Test {
 protected:
  // Port 0 lets the system choose a free one. It is known once the daemon listens, and is then
  // saved in the configuration for the side of the tools.
  DocumentTools() {
    need(toolbox.add(tools()));
    toolbox.afterCall(surfaceArtifacts(*bridge));
    for (const auto& route : room.routes) need(routes.add(route));
    need(daemon.listen("127.0.0.1", 0));
    need(bridge->configuration().savePort(daemon.port()));
  }

  // Gives the text of the result, or that of the error if the call failed. The name goes into the
  // JSON as it is, so it must not contain quotes or backslashes.
  std::string create(std::string name = "a.docx") {
    auto arguments = fmt::format(R"({{"name":"{}","spec":{{"sections":[{{"heading":"<b>"}}]}}}})", name);
    auto made = toolbox.invokeTool(patience, "create_word_document", {arguments});
    return made ? made->text : made.error().text();
  }

  const Context patience = fakes::patience();
  fakes::TestBridge bridge;
  std::vector<std::string> relayed;
  // The callback stands for readers elsewhere and knows conversation 13 alone. The call needs its
  // namespace, because inside the class the member hides the function of the same name.
  Room room = office::room(*bridge, [this](auto&, auto& conversation, auto& artifact) -> Result<> {
    if (conversation != "13") return fail("nobody");
    relayed.push_back(artifact);
    return {};
  });
  http::RouteTable routes;
  // Built before the constructor adds the routes, so it has to see what is added to the table
  // later.
  http::Server daemon{http::guarded(routes)};
  Toolbox toolbox{*bridge};
};

TEST_F(DocumentTools, ReachWhoeverWatchesTheConversation) {
  EXPECT_THAT(create(), HasSubstr("can't be attached here")) << "the agent works for no conversation";
  // The spaces must be cut off, since the generation below is added as "12". The variable is set
  // after the fixture was made, so it is read when the tool is called.
  fakes::Variable conversation("PELORA_CONVERSATION_ID", " 12 ");
  EXPECT_THAT(create(), HasSubstr("can't be attached here")) << "nothing runs there";
  // A generation alone isn't enough: somebody must have subscribed to its frames.
  auto generation = bridge->generations().add(bridge.account(), "12", "cli:codex", [] {});
  EXPECT_THAT(create(), HasSubstr("can't be attached here")) << "the window is closed";

  auto page = generation->subscribe().frames;
  auto made = json::decode<json::Value>(create(" Q3.docx")).value();
  EXPECT_EQ(
      made["content"][0]["text"],
      "Artifact prepared. Pelora will generate, validate, and attach the downloadable file to this conversation.");
  EXPECT_EQ(made["_meta"], made["structuredContent"]);
  const auto& artifact = made["_meta"]["artifact"];
  // The name is passed on as it was given, though the check of names ignores the space.
  EXPECT_EQ(artifact["Name"], " Q3.docx");
  EXPECT_EQ(artifact["Status"], "pending");
  auto frame = **page->pop(patience);
  ASSERT_TRUE(frame.starts_with("event: generated_artifact\ndata: {")) << frame;
  // The page gets the same JSON as the agent, from the first brace of the frame on.
  EXPECT_EQ(json::decode<json::Value>(frame.substr(frame.find('{'))).value(), made["_meta"]);
}

TEST_F(DocumentTools, ReachWhoeverFollowsTheRun) {
  fakes::Variable conversation("PELORA_CONVERSATION_ID", "12"), run("PELORA_RUN_ID", "run-3");
  // No generation is added for conversation 12, so the frame can arrive by way of the run alone.
  auto page = bridge->generations().add(bridge.account(), "run-3", "cli:codex", [] {})->subscribe().frames;
  EXPECT_THAT(create(), HasSubstr("Artifact prepared."));
  EXPECT_TRUE(page->poll());
}

TEST_F(DocumentTools, ReachWhoeverAsksFromElsewhere) {
  fakes::Variable conversation("PELORA_CONVERSATION_ID", "13");
  // Nobody has subscribed to conversation 13 here, so this success comes from the callback.
  EXPECT_THAT(create(), HasSubstr("Artifact prepared."));
  EXPECT_EQ(relayed.size(), 1U);
}

TEST_F(DocumentTools, HandOnNothingElse) {
  auto page = bridge->generations().add(bridge.account(), "12", "cli:codex", [] {})->subscribe().frames;
  const std::string good =
      R"({"ClientArtifactID":"6b1e6a0e-4f0b-4a57-9b0e-0a2e7c1d3f55","Kind":"word","Name":"a.docx",)"
      R"("Status":"complete","Spec":{"sections":[{}]}})";
  // Each case replaces a text in the good artifact. The first changes nothing and is the one that
  // gets through. The others spoil one thing at a time: the kind, the extension, the status, the
  // length of the id, or a field that is added to the spec or to the artifact. They get a 204,
  // which is no error, but hand nothing on.
  const std::tuple<std::string, std::string, int> cases[] = {
      {"word", "word", 200},
      {"word", "pdf", 204},
      {"a.docx", "a.exe", 204},
      {"complete", "done", 204},
      {"6b1e", "6b1", 204},
      {R"("Spec":{)", R"("Spec":{"x":1,)", 204},
      {R"("Spec")", R"("ContentType":"text/html","Spec")", 204},
  };
  auto post = [&](const std::string& artifact, http::Headers headers) {
    auto body =
        fmt::format(R"({{"ConversationID":"12","Artifact":{{"generatedArtifact":true,"artifact":{}}}}})", artifact);
    // Calls the route without the tool and the server, so the artifact can be one that the tool
    // wouldn't make.
    return fakes::call(room, "POST", "/internal/generated-artifact", body, std::move(headers)).status;
  };
  for (const auto& [from, to, status] : cases) {
    EXPECT_EQ(post(text::replaceAll(good, from, to), {{"X-Pelora-Internal-Secret", internalLoopbackSecret()}}), status)
        << to;
  }
  // The artifact is a good one, so the refusal comes from the empty secret.
  EXPECT_EQ(post(good, {{"X-Pelora-Internal-Secret", ""}}), 403);
  EXPECT_TRUE(page->poll());
  // poll takes a frame out, so true and then false means that exactly one post came through.
  EXPECT_FALSE(page->poll());
}

}  // namespace
}  // namespace pelora::office
