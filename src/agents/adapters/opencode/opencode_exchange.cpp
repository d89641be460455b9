#include "agents/adapters/opencode/opencode_exchange.h"

#include <atomic>

#include "agents/adapters/opencode/opencode_records.h"
#include "base/tasks.h"

namespace pelora::agents {

namespace {

constexpr Duration answerTime = 10s;
constexpr Duration longestSilence = 30s;  // the server gives a sign every 10 s

using Heard = std::function<void(const OpencodeEvent& event)>;

struct StatusTold {
  std::string sessionID;
  opencode::Status status;

  void members(auto&& json) {
    json("sessionID", sessionID);
    json("status", status);
  }
};

// What was asked while nobody listened.
void catchUp(const Context& context, const OpencodeClient& client, const Heard& heard) {
  for (auto [path, type] : {std::pair("/permission", "permission.asked"), std::pair("/question", "question.asked")}) {
    auto page = client.get(context.within(answerTime), path);
    if (!page) continue;
    for (auto& asked : json::decode<std::vector<json::Raw>>(*page).value_or(std::vector<json::Raw>())) {
      heard({type, std::move(asked)});
    }
  }
}

// Until the context ends. Fails when the server doesn't answer any more.
Result<> listen(const Context& context, const OpencodeClient& client, const std::function<void()>& opened,
                const Heard& heard) {
  bool again = false;
  do {
    bool open = false;
    OpencodeListener listener;
    listener.opened = [&] {
      open = true;
      opened();
      if (std::exchange(again, true)) catchUp(context, client, heard);
    };
    listener.heard = heard;
    listener.longestSilence = longestSilence;
    auto ended = client.events(context, listener);
    if (open) continue;
    if (ended || isRefusal(ended.error())) return {};
    return fail(errors::timedOut, "OpenCode doesn't answer any more");
  } while (context.sleep(250ms));
  return {};
}

}  // namespace

Result<std::string> promptOpencode(const Context& context, const OpencodeClient& client, std::string_view sessionID,
                                   const OpencodePrompt& prompt, const OpencodeWitness& witness) {
  constexpr Duration openingTime = 1s, settlingTime = 1s;
  auto asking = context.child();
  Context opened;
  Waiter heard(context);
  std::atomic<bool> isIdle = false;
  auto hear = [&](const OpencodeEvent& event) {
    witness.heard(event);
    if (event.type != "session.status") return;
    auto told = json::decode<StatusTold>(event.properties.text);
    if (!told || told->sessionID != sessionID) return;
    isIdle = told->status.type == "idle";
    heard.wake();
  };
  Tasks listening(asking);
  TRY(listening.start("opencode events", [&](const Context& own) {
    auto ended = listen(
        own, client, [&] { opened.cancel(); }, hear);
    if (!ended) asking.cancel(ended.error());
  }));
  // What the agent asks before anybody listens is never heard. A server without events can still answer.
  (void)opened.awaitEnd(context.within(openingTime));
  auto reply = TRY(client.prompt(asking, sessionID, prompt));
  if (witness.answered) witness.answered();
  // The last events may come after the answer, and then that the session is idle.
  auto settling = context.within(settlingTime);
  while (!isIdle && !settling.ended()) (void)heard.waitAtMost(*settling.deadline() - Clock::now());
  return reply;
}

std::string opencodeInstructions(const fs::path& folder) {
  constexpr std::size_t longest = 256 << 10;
  std::error_code none;
  auto top = folder;
  while (top.has_relative_path() && !fs::exists(top / ".git", none)) top = top.parent_path();
  const bool isRepository = top.has_relative_path();
  for (auto place = folder; place.has_relative_path(); place = place.parent_path()) {
    const auto own = fs::canonical(isRepository ? top : place, none);
    for (const auto* name : {"AGENTS.md", "CLAUDE.md"}) {
      auto inside = fs::canonical(place / name, none).lexically_relative(own);
      if (inside.empty() || *inside.begin() == "..") continue;
      if (auto text = files::read(place / name, longest)) return fmt::format("Instructions from {}:\n{}", name, *text);
    }
    if (place == top) break;
  }
  return {};
}

}  // namespace pelora::agents
