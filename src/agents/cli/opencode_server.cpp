#include "agents/cli/opencode_server.h"

#include "agents/adapters/opencode/opencode_client.h"
#include "base/secrets.h"
#include "http/sockets.h"

namespace pelora::agents {

ManagedOpenCodeServer::ManagedOpenCodeServer(const Launcher& launcher, Options options)
    : launcher_(launcher), options_(std::move(options)) {}

Result<std::string> ManagedOpenCodeServer::ensure(const Context& context) {
  auto open = context.endingWith(launcher_.bridge().context());
  auto held = TRY(lock_.take(open));
  if (open.ended()) return fail(open.cause());
  calledAt_ = Clock::now();
  // On a busy machine that takes a while. The turns that run there have as much patience.
  if (server_ && answered_ && !awaitAnswer(open)) {
    if (open.ended()) return fail(open.cause());
    end();
  }
  if (!server_) TRY(start());
  ++calls_;
  if (!answered_) {
    auto answer = awaitAnswer(open);
    if (!answer && !open.ended()) end();
    TRY_IN("opencode did not become ready", std::move(answer));
  }
  answered_ = true;
  return address_;
}

Result<> ManagedOpenCodeServer::awaitAnswer(const Context& context) const {
  return waitForOpencode(context.endingWith(running_), address_);
}

Result<> ManagedOpenCodeServer::start() {
  if (options_.executable.program.empty()) return fail("managed OpenCode binary is unavailable");
  auto port = TRY_IN("could not allocate a port for opencode", http::portForServer());
  // Without a password every page in a browser and every user of this machine could have it run commands.
  auto password = randomHex(24);
  auto executable = options_.executable;
  auto& variables = executable.variables;
  variables["OPENCODE_SERVER_USERNAME"] = "opencode";
  variables["OPENCODE_SERVER_PASSWORD"] = password;
  // A repository's settings could run commands and send the user's keys elsewhere.
  variables["OPENCODE_DISABLE_PROJECT_CONFIG"] = "1";
  auto command = managedCLICommand(
      launcher_, executable,
      {"--pure", "serve", "--hostname", "127.0.0.1", "--port", std::to_string(port), "--print-logs"}, options_.folder);
  mark_.putOn(command);

  Context running;
  auto hear = [this, running, log = byLine(options_.log)](const Context& context, std::string_view bytes) {
    log(context, bytes);
    if (!bytes.empty()) return;
    running.cancel(Error("the OpenCode server has ended", errors::closed));
    mark_.endAll();
  };
  server_ = TRY_IN("could not start opencode", Child::start(command, {.errorOutput = hear}));
  running_ = running;
  address_ = fmt::format("http://opencode:{}@127.0.0.1:{}", password, port);
  answered_ = false;
  calls_ = 0;
  if (!isUnused_) return {};
  return tasks_.start("opencode rest",
                      [=, this, isUnused = isUnused_](const Context&) { awaitRest(running, isUnused); });
}

void ManagedOpenCodeServer::restWhen(std::function<bool()> isUnused, Duration time, Duration afterOneCall) {
  auto held = lock_.take(Context());
  isUnused_ = std::move(isUnused);
  restTime_ = time;
  restTimeAfterOneCall_ = afterOneCall;
}

void ManagedOpenCodeServer::awaitRest(const Context& running, const std::function<bool()>& isUnused) {
  const auto soon = std::min(restTime_, restTimeAfterOneCall_);
  while (running.sleep(soon)) {
    auto held = lock_.take(running);
    if (!held) return;
    auto enough = calls_ == 1 ? soon : restTime_;
    if (isUnused() && Clock::now() - calledAt_ >= enough) return end();
  }
}

void ManagedOpenCodeServer::stop() {
  auto held = lock_.take(Context());
  end();
}

void ManagedOpenCodeServer::end() {
  if (!server_) return;
  running_.cancel(Error("the OpenCode server has ended", errors::closed));
  mark_.endAll();  // first: the end of a server that hangs may take longer than the bridge has
  server_.reset();
}

void ManagedOpenCodeServer::endLeftCommands() {
  auto held = lock_.take(launcher_.bridge().context());
  calledAt_ = Clock::now();  // the turn ends only now
  ++calls_;
  if (held && server_) mark_.endLeftBy(server_->pid());
}

}  // namespace pelora::agents
