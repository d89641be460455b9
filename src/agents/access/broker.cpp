#include "agents/access/broker.h"

#include "agents/access/ruleset_in_force.h"
#include "base/secrets.h"
#include "bridge/generations.h"
#include "http/replies.h"
#include "runtime/protocol/display_text.h"

namespace pelora::agents {

// A call as the rules see it.
struct Broker::Judged {
  PermissionSignals signals;
  PermissionRuling ruling;
  std::string signature;  // what a word for the session would allow; empty when it can't hold for longer
};

// What the user is shown, without secrets; the members stand as the web application has them.
struct Broker::Question {
  std::string kind;  // "permission" or "clarification"
  PermissionSignals signals = {};
  std::string reason = {}, signature = {};
  std::optional<std::string> question = {};
  std::vector<std::string> options = {};
  std::string reqID = randomHex(16);

  void members(auto&& json) {
    std::string scope = signals.primaryScope(), type = "permission_request";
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
  Grant grant;                   // what "for the session" would allow
  bool isAnsweredAlong = false;  // by the user's word on another request
  Queue<PermissionDecision> decision{1};
};

namespace {

// To the agent, which may go on without.
constexpr auto nobodyAnswers = "Nobody is there to answer. Go on as you think best, without what needs a permission.";

const PermissionDecision allowedForSession = {
    .verdict = "allow", .scope = "session", .reason = "Allowed for this session."};

struct NoticeBody {
  std::string command, kind;
  std::optional<std::string> question;
  std::string reason, reqID, runRef, tool;

  void members(auto&& json) {
    json("command", command);
    json("kind", kind);
    json("question", question, json::OmitEmpty);
    json("reason", reason);
    json("reqId", reqID);
    json("runRef", runRef);
    json("tool", tool);
  }
};

// Pages show the command of a shell, and of any other call only the reason: that has to tell what it is for.
std::string reasonToShow(const PermissionRuling& ruling, const PermissionSignals& signals) {
  auto subject = text::onOneLine(signals.subject);
  return subject.empty() ? ruling.reason : fmt::format("{} Asked for: {}", ruling.reason, subject);
}

}  // namespace

Broker::Broker(Bridge& bridge, NeedsInputNotice::Waits waits)
    : bridge_(bridge), rules_(std::make_unique<RulesetInForce>(bridge)), waits_(waits) {}

Broker::~Broker() = default;

PermissionDecision Broker::ask(const Context& context, const Asker& asker, const std::string& tool,
                               const ToolInput& input) {
  auto [signals, ruling, signature] = judge(asker, tool, input);
  if (ruling.verdict != "ask") return {.verdict = ruling.verdict, .reason = ruling.reason};

  // What the end of a long call holds, nobody would have allowed.
  constexpr std::size_t longestShown = 64 << 10;
  if (signals.subject.size() > longestShown) {
    return {.verdict = "deny", .reason = "This is too long to be shown to the user. Do it in several parts."};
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
  if (ruling.verdict == "deny") return {.verdict = "deny", .reason = ruling.reason};
  return decision;
}

Broker::Judged Broker::judge(const Asker& asker, const std::string& tool, const ToolInput& input) const {
  auto signals = deriveSignals(tool, input, asker.worktreeDir);
  signals.leavesSandbox = asker.leavesSandbox;
  auto ruling = evaluate(*rules_->get(accountFor(asker)), asker.posture, signals);
  bool isAskedEachTime = ruling.verdict == "allow" && text::isOneOf(tool, asker.neverUnasked);
  if (isAskedEachTime) ruling = {.verdict = "ask", .reason = "This needs your word each time."};
  auto signature = isAskedEachTime ? "" : sessionSignature(signals, ruling.isFloor);
  return {std::move(signals), std::move(ruling), std::move(signature)};
}

PermissionDecision Broker::settle(const Asker& asker, const std::string& tool, const ToolInput& input) const {
  auto [signals, ruling, signature] = judge(asker, tool, input);
  if (ruling.verdict == "deny") return {.verdict = ruling.verdict, .reason = ruling.reason};
  std::lock_guard lock(mutex_);
  if (allowlist_.contains({accountFor(asker), asker.sessionKey, signature})) {
    return {.verdict = "allow", .scope = "session"};
  }
  if (ruling.verdict == "allow") return {.verdict = ruling.verdict, .reason = ruling.reason};
  return {.verdict = "ask",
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
  {
    std::lock_guard lock(mutex_);
    if (allowlist_.contains(pending->grant)) {
      return allowedForSession;
    }
    if (isAlone) return {.reason = nobodyAnswers, .answer = nobodyAnswers};
    pending_.push_back(pending);
  }
  if (generation) generation->record(pending->frame);
  auto answered = context.child();
  if (!asker.needsInputURL.empty() && !asker.needsInputToken.empty()) {
    NoticeBody body{.command = runtime::sanitizeApprovalCommand(question.signals.command),
                    .kind = question.kind,
                    .question = question.question,
                    .reason = runtime::sanitizeApprovalCommand(question.reason),
                    .reqID = question.reqID,
                    .runRef = asker.genKey,
                    .tool = question.signals.tool};
    NeedsInputNotice notice{
        .url = asker.needsInputURL, .token = asker.needsInputToken, .body = json::encode(body), .attended = isWatched};
    // Apart from this thread: while a notice is on its way the user may decide.
    auto watched = bridge_.tasks().start(
        "needs input", [=, waits = waits_](const Context& own) { notice.watch(answered.endingWith(own), waits); });
    orLog("needs input", watched);
  }

  std::optional<PermissionDecision> decision;
  do {  // whoever reloads the page is back before the next look
    decision = pending->decision.pop(asker.unattended ? context.within(waits_.first) : context);
  } while (!decision && !context.ended() && isWatched());
  answered.cancel();
  if (!decision && !withdraw(pending)) {
    decision = pending->decision.poll();  // taken in the last moment: the user has been told so
  } else if ((!decision || pending->isAnsweredAlong) && generation && !generation->isDone()) {
    generation->record("status", R"({"message":"The agent no longer waits for your answer."})");
  }
  if (decision) return *decision;
  if (!context.ended()) return {.reason = nobodyAnswers, .answer = nobodyAnswers};
  return {.reason = "Run stopped before a decision was made."};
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
    // Some calls are allowed once only; the agent must not take it for more, either.
    if (pending->grant.signature.empty()) {
      decision.scope = "once";
    } else {
      allowAlike(pending->grant);
    }
  }
  pending->decision.offer(std::move(decision));
  return true;
}

// Agents often ask for several things at once.
void Broker::allowAlike(const Grant& grant) {
  allowlist_.insert(grant);
  std::erase_if(pending_, [&](const auto& pending) {
    pending->isAnsweredAlong = pending->grant == grant;
    return pending->isAnsweredAlong && pending->decision.offer(allowedForSession);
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
