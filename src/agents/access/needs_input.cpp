#include "agents/access/needs_input.h"

#include "base/process.h"
#include "http/client.h"

namespace pelora::agents {

void NeedsInputNotice::watch(const Context& answered, const Waits& waits) const {
  http::ClientRequest request{
      .method = "POST",
      .url = url,
      .headers = {{"Content-Type", "application/json"}, {"X-Code-Agent-Needs-Input-Token", token}},
      .body = body,
      .time = 15s};
  if (auto tenant = environmentVariable("AGENT_TENANT"); !tenant.empty()) {
    request.headers.set("X-Code-Agent-Tenant", std::move(tenant));
  }
  for (auto wait : {waits.first, waits.again}) {
    if (!answered.sleep(wait) || attended()) return;
    (void)http::fetch(answered, request);  // the question is on the stream all the same
  }
}

}  // namespace pelora::agents
