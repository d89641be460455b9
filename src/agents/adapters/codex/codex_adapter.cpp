#include "agents/adapters/codex/codex_adapter.h"

#include <algorithm>

#include "agents/adapters/codex/codex_diagnostics.h"
#include "agents/adapters/codex/codex_models.h"
#include "agents/adapters/codex/codex_turn_parameters.h"
#include "base/json_at.h"
#include "base/json_object.h"
#include "base/json_value.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr int supportedProtocol = 1;

int majorOf(std::string_view version) {
  version = text::trim(version);
  if (version.starts_with('v')) version.remove_prefix(1);
  return text::toNumber<int>(version.substr(0, version.find('.'))).value_or(0);
}

}  // namespace

Result<std::shared_ptr<CodexAdapter>> CodexAdapter::start(CodexOptions options) {
  TRY_IN("Codex provider instance", runtime::validateInstance(options.instance));
  if (options.instance.provider != "codex") return fail("Codex adapter requires a Codex provider instance");
  if (text::isBlank(options.workingDirectory)) return fail("Codex managed working directory is required");
  options.instance.capabilities.modelControls = true;
  auto codex = TRY(JSONRPCProcess::start(options.command, "Codex", options.errorOutput));
  std::shared_ptr<CodexAdapter> adapter(new CodexAdapter(std::move(options), std::move(codex)));
  adapter->greet();
  return adapter;
}

CodexAdapter::CodexAdapter(CodexOptions options, std::unique_ptr<JSONRPCProcess> codex)
    : options_(std::move(options)), codex_(std::move(codex)) {}

CodexAdapter::~CodexAdapter() {
  for (const auto& turn : turns_.all()) turn->endSilently();
  codex_->close();
  turns_.stop();
}

void CodexAdapter::greet() {
  codex_->listen({[this](const RPCMessage& message) { onMessage(message); }, [this] { onExit(); }});
  const json::Value hello = {{"clientInfo", {{"name", "pelora"}, {"title", "Pelora"}, {"version", "desktop"}}},
                             {"capabilities", {{"experimentalApi", true}}}};
  codex_->callThen("initialize", hello, [this](const Result<std::string>& reply) { greeting_.end(greeted(reply)); });
}

Result<> CodexAdapter::greeted(const Result<std::string>& reply) {
  if (!reply) return fail(reply.error());
  auto version = json::at(*reply, "protocolVersion");
  if (majorOf(version) > supportedProtocol) {
    return fail("Codex app-server protocol {} is newer than supported major {}", sanitizeText(version, {.bytes = 40}),
                supportedProtocol);
  }
  return codex_->notify("initialized", json::Value::object());
}

void CodexAdapter::onMessage(const RPCMessage& message) {
  if (message.method == "error" && message.params.text.find("401 Unauthorized") != std::string::npos) refused_ = true;
  auto news = json::decode<CodexNews>(message.params.text);
  if (news) {
    for (const auto& turn : turns_.all()) {
      if (!turn->concerns(*news)) continue;
      turn->onMessage(message, *news);
      if (turn->events.isEndless()) codex_->close();
      return;
    }
  }
  if (message.id.text.empty()) {
    if (news) options_.diagnostic(codexNewsLine(message, *news, false));
    return;
  }
  options_.diagnostic(codexStrayRequestLine(message, news.value_or(CodexNews())));
  // An agent that gets no answer waits for ever.
  (void)codex_->refuse(message.id);
}

void CodexAdapter::onExit() {
  for (const auto& turn : turns_.all()) turn->endFailed("Codex ended before it had finished.");
}

Result<runtime::ProviderInstance> CodexAdapter::describe(const Context& context) {
  TRY(greeting_.await(context, *codex_));
  auto models = TRY(codex_->call<CodexModelList>(context, "model/list", json::Value{{"includeHidden", false}}));
  return describeCodex(options_.instance, models);
}

Result<runtime::SessionHandle> CodexAdapter::begin(const Context& context, const runtime::ExecutionRequest& request,
                                                   bool resumed) {
  std::string threadID(resumed ? text::trim(request.resumeCursor) : "");
  if (resumed && threadID.empty()) return fail("Codex resume cursor is required");
  TRY(runtime::validateRequest(request, options_.instance.capabilities));
  TRY(checkCodexPosture(request));
  TRY(greeting_.await(context, *codex_));
  auto images = TRY(options_.filesOf(context, request));
  auto tools = options_.tools(context, request);
  if (!tools) return fail(sanitizeError(tools.error(), agentTextLimit, "Codex request failed"));

  for (const auto& earlier : turns_.earlier(request.segmentID, threadID)) (void)earlier->stop(context);
  if (!usable()) return fail(programEnded, "Codex has ended");  // it couldn't be stopped otherwise
  auto complete = resumed ? withDefaults(context, request) : request;
  threadID =
      TRY(openThread(context, threadID, codexThreadParameters(complete, threadID, options_.workingDirectory, *tools)));

  auto turn = std::make_shared<CodexTurn>(context, *codex_, complete, std::move(threadID), resumed, options_.diagnostic,
                                          options_.approvals);
  TRY(turns_.attend(turn, std::move(tools->held), [this, turn] { attend(*turn); }));
  TRY(startTurn(context, turn, images));
  return runtime::SessionHandle{turn->sessionID, turn->events.events(), turn};
}

// A thread keeps the model and effort of its last turn, so a request that names none gets those of a new thread.
runtime::ExecutionRequest CodexAdapter::withDefaults(const Context& context, runtime::ExecutionRequest request) {
  if (!request.modelID.empty() && !request.reasoningEffort.empty()) return request;
  auto models = codex_->call<CodexModelList>(context, "model/list", json::Value{{"includeHidden", false}});
  auto own = codex_->call(context, "config/read", json::Value::object());
  if (models) chooseCodexDefaults(request, *models, own.value_or(json::Raw()));
  return request;
}

// Starts a thread, or goes on with one.
Result<std::string> CodexAdapter::openThread(const Context& context, const std::string& threadID,
                                             const json::Raw& parameters) {
  auto open = [&] {  // answered once the tool server has started
    return codex_->call(context, threadID.empty() ? "thread/start" : "thread/resume", parameters,
                        60s + std::chrono::seconds(slowestToolServer));
  };
  auto opened = open();
  if (!opened && !threadID.empty() && opened.error().text().find("archived") != std::string::npos) {
    TRY(codex_->call(context, "thread/unarchive", json::object("threadId", threadID)));
    opened = open();
  }
  // The second is its error for a file that a power cut has left empty.
  for (auto lost : {"no rollout found", "failed to read thread"}) {
    if (!opened && opened.error().text().find(lost) != std::string::npos) return runtime::forgottenSession("Codex");
  }
  if (!opened) return fail(opened.error());
  auto id = text::trimmed(json::at(opened->text, "thread", "id"));
  if (id.empty()) return fail("Codex returned an empty thread identifier");

  // What is asked now would join a turn that still runs, and its own end would never come.
  if (json::at(opened->text, "thread", "status", "type") != "active") return id;
  for (const auto& [turn] : json::at<std::vector<json::Raw>>(opened->text, "thread", "turns")) {
    if (json::at(turn, "status") != "inProgress") continue;
    (void)codex_->call(context, "turn/interrupt",
                       json::object("threadId", id, "turnId", json::at(turn, "id")));  // it may end just now
  }
  return id;
}

Result<> CodexAdapter::startTurn(const Context& context, const Turn& turn, const std::vector<TurnFile>& images) {
  auto outcomes = std::make_shared<Queue<Result<>>>(1);
  // The next message may be of this turn already, so it is bound before that is read.
  codex_->callThen("turn/start", codexTurnParameters(turn->request, turn->sessionID, images),
                   [turn, outcomes](const Result<std::string>& reply) {
                     auto id = text::trimmed(json::at(reply.value_or(""), "turn", "id"));
                     Result<> outcome;
                     if (id.empty()) outcome = fail("Codex returned an empty turn identifier");
                     if (!reply) outcome = fail(reply.error());
                     if (!outcome) turn->endSilently();
                     outcomes->offer(outcome);
                     if (outcome) turn->bind(id);
                   });
  auto inTime = context.within(60s);
  auto outcome = outcomes->pop(inTime);
  if (outcome && *outcome) return {};
  if (outcome) {
    (void)turn->closed.await(context);
    return *outcome;
  }
  // Whoever attends the turn stops it as soon as codex lets that happen. Its events tell when.
  if (context.ended()) return {};
  return codex_->endHanging();
}

// Stays with a turn until all of it has ended.
void CodexAdapter::attend(CodexTurn& turn) {
  while (!turn.over.await(turn.life.within(options_.reconcileInterval)) && !turn.life.ended()) turn.reconcile();
  // The turn is to stop. If codex doesn't do that, it is ended itself.
  if (!turn.over.isSet() && !turn.halt(Context())) codex_->close();
  turn.cleanUp();
}

}  // namespace pelora::agents
