#include "agents/adapters/opencode/opencode_adapter.h"

#include <algorithm>

#include "agents/adapters/opencode/opencode_models.h"
#include "agents/adapters/opencode/opencode_rules.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr Duration answerTime = 30s;

bool endsWith(const std::vector<OpencodeRule>& rules, const std::vector<OpencodeRule>& end) {
  return rules.size() >= end.size() && std::equal(end.rbegin(), end.rend(), rules.rbegin());
}

// OpenCode may name the same folder otherwise, without links.
bool worksIn(const std::string& folder, const OpencodeSession& session) {
  std::error_code gone;
  const auto& its = session.directory;
  return its.empty() || its == folder || fs::equivalent(its, folder, gone);
}

std::string textOfRefusal(int status, std::string_view) {
  return opencodeRefusal(status, fmt::format("OpenCode request failed (HTTP {})", status));
}

// A new session, or the one that goes on.
Result<std::string> openSession(const Context& context, const OpencodeClient& client, const std::string& folder,
                                const runtime::ExecutionRequest& request, bool resumed) {
  auto rules = opencodeRules(request);
  if (!resumed) return TRY(client.createSession(context, "Pelora session", rules)).id;
  std::string id(text::trim(request.resumeCursor));
  auto session = client.session(context, id);
  if (!session && session.error().is(errors::notFound)) return runtime::forgottenSession("OpenCode");
  if (!session) return fail(std::move(session).error());
  if (!worksIn(folder, *session)) return runtime::forgottenSession("OpenCode");
  if (!endsWith(session->permission, rules)) TRY(client.permit(context, id, rules));
  return id;
}

// The bridge as tool server of a turn, until it is dropped.
struct AddedTools {
  OpencodeClient client;
  std::string name;
  TurnTools tools;

  ~AddedTools() {
    if (!tools.command.empty()) (void)client.disconnectMCP(Context().within(3s), name);
  }
};

Result<std::shared_ptr<AddedTools>> addTools(const Context& context, const OpencodeClient& client,
                                             const std::string& segmentID, TurnTools tools) {
  auto added = std::make_shared<AddedTools>(client, opencodeToolServer(segmentID), std::move(tools));
  const auto& command = added->tools.command;
  if (!command.empty()) TRY(client.addMCP(context, added->name, command));
  return added;
}

}  // namespace

Result<runtime::ProviderInstance> OpencodeAdapter::describe(const Context& context) {
  auto instance = options_.instance;
  instance.health = {.state = "unavailable", .message = "OpenCode is unavailable", .checkedAt = Time::now()};
  auto address = options_.server(context);
  if (!address) return instance;
  instance.health = {.state = "ready", .protocolVersion = "server-api", .checkedAt = instance.health.checkedAt};
  OpencodeClient client(*address, options_.workingDirectory, textOfRefusal);
  auto models = discoverModels(context.within(answerTime), client);
  if (models) {
    instance.models = std::move(*models);
  } else {
    instance.health.state = "degraded";
    instance.health.message = "OpenCode model discovery is unavailable";
  }
  return instance;
}

Result<runtime::SessionHandle> OpencodeAdapter::begin(const Context& context, const runtime::ExecutionRequest& request,
                                                      bool resumed) {
  TRY(runtime::validateRequest(request, options_.instance.capabilities));
  bool isNamed = !text::isBlank(request.resumeCursor);
  if (resumed && !isNamed) return fail("OpenCode resume requires a native session reference");
  auto address = options_.server(context);
  if (!address) return fail("OpenCode is unavailable");
  const auto& folder = request.workingDirectory;
  if (options_.checkFolder) TRY(options_.checkFolder(context, folder));
  OpencodeClient client(*address, folder, textOfRefusal);

  for (const auto& earlier : turns_.earlier(request.segmentID, text::trimmed(request.resumeCursor))) {
    earlier->life.cancel();
    (void)earlier->closed.await(context.within(5s));
  }
  auto limit = context.within(answerTime);
  auto wanted = options_.tools(limit, request);
  auto tools = wanted ? addTools(limit, client, request.segmentID, std::move(*wanted)) : fail(wanted.error());
  if (!tools) return fail(opencodeError(tools.error()));
  auto session = openSession(limit, client, folder, request, resumed);
  if (!session) return fail(opencodeError(session.error()));
  auto asked = request;
  if (resumed && text::isBlank(asked.modelID)) asked.modelID = client.usualModel(limit).value_or("");
  auto turn =
      std::make_shared<OpencodeTurn>(context, asked, client, *session, options_.approvals, options_.longestSilence);
  TRY(turns_.attend(turn, std::move(*tools), [this, turn] { turn->run(options_); }));
  return runtime::SessionHandle{*session, turn->events.events(), turn};
}

}  // namespace pelora::agents
