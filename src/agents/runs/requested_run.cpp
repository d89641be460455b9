#include "agents/runs/requested_run.h"

#include "base/text.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

struct RunRequest {
  std::string runID;

  void members(auto&& json) { json("RunID", runID); }
};

}  // namespace

std::shared_ptr<AgentRun> requestedRun(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs) {
  auto refuse = [&](int status, const std::string& text) {
    http::writeError(reply, status, text);
    return nullptr;
  };
  if (request.method != "POST") return refuse(405, "POST only");
  auto body = http::readJSON<RunRequest>(request);
  if (!body) return refuse(400, "bad JSON: " + body.error().text());
  auto run = runs.get(std::string(text::trim(body->runID)));
  return run ? run : refuse(404, "run not found");
}

}  // namespace pelora::agents
