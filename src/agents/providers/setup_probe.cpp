#include "agents/providers/setup_probe.h"

#include <re2/re2.h>

#include "agents/adapters/coding_agent.h"
#include "base/stray_processes.h"
#include "base/text.h"
#include "runtime/protocol/version_range.h"

namespace pelora::agents {

namespace {

constexpr auto unfinishedVersionCheck = "CLI version check did not finish in time",
               unfinishedSignInCheck = "CLI authentication check did not finish in time";
constexpr auto countsAtMost = 15min;  // an answer

bool tellsSignIn(const Finished& finished, const AgentFacts& agent) {
  static const RE2 none(R"((?i)not authenticated|not logged in|login required|no credentials|\b0 credentials)");
  static const RE2 byVariable(R"((?i)\b[1-9][0-9]* environment variable)");  // OpenCode counts these apart
  auto said = finished.output + "\n" + finished.errorOutput;
  if (!finished.succeeded() || (agent.silentWhenSignedOut && text::isBlank(said))) return false;
  return !RE2::PartialMatch(said, none) || RE2::PartialMatch(said, byVariable);
}

bool tookTooLong(const Finished& finished) { return !finished.status && finished.status.error().is(errors::timedOut); }

std::string orElse(std::string_view message, std::string_view other) {
  return std::string(text::isBlank(message) ? other : text::trim(message));
}

}  // namespace

fs::path managedProvidersFolder(const Config& config) { return config.dataFolder() / "ai-runtime" / "providers"; }

Result<ManagedExecutable> managedCLISetup(Launcher& launcher, const Context& context, const std::string& agent) {
  const auto* facts = findAgent(agent);
  if (!facts) return fail("desktop provider setup is unsupported");
  auto executable = resolveManagedCLIExecutable(launcher, context, agent);
  auto folder = managedProvidersFolder(*launcher.bridge().config()) / agent;
  for (const auto& [variable, place] : facts->homes) executable.variables[variable] = folder / place;
  return executable;
}

ManagedSetupProbe::ManagedSetupProbe(Launcher& launcher, ManagedExecutable executable, SetupProbeTimes times)
    : launcher_(launcher),
      executable_(std::move(executable)),
      times_(times),
      status_(launcher.bridge().context(), "agent set-up", [this](const Context& own) { return askAgain(own); }) {}

ManagedSetupStatus ManagedSetupProbe::status(const Context& context) {
  auto known = status_.last();
  auto renewal = status_.renew(known && known->authenticated ? times_.signedInHolds : times_.holds);
  auto last = status_.last(countsAtMost);
  if (last && (last->authenticated || status_.takes() >= times_.patience)) return *last;
  (void)renewal.await(last ? context.within(times_.patience) : context);
  return status_.last(countsAtMost).value_or(unanswered());
}

// On a busy machine a program may take a minute to start. It is installed all the same.
ManagedSetupStatus ManagedSetupProbe::unanswered() const {
  return {
      .installed = !executable_.program.empty(), .verified = executable_.verified, .message = unfinishedVersionCheck};
}

// On a busy machine it may take too long, which says nothing of whoever was signed in a while ago.
Result<ManagedSetupStatus> ManagedSetupProbe::askAgain(const Context& context) const {
  auto status = askProgram(context);
  auto last = status_.last(countsAtMost);
  bool isUnfinished = text::isOneOf(status.message, {unfinishedVersionCheck, unfinishedSignInCheck});
  if (isUnfinished && last && last->authenticated) return fail("{}", status.message);
  return status;
}

ManagedSetupStatus ManagedSetupProbe::askProgram(const Context& context) const {
  ManagedSetupStatus status{.verified = executable_.verified};
  auto unusable = [&](std::string message) {
    status.message = std::move(message);
    return status;
  };
  if (executable_.program.empty()) return unusable("CLI is not installed");
  auto version = ask(context.within(times_.answer), {"--version"});
  if (tookTooLong(version)) return unanswered();
  if (!version.succeeded()) return unusable("CLI version check failed");
  status.version = runtime::extractCLIField(version.errorOutput + "\n" + version.output);
  const auto& agent = factsOf(executable_.cli);
  bool lacksHelper = agent.needsHelper && resolveManagedClaudeHelper().empty();
  if (lacksHelper) return unusable("Managed Claude helper is not installed");
  bool lacksNode = agent.needsHelper && !launcher_.findOnHost(context, "node");
  if (lacksNode) return unusable("Node.js is missing: install it, such as by \"sudo apt install nodejs\"");
  status.installed = true;

  auto signIn = ask(context.within(times_.answer), agent.statusArguments);
  if (tookTooLong(signIn)) return unusable(unfinishedSignInCheck);
  const bool isEarlier = agent.signIn && signIn.errorOutput.find("unknown option") != std::string::npos;
  status.authenticated = isEarlier ? codingAgent(agent.name).hasSignIn() : tellsSignIn(signIn, agent);
  return status.authenticated ? status : unusable("CLI authentication is required");
}

Finished ManagedSetupProbe::ask(const Context& context, const std::vector<std::string>& arguments) const {
  constexpr std::size_t enough = 64 << 10;
  std::string output, errorOutput;
  auto begin = [](std::string& said) {
    return [&said](const Context&, std::string_view bytes) {
      if (said.size() < enough) said += bytes;
    };
  };
  // Away from any repository, whose settings the program might follow.
  auto command = managedCLICommand(launcher_, executable_, arguments, "/");
  ProcessMark().putOn(command);  // one that hangs would outlive this program when that is killed
  auto finished = run(context, command, {}, {begin(output), begin(errorOutput)});
  finished.output = std::move(output);
  finished.errorOutput = std::move(errorOutput);
  return finished;
}

ManagedSetupStatus managedCLISetupStatus(Launcher& launcher, const Context& context, const std::string& agent) {
  auto executable = managedCLISetup(launcher, context, agent);
  if (!executable) return {.message = "Provider setup is unavailable"};
  return ManagedSetupProbe(launcher, std::move(*executable)).status(context.within(18s));  // somebody looks at a page
}

runtime::AdapterHealth managedHealth(const ManagedSetupStatus& status, const ManagedCompatibility& tried) {
  constexpr std::size_t longestVersion = 40;
  runtime::AdapterHealth health{.state = "ready",
                                .version = std::string(text::cutBytes(text::trim(status.version), longestVersion)),
                                .testedMinimum = tried.minimum,
                                .testedMaximum = tried.maximum,
                                .checkedAt = Time::now()};
  if (!status.installed || status.message == unfinishedVersionCheck) {  // its user may well be signed in
    health.state = "unavailable";
    health.message = orElse(status.message, "Provider CLI is not installed");
  } else if (!status.authenticated) {
    health.state = "authentication-required";
    health.message = orElse(status.message, "Provider authentication is required");
  } else if (!status.verified) {
    health.state = "degraded";
    health.message = "External executable override is unverified";
  } else if (!tried.minimum.empty() && runtime::compareManagedVersion(status.version, tried.minimum) < 0) {
    health.state = "degraded";
    health.message = "Provider CLI is older than the tested compatibility range";
  }
  return health;
}

}  // namespace pelora::agents
