#include "agents/adapters/cursor/cursor_adapter.h"

#include "base/json_value.h"
#include "base/secrets.h"
#include "base/stray_processes.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr int protocolVersion = 1;
constexpr std::string_view signInMethod = "cursor_login";

struct CursorGreeting {
  struct Method {
    std::string id;

    void members(auto&& json) { json("id", id); }
  };
  struct Capabilities {
    struct Prompts {
      bool image = false;

      void members(auto&& json) { json("image", image); }
    };
    bool loadSession = false;
    Prompts prompts;

    void members(auto&& json) {
      json("loadSession", loadSession);
      json("promptCapabilities", prompts);
    }
  };
  struct Agent {
    std::string version;

    void members(auto&& json) { json("version", version); }
  };
  std::int64_t protocolVersion = 0;
  Capabilities capabilities;
  Agent agent;
  std::vector<Method> methods;

  void members(auto&& json) {
    json("protocolVersion", protocolVersion);
    json("agentCapabilities", capabilities);
    json("agentInfo", agent);
    json("authMethods", methods);
  }

  bool offersSignIn() const {
    return std::any_of(methods.begin(), methods.end(), [](const Method& method) { return method.id == signInMethod; });
  }
};

struct About {
  std::string sessionID, toolCallID;

  void members(auto&& json) {
    json("sessionId", sessionID);
    json("toolCallId", toolCallID);
  }
};

struct ModelList {
  struct Model {
    std::string value, name;

    void members(auto&& json) {
      json("value", value);
      json("name", name);
    }
  };
  std::vector<Model> models;

  void members(auto&& json) { json("models", models); }
};

struct OpenedSession {
  struct Option {
    std::string id, category;

    void members(auto&& json) {
      json("id", id);
      json("category", category);
    }
  };
  std::string id;
  std::vector<Option> options;

  void members(auto&& json) {
    json("sessionId", id);
    json("configOptions", options);
  }

  // The name of the option that chooses the model.
  std::string modelOption() const {
    for (const auto& [id, category] : options) {
      if (category == "model" && !text::isBlank(id)) return text::trimmed(id);
    }
    return "model";
  }
};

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

Result<> CursorAdapter::close() {
  turns_.cancel();
  cursor_->close();
  turns_.stop();
  return {};
}

void CursorAdapter::greet() {
  cursor_->listen({[this](const RPCMessage& message) { onMessage(message); }, {}});
  const json::Value hello = {
      {"protocolVersion", protocolVersion},
      {"clientCapabilities", {{"fs", {{"readTextFile", false}, {"writeTextFile", false}}}, {"terminal", false}}},
      {"clientInfo", {{"name", "pelora"}, {"title", "Pelora"}, {"version", "desktop"}}}};
  cursor_->callThen("initialize", hello, [this](const Result<std::string>& reply) {
    auto greeting = JSONRPCProcess::decoded<CursorGreeting>(reply);
    if (!greeting) return greeting_.end(fail(greeting.error()));
    if (greeting->protocolVersion != 0 && greeting->protocolVersion != protocolVersion) {
      return greeting_.end(fail("Cursor ACP protocol version {} is unsupported", greeting->protocolVersion));
    }
    capabilities_.imageInput = options_.attachment && greeting->capabilities.prompts.image;
    capabilities_.resume = options_.resumeVerified && greeting->capabilities.loadSession;
    version_ = sanitizeText(greeting->agent.version, {.bytes = 40});
    if (!greeting->offersSignIn()) return greeting_.end({});
    cursor_->callThen("authenticate", json::Value{{"methodId", signInMethod}}, [this](const Result<std::string>& done) {
      if (done) return greeting_.end({});
      cursor_->close();  // so that another one is started when the user has signed in
      greeting_.end(fail(done.error()));
    });
  });
}

void CursorAdapter::onMessage(const RPCMessage& message) {
  // Cursor's own messages name no session, at most a call of one of its tools.
  auto about = json::decode<About>(message.params.text).value_or(About());
  auto turns = turns_.all();
  bool isUnnamed = about.sessionID.empty();
  auto turn = std::find_if(turns.begin(), turns.end(), [&](const auto& one) {
    return isUnnamed ? one->knows(about.toolCallID) : one->sessionID == about.sessionID;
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

  auto listed = call<ModelList>(context, "cursor/list_available_models", json::Value::object());
  if (!listed) {
    health.state = "degraded";
    health.message = "Cursor model discovery is unavailable";
    return instance;
  }
  for (const auto& [value, name] : listed->models) {
    std::string id(text::trim(value));
    if (!id.empty()) instance.models.push_back({.id = id, .label = firstNonBlank({name, id})});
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
  auto images = TRY(imagesOf(context, request));
  auto folder = firstNonBlank({request.workingDirectory, options_.workingDirectory});
  json::Value parameters{{"cwd", folder}, {"mcpServers", json::Value::array()}};
  std::shared_ptr<void> tools;
  if (options_.tools) {
    auto given = options_.tools(context, request);
    if (!given) return fail(sanitizeError(given.error(), agentTextLimit, "Cursor request failed"));
    auto running = std::make_shared<RunningTools>(std::move(given->held));
    parameters["mcpServers"] = valueOf(*given, running->mark);
    tools = std::move(running);
  }

  for (const auto& earlier : turns_.earlier(request.segmentID, sessionID)) (void)earlier->stop(context);
  if (!usable()) return fail(programEnded, "Cursor has ended");  // it couldn't be stopped otherwise
  OpenedSession session;
  if (sessionID.empty()) {
    session = TRY(call<OpenedSession>(context, "session/new", parameters));
    sessionID = text::trim(session.id);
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
    if (session.id.empty()) {
      auto loaded = call<OpenedSession>(turn->life, "session/load", parameters);
      bool unknown = !loaded && text::lower(loaded.error().text()).find("not found") != std::string::npos;
      if (unknown) return runtime::forgottenSession("Cursor");
      session = TRY(std::move(loaded));
    }
    if (request.modelID.empty()) return {};
    const json::Value choice{{"sessionId", sessionID}, {"configId", session.modelOption()}, {"value", request.modelID}};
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

Result<std::vector<CursorImage>> CursorAdapter::imagesOf(const Context& context,
                                                         const runtime::ExecutionRequest& request) const {
  std::vector<CursorImage> images;
  for (const auto& attachment : request.attachments) {
    if (attachment.kind != "image") return fail("Cursor only accepts image attachments");
    auto file = options_.attachment(context, request, attachment);
    if (!file) return fail(sanitizeError(file.error(), agentTextLimit, "Cursor request failed"));
    images.push_back({file->mediaType, toBase64(file->bytes)});
  }
  return images;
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
