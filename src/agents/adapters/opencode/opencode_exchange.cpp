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

std::string opencodeInstructions(fs::path folder, bool isSandboxed) {
  constexpr std::size_t longest = 256 << 10;
  std::error_code unknown;
  const auto own = fs::canonical(folder, unknown);
  auto isShown = [&](const fs::path& file) {
    auto inside = fs::canonical(file, unknown).lexically_relative(own);
    return !isSandboxed || (!inside.empty() && *inside.begin() != "..");
  };
  for (; folder.has_relative_path(); folder = folder.parent_path()) {
    for (const auto* name : {"AGENTS.md", "CLAUDE.md"}) {
      if (!isShown(folder / name)) continue;
      if (auto text = files::read(folder / name, longest)) return fmt::format("Instructions from {}:\n{}", name, *text);
    }
    std::error_code error;
    if (fs::exists(folder / ".git", error)) break;
  }
  return {};
}

}  // namespace pelora::agents
