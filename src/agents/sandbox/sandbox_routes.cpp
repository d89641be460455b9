#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "agents/repositories/project_clones.h"
#include "agents/runs/run_request.h"
#include "agents/sandbox/preflight.h"
#include "agents/sandbox/sandbox_driver.h"
#include "base/json_object.h"
#include "base/text.h"
#include "http/replies.h"
#include "runtime/plain_completion.h"

namespace pelora::agents {

namespace {

struct PreflightRequest {
  std::string cli, engineProvider;
  void members(auto&& json) {
    json("Cli", cli);
    json("EngineProvider", engineProvider);
  }
};

struct CloneRequest {
  std::uint64_t projectID = 0, connectorID = 0;
  std::string branch;
  void members(auto&& json) {
    json("ProjectID", projectID);
    json("ConnectorID", connectorID);
    json("Branch", branch);
  }
};

SandboxCheck credentialCheck(models::Models& models, const PreflightRequest& request) {
  constexpr auto label = "Model credential";
  const auto* agent = findAgent(normalizeCLI(request.cli));
  if (!agent) return {"cred", label};
  if (auto trouble = codingAgent(agent->name).signInTrouble()) {
    return {"cred", label, "fail", trouble->detail, trouble->advice};
  }
  if (!agent->isEngine) return {"cred", label};
  if (normalizeEngineProvider(request.engineProvider) != "local") {
    return {"cred", label, "pass", "the OpenRouter key is delivered sealed at run time"};
  }
  auto usable = runtime::localModelAvailable(models);
  if (usable) return {"cred", label};
  if (usable.error().is(models::binaryNotFound)) {
    return {"cred", label, "fail", "llama-server is missing",
            "Install it from the llama.cpp project, then re-run the checks."};
  }
  return {"cred", label, "fail", "no local model installed",
          "Install a local model under Setup, AI Configuration, Local Models."};
}

}  // namespace

Room SandboxDriver::room(const RunRegistry& runs) {
  Room room;
  auto status = [this, &runs](auto& request, auto& reply) { answerStatus(request, reply, runs); };
  room.answer("GET", "/code-agent/sandbox/status", status);
  auto answer = [&](const char* path, auto handle) { room.answer("POST", path, http::with(handle, *this)); };
  answer("/code-agent/sandbox/preflight", &SandboxDriver::handlePreflight);
  answer("/code-agent/sandbox/pull-image", &SandboxDriver::handlePullImage);
  answer("/code-agent/sandbox/test-run", &SandboxDriver::handleTestRun);
  auto clone = [this, &runs](auto& request, auto& reply) { handleCloneProject(request, reply, runs); };
  room.answer("POST", "/code-agent/sandbox/clone-project", clone);
  return room;
}

void SandboxDriver::answerStatus(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs) {
  auto [engine, present] = state(request.context);
  http::writeJSON(
      reply, 200,
      json::object("docker", engine, "image", json::object("tag", image_, "present", present), "maxConcurrent",
                   mostRunsInContainers(*bridge_.config()), "activeRuns", activeSandboxRuns(runs), "os", "linux"));
}

void SandboxDriver::handlePreflight(http::Request& request, http::ResponseWriter& reply) {
  auto asked = http::readJSON<PreflightRequest>(request).value_or(PreflightRequest());
  auto found = detectEngine(request.context);
  ContainerEngine engine{found.engine, image_};
  auto checks =
      preflight(request.context, found, engine, bridge_.config()->dataFolder(), credentialCheck(models_, asked));
  bool ok = std::ranges::find(checks, "fail", &SandboxCheck::status) == checks.end();
  auto wall = ok ? wallCheck(request.context, engine, bridge_.device().installID()) : std::nullopt;
  if (wall) checks.push_back(std::move(*wall));
  http::writeJSON(reply, 200, json::object("ok", ok, "checks", checks));
}

void SandboxDriver::handlePullImage(http::Request& request, http::ResponseWriter& reply) {
  auto engine = findEngine(request.context);
  auto pulled = engine ? engine->ensureImage(request.context) : fail(engine.error());
  state_.forget();
  if (!pulled) return http::writeJSON(reply, 200, json::object("ok", false, "error", pulled.error().text()));
  http::writeJSON(reply, 200, json::object("ok", true, "image", image_));
}

void SandboxDriver::handleTestRun(http::Request& request, http::ResponseWriter& reply) {
  auto engine = findEngine(request.context);
  auto tried = engine ? engine->tryImage(request.context.within(60s)) : fail(engine.error());
  if (!tried) return http::writeJSON(reply, 200, json::object("ok", false, "error", tried.error().text()));
  http::writeJSON(reply, 200, json::object("ok", true, "output", *tried, json::OmitEmpty));
}

void SandboxDriver::handleCloneProject(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs) {
  auto asked = http::readJSON<CloneRequest>(request);
  if (!asked) return http::writeError(reply, 400, "bad JSON: " + asked.error().text());
  if (asked->projectID == 0 && asked->connectorID == 0) {
    return http::writeError(reply, 400, "ProjectID or ConnectorID is required");
  }
  auto repository = fetchRepoToken(request.context, bridge_, asked->projectID, asked->connectorID);
  if (!repository) return http::writeError(reply, 502, repository.error().text());
  auto isCheckoutBusy = [&](const fs::path& checkout) { return runs.isCheckoutBusy(checkout); };
  auto clone = cloneOrUpdate(request.context, isCheckoutBusy, bridge_.config()->dataFolder() / "sandbox-repos",
                             *repository, text::trimmed(asked->branch));
  if (!clone) return http::writeJSON(reply, 200, json::object("path", "", "error", clone.error().text()));
  http::writeJSON(reply, 200, json::object("path", clone->string(), "repoURL", repository->url));
}

}  // namespace pelora::agents
