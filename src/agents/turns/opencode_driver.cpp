#include "agents/turns/opencode_driver.h"

#include <re2/re2.h>

#include "agents/adapters/opencode/opencode_config.h"
#include "agents/adapters/opencode/opencode_exchange.h"
#include "agents/adapters/opencode/opencode_plugins.h"
#include "agents/adapters/opencode/opencode_rules.h"
#include "agents/cli/opencode_server.h"
#include "agents/turns/opencode_narrator.h"
#include "base/text.h"
#include "base/times.h"
#include "bridge/diagnostic_text.h"
#include "http/client.h"

namespace pelora::agents {

namespace {

constexpr ErrorKind opencodeStalled{"OpenCode stalled"};
constexpr Duration openingTime = 60s, farewellTime = 2s;

std::int64_t numberFrom(const char* variable, std::int64_t otherwise) {
  constexpr std::int64_t most = 365 * 24 * 3600;  // a year of seconds
  auto number = text::toNumber<std::int64_t>(text::trim(environmentVariable(variable)));
  return number && *number > 0 ? std::min(*number, most) : otherwise;
}

std::string tellRefusal(int status, std::string_view body) { return fmt::format("opencode HTTP {}: {}", status, body); }

}  // namespace

struct OpencodeDriver::Work {
  const TurnTask& task;
  const OpencodeModel& model;
  std::string foreignServer;           // that somebody else runs; empty: our own
  ManagedOpenCodeServer* server = {};  // our own

  Result<std::string> address(const Context& context) const {
    if (server) return server->ensure(context);
    TRY_IN("opencode did not become ready", waitForOpencode(context, foreignServer));
    return foreignServer;
  }

  Result<std::string> openSession(const Context& context, const OpencodeClient& client) const {
    // Our own server has been told its rules, which hold for sub-agents, too.
    std::vector<OpencodeRule> rules;
    if (!server) rules = opencodeRules({.permissionPosture = "ask"}, Subagents::onlyObey);
    auto opening = context.within(openingTime);
    auto session = client.createSession(opening, task.run.task, rules);
    if (session) return std::move(session->id);
    if (!opening.ended() || context.ended()) return fail(session.error().in("could not open an opencode session"));
    return fail("opencode did not open a session within {}", durationText(openingTime));
  }
};

namespace {

// How the turn ended, by its last message.
Result<> outcomeOf(const std::string& reply, Bridge& bridge, std::string_view session, const TurnTask& task) {
  auto last = opencode::read<opencode::Reply>({reply});
  const auto& trouble = last.info.error;
  if (!trouble || trouble->name.empty()) {
    auto why = whyBrokenOff(last.info.finish);
    return why.empty() ? Result<>() : fail("{}", why);
  }
  task.output(fmt::format("\nThe model provider returned an error: {}\n", trouble->name));
  auto data = opencode::read<opencode::TroubleData>(trouble->data);
  auto told = sanitizeManagedDiagnostic(data.message.empty() ? trouble->data.text : data.message);
  auto detail = text::cutBytes(told, 400);
  bridge.logf("opencode: provider error session={} name={} detail={}", session, trouble->name, detail);
  return fail("the model provider rejected the turn ({}): {}", trouble->name, detail);
}

// For the log only: whether the service takes the key, and how fast it is.
void probeOpenRouter(Bridge& bridge, const std::string& url, const std::string& key) {
  auto probe = [=, &bridge](const Context& context) {
    auto start = Clock::now();
    auto answer = http::fetch(context, {.url = url, .headers = {{"Authorization", "Bearer " + key}}, .time = 10s});
    auto time = durationText(std::chrono::round<std::chrono::milliseconds>(Clock::now() - start));
    if (answer) return bridge.logf("opencode: openrouter probe status={} latency={}", answer->status, time);
    bridge.logf("opencode: openrouter probe failed after {}: {}", time, answer.error().text());
  };
  orLog("openrouter probe", bridge.tasks().start("openrouter probe", probe));
}

// What the server says, for the log, and for the user where it tells of a failure: once, however often it tries again.
void logServerLine(Bridge& bridge, std::string_view line, const TurnTask& task, std::string& lastFailure) {
  static const re2::RE2 reason(R"re(\berror(?:\.error)?="((?:[^"\\]|\\.)*)")re");
  auto cleaned = sanitizeManagedDiagnostic(line);
  bridge.logf("opencode-serve: {}", cleaned);
  bool isOurDoing = cleaned.find("error=Aborted") != std::string::npos;
  if (isOurDoing || text::lower(cleaned).find("error") == std::string::npos) return;
  re2::RE2::PartialMatch(cleaned, reason, &cleaned);
  if (lastFailure.ends_with(cleaned)) return;
  lastFailure = cleaned;
  task.output(fmt::format("\n{}\n", cleaned));
}

}  // namespace

Result<> OpencodeDriver::run(const Context& context, const TurnTask& task) {
  std::string foreignServer(text::trim(environmentVariable("OPENCODE_SERVE_URL")));
  fs::path program;
  if (foreignServer.empty()) program = TRY(launcher_.resolveOpencodeBinary(context));
  const ChosenModel chosen{task.inputs->access.engineProvider, task.run.model, task.credentials->service};
  auto model = TRY(prepareModel(context, chosen, task));
  LentService lent;
  if (foreignServer.empty() && !model.variables.empty()) lent = TRY(lendKey(model, chosen.service.apiKey));

  Work work{.task = task, .model = model, .foreignServer = std::move(foreignServer)};
  auto settings = model.configured ? "" : opencodeRunConfig(model, {.edit = "ask"});
  std::optional<OpencodeConfigFile> config;
  std::optional<ManagedOpenCodeServer> server;
  if (work.foreignServer.empty()) {
    auto variables = model.variables;
    variables.merge(buildAgentEnv(task.run, *task.credentials));
    variables["OPENCODE_CONFIG_CONTENT"] = opencodeServerConfig(settings);
    ManagedOpenCodeServer::Options options{
        .executable = {.cli = "opencode", .program = program, .variables = std::move(variables)},
        .folder = task.folder,
        .log = [&, last = std::string()](std::string_view line) mutable { logServerLine(bridge_, line, task, last); }};
    work.server = &server.emplace(launcher_, std::move(options));
  } else if (!settings.empty()) {
    config.emplace(TRY_IN("could not write the opencode config",
                          OpencodeConfigFile::write(context, task.folder, std::move(settings))));
  }

  auto address = TRY(work.address(context));
  bridge_.logf("opencode: serve ready on {}", address.substr(address.rfind('@') + 1));  // without the login
  task.output(fmt::format("Running opencode with {}...\n\n",
                          text::isBlank(chosen.model) ? "your configured default model" : chosen.model));
  auto attempts = numberFrom("OPENCODE_PROMPT_ATTEMPTS", 2);
  for (int number = 1;; ++number) {
    auto done = attempt(context, work, number);
    if (done || !done.error().is(opencodeStalled) || number >= attempts) return done;
    bridge_.logf("opencode: turn stalled (attempt {}/{}), retrying with a fresh session: {}", number, attempts,
                 done.error().text());
    task.output("\nThe model stalled; retrying this step...\n");
  }
}

Result<OpencodeModel> OpencodeDriver::prepareModel(const Context& context, const ChosenModel& chosen,
                                                   const TurnTask& task) {
  if (text::isBlank(chosen.model) && chosen.provider != "subscription") {
    return fail("no model was selected for the opencode engine");
  }
  auto model = TRY(opencodeModel(context, models_, chosen, task.inputs->access.reasoningEffort));
  bridge_.logf("opencode: task start provider={} slug={} localBaseURL={} keyed={}", model.providerID, model.modelSlug,
               text::quote(model.baseURL), !model.variables.empty());
  if (chosen.provider == "openrouter") probeOpenRouter(bridge_, openRouterProbeURL_, chosen.service.apiKey);
  return model;
}

// Our own server gets the way to the model's service lent, and not the user's key.
Result<LentService> OpencodeDriver::lendKey(OpencodeModel& model, const std::string& apiKey) {
  auto address = model.baseURL.empty() ? std::string(openRouterAPIBase) : model.baseURL;
  auto lent = TRY(gateway_.lend("opencode", {address, model.modelID, apiKey}));
  model.baseURL = lent.service.baseURL;
  for (auto& [name, key] : model.variables) key = lent.service.apiKey;
  return lent;
}

Result<> OpencodeDriver::attempt(const Context& context, const Work& work, int number) {
  const auto& [task, model, foreignServer, server] = work;
  if (server) TRY(refuseOpencodePlugins(context, task.folder));
  auto address = TRY(work.address(context));
  OpencodeClient client(address, task.folder, tellRefusal);
  auto session = TRY(work.openSession(context, client));

  const StallWatch::Limits limits{.idle = std::chrono::seconds(numberFrom("OPENCODE_IDLE_TIMEOUT_SECS", 120)),
                                  .whole = std::chrono::seconds(numberFrom("OPENCODE_PROMPT_TIMEOUT_SECS", 600))};
  auto idle = durationText(limits.idle), whole = durationText(limits.whole);
  bridge_.logf("opencode: prompt start session={} slug={} attempt={} idle={} hard={}", session, model.modelSlug, number,
               idle, whole);
  StallWatch watch(limits);
  OpencodeNarrator narrator(context, {client, session, broker_, task, watch});
  OpencodePrompt prompt{
      .text = task.inputs->earlier + task.prompt, .providerID = model.providerID, .modelID = model.modelID};
  std::string known;  // nothing, in a new session
  prompt.system = launcher_.skillsFor(context, known);
  if (server) prompt.system += opencodeInstructions(task.folder);
  auto onEvent = [&](const OpencodeEvent& event) { return narrator.tell(event); };
  auto reply = promptOpencode(context, client, session, prompt, watch, onEvent);
  if (reply) {
    bridge_.logf("opencode: prompt done session={} attempt={} {}", session, number, narrator.summary());
    return outcomeOf(*reply, bridge_, session, task);
  }

  const auto& error = reply.error();
  if (server) {
    server->stop();
  } else if (auto stopped = client.abort(Context().within(farewellTime), session);
             !stopped && stopped.error().is(errors::timedOut)) {
    return fail(stillWorks, "{}\nopencode doesn't stop, and may still work", error.text());
  }
  std::string limit;
  if (error.is(opencodeSilent)) {
    bridge_.logf("opencode: turn idle >{} (attempt {}) session={}", idle, number, session);
    limit = fmt::format(" after {} idle", idle);
  } else if (error.is(opencodeEndless)) {
    bridge_.logf("opencode: prompt hit the {} hard cap (runaway turn) session={}", whole, session);
    limit = fmt::format(": did not finish within {}", whole);
  } else {
    return fail(error.in("the opencode run failed"));
  }
  return fail(opencodeStalled, "opencode turn stalled{} (model {}, {})", limit, model.modelSlug, narrator.summary());
}

}  // namespace pelora::agents
