#include "agents/access/broker.h"

#include <re2/re2.h>

#include "agents/access/permission_tools.h"
#include "base/json_object.h"
#include "base/process.h"
#include "base/secrets.h"
#include "bridge/daemon_calls.h"
#include "bridge/generations.h"
#include "http/client.h"
#include "http/origins.h"
#include "http/replies.h"
#include "runtime/protocol/display_text.h"
#include "runtime/protocol/runtime_event.h"
#include "wiki/sync.h"

namespace pelora::agents {

// A call as the rules see it.
struct Broker::Judged {
  PermissionSignals signals;
  PermissionRuling ruling;
  std::string signature;  // of the calls that the user may allow for the session; empty when it can be for once only
};

// What the user is shown, without secrets; the members are in the order that the web application has them in.
struct Broker::Question {
  std::string kind;  // "permission" or "clarification"
  PermissionSignals signals = {};
  std::string reason = {}, signature = {};
  std::optional<std::string> question = {};
  std::vector<std::string> options = {};
  std::string reqID = randomHex(16);

  void members(auto&& json) {
    auto scope = signals.primaryScope();
    std::string type = "permission_request";
    json("command", runtime::withoutSecrets(signals.command));
    json("kind", kind);
    json("network", signals.network);
    json("options", options, json::OmitEmpty);
    json("question", question, json::OmitEmpty);
    json("reason", runtime::withoutSecrets(reason));
    json("reqId", reqID);
    json("scope", scope);
    json("signature", runtime::withoutSecrets(signature));
    json("tool", signals.tool);
    json("type", type);
  }
};

struct Broker::Pending {
  std::string reqID, genKey, frame;
  Grant grant;                     // what "for the session" would allow
  bool isAnsweredByGrant = false;  // that the user gave on a similar request
  Queue<PermissionDecision> decision{1};
};

namespace {

// To the agent, which may go on without.
constexpr auto nobodyAnswers = "Nobody is there to answer. Go on as you think best, without what needs a permission.";

const PermissionDecision allowedForSession = {
    .verdict = PermissionVerdict::allow, .scope = "session", .reason = "Allowed for this session."};

// Pages show the command of a shell call, and of any other call only the reason: that has to say what it is for.
std::string reasonToShow(const PermissionRuling& ruling, const PermissionSignals& signals) {
  auto subject = text::onOneLine(signals.subject);
  return subject.empty() ? ruling.reason : fmt::format("{} Asked for: {}", ruling.reason, subject);
}

// The commands that the user has agreed on are like "make", and so is whatever is added to them.
std::string withoutAgreed(std::string line, const std::vector<std::string>& agreed) {
  for (const auto& command : agreed) {
    if (text::isBlank(command)) continue;
    re2::RE2 inLine(fmt::format(R"re(((?:^|[;&|(\n])\s*(?:\w+=\S*\s+)*(?:timeout \S+ |time )?){}($|[\s;&|)]))re",
                                re2::RE2::QuoteMeta(text::trim(command))));
    re2::RE2::GlobalReplace(&line, inLine, R"(\1make\2)");
  }
  return line;
}

// Whether "pkill -f" would end nothing but commands of the run: each has its mark, and lies in no session that this
// process has begun for an agent.
bool endsOnlyOwn(const std::string& command, std::string_view runID) {
  static const re2::RE2 form(R"(pkill (?:-(?:\d+|[A-Z]{3,}) )?-f ([^-$`{][^$`{]*))");
  std::string words;
  if (!re2::RE2::FullMatch(command, form, &words)) return false;
  const re2::RE2 pattern(words, re2::RE2::Quiet);
  const auto mark = fmt::format("PELORA_RUN_ID={}", runID), parent = fmt::format("\nPPid:\t{}\n", ::getpid());
  const std::string_view end("\0", 1);
  std::error_code unreadable;
  for (const auto& process : fs::directory_iterator("/proc", unreadable)) {
    auto id = text::toNumber<pid_t>(process.path().filename().native());
    auto line = text::replaceAll(files::read(process.path() / "cmdline").value_or(""), end, " ");
    if (!id || !re2::RE2::PartialMatch(line, pattern)) continue;
    auto variables = files::read(process.path() / "environ").value_or("");
    auto session = files::read(fmt::format("/proc/{}/status", ::getsid(*id))).value_or("");
    if (!text::isOneOf(mark, text::split(variables, end)) || session.find(parent) != session.npos) return false;
  }
  return pattern.ok() && !unreadable;
}

std::string inWords(const PermissionSignals& signals) {
  auto what = signals.isShell() ? signals.command : fmt::format("{} {}", signals.tool, signals.subject);
  return fmt::format("May the agent run `{}`?", text::cutCharacters(text::onOneLine(what), 200));
}

struct DecisionBody {
  std::string reqID, verdict, scope, answer;
  ToolInput updatedInput;

  void members(auto&& json) {
    json("ReqID", reqID);
    json("Verdict", verdict);
    json("Scope", scope);
    json("Answer", answer);
    json("UpdatedInput", updatedInput);
  }
};

// An agent's tool asks, and waits for the answer to this request.
void handlePermissionRequest(http::Request& request, http::ResponseWriter& reply, Bridge& bridge, Broker& broker,
                             const Broker::WhoAsks& whoAsks) {
  auto body = http::readJSON<PermissionRequestBody>(request);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto runID = text::trimmed(body->runID), conversation = text::trimmed(body->conversationID);
  auto run = whoAsks && !runID.empty() ? whoAsks(runID) : std::nullopt;
  auto key = conversation.empty() ? runID : conversation;
  auto asker = run ? *run : Asker{.genKey = key, .sessionKey = key};
  if (asker.account == Account()) asker.account = accountOfCaller(request, bridge);
  auto generation = bridge.generations().get(asker.account, asker.genKey);
  bool seen = generation && !generation->isDone(), isQuestion = body->kind == "clarification";
  bridge.diagf("permission_request kind={} run_correlated={} conversation_correlated={} generation_found={}",
               text::quote(body->kind.empty() ? "permission" : body->kind), !runID.empty(), !conversation.empty(),
               seen);
  if (!run && !seen) {
    return http::writeJSON(reply, 200, PermissionDecision{.reason = nobodyIsAsked});
  }
  auto decision = isQuestion ? broker.askUser(request.context, asker, body->question, body->options)
                             : broker.ask(request.context, asker, body->toolName, body->toolInput);
  // For the AI session of a run, which others may go on with.
  if (run && seen && isQuestion && decision.allowed() && !text::isBlank(decision.answer)) {
    runtime::QuestionEvent told{.requestID = newUUID(), .prompt = body->question, .answer = decision.answer};
    generation->record(runtime::canonicalRuntimeFrame({.eventID = newUUID(),
                                                       .occurredAt = Time::now(),
                                                       .kind = "question.resolved",
                                                       .data = {.question = std::move(told)}}));
  }
  http::writeJSON(reply, 200, decision);
}

void handleDecision(http::Request& request, http::ResponseWriter& reply, Broker& broker) {
  auto body = http::readJSON<DecisionBody>(request);
  if (!body) return http::writeError(reply, 400, "bad JSON: " + body.error().text());
  auto word = [](std::string_view text) { return text::lower(text::trim(text)); };
  auto verdict = withName<PermissionVerdict>(word(body->verdict)).value_or(PermissionVerdict::ask);
  if (verdict == PermissionVerdict::ask) return http::writeError(reply, 400, "verdict must be allow or deny");
  PermissionDecision decision{.verdict = verdict,
                              .scope = word(body->scope),
                              .answer = std::move(body->answer),
                              .updatedInput = std::move(body->updatedInput)};
  if (!broker.resolve(text::trim(body->reqID), std::move(decision))) {
    return http::writeError(
        reply, 404, "no pending request with that id (it may have been answered, timed out, or the run stopped)");
  }
  http::writeOK(reply);
}

}  // namespace

void OpenQuestions::set(const std::string& question, bool isOpen) {
  std::lock_guard lock(mutex_);
  isOpen ? void(questions_.insert(question)) : void(questions_.erase(question));
  if (!isOpen) inVain_ = 0;
}

std::string OpenQuestions::text() const {
  std::lock_guard lock(mutex_);
  return text::join({questions_.begin(), questions_.end()}, " ");
}

Room Broker::room(WhoAsks whoAsks) {
  Room room;
  auto ask = [this, whoAsks = std::move(whoAsks)](http::Request& request, http::ResponseWriter& reply) {
    handlePermissionRequest(request, reply, bridge_, *this, whoAsks);
  };
  room.answer(http::anyMethod, "/internal/permission-request",
              http::until(bridge_.shutdownRequested(), fromOwnProcess(ask)));
  room.answer("POST", "/code-agent/permission-decision", http::with(handleDecision, *this),
              {http::permissionOriginAllowed});
  return room;
}

PermissionDecision Broker::ask(const Context& context, const Asker& asker, const std::string& tool,
                               const ToolInput& input) {
  auto [signals, ruling, signature] = judge(asker, tool, input);
  if (ruling.verdict != PermissionVerdict::ask) return {.verdict = ruling.verdict, .reason = ruling.reason};

  // Nobody would read such a call to its end before allowing it.
  constexpr std::size_t longestShown = 64 << 10;
  if (signals.subject.size() > longestShown) {
    return {.verdict = PermissionVerdict::deny,
            .reason = "This is too long to be shown to the user. Do it in several parts."};
  }
  auto reason = reasonToShow(ruling, signals);
  auto decision = hold(context, asker,
                       {.kind = "permission",
                        .signals = std::move(signals),
                        .reason = std::move(reason),
                        .signature = std::move(signature)});
  if (!decision.allowed()) return decision;
  // While the user thought, the rules may have changed. The user may have changed the arguments, too.
  const auto& allowed = decision.updatedInput.empty() ? input : decision.updatedInput;
  ruling = judge(asker, tool, allowed).ruling;
  if (ruling.verdict == PermissionVerdict::deny) return {.verdict = PermissionVerdict::deny, .reason = ruling.reason};
  return decision;
}

// Those that the service has for the account, else this program's. While they can't be read, the last ones stay;
// without any, nothing is allowed by itself.
PermissionRuleset Broker::rulesFor(const Account& account) {
  auto read = [&]() -> Result<PermissionRuleset> {
    auto body = TRY(wiki::permissionRulesetOf(bridge_.database(), bridge_.context(), account));
    return text::isBlank(body) ? defaultRuleset() : parseRuleset(body);
  };
  auto rules = read();
  if (!rules) bridge_.logf("permission ruleset: {}", rules.error().text());
  std::lock_guard lock(mutex_);
  if (rules) rules_[account] = std::move(*rules);
  return rules_[account];
}

Broker::Judged Broker::judge(const Asker& asker, const std::string& tool, const ToolInput& input) {
  const auto rules = rulesFor(accountFor(asker));
  auto signals = deriveSignals(tool, input, asker.worktreeDir, asker.folder);
  signals.leavesSandbox = asker.leavesSandbox;
  for (auto& step : signals.shell.steps) step.isKnown = step.isKnown || endsOnlyOwn(step.text, asker.genKey);
  auto ruling = evaluate(rules, asker.posture, signals);
  if (signals.losesLetters) ruling = {.verdict = PermissionVerdict::deny, .reason = howToKeepLetters};
  auto line = signals.isIncomplete ? signals.command : withoutAgreed(signals.command, asker.agreedCommands);
  if (ruling.verdict == PermissionVerdict::ask && line != signals.command) {
    auto rest = input;
    rest["command"] = {json::encode(line)};
    auto rulingOnRest = evaluate(rules, asker.posture, deriveSignals(tool, rest, asker.worktreeDir, asker.folder));
    if (rulingOnRest.verdict == PermissionVerdict::allow) ruling = std::move(rulingOnRest);
  }
  // Chats have no worktree. Of some not even the folder is known: what they write may lie anywhere.
  auto& reason = ruling.reason;
  for (std::string name : {"the isolated worktree", "the worktree"}) {
    if (asker.worktreeDir.empty()) reason = text::replaceAll(std::move(reason), " outside " + name, "");
    if (asker.genKey.empty()) reason = text::replaceAll(std::move(reason), name, "the agent's own folder");
  }
  bool isAskedEachTime = ruling.verdict == PermissionVerdict::allow && text::isOneOf(tool, asker.neverUnasked);
  if (isAskedEachTime) ruling = {.verdict = PermissionVerdict::ask, .reason = "This needs your word each time."};
  auto signature = isAskedEachTime ? "" : sessionSignature(signals, ruling.isFloor);
  return {std::move(signals), std::move(ruling), std::move(signature)};
}

PermissionDecision Broker::verdictOn(const Asker& asker, const std::string& tool, const ToolInput& input) {
  auto [signals, ruling, signature] = judge(asker, tool, input);
  if (ruling.verdict == PermissionVerdict::deny) {
    return {.verdict = ruling.verdict, .scope = ruling.isOwn ? "once" : "", .reason = ruling.reason};
  }
  std::lock_guard lock(mutex_);
  if (allowlist_.contains({accountFor(asker), asker.sessionKey, signature})) {
    return {.verdict = PermissionVerdict::allow, .scope = "session"};
  }
  if (ruling.verdict == PermissionVerdict::allow) return {.verdict = ruling.verdict, .reason = ruling.reason};
  return {.verdict = PermissionVerdict::ask,
          .scope = signature.empty() ? "once" : "session",
          .reason = ruling.isFloor ? ruling.reason : std::string()};
}

void Broker::allowForSession(const Asker& asker, const std::string& tool, const ToolInput& input) {
  auto signature = judge(asker, tool, input).signature;
  std::lock_guard lock(mutex_);
  if (!signature.empty()) allowlist_.insert({accountFor(asker), asker.sessionKey, std::move(signature)});
}

Account Broker::accountFor(const Asker& asker) const {
  return asker.account == Account() ? accountOf(*bridge_.config()) : asker.account;
}

PermissionDecision Broker::askUser(const Context& context, const Asker& asker, const std::string& question,
                                   const std::vector<std::string>& options) {
  return hold(context, asker, {.kind = "clarification", .question = question, .options = options});
}

PermissionDecision Broker::hold(const Context& context, const Asker& asker, Question question) {
  auto pending = std::make_shared<Pending>();
  pending->reqID = question.reqID;
  pending->genKey = asker.genKey;
  pending->frame = http::eventFrame("permission_request", json::encode(question));
  pending->grant = {accountFor(asker), asker.sessionKey, question.signature};
  auto generation = bridge_.generations().get(pending->grant.account, asker.genKey);
  auto isWatched = [generation] { return generation && generation->hasSubscribers(); };
  bool isAlone = asker.unattended && !isWatched();
  auto words = runtime::withoutSecrets(question.question.value_or(inWords(question.signals)));
  {
    std::lock_guard lock(mutex_);
    if (allowlist_.contains(pending->grant)) return allowedForSession;
    if (asker.questions) asker.questions->set(words, true);
    if (isAlone) return {.reason = nobodyAnswers, .answer = nobodyAnswers};
    pending_.push_back(pending);
  }
  if (generation) generation->record(pending->frame);
  auto answered = Event::atLatestWith(context);
  notifyService(answered, asker, question, isWatched);

  std::optional<PermissionDecision> decision;
  const bool isLimited = asker.worksOn && asker.questions;
  const auto waiting = isLimited ? context.within(asker.questions->patience(waits_.again)) : context;
  do {  // a page that is reloaded watches again before the next round
    decision = pending->decision.pop(asker.unattended ? waiting.within(waits_.first) : waiting);
  } while (!decision && !waiting.ended() && isWatched());
  answered.set();
  if (!decision && !withdraw(pending)) {
    decision = pending->decision.poll();  // made in the last moment: the user has seen it accepted
  } else if ((!decision || pending->isAnsweredByGrant) && generation && !generation->isDone()) {
    generation->record("status", R"({"message":"The agent no longer waits for your answer."})");
  }
  if (asker.questions) decision ? asker.questions->set(words, false) : asker.questions->giveUp();
  if (decision) return *decision;
  if (!context.ended()) return {.reason = nobodyAnswers, .answer = nobodyAnswers};
  return {.reason = "Run stopped before a decision was made."};
}

// So that it can call the user. While a notice is on its way they may decide, so this runs beside the question.
void Broker::notifyService(const Context& answered, const Asker& asker, const Question& question,
                           std::function<bool()> isWatched) {
  if (asker.needsInputURL.empty() || asker.needsInputToken.empty()) return;
  auto body = json::encode(json::object("command", runtime::sanitizeAsked(question.signals.command), "kind",
                                        question.kind, "question", question.question, json::OmitEmpty, "reason",
                                        runtime::sanitizeAsked(question.reason), "reqId", question.reqID, "runRef",
                                        asker.genKey, "tool", question.signals.tool));
  http::ClientRequest notice{
      .method = "POST",
      .url = asker.needsInputURL,
      .headers = {{"Content-Type", "application/json"}, {"X-Code-Agent-Needs-Input-Token", asker.needsInputToken}},
      .body = std::move(body),
      .time = 15s};
  auto tenant = environmentVariable("AGENT_TENANT");
  if (!tenant.empty()) notice.headers.set("X-Code-Agent-Tenant", std::move(tenant));
  auto notify = [=, waits = waits_](const Context& own) {
    auto unanswered = answered.endingWith(own);
    for (auto wait : {waits.first, waits.again}) {
      if (!unanswered.sleep(wait) || isWatched()) return;
      (void)http::fetch(unanswered, notice);  // the question is on the stream all the same
    }
  };
  orLog("needs input", bridge_.tasks().start("needs input", notify));
}

bool Broker::withdraw(const std::shared_ptr<Pending>& pending) {
  std::lock_guard lock(mutex_);
  return std::erase(pending_, pending) > 0;
}

bool Broker::resolve(std::string_view reqID, PermissionDecision decision) {
  std::lock_guard lock(mutex_);
  auto found =
      std::find_if(pending_.begin(), pending_.end(), [&](const auto& pending) { return pending->reqID == reqID; });
  if (found == pending_.end()) return false;
  auto pending = *found;
  pending_.erase(found);
  if (decision.allowed() && decision.scope == "session") {
    // Some calls can be allowed once only, and the agent must learn that.
    if (pending->grant.signature.empty()) {
      decision.scope = "once";
    } else {
      allowSimilar(pending->grant);
    }
  }
  pending->decision.offer(std::move(decision));
  return true;
}

// Agents often ask for several things at once.
void Broker::allowSimilar(const Grant& grant) {
  allowlist_.insert(grant);
  std::erase_if(pending_, [&](const auto& pending) {
    pending->isAnsweredByGrant = pending->grant == grant;
    return pending->isAnsweredByGrant && pending->decision.offer(allowedForSession);
  });
}

std::size_t Broker::cancelGen(std::string_view genKey) {
  std::lock_guard lock(mutex_);
  return std::erase_if(pending_, [&](const auto& pending) {
    return pending->genKey == genKey && pending->decision.offer({.reason = "Run stopped."});
  });
}

bool Broker::isAsking(std::string_view genKey) const {
  std::lock_guard lock(mutex_);
  return std::any_of(pending_.begin(), pending_.end(), [&](const auto& pending) { return pending->genKey == genKey; });
}

std::vector<std::string> Broker::pendingFor(std::string_view genKey) const {
  auto account = accountOf(*bridge_.config());
  std::vector<std::string> frames;
  std::lock_guard lock(mutex_);
  for (const auto& pending : pending_) {
    if (pending->genKey == genKey && pending->grant.account == account) frames.push_back(pending->frame);
  }
  return frames;
}

}  // namespace pelora::agents
