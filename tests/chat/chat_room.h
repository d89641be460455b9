#pragma once

#include <gmock/gmock.h>

#include "base/queue.h"
#include "chat/local_chat.h"
#include "fakes/bridge.h"
#include "fakes/chat_model.h"
#include "fakes/cloud.h"
#include "fakes/model_file.h"
#include "fakes/patience.h"
#include "http/client.h"
#include "http/event_stream.h"
#include "wiki/schema.h"
#include "wiki/tools.h"

namespace pelora::chat {

// A client that reads a stream of the chat's while the test goes on: a piece of text as it is, an event as
// "name: data".
class Reader {
 public:
  // Returns before there is an answer: the request runs in a task, which hands what arrives to
  // next(), rest() and head() through the queues.
  explicit Reader(http::ClientRequest request) {
    auto take = [this](const http::ServerEvent& event) -> Result<> {
      // The parser is given a whole line, so the prefix that the event reader took off is put
      // back. Data with no name and no text in it, such as [DONE], is passed on as it stands.
      auto text = parseDeltaContent("data: " + event.data);
      if (!event.name.empty()) text = event.name + ": " + event.data;
      events_.offer(text.empty() ? event.data : text);
      return {};
    };
    auto head = [this](const http::ClientResponse& answer) -> Result<> {
      heads_.offer(answer);
      return {};
    };
    (void)tasks_.start("reader", [=, this](const Context& context) {
      (void)http::fetch(context, request, head, http::eachEvent(take));
      // Closed however the fetch went, so that a test waiting in rest() or head() goes on as soon
      // as the stream ends or fails.
      events_.close();
      heads_.close();
    });
  }

  http::ClientResponse head() { return heads_.pop(patience_).value_or(http::ClientResponse()); }
  std::string next() { return events_.pop(patience_).value_or("nothing"); }
  std::vector<std::string> rest() {
    std::vector<std::string> all;
    while (auto event = events_.pop(patience_)) all.push_back(*event);
    return all;
  }
  void hangUp() { tasks_.stop(); }

 private:
  const Context patience_ = fakes::patience();
  Queue<std::string> events_{100'000};
  Queue<http::ClientResponse> heads_{1};
  // Last, so that it is destroyed before the queues its task writes to.
  Tasks tasks_;
};

// Local chat with one model, whose server says what the test wants, and the service that keeps the answers.
class ChatRoomTest : public testing::Test {
 protected:
  ChatRoomTest() {
    ::setenv("LLAMA_DIR", fakes::modelServers.c_str(), 1);
    auto folder = bridge.folder() / "data/models";
    EXPECT_TRUE(files::makeFolders(folder));
    EXPECT_TRUE(
        files::replace(folder / "nonsense.gguf", json::encode(fakes::ModelFile{.answersFrom = model.address()})));
    EXPECT_TRUE(toolbox.add(wiki::tools(wiki)));
    for (const auto& room : {localChat.room(), answers.room()}) {
      for (const auto& route : room.routes) EXPECT_TRUE(routes.add(route));
    }
    // The server object exists before this body runs, but it starts to listen only when the table
    // holds its routes.
    EXPECT_TRUE(server.listen());
  }
  void TearDown() override {
    // Work that waits on the bridge's context is told to end before the server shuts down; the
    // bridge's tasks stop last, while the fixture's members still exist.
    bridge->context().cancel();
    server.shutdown();
    bridge->tasks().stop();
  }

  http::ClientRequest request(std::string method, std::string path, std::string body = {}) const {
    return {.method = std::move(method),
            .url = fmt::format("http://127.0.0.1:{}{}", server.port(), path),
            .body = std::move(body),
            .time = 30s};
  }
  std::string call(std::string method, std::string path, std::string body = {}) const {
    auto answer = http::fetch(Context(), request(std::move(method), std::move(path), std::move(body)));
    return answer ? fmt::format("{} {}", answer->status, text::trim(answer->body)) : answer.error().text();
  }

  // A question in a conversation; of no conversation when that is empty.
  http::ClientRequest question(std::string_view conversation, std::string_view text = "Hi") const {
    // The conversation is pasted in as it is and must need no escaping; the text is encoded and
    // may hold quotes or line breaks.
    return request("POST", "/v1/chat/completions",
                   fmt::format(R"({{"model":"nonsense","stream":true,"conversation_id":"{}",
                                    "messages":[{{"role":"user","content":{}}}]}})",
                               conversation, json::encode(text)));
  }
  http::ClientRequest attach(std::string_view conversation) const {
    return request("GET", fmt::format("/chat/attach?conversationId={}", conversation));
  }
  // Says "One ", and " two" once the test lets it.
  http::Handler saysOneThenTwo() {
    return [this](http::Request& request, http::ResponseWriter& reply) {
      (void)fakes::sayText(reply, "One");
      (void)goOn.pop(request.context);
      (void)fakes::sayText(reply, " two");
    };
  }

  std::string stop(std::string_view conversation) const {
    return call("POST", "/chat/stop", fmt::format(R"({{"conversationId":"{}"}})", conversation));
  }

  // What the service was given for its conversations, in order, once that is so many answers.
  std::vector<std::string> stored(std::size_t atLeast) const {
    std::vector<std::string> texts;
    for (const auto& call : cloud.calls({}, atLeast)) {
      texts.push_back(call.path + " " + std::string(json::Value::parse(call.body)["Content"]));
    }
    return texts;
  }

  // Ahead of the fakes and the server, so destroyed after them: a handler may still be waiting
  // here.
  Queue<char> goOn{10}, mayStore{10};
  fakes::Cloud cloud;
  fakes::ChatModel model;
  fakes::TestBridge bridge{{wiki::schema()}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  models::Models models{*bridge};
  wiki::Wiki wiki{*bridge, {}, &models};
  Skills skills{*bridge};
  Answers answers{*bridge};
  Toolbox toolbox{*bridge};
  LocalChat localChat{*bridge, toolbox, wiki, skills, models, answers};
  http::RouteTable routes;
  http::Server server{http::guarded(routes)};
};

}  // namespace pelora::chat
