#include "agents/builds/result_callback.h"

#include <array>

#include "base/json_object.h"
#include "base/text.h"
#include "http/client.h"

namespace pelora::agents {

namespace {

constexpr std::array<Duration, 5> terminalResultRetryDelays = {0s, 1s, 5s, 15s, 60s};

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

void postTerminalResult(Bridge& bridge, const Context& context, const RunRecord& run,
                        const RunInputs::Callback& callback) {
  if (text::isBlank(callback.url) || text::isBlank(callback.token)) return;
  const http::ClientRequest request = {
      .method = "POST",
      .url = text::trimmed(callback.url),
      .headers = {{"Content-Type", "application/json"},
                  {"X-Code-Agent-Tenant", text::trimmed(environmentVariable("AGENT_TENANT"))},
                  {"X-Code-Agent-Terminal-Result-Token", text::trimmed(callback.token)}},
      .body = json::encode(json::object("Run", run)),
      .time = 3s};
  Result<> posted;
  for (auto delay : terminalResultRetryDelays) {
    if (delay > 0s && !context.sleep(delay)) return;
    posted = postOnce(request);
    if (posted) return;
  }
  // Some services answer with what they were sent.
  auto why = text::replaceAll(posted.error().text(), text::trim(callback.token), "[redacted]");
  bridge.logf("[code-agent] terminal-result callback failed run={} after {} attempts: {}", run.id,
              terminalResultRetryDelays.size(), why);
}

}  // namespace pelora::agents
