#include "wiki/wiki.h"

#include "base/json_object.h"
#include "bridge/daemon_calls.h"
#include "bridge/daemon_lock.h"
#include "http/replies.h"
#include "wiki/document_writer.h"
#include "wiki/search_index.h"

namespace pelora::wiki {

namespace {

// The state of the wiki, for pages to show. They ask for it every few seconds.
struct State {
  bool signedIn = false, writeEnabled = false;
  std::string account;      // whose wiki it is; empty while nobody is signed in
  std::string configFile;   // where the latter is switched on
  std::string configFault;  // what is wrong with that file
  bool syncing = false;     // also until the first pass has run
  bool isArriving = false;  // some documents have never been here
  std::string preparing;    // what of the search isn't ready: "words", "meanings" or nothing
  std::string copyFault;
  bool signInExpired = false;   // is the reason of that
  std::int64_t lastChange = 0;  // another number: some document has changed

  void members(auto&& json) {
    json("signed_in", signedIn);
    json("write_enabled", writeEnabled);
    json("account", account);
    json("config_file", configFile);
    json("config_error", configFault);
    json("syncing", syncing);
    json("arriving", isArriving);
    json("preparing", preparing);
    json("sync_error", copyFault);
    json("sign_in_expired", signInExpired);
    json("last_change", lastChange);
  }
};

void handleState(http::Request& request, http::ResponseWriter& reply, Wiki& wiki) {
  auto& bridge = wiki.bridge();
  auto config = bridge.config();
  auto progress = wiki.progress();
  auto failure = wiki.lastFailure();
  auto hasWords = wiki.isSearchable(request.context);
  orLog(request.context, "search index", hasWords);
  auto copy = copyOf(bridge.database(), request.context, accountOf(*config)).value_or(std::nullopt);
  State state{.signedIn = config->signedIn(),
              .writeEnabled = config->writeEnabled,
              .account = config->signedIn() ? nameOf(accountOf(*config)) : "",
              .configFile = bridge.configuration().file(),
              .configFault = bridge.configuration().fault(),
              .syncing = config->signedIn() && (progress.running || !progress.last),
              .isArriving = config->signedIn() && !(copy && copy->isComplete),
              .preparing = hasWords == false                  ? "words"
                           : wiki.embeddings().isRefreshing() ? "meanings"
                                                              : "",
              .copyFault = wiki.copyFault(request.context),
              .signInExpired = failure && failure->is(errors::signInExpired),
              .lastChange = lastChange(bridge.database(), request.context).value_or(0)};
  http::writeJSON(reply, 200, state);
}

// A text that a page has tried to save, without an answer.
struct Attempt {
  std::string title, markdown;
  std::int64_t change = 0;  // the last one before that

  void members(auto&& json) {
    json("title", title);
    json("markdown", markdown);
    json("change", change);
  }
};

void handleMade(http::Request& request, http::ResponseWriter& reply, Wiki& wiki) {
  auto attempt = http::readJSON<Attempt>(request);
  if (!attempt) return http::writeError(reply, 400, "bad JSON: " + attempt.error().text());
  const auto& [title, markdown, change] = *attempt;
  auto found = wiki.findCreated(request.context, {.title = title, .markdown = markdown}, change);
  if (!found) return http::writeError(reply, 500, found.error().text());
  auto [id, version] = found->value_or(Written());
  http::writeJSON(reply, 200, json::object("id", id, "version", version));
}

bool isDamage(const Result<std::int64_t>& result) { return !result && result.error().is(errors::damaged); }

// How much a pass took over, or why not.
json::Raw outcomeOf(const Result<std::int64_t>& count) {
  return {json::encode(json::object("count", count.value_or(0), "error", count ? "" : count.error().text()))};
}

void handleSync(http::Request& request, http::ResponseWriter& reply, Wiki& wiki) {
  reply.headers().set("Access-Control-Allow-Origin", "*");
  if (request.method != "POST") return http::writeText(reply, 405, "method not allowed");
  // Not under the request's context: the desktop shell hangs up after 3 s, and the pass should go on.
  auto passed = wiki.pass(wiki.bridge().shutdownRequested());
  http::writeJSON(reply, passed.documents && passed.spaces ? 200 : 206,
                  json::object("documents", outcomeOf(passed.documents), "spaces", outcomeOf(passed.spaces)));
}

}  // namespace

Wiki::Wiki(Bridge& bridge, RulesetCheck checkRuleset, EmbeddingServer* embeddings)
    : bridge_(bridge),
      checkRuleset_(std::move(checkRuleset)),
      embeddings_(bridge, embeddings),
      passes_(bridge),
      refilled_(bridge.context(), "search index",
                [this](const Context& context) -> Result<bool> {
                  orLog(context, "search index", prepareSearch(bridge_.database(), context));
                  return true;
                }),
      renewed_(bridge.context(), "wiki sync", [this](const Context& context) -> Result<bool> {
        if (!progress().last) return callDaemon(bridge_, context, "/sync", "").has_value();
        return pass(context).documents.has_value();
      }) {}

Room Wiki::room(Duration pause) {
  Room room;
  room.answer(http::anyMethod, "/sync", http::with(handleSync, *this));
  room.answer("GET", "/wiki/state", http::with(handleState, *this));
  room.answer("POST", "/wiki/made", http::with(handleMade, *this));
  room.answer("POST", "/wiki/similar", http::with(&EmbeddingIndex::handleSimilar, embeddings_));
  room.answer("GET", "/local-models/embedding", http::with(&EmbeddingIndex::tellModel, embeddings_));
  room.answer("PUT", "/local-models/embedding", http::with(&EmbeddingIndex::chooseModel, embeddings_));
  room.run("wiki sync", [=, this](const Context& context) {
    auto lastWell = Clock::now();
    for (auto since = made_;; since = Clock::now()) {  // the desktop shell may have asked for the first already
      auto began = Clock::now();
      (void)failed_.poll();  // this pass makes up for it
      sync(context, since);
      if (!lastFailure()) {
        // A slow line is there for others, too. A pass that a page has asked for may fail meanwhile.
        failed_.pop(context.within(std::clamp<Duration>(4 * (Clock::now() - began), 300s, 1800s)));
        lastWell = Clock::now();
      }
      // Nobody is told of an outage for much longer than it lasts.
      if (!context.sleep(std::clamp<Duration>((Clock::now() - lastWell) / 10, pause, 60s))) return;
    }
  });
  return room;
}

// The room's loop goes on whatever happens here.
void Wiki::sync(const Context& context, Clock::time_point since) try {
  if (!bridge_.config()->signedIn()) return;
  Tasks beside(context);  // permission rules don't wait for a hundred thousand documents
  auto syncConfiguration = [this](const Context& context) {
    orLog(context, "sync system prompt", syncSystemPrompt(bridge_, context));
    orLog(context, "sync permission ruleset", syncPermissionRuleset(bridge_, context, checkRuleset_));
    orLog(context, "sync cli tools", syncCLITools(bridge_, context));
  };
  orLog("sync configuration", beside.start("configuration", syncConfiguration));
  pass(context, since);
  beside.finish(context);
} catch (...) {
  reportException("wiki sync");
}

bool Wiki::isUpToDate() const {
  auto [running, last] = passes_.progress();
  return !running && last && last->documents && last->spaces;
}

Result<std::string> Wiki::whatIsMissing(const Context& context) {
  auto account = TRY(readerOf(bridge_));
  auto copy = TRY(copyOf(bridge_.database(), context, account));
  if (!copy) renewed_.renew();
  bool isComplete = copy && copy->isComplete;
  auto reason = bridge_.isOtherSignedIn() ? "another workspace is open now"
                : runsPasses()            ? copyFault(context)
                                          : copyFaultOfDaemon(context, isComplete);
  if (isComplete && !TRY(isSearchable(context))) {
    return "The search is being prepared anew, so it may miss something. Try again in a minute.";
  }
  if (isComplete && reason.empty()) return "";
  if (isComplete) return "What has changed in the wiki lately may be missing here: " + reason;
  if (!reason.empty()) return "Something may be missing here, as the wiki can't be copied to this computer: " + reason;
  return "The wiki is still being copied to this computer, so something may be missing here. Try again in a moment.";
}

// Where it doesn't, the missing documents are added to the index from here on.
Result<bool> Wiki::isSearchable(const Context& context) {
  if (TRY(isSearchPrepared(bridge_.database(), context))) return true;
  refilled_.renew();
  return false;
}

bool Wiki::runsPasses() const {
  auto [running, last] = progress();
  return running || last;
}

std::string Wiki::copyFault(const Context& context) {
  if (auto failure = lastFailure()) return failure->text();
  auto copy = copyOf(bridge_.database(), context, accountOf(*bridge_.config()));
  return copy ? copy->value_or(Copy()).leftOut : copy.error().text();
}

// What the daemon says about its copy, or why there is no daemon.
std::string Wiki::copyFaultOfDaemon(const Context& context, bool isComplete) {
  auto told = askDaemon(bridge_, context.within(2s), "/wiki/state");
  if (told) return json::decode<State>(told->body).value_or(State()).copyFault;
  if (daemon_lock::isRunning(bridge_.configuration()) || (isComplete && told.error().is(noDaemon))) return "";
  auto notRunning = "Pelora isn't running - open Pelora Desktop";
  if (isComplete) return notRunning;
  auto reached = syncSpaces(bridge_, context.within(5s));  // there are few
  return reached ? notRunning : reached.error().text();
}

std::optional<Error> Wiki::lastFailure() const {
  auto last = progress().last.value_or(Passed());
  if (!last.documents) return last.documents.error();
  if (!last.spaces) return last.spaces.error();
  return {};
}

Passed Wiki::pass(const Context& context, Clock::time_point since) {
  return passes_.run(context, since, [this](const Context& context) {
    auto file = bridge_.database().file();
    auto fetch = [&] { return Passed{syncDocuments(bridge_, context), syncSpaces(bridge_, context)}; };
    auto passed = fetch();
    bool damaged = isDamage(passed.documents) || isDamage(passed.spaces) || bridge_.database().file() != file;
    if (damaged) passed = fetch();  // into what has been mended, or the fresh file in its place
    embeddings_.refresh();
    orLog(context, "search index", isSearchable(context));
    orLog(context, "sync documents", passed.documents);
    orLog(context, "sync spaces", passed.spaces);
    if (!passed.documents || !passed.spaces) failed_.offer(true);
    return passed;
  });
}

}  // namespace pelora::wiki
