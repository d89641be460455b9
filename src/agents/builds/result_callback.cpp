#include "agents/builds/result_callback.h"

#include "base/json_object.h"
#include "base/text.h"
#include "http/client.h"

namespace pelora::agents {

namespace {

// Also while the bridge ends.
Result<> postOnce(const http::ClientRequest& request) {
  std::string said;
  auto answer = TRY(http::fetch(Context(), request, {}, [&](std::string_view bytes) -> Result<> {
    said += bytes.substr(0, 4096 - said.size());
    return said.size() < 4096 ? Result<>() : http::enough();
  }));
  if (answer.succeeded()) return {};
  return fail("HTTP {}: {}", answer.status, text::trim(said));
}

}  // namespace

void postTerminalResult(Bridge& bridge, const std::shared_ptr<AgentRun>& run, const RunInputs::Callback& callback) {
  if (text::isBlank(callback.url) || text::isBlank(callback.token)) return;
  const auto ended = run->record();
  const http::ClientRequest request = {
      .method = "POST",
      .url = text::trimmed(callback.url),
      .headers = {{"Content-Type", "application/json"},
                  {"X-Code-Agent-Tenant", text::trimmed(environmentVariable("AGENT_TENANT"))},
                  {"X-Code-Agent-Terminal-Result-Token", text::trimmed(callback.token)}},
      .body = json::encode(json::object("Run", ended)),
      .time = 3s};
  if (postOnce(request)) return;
  auto postAgain = [&bridge, run, request, token = callback.token, at = ended.finishedAt](const Context& context) {
    const auto limit = context.within(1h);  // in which the computer is awake
    Result<> posted;
    for (Duration pause = 1s; limit.sleep(pause); pause = std::min<Duration>(2 * pause, 5min)) {
      if (!run->is([&](auto& record) { return record.finishedAt == at; })) return;
      if (posted = postOnce(request); posted) return;
    }
    if (context.ended()) return;
    // Some services answer with what they were sent.
    auto why = text::replaceAll(posted.error().text(), text::trim(token), "[redacted]");
    bridge.logf("[code-agent] terminal-result callback failed run={}: {}", run->id, why);
  };
  orLog("[code-agent] terminal-result callback", bridge.tasks().start("build's result", std::move(postAgain)));
}

}  // namespace pelora::agents
