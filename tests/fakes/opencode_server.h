#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <stdexcept>

#include "base/queue.h"
#include "base/text.h"
#include "fakes/patience.h"
#include "http/replies.h"
#include "http/server.h"

namespace pelora::fakes {

// Passes for OpenCode's server: prompts wait until the test answers or the client aborts them, and events are those
// that the test tells. Any thread may call.
class OpencodeServer {
 public:
  OpencodeServer() : server_([this](auto& request, auto& reply) { answer(request, reply); }) {
    if (auto listening = server_.listen(); !listening) throw std::runtime_error(listening.error().text());
  }

  std::string address() const { return fmt::format("http://127.0.0.1:{}", server_.port()); }

  // What this page answers from now on; for another page than a prompt or the events. Such an abort does nothing, as an
  // early one.
  void set(const std::string& path, int status, std::string body = "true") {
    std::lock_guard lock(mutex_);
    pages_[path] = {status, std::move(body)};
  }

  // To the last one who came to listen to the events.
  void tell(std::string_view type, std::string_view properties) {
    auto onOneLine = json::encode(json::Raw{std::string(properties)});
    events()->offer(fmt::format(R"({{"type":"{}","properties":{}}})", type, onOneLine));
  }
  void tellIdle(std::string_view session) {
    tell("session.status", fmt::format(R"({{"sessionID":"{}","status":{{"type":"idle"}}}})", session));
  }
  void hangUp() { events()->close(); }  // on whoever listens

  // The answer to the last prompt, or to the next one; an empty one breaks the connection off. The event that the
  // session is idle comes before it. Where events are late, only "answered" is heard then.
  void answerPrompt(std::string reply) { replies_.offer(std::move(reply)); }
  std::atomic<bool> isLate = false;

  // The next request, other than for events, with its body: "POST /session/ses_1/abort".
  std::string heard() {
    auto request = heard_.pop(fakes::patience());
    if (!request) throw std::runtime_error("the server hears nothing");
    return *request;
  }

 private:
  using Events = Queue<std::string>;

  void answer(http::Request& request, http::ResponseWriter& reply) {
    if (request.path == "/event") return tellEvents(request, reply);
    auto body = request.body().value_or("");
    bool wantsReply = body.find("noReply") == body.npos;
    bool isPrompt = wantsReply && request.method == "POST" && request.path.ends_with("/message");
    Event aborted;
    int number = 0;
    if (isPrompt) {  // before anybody hears of it
      std::lock_guard lock(mutex_);
      number = ++prompts_;
      aborted_ = aborted;
    }
    heard_.offer(request.method + " " + request.rawPath + (body.empty() ? "" : " " + body));
    if (isPrompt) return answerPrompt(request, reply, number, aborted);
    std::lock_guard lock(mutex_);
    auto page = pages_.find(request.path);
    if (page != pages_.end()) return http::writeJSONText(reply, page->second.first, page->second.second);
    if (request.path.ends_with("/abort")) aborted_.set();
    bool opens = request.path == "/session";
    http::writeJSONText(reply, 200, opens ? fmt::format(R"({{"id":"ses_{}"}})", ++sessions_) : "true");
  }

  void answerPrompt(http::Request& request, http::ResponseWriter& reply, int number, const Event& aborted) {
    auto answer = replies_.pop(request.context.endingWith(aborted));
    if (!answer && aborted.isSet()) answer = R"({"info":{"error":{"name":"MessageAbortedError"}}})";
    if (!answer) return;
    // It takes the server a while to learn that a client is gone.
    if (number != prompts_) return void(replies_.offer(std::move(*answer)));
    if (!isLate) tellIdle(text::split(request.path, "/")[2]);
    if (!answer->empty()) http::writeJSONText(reply, 200, *answer);
    if (isLate) heard_.offer("answered");
    if (!answer->empty()) return;
    (void)reply.takeOver();
  }

  void tellEvents(http::Request& request, http::ResponseWriter& reply) {
    auto events = std::make_shared<Events>(100);
    {
      std::lock_guard lock(mutex_);
      events_ = events;
    }
    http::startEventStream(reply);
    while (auto event = events->pop(request.context)) (void)http::writeSSE(reply, {}, *event);
  }

  std::shared_ptr<Events> events() {
    std::lock_guard lock(mutex_);
    return events_;
  }

  std::mutex mutex_;
  std::map<std::string, std::pair<int, std::string>> pages_;
  int sessions_ = 0;
  std::atomic<int> prompts_ = 0;
  std::shared_ptr<Events> events_ = std::make_shared<Events>(0);  // of the last listener
  Event aborted_;                                                 // of the last prompt
  Queue<std::string> heard_{100}, replies_{10};
  http::Server server_;  // last: it calls the rest
};

}  // namespace pelora::fakes
