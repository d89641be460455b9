#include "wiki/document_edits.h"

#include <atomic>
#include <set>
#include <thread>

#include "base/json_object.h"
#include "cloud_wiki.h"
#include "fakes/call.h"
#include "http/replies.h"
#include "wiki/document_writer.h"

namespace pelora::wiki {
namespace {

class DocumentWrites : public CloudWikiTest {
 protected:
  DocumentWrites() { EXPECT_TRUE(wiki.pass(context).documents); }

  // Reads and writes as an agent that passes on the version it was last told, and means to replace everything.
  std::string write(std::string text) {
    auto answer =
        tool("pelora_update_document", {{"id", 1}, {"markdown", text}, {"version", version}, {"shorter", true}});
    if (!answer.starts_with(done)) return answer;
    version = answer.substr(answer.find(" is ") + 4, 13);
    return done;
  }
  std::string read() {
    auto read = document(1);
    version = read["version"];
    return read["body"];
  }

  // A colleague's change.
  void change(std::string body) { cloud.setDocuments({{.id = 1, .title = "Release plan", .body = std::move(body)}}); }

  static constexpr const char* done = "Document 1 updated.";
  static constexpr const char* refused = "error: document 1 has changed since it was read; read it again";

  std::string version;
};

TEST_F(DocumentWrites, ATextThatTheWriterHasNotSeenIsNeverReplaced) {
  read();
  change("The release is on Monday.");
  EXPECT_EQ(write("Friday."), refused);
  EXPECT_EQ(write("Friday."), refused) << "it still hasn't been read";
  EXPECT_EQ(read(), "The release is on Monday.");
  EXPECT_EQ(write("Tuesday."), done);
  EXPECT_EQ(write("Wednesday."), done);

  // The copy is up to date by now and somebody else has read it, but not the writer.
  change("The release is on Thursday.");
  ASSERT_TRUE(wiki.pass(context).documents);
  document(1);
  EXPECT_EQ(write("Wednesday, at nine."), refused);
  EXPECT_EQ(read(), "The release is on Thursday.");
  EXPECT_EQ(write("Never."), done);
}

TEST_F(DocumentWrites, OfThoseWhoWriteAtTheSameTimeOneWins) {
  read();
  fakes::TestBridge otherProcess({schema()}, {}, bridge.folder());  // as each agent has one
  Wiki otherWiki(*otherProcess, {});
  Result<Written> otherWritten;
  std::thread other;
  Queue<int> otherDone(1);
  std::atomic<bool> written = false;
  cloud.replace("/document/1", [&](http::Request& request, http::ResponseWriter& reply) {
    if (request.method == "POST") written = true;
    if (!other.joinable()) {
      other = std::thread([&, seen = version] {
        otherWritten = otherWiki.update(Context(), {.id = 1, .markdown = "By the other.", .version = seen});
        otherDone.offer(0);
      });
      (void)otherDone.pop(Context().within(100ms));  // it has to wait
      return http::writeJSONText(reply, 200, R"({"ID":1,"Body":"The release is on Friday."})");
    }
    http::writeJSONText(reply, 200,
                        fmt::format(R"({{"ID":1,"Body":"{}"}})", written ? "New." : "The release is on Friday."));
  });
  EXPECT_EQ(write("New."), done);
  other.join();
  ASSERT_FALSE(otherWritten);
  EXPECT_EQ("error: " + otherWritten.error().text(), refused);
}

TEST_F(DocumentWrites, EditsOfDifferentRowsAreAllWrittenWhenTheyAreSentAtOnce) {
  change("| Week | State |\n| --- | --- |\n| 1 | open |\n| 2 | open |\n| 3 | open |\n| 4 | open |\n");
  std::vector<std::thread> calls;
  for (int week = 1; week <= 4; ++week) {
    calls.emplace_back([this, week] {
      auto row = fmt::format("| {} | open |", week);
      auto answer = tool("pelora_update_document",
                         {{"id", 1}, {"replaces", row}, {"markdown", text::replaceAll(row, "open", "done")}});
      EXPECT_TRUE(answer.starts_with(done)) << answer;
    });
  }
  for (auto& call : calls) call.join();
  EXPECT_EQ(read(), "| Week | State |\n| --- | --- |\n| 1 | done |\n| 2 | done |\n| 3 | done |\n| 4 | done |\n");
}

TEST_F(DocumentWrites, WhatStandsAboveATextIsNoPartOfIt) {
  auto read = [&] { return tool("pelora_read_doc", {{"id", 1}}); };
  auto text = read();
  auto answer = tool("pelora_update_document", {{"id", 1}, {"markdown", text + " At nine."}});
  EXPECT_TRUE(answer.starts_with(done)) << answer;
  EXPECT_EQ(document(1)["body"], "The release is on Friday. At nine.\n");
  EXPECT_EQ(tool("pelora_update_document", {{"id", 1}, {"markdown", text}}), refused) << "of an earlier version";
  tool("pelora_create_document", {{"title", "Copy"}, {"markdown", read()}});
  EXPECT_EQ(document(4)["body"], "The release is on Friday. At nine.\n");

  auto ownHead = "---\nid: 5\n---\n\nText";  // of a file that somebody keeps in the wiki
  EXPECT_EQ(
      tool("pelora_update_document", {{"id", 1}, {"markdown", ownHead}}),
      "error: name in \"replaces\" what \"markdown\" is to take the place of. Only to write the whole text anew, read "
      "document 1 and pass on its version");
}

TEST_F(DocumentWrites, ANewTitleLeavesTheTextAlone) {
  for (const auto& nothing : std::vector<json::Value>{nullptr, "", " \n"}) {
    EXPECT_EQ(tool("pelora_update_document", {{"id", 1}, {"title", "Plan"}, {"markdown", nothing}, {"version", ""}}),
              done);
  }
  EXPECT_EQ(document(1)["body"], "The release is on Friday.");
}

TEST_F(DocumentWrites, NothingThatMarkdownCannotSayIsLost) {
  auto document = [](const char* node, const char* day) {
    return fmt::format(
        R"({{"type":"doc","content":[{},{{"type":"paragraph","content":[{{"type":"text","text":"On {}."}}]}}]}})", node,
        day);
  };
  auto mention = R"({"type":"paragraph","content":[{"type":"mention","attrs":{"id":"7","label":"Mara"}}]})";
  change(document(mention, "Friday"));
  ASSERT_TRUE(wiki.pass(context).documents);
  EXPECT_EQ(read(), "@Mara\n\nOn Friday.\n");
  EXPECT_EQ(write("@Mara\n\nOn Monday."), done);
  EXPECT_EQ(cloud.documents()[0].body, document(mention, "Monday"));

  auto chart =
      R"({"type":"callout","content":[{"type":"paragraph","attrs":{"textAlign":"center"},"content":[{"type":"text","text":"Closed"}]}]})";
  change(document(chart, "Friday"));
  ASSERT_TRUE(wiki.pass(context).documents);
  read();
  EXPECT_EQ(
      write("- Closed\n\nOn Monday."),
      "error: document 1 wasn't changed, because the layout of \"Closed\" would be lost; leave that part as it is, "
      "or name all of it in \"replaces\" if it is to go");
  EXPECT_EQ(tool("pelora_update_document", {{"id", 1}, {"title", "Friday"}}), done);
  EXPECT_EQ(cloud.documents()[0].body, document(chart, "Friday")) << "a new title leaves the text alone";

  tool("pelora_create_document", {{"title", "Frei"}, {"markdown", "Zu\n\nAm Freitag."}, {"original", 1}});
  EXPECT_EQ(cloud.documents().back().body,
            text::replaceAll(text::replaceAll(document(chart, "Freitag"), "On", "Am"), "Closed", "Zu"));
  tool("pelora_update_document", {{"id", 1}, {"replaces", "Closed\n\nOn"}, {"markdown", "- Closed\n\nOn"}});
  EXPECT_EQ(read(), "- Closed\n\nOn Friday.\n");
}

TEST_F(DocumentWrites, AServiceThatTellsNoSingleDocumentTakesTheTextAllTheSame) {
  for (int status : {404, 405}) {
    cloud.replace("/document/1", [=](http::Request& request, http::ResponseWriter& reply) {
      http::writeJSONText(reply, request.method == "GET" ? status : 200, "{}");
    });
    read();
    EXPECT_EQ(write(fmt::format("{}", status)), done);
    EXPECT_EQ(read(), fmt::format("{}\n", status));
  }
}

TEST_F(DocumentWrites, AReplyWithoutATextIsNoEmptyDocument) {
  read();
  cloud.replace("/document/1", fakes::answers(200, R"({"ID":1,"Title":"Release plan"})"));
  EXPECT_EQ(write("Monday."), "error: document: document 1 came without its text");
  EXPECT_EQ(read(), "The release is on Friday.");
}

TEST_F(DocumentWrites, OnlyWhatTheServiceHasTakenCountsAsWritten) {
  const std::pair<http::Handler, const char*> failures[] = {
      {fakes::answers(302, ""), "HTTP 302: a redirect instead of an answer"},
      {fakes::answers(307, "{}"), "HTTP 307: a redirect instead of an answer"},
      {fakes::answers(204, ""), "HTTP 204: an empty answer"},
      {fakes::answers(200, "\n<html>Please log in</html>"), "HTTP 200: a web page instead of an answer"},
      {fakes::answers(200, "[]"), "an object expected"},
      {[](http::Request& request, http::ResponseWriter& reply) {
         http::writeText(reply, 500, std::string(request.headers.get("Authorization")));
       },
       "HTTP 500: Bearer …"},
      {fakes::answers(401), "the sign-in has expired"},
  };
  for (const auto& [failure, error] : failures) {
    cloud.replace(std::string(product::cloud::documents), failure);
    for (auto [name, arguments] :
         {std::pair("pelora_update_document", json::Value{{"id", 1}, {"title", "New"}}),
          std::pair("pelora_create_document", json::Value{{"title", "New"}, {"markdown", ""}})}) {
      auto answer = tool(name, arguments);
      EXPECT_TRUE(answer.starts_with("error: ") && answer.find(error) != answer.npos) << answer;
    }
    EXPECT_EQ(titles().find("New"), std::string::npos);
  }
}

// Else whoever asked for the document would ask again, and there would be two.
TEST_F(DocumentWrites, WhatWasNotAnsweredIsAskedAgainWithTheSameKey) {
  std::vector<std::string> keys;
  auto create = [&](const std::string& markdown, const std::string& draft) {
    return tool("pelora_create_document", {{"title", "Steps"}, {"markdown", markdown}, {"draft", draft}});
  };
  for (const auto& lost :
       {fakes::answers(502), fakes::answers(500, "{}"), fakes::answers(200, "<html>Sign in</html>")}) {
    for (bool isHeard : {true, false}) {
      keys.clear();
      cloud.replace(std::string(product::cloud::documents), [&](http::Request& request, http::ResponseWriter& reply) {
        if (request.method == "POST") keys.emplace_back(request.headers.get("Idempotency-Key"));
        if (keys.size() == 1 || !isHeard) return lost(request, reply);
        http::writeJSONText(reply, 200, R"({"ID":9})");
      });
      auto answer = create("1", "");
      EXPECT_EQ(answer.starts_with("Document 9 created. Its version is v"), isHeard) << answer;
      EXPECT_EQ(answer.ends_with("look for it before you create it again"), !isHeard) << answer;
      ASSERT_EQ(keys.size(), 2);
      EXPECT_EQ(keys[0], keys[1]);
    }
  }
  keys.clear();
  cloud.replace(std::string(product::cloud::documents), [&](http::Request& request, http::ResponseWriter& reply) {
    keys.emplace_back(request.headers.get("Idempotency-Key"));
    http::writeJSONText(reply, 200, R"({"ID":9})");
  });
  for (auto [markdown, draft] : {std::pair("1", "7"), {"1", "7"}, {"2", "7"}, {"1", "8"}, {"1", ""}}) {
    create(markdown, draft);
  }
  EXPECT_EQ(keys[0], keys[1]) << "of one draft the same words are one document";
  EXPECT_EQ(std::set(keys.begin(), keys.end()).size(), 4);
  for (int status : {403, 429}) {
    cloud.replace(std::string(product::cloud::documents), fakes::answers(status, R"({"error":"no"})"));
    EXPECT_EQ(tool("pelora_create_document", {{"title", "Steps"}, {"markdown", "1"}}),
              fmt::format("error: HTTP {}: no", status));
  }
  cloud.replace(std::string(product::cloud::documents), [lost = true](auto&, auto& reply) mutable {
    http::writeJSONText(reply, std::exchange(lost, false) ? 502 : 429, "{}");
  });
  EXPECT_EQ(create("1", ""),
            "error: HTTP 502 - the document may exist all the same, so look for it before you create it again");
}

TEST_F(DocumentWrites, WhoWritesTooOftenWaits) {
  read();
  std::atomic<int> calls = 0;
  cloud.replace("/document/1", [&](http::Request&, http::ResponseWriter& reply) {
    reply.headers().set("Retry-After", calls < 2 ? "0" : "90");
    http::writeJSONText(reply, ++calls == 1 ? 429 : 200, R"({"ID":1,"Body":"The release is on Friday."})");
  });
  EXPECT_EQ(write("Monday."), done);
  EXPECT_EQ(calls, 3);
}

TEST_F(DocumentWrites, AChangeThatWasNotAnsweredMayBeThere) {
  for (int lost : {2, 1}) {
    std::atomic<int> left = lost;
    read();
    cloud.replace("/document/1", [&](http::Request& request, http::ResponseWriter& reply) {
      if (request.method == "GET")
        return http::writeJSONText(reply, 200, R"({"ID":1,"Body":"The release is on Friday."})");
      http::writeJSONText(reply, left-- > 0 ? 504 : 200, "{}");
    });
    EXPECT_EQ(
        write("The release is on Friday."),
        lost == 1 ? done : "error: HTTP 504 - document 1 may be changed all the same, so read it before you try again");
  }
}

TEST_F(DocumentWrites, ADocumentIsWrittenForWhomItWasBegun) {
  read();
  cloud.signIn("other", 8);
  cloud.setDocuments({{.id = 1, .title = "Diary", .body = "Private."}}, "other");
  cloud.replace("/document/1", [&](http::Request& request, http::ResponseWriter& reply) {
    EXPECT_EQ(request.headers.get("Authorization"), "Bearer access-token") << request.method;
    (void)bridge->configuration().update([](Config& config) {
      config.accessToken = "other";
      config.userID = 8;
    });
    http::writeJSONText(reply, 200, R"({"ID":1,"Body":"The release is on Friday."})");
  });
  EXPECT_EQ(write("Monday."), done);
  EXPECT_EQ(titles(), "");
}

TEST_F(DocumentWrites, ADocumentWhoseWriterHasLeftIsMadeAndFound) {
  Context writer;
  cloud.replace(std::string(product::cloud::documents), [&](http::Request&, http::ResponseWriter& reply) {
    writer.cancel();
    http::writeJSONText(reply, 200, R"({"ID":9})");
  });
  EXPECT_TRUE(wiki.create(writer, {.title = "Steps", .markdown = "1. one\n1. two"}));
  auto found = [&](const char* title, const char* markdown, std::int64_t change) {
    json::Value attempt{{"title", title}, {"markdown", markdown}, {"change", change}};
    return json::Value::parse(fakes::call(wiki.room(), "POST", "/wiki/made", attempt.dump()).body)["id"];
  };
  auto last = fakes::need(lastChange(bridge->database(), context)), before = last - 1;
  EXPECT_EQ(found("Steps", "1. one\n1. two", before), 9);
  EXPECT_EQ(found("Steps", "1. one", before), 0);
  EXPECT_EQ(found("Step", "1. one\n1. two", before), 0);
  EXPECT_EQ(found("Steps", "1. one\n1. two", last), 0);
}

TEST_F(DocumentWrites, WhatWasMadeWithoutAnAnswerIsFound) {
  const std::string documents(product::cloud::documents);
  cloud.replace(documents, [&](http::Request& request, http::ResponseWriter& reply) {
    if (request.method == "POST") {
      cloud.setDocuments({{.id = 9, .title = "Steps", .body = json::Value::parse(*request.body())["Body"]}});
      return http::writeJSONText(reply, 502, "{}");
    }
    http::writeJSON(reply, 200, cloud.documents());
  });
  auto answer = tool("pelora_create_document", {{"title", "Steps"}, {"markdown", "One."}});
  EXPECT_TRUE(answer.starts_with("Document 9 created.")) << answer;
}

TEST_F(DocumentWrites, WhatTheCopyLacksComesFromTheService) {
  cloud.setDocuments({{.id = 7, .title = "New", .body = "Just written."}});
  EXPECT_EQ(document(7)["body"], "Just written.");
  EXPECT_TRUE(
      tool("pelora_update_document", {{"id", 7}, {"replaces", "Just"}, {"markdown", "Well"}}).starts_with("Doc"));
  EXPECT_EQ(readDoc(*bridge, context, 7)->bodyText, "Well written.") << "a pass that runs may bring the text before";
  EXPECT_EQ(tool("pelora_update_document", {{"id", 9}, {"replaces", "a"}, {"markdown", "b"}}),
            "error: there is no document 9 in the wiki");
  cloud.replace("/document/8", fakes::answers(500, "{}"));
  EXPECT_EQ(tool("pelora_read_doc", {{"id", 8}}), "error: document 8 isn't copied yet, and can't be fetched: HTTP 500");
  cloud.replace("/document/1", fakes::answers(403, R"({"error":"you may not do this"})"));
  EXPECT_EQ(tool("pelora_update_document", {{"id", 1}, {"markdown", "a"}, {"version", "v"}}),
            "error: HTTP 403: you may not do this");
}

TEST_F(DocumentWrites, AReaderGetsThePresentTextOrHearsThatItMayBeOld) {
  auto hasLine = [&](const std::string& line) {
    auto text = tool("pelora_read_doc", {{"id", 1}});
    return text.find("\n" + line) != text.npos;
  };
  cloud.setDocuments({{.id = 1, .title = "Release plan", .body = "Cancelled.", .isArchived = true}});
  EXPECT_TRUE(hasLine("Cancelled."));
  EXPECT_TRUE(hasLine("archived: yes\n"));
  EXPECT_FALSE(hasLine("note: "));
  cloud.replace("/document/1", fakes::answers(500, "{}"));
  EXPECT_TRUE(hasLine("note: this text may be old, as HTTP 500\n"));
  cloud.replace("/document/1", fakes::hangs());
  auto asked = cloud.calls("/document/1").size();
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(hasLine("note: this text may be old, as the service doesn't answer"));
  EXPECT_EQ(cloud.calls("/document/1").size(), asked + 1) << "each reader would wait";
  EXPECT_TRUE(hasLine("The release is on Friday."));
}

// Else whoever asked for the document would ask again, and there would be two.
TEST_F(DocumentWrites, TroubleWithTheCopyIsNoFailure) {
  ASSERT_TRUE(bridge->database().run({"DROP TABLE documents"}));
  EXPECT_TRUE(tool("pelora_create_document", {{"title", "New"}, {"markdown", ""}}).starts_with("Document 4 created."));
  EXPECT_EQ(tool("pelora_update_document", {{"id", 4}, {"title", "Newer"}}), "Document 4 updated.");
}

}  // namespace
}  // namespace pelora::wiki
