#include "agents/adapters/opencode/opencode_exchange.h"

#include <set>

#include "agents/access/project_python.h"
#include "base/tasks.h"

namespace pelora::agents {

namespace {

constexpr Duration pageTime = 10s;
constexpr Duration longestSilence = 30s;  // the server gives a sign every 10 s

using OnEvent = std::function<void(const OpencodeEvent& event)>;

// Passes on what was asked while the connection was broken.
void catchUp(const Context& context, const OpencodeClient& client, const OnEvent& onEvent) {
  for (auto [path, type] : {std::pair("/permission", "permission.asked"), std::pair("/question", "question.asked")}) {
    auto page = client.get(context.within(pageTime), path);
    if (!page) continue;
    for (const auto& request : opencode::read<std::vector<json::Raw>>({std::move(*page)})) {
      onEvent({type, opencode::read<opencode::Properties>(request)});
    }
  }
}

// Until the context ends. Fails when the server doesn't answer any more.
Result<> listen(const Context& context, const OpencodeClient& client, const std::function<void()>& onOpen,
                const OnEvent& onEvent) {
  bool again = false;
  do {
    bool open = false;
    OpencodeListener listener{.onEvent = onEvent, .longestSilence = longestSilence};
    listener.onOpen = [&] {
      open = true;
      onOpen();
      if (std::exchange(again, true)) catchUp(context, client, onEvent);
    };
    auto ended = client.events(context, listener);
    if (open) continue;
    if (ended || isRefusal(ended.error())) return {};
    return fail(errors::timedOut, "OpenCode doesn't answer any more");
  } while (context.sleep(250ms));
  return {};
}

// The answer to the prompt. When the context ends first, this returns once the agent has stopped, if that can be had.
Result<std::string> ask(const Context& context, const OpencodeClient& client, std::string_view sessionID,
                        const OpencodePrompt& prompt) {
  constexpr Duration stoppingTime = 10s, pause = 250ms;
  if (context.ended()) return fail(context.cause());
  Result<std::string> reply;
  const Event answered;
  Tasks prompting;
  TRY(prompting.start("opencode prompt", [&](const Context& own) {
    reply = client.prompt(own, sessionID, prompt);
    answered.set();
  }));
  (void)answered.await(context);
  auto isOver = [&] { return answered.isSet() && (reply || isRefusal(reply.error())); };
  // An abort is lost until OpenCode has begun with the prompt, which may take it seconds.
  auto stopping = Context().within(stoppingTime);
  while (!isOver() && client.abort(stopping, sessionID) && !answered.await(stopping.within(pause))) {
  }
  prompting.stop();
  if (context.ended()) return fail(context.cause());
  return reply;
}

}  // namespace

Result<std::string> promptOpencode(const Context& context, const OpencodeClient& client, std::string_view sessionID,
                                   const OpencodePrompt& prompt, StallWatch& watch,
                                   const std::function<Result<>(const OpencodeEvent& event)>& onEvent,
                                   const std::atomic<int>& steered) {
  constexpr Duration openingTime = 1s, lastEventsTime = 5s;
  auto asking = context.child();
  Event opened;
  Waiter status(asking);
  std::atomic<bool> isIdle = false;
  std::set<std::string> messages;  // of the user
  std::atomic<int> heard = 0;      // of these
  auto read = [&](const OpencodeEvent& event) {
    if (asking.ended()) return;  // how it is stopped is no part of the turn
    if (auto heard = onEvent(event); !heard) asking.cancel(heard.error());
    const auto& told = event.properties;
    bool isStatus = event.type == "session.status" && told.sessionID == sessionID;
    bool isUsers = told.info.role == "user" && told.info.sessionID == sessionID;
    if (isStatus) isIdle = told.status.type == "idle";
    if (isUsers && messages.insert(told.info.id).second) isIdle = false, ++heard;
    if (isStatus || isUsers) status.wake();
  };
  Tasks following(asking);
  watch.progress();
  TRY(following.start("opencode watch", [&](const Context& own) {
    auto stall = watch.await(own);
    if (!stall) return;
    asking.cancel(
        Error("The model has fallen silent", stall == StallWatch::Stall::idle ? opencodeSilent : opencodeEndless));
  }));
  TRY(following.start("opencode events", [&](const Context& own) {
    auto ended = listen(
        own, client, [&] { opened.set(); }, read);
    if (!ended) asking.cancel(ended.error());
  }));
  // What the agent asks before anybody listens is never heard. A server without events can still answer.
  (void)opened.await(context.within(openingTime));
  auto reply = TRY(ask(asking, client, sessionID, prompt));
  // The last events may come after the answer, on a busy computer seconds later, and then that the session is idle.
  auto hasAll = [&] { return steered > 0 && heard > steered; };
  auto isOver = [&] { return asking.ended() || (isIdle && (steered == 0 || hasAll())); };
  while (!isOver() && (hasAll() ? status.wait() : status.waitAtMost(lastEventsTime))) {
  }
  if (!hasAll()) return reply;
  if (!isIdle && asking.ended()) {
    (void)client.abort(Context(), sessionID);
    return fail(asking.cause());
  }
  auto last = client.get(context.within(pageTime), fmt::format("/session/{}/message?limit=1", sessionID));
  auto found = opencode::read<std::vector<json::Raw>>({last.value_or("")});
  return found.empty() ? reply : found.front().text;
}

std::string opencodeInstructions(const fs::path& folder) {
  constexpr std::size_t longest = 256 << 10;
  std::error_code none;
  const auto top = repositoryAround(folder);
  const bool isRepository = top.has_relative_path();
  const auto environment = environmentInstructions(folder);
  for (auto place = folder; place.has_relative_path(); place = place.parent_path()) {
    const auto own = fs::canonical(isRepository ? top : place, none);
    for (const auto* name : {"AGENTS.md", "CLAUDE.md"}) {
      auto inside = fs::canonical(place / name, none).lexically_relative(own);
      if (inside.empty() || *inside.begin() == "..") continue;
      if (auto text = files::read(place / name, longest))
        return fmt::format("Instructions from {}:\n{}{}", name, *text, environment);
    }
    if (place == top) break;
  }
  return environment;
}

}  // namespace pelora::agents
