#include "agents/adapters/cursor/cursor_adapter.h"

#include "base/json_at.h"
#include "base/json_value.h"
#include "base/stray_processes.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr int protocolVersion = 1;
constexpr std::string_view signInMethod = "cursor_login";

// The name of the option that chooses the model of a session.
std::string modelOptionOf(const json::Raw& session) {
  for (const auto& [option] : json::at<std::vector<json::Raw>>(session.text, "configOptions")) {
    auto id = text::trimmed(json::at(option, "id"));
    if (json::at(option, "category") == "model" && !id.empty()) return id;
  }
  return "model";
}

// Until the greeting has told what else this version can do.
runtime::RuntimeCapabilities atLeast(runtime::RuntimeCapabilities usual) {
  usual.imageInput = usual.resume = false;
  return usual;
}

// Also with the members that are empty: some versions need them.
json::Value valueOf(const TurnTools& tools, const ProcessMark& mark) {
  if (tools.command.empty()) return json::Value::array();
  auto [name, value] = mark.variable();
  return {{{"name", "pelora"},
           {"command", tools.command.front()},
           {"args", tools.arguments()},
           {"env", json::Value::array({{{"name", name}, {"value", value}}})}}};
}

// The tool servers of a turn. Cursor would let them run as long as itself.
struct RunningTools {
  explicit RunningTools(std::shared_ptr<void> needed) : held(std::move(needed)) {}
  ~RunningTools() { mark.endAll(); }

  const std::shared_ptr<void> held;
  const ProcessMark mark;
};

}  // namespace

Result<std::shared_ptr<CursorAdapter>> CursorAdapter::start(CursorOptions options) {
  TRY_IN("Cursor provider instance", runtime::validateInstance(options.instance));
  if (options.instance.provider != "cursor") return fail("Cursor adapter requires a Cursor provider instance");
  if (text::isBlank(options.workingDirectory)) return fail("Cursor managed working directory is required");
  auto cursor = TRY(JSONRPCProcess::start(options.command, "Cursor", options.errorOutput));
  std::shared_ptr<CursorAdapter> adapter(new CursorAdapter(std::move(options), std::move(cursor)));
  adapter->greet();
  return adapter;
}

CursorAdapter::CursorAdapter(CursorOptions options, std::unique_ptr<JSONRPCProcess> cursor)
    : options_(std::move(options)),
      capabilities_(atLeast(options_.instance.capabilities)),
      cursor_(std::move(cursor)) {}

CursorAdapter::~CursorAdapter() {
  turns_.cancel();
  cursor_->close();
  turns_.stop();
}

void CursorAdapter::greet() {
  cursor_->listen({[this](const RPCMessage& message) { onMessage(message); }, {}});
  const json::Value hello = {
      {"protocolVersion", protocolVersion},
      {"clientCapabilities", {{"fs", {{"readTextFile", false}, {"writeTextFile", false}}}, {"terminal", false}}},
      {"clientInfo", {{"name", "pelora"}, {"title", "Pelora"}, {"version", "desktop"}}}};
  cursor_->callThen("initialize", hello, [this](const Result<std::string>& reply) {
    if (!reply) return greeting_.end(fail(reply.error()));
    auto protocol = json::at<int>(*reply, "protocolVersion");
    if (protocol != 0 && protocol != protocolVersion) {
      return greeting_.end(fail("Cursor ACP protocol version {} is unsupported", protocol));
    }
    auto abilities = json::at<json::Raw>(*reply, "agentCapabilities").text;
    capabilities_.imageInput = json::at<bool>(abilities, "promptCapabilities", "image");
    capabilities_.resume = options_.resumeVerified && json::at<bool>(abilities, "loadSession");
    version_ = sanitizeText(json::at(*reply, "agentInfo", "version"), {.bytes = 40});
    auto methods = json::at<std::vector<json::Raw>>(*reply, "authMethods");
    auto isSignIn = [](const json::Raw& method) { return json::at(method.text, "id") == signInMethod; };
    if (std::none_of(methods.begin(), methods.end(), isSignIn)) return greeting_.end({});
    cursor_->callThen("authenticate", json::Value{{"methodId", signInMethod}}, [this](const Result<std::string>& done) {
      if (done) return greeting_.end({});
      cursor_->close();  // so that another one is started when the user has signed in
      greeting_.end(fail(done.error()));
    });
  });
}

void CursorAdapter::onMessage(const RPCMessage& message) {
  // Cursor's own messages name no session, at most a call of one of its tools.
  auto session = json::at(message.params.text, "sessionId"), toolCall = json::at(message.params.text, "toolCallId");
  auto turns = turns_.all();
  bool isUnnamed = session.empty();
  auto turn = std::find_if(turns.begin(), turns.end(), [&](const auto& one) {
    return isUnnamed ? one->knows(toolCall) : one->sessionID == session;
  });
  if (turn == turns.end() && isUnnamed && turns.size() == 1) turn = turns.begin();
  if (turn != turns.end()) {
    (*turn)->onMessage(message);
    if ((*turn)->events.isEndless()) cursor_->close();
  } else if (!message.id.text.empty()) {
    (void)cursor_->refuse(message.id);
  }
}

Result<runtime::ProviderInstance> CursorAdapter::describe(const Context& context) {
  auto instance = options_.instance;
  auto& health = instance.health;
  instance.capabilities = atLeast(instance.capabilities);
  instance.models.clear();
  health.checkedAt = Time::now();
  if (auto greeted = greeting_.await(context, *cursor_); !greeted) {
    health.state = "unavailable";
    health.message = greeted.error().text();
    return instance;
  }
  instance.capabilities = capabilities_;
  health.state = "ready";
  health.protocolVersion = fmt::format("acp/{}", protocolVersion);
  if (health.version.empty()) health.version = version_;

  auto listed = call(context, "cursor/list_available_models", json::Value::object());
  if (!listed) {
    health.state = "degraded";
    health.message = "Cursor model discovery is unavailable";
    return instance;
  }
  for (const auto& [model] : json::at<std::vector<json::Raw>>(listed->text, "models")) {
    auto id = text::trimmed(json::at(model, "value"));
    if (!id.empty()) instance.models.push_back({.id = id, .label = firstNonBlank({json::at(model, "name"), id})});
  }
  return instance;
}

Result<runtime::SessionHandle> CursorAdapter::begin(const Context& context, const runtime::ExecutionRequest& request,
                                                    bool resumed) {
  TRY(greeting_.await(context, *cursor_));
  std::string sessionID(resumed ? text::trim(request.resumeCursor) : "");
  if (resumed && sessionID.empty()) return fail("Cursor resume cursor is required");
  if (resumed && !capabilities_.resume) {
    return fail("Cursor session resume has not been verified for this CLI version");
  }
  TRY(runtime::validateRequest(request, capabilities_));
  if (!text::isBlank(request.reasoningEffort)) {
    return fail("Cursor ACP reasoning effort selection is not supported by the verified integration");
  }
  auto images = TRY(options_.filesOf(context, request));
  auto folder = firstNonBlank({request.workingDirectory, options_.workingDirectory});
  auto given = options_.tools(context, request);
  if (!given) return fail(sanitizeError(given.error(), agentTextLimit, "Cursor request failed"));
  auto tools = std::make_shared<RunningTools>(std::move(given->held));
  json::Value parameters{{"cwd", folder}, {"mcpServers", valueOf(*given, tools->mark)}};

  for (const auto& earlier : turns_.earlier(request.segmentID, sessionID)) (void)earlier->stop(context);
  if (!usable()) return fail(programEnded, "Cursor has ended");  // it couldn't be stopped otherwise
  json::Raw session;
  if (!resumed) {
    session = TRY(call(context, "session/new", parameters));
    sessionID = text::trimmed(json::at(session.text, "sessionId"));
    if (sessionID.empty()) return fail("Cursor returned an empty session identifier");
  } else {
    parameters["sessionId"] = sessionID;
  }

  auto eventID = [this](std::uint64_t) { return fmt::format("cursor-event-{}", ++lastEvent_); };
  auto turn = std::make_shared<CursorTurn>(context, *cursor_, request, sessionID, folder, eventID, options_.approvals);
  TRY(turns_.attend(turn, std::move(tools), [this, turn] {
    if (!turn->over.await(turn->life)) halt(*turn);
    if (turn->refused) refused_ = true;
  }));
  auto prepared = [&]() -> Result<> {
    if (resumed) {
      auto loaded = call(turn->life, "session/load", parameters);
      bool unknown = !loaded && text::lower(loaded.error().text()).find("not found") != std::string::npos;
      if (unknown) return runtime::forgottenSession("Cursor");
      session = TRY(std::move(loaded));
    }
    if (request.modelID.empty()) return {};
    const json::Value choice{
        {"sessionId", sessionID}, {"configId", modelOptionOf(session)}, {"value", request.modelID}};
    TRY(call(turn->life, "session/set_config_option", choice));
    return {};
  }();
  if (prepared) {
    turn->prompt(images);
    return runtime::SessionHandle{sessionID, turn->events.events(), turn};
  }
  turn->over.set();
  (void)turn->closed.await(context);
  return fail(prepared.error());
}

void CursorAdapter::halt(CursorTurn& turn) {
  auto inTime = Context().within(options_.haltTime);
  while (!inTime.ended()) {
    turn.requestStop();
    if (turn.over.await(inTime.within(options_.haltTime / 10))) return;
  }
  cursor_->close();  // what it does can't be stopped otherwise
  (void)turn.over.await(Context());
}

}  // namespace pelora::agents
