#include "models/model_servers.h"

#include <re2/re2.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include "base/output_tail.h"
#include "base/secrets.h"
#include "base/text.h"
#include "bridge/logs.h"
#include "http/client.h"
#include "http/sockets.h"

namespace pelora::models {

namespace {

constexpr Duration longestStart = 10min;  // a slow disk takes minutes for a few gigabytes

// Another model may have taken the place of the one that a server has loaded.
std::array<std::int64_t, 5> identityOf(const std::string& file) {
  struct stat status {};
  if (::stat(file.c_str(), &status) != 0) return {};
  return {std::int64_t(status.st_dev), std::int64_t(status.st_ino), status.st_size, status.st_mtim.tv_sec,
          status.st_mtim.tv_nsec};
}

// Why a server has ended, from its output: the first line marked as an error, else as a warning, else all of it.
std::string lastWordsOf(const std::string& said) {
  static const RE2 error(R"((?m)^[\d.]+ E [^:\n]*: (.+)$)"), warning(R"((?m)^[\d.]+ W [^:\n]*: (.+)$)");
  std::string reason = text::trimmed(said);
  (void)(RE2::PartialMatch(said, error, &reason) || RE2::PartialMatch(said, warning, &reason));
  return reason;
}

// Threads that compute together wait for each other many times for each word. OpenMP has them spin for milliseconds
// then, on cores that the others need where the machine is busy: an answer took minutes instead of seconds.
void spinLess(Environment& environment) {
  bool isChosen = !(environment.get("GOMP_SPINCOUNT") + environment.get("OMP_WAIT_POLICY")).empty();
  if (!isChosen) environment.set("GOMP_SPINCOUNT", "1000");
}

}  // namespace

// A server from the wish for it until its process is gone.
class ModelServers::Server {
 public:
  Server(ServerPlan wanted, const Context& parent, Duration idle)
      : plan(std::move(wanted)), life(parent.child()), idleTime_(idle) {}

  const ServerPlan plan;
  const Context life;   // its end stops the process
  const Event started;  // it is ready, or has failed
  const Event gone;

  // Null when the server is about to end, or has other options than `wanted`: that one only stays for its present
  // users, and for those who come while there are any.
  static std::shared_ptr<const void> use(const std::shared_ptr<Server>& server, const ServerPlan& wanted);

  void setReady(std::string baseURL, std::string key);
  void setFailure(Error error);
  Result<Endpoint> endpoint(std::shared_ptr<const void> use);
  bool isReady();

  bool keepFor(Duration time);  // false when it is about to end
  void stopUnused();

  // When to check again whether the server is idle. None: it is, and takes no more users.
  std::optional<Clock::time_point> nextIdleCheck();

 private:
  void endUse();

  const Duration idleTime_;
  std::mutex mutex_;
  bool closed_ = false;
  bool isLeaving_ = false;  // unless somebody else begins to use it
  int users_ = 0;
  Clock::time_point keepUntil_;
  std::string baseURL_, key_;  // once it is ready
  std::optional<Error> failure_;
};

std::shared_ptr<const void> ModelServers::Server::use(const std::shared_ptr<Server>& server, const ServerPlan& wanted) {
  std::lock_guard lock(server->mutex_);
  if (server->closed_ || server->life.ended()) return {};
  bool isAnswering = server->users_ > 0 && !server->baseURL_.empty();
  if (server->plan != wanted && !isAnswering) return {};
  ++server->users_;
  server->isLeaving_ = false;
  return {server.get(), [server](const void*) { server->endUse(); }};
}

void ModelServers::Server::endUse() {
  {
    std::lock_guard lock(mutex_);
    keepUntil_ = std::max(keepUntil_, Clock::now() + idleTime_);
    bool mayStay = !baseURL_.empty() && !isLeaving_;  // else nobody waits for its start any more
    if (--users_ > 0 || mayStay) return;
    closed_ = true;
  }
  life.cancel();
}

void ModelServers::Server::stopUnused() {
  {
    std::lock_guard lock(mutex_);
    isLeaving_ = true;
    if (users_ > 0) return;
    closed_ = true;
  }
  life.cancel();
}

void ModelServers::Server::setReady(std::string baseURL, std::string key) {
  {
    std::lock_guard lock(mutex_);
    baseURL_ = std::move(baseURL);
    key_ = std::move(key);
  }
  keepFor(idleTime_);
  started.set();
}

void ModelServers::Server::setFailure(Error error) {
  {
    std::lock_guard lock(mutex_);
    closed_ = true;
    failure_ = std::move(error);
  }
  started.set();
}

Result<Endpoint> ModelServers::Server::endpoint(std::shared_ptr<const void> use) {
  std::lock_guard lock(mutex_);
  if (failure_) return fail(*failure_);
  return Endpoint{.baseURL = baseURL_, .use = std::move(use), .contextSize = plan.contextSize, .key = key_};
}

bool ModelServers::Server::isReady() {
  std::lock_guard lock(mutex_);
  return !baseURL_.empty() && !closed_ && !life.ended();
}

bool ModelServers::Server::keepFor(Duration time) {
  std::lock_guard lock(mutex_);
  keepUntil_ = std::max(keepUntil_, Clock::now() + time);
  return !closed_ && !isLeaving_ && !life.ended();
}

std::optional<Clock::time_point> ModelServers::Server::nextIdleCheck() {
  std::lock_guard lock(mutex_);
  auto now = Clock::now();
  if (users_ > 0) return now + idleTime_;
  if (keepUntil_ > now) return keepUntil_;
  closed_ = true;
  return {};
}

Result<Endpoint> ModelServers::ensureRunning(const Context& context, ServerPlan plan) {
  plan.file = identityOf(plan.modelPath);
  while (true) {
    auto [server, use] = TRY(join(plan));
    if (use) {
      if (!server->started.await(context)) return fail(context.cause());
      return server->endpoint(std::move(use));
    }
    server->life.cancel();
    if (!server->gone.await(context)) return fail(context.cause());
  }
}

bool ModelServers::isWarm(const std::string& modelID) {
  auto server = find(modelID);
  return server && server->isReady();
}

bool ModelServers::keepWarm(Duration time) {
  bool isAny = false;
  for (const auto& server : all()) isAny |= server->keepFor(time);
  return isAny;
}

void ModelServers::stopAll() {
  for (const auto& server : all()) server->life.cancel();
}

void ModelServers::stopUnused(std::string_view butOf) {
  for (const auto& server : all()) {
    if (server->plan.modelID != butOf) server->stopUnused();
  }
}

std::shared_ptr<ModelServers::Server> ModelServers::find(const std::string& modelID) {
  std::lock_guard lock(mutex_);
  auto found = servers_.find(modelID);
  return found == servers_.end() ? nullptr : found->second;
}

std::vector<std::shared_ptr<ModelServers::Server>> ModelServers::all() {
  std::lock_guard lock(mutex_);
  std::vector<std::shared_ptr<Server>> servers;
  for (const auto& [id, server] : servers_) servers.push_back(server);
  return servers;
}

// The server that runs, or a new one, whose start begins.
Result<ModelServers::Joined> ModelServers::join(const ServerPlan& plan) {
  Joined joined;
  {
    std::lock_guard lock(mutex_);
    auto& server = servers_[plan.modelID];
    if (server) return Joined{server, Server::use(server, plan)};
    server = std::make_shared<Server>(plan, tasks_.context(), limits_.idle);
    joined = {server, Server::use(server, plan)};
  }
  auto task = tasks_.start(kind_.program().name, [this, server = joined.server](const Context&) { run(*server); });
  if (task) return joined;
  joined.server->setFailure(task.error());
  remove(*joined.server);
  return fail(task.error());
}

void ModelServers::run(Server& server) {
  {
    auto process = start(server);
    if (!process) {
      bool stopped = server.life.ended() && !mayStart_.ended();
      server.setFailure(stopped ? Error(process.error().text(), startStopped) : process.error());
    }
    if (process) watch(server, **process);
    server.life.cancel();
  }
  remove(server);
}

void ModelServers::remove(Server& server) {
  {
    std::lock_guard lock(mutex_);
    servers_.erase(server.plan.modelID);
  }
  server.gone.set();
}

Result<std::unique_ptr<Child>> ModelServers::start(Server& server) {
  const auto& plan = server.plan;
  auto starting = mayStart_.within(longestStart).endingWith(server.life);
  if (starting.ended()) return fail(starting.cause());

  auto program =
      TRY_IN(fmt::format("{} for engine {}", kind_.notFound, plan.engine), kind_.program().path(plan.engine));
  logLine(fmt::format("{} engine={} binary={}", kind_.logPrefix, plan.engine, program.string()));
  auto port = std::to_string(TRY_IN("pick port", http::portForServer()));
  Command command{program, {kind_.modelOption, plan.modelPath, "--host", "127.0.0.1", "--port", port}};
  command.arguments.insert(command.arguments.end(), plan.options.begin(), plan.options.end());
  // Any web page may find the port, and send a form there that ends the server or keeps it busy.
  auto key = randomHex(16), path = kind_.pathOption.empty() ? "" : "/" + key;
  if (!path.empty()) command.arguments.insert(command.arguments.end(), {kind_.pathOption, path});
  command.environment = Environment::ofThisProcess();
  if (!kind_.keyVariable.empty()) command.environment->set(kind_.keyVariable, key);
  for (const auto& [name, value] : kind_.environment) command.environment->set(name, value);
  spinLess(*command.environment);
  endWithThisThread(command);  // which stays as long as the server runs

  auto tail = std::make_shared<OutputTail>(8192);
  auto log = byLine([this, started = server.started](std::string_view line) {
    bool mayTell = !started.isSet() || (!kind_.plainLines.empty() && line.find(kind_.plainLines) != line.npos);
    if (mayTell && !text::isBlank(line)) logLine(fmt::format("{} {}", kind_.logPrefix, line));
  });
  auto onOutput = [tail, log](const Context& context, std::string_view bytes) {
    tail->add(bytes);
    log(context, bytes);
  };
  auto process = TRY_IN("start", Child::start(command, {.errorOutput = onOutput}));
  ::setpriority(PRIO_PROCESS, id_t(process->pid()), kind_.niceness);  // before it has other threads

  auto baseURL = fmt::format("http://127.0.0.1:{}{}", port, path);
  if (auto ready = awaitAnswer(starting, *process, baseURL, kind_.needs200); !ready) {
    process->signal(SIGKILL);
    process->drain(Context().within(1s));
    auto lastWords = lastWordsOf(tail->text());
    if (!lastWords.empty()) lastWords = "; last stderr: " + lastWords;
    return fail(ready.error().kind(), "{}: {}{}", kind_.notReady, ready.error().text(), lastWords);
  }
  server.setReady(baseURL, key);
  return process;
}

Result<> ModelServers::awaitAnswer(const Context& context, const Child& process, const std::string& baseURL,
                                   bool only200) const {
  while (true) {
    auto reply = http::fetch(context, {.url = baseURL + kind_.probePath, .time = 2s});
    bool answers = reply && (reply->status == 200 || !only200);
    // Also after an answer: somebody else may have taken the port, and the process has given up.
    if (auto ended = process.wait(context.within(answers ? 0ms : 100ms))) {
      return fail("process exited before becoming ready{}", ended->ok() ? "" : ": " + ended->text());
    }
    if (context.ended()) return fail(context.cause());
    if (answers) return {};
  }
}

// Until the process ends, hangs, or is to end.
void ModelServers::watch(Server& server, const Child& process) const {
  const auto baseURL = server.endpoint({})->baseURL;
  while (auto next = server.nextIdleCheck()) {
    auto ended = process.wait(server.life.until(std::min(*next, Clock::now() + limits_.silent / 2)));
    if (!ended && awaitAnswer(server.life.within(limits_.silent), process, baseURL, false)) continue;
    if (server.life.ended()) return;
    if (!ended) ended = process.wait(Context().within(0ns));
    logLine(fmt::format("{} the server of {} {}", kind_.logPrefix, server.plan.modelID,
                        ended ? "ended: " + ended->text() : "answers no more"));
    return;
  }
}

}  // namespace pelora::models
