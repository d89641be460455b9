#include "agents/sandbox/container.h"

#include "agents/turns/agent_driver.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// Starts the container and removes it when this script's input ends, which also happens when this process is killed.
// Prints a line when the container runs, or else the error. If the removal fails, it is tried again until the container
// is gone. An engine that fails for a minute has ended, and its containers with it. Only podman's live on without it,
// so their first process is killed. After the end of this process it gives up after twenty minutes, as the next bridge
// removes what is left.
constexpr auto caretaker = R"(
trap '' PIPE
engine=$1 name=$2
shift 2
"$engine" rm -f "$name" >/dev/null 2>&1
if words=$("$engine" run "$@" 2>&1 </dev/null); then
  echo
  cat >/dev/null
else
  printf 'exit status %s: %s' $? "$words" >&2
fi
exec >/dev/null 2>&1
tries=0 failures=0
until "$engine" stop -t 5 "$name"; "$engine" rm -f "$name"; do
  tries=$((tries + 1)) failures=$((failures + 1))
  if left=$("$engine" ps -aq --filter "name=$name"); then
    [ "$left" ] || exit 0
    failures=0
  fi
  if [ $failures -ge 10 ]; then
    pkill -KILL -P $(pgrep -d, -f "[c]onmon .*-n $name ")
    exit 0
  fi
  [ $tries -lt 50 ] || kill -0 $PPID || exit 1
  sleep $((tries < 60 ? tries : 60))
done
)";
constexpr Duration removalTime = 30s;

// Labels by which a bridge finds containers of its earlier processes, even after a power cut.
constexpr std::string_view ownerLabel = "pelora.bridge=", processLabel = "pelora.process=";

const std::string& thisProcess() {
  static const auto name = randomHex(8);
  return name;
}

// Engines read mounts as comma-separated values.
std::string mountSpec(const Mount& mount) {
  std::string spec;
  auto add = [&](std::string field) {
    bool quoted = field.find_first_of(",\"\r\n") != field.npos;
    if (quoted) field = fmt::format("\"{}\"", text::replaceAll(field, "\"", "\"\""));
    spec += (spec.empty() ? "" : ",") + field;
  };
  add("type=bind");
  add("source=" + mount.source.string());
  add("target=" + mount.target);
  if (mount.readOnly) add("readonly");
  return spec;
}

std::vector<std::string> runArguments(const ContainerEngine& engine, const ContainerPlan& plan,
                                      const std::string& hostName) {
  std::vector<std::string> words{"-d",
                                 "--init",
                                 "--name",
                                 plan.name,
                                 "--label",
                                 fmt::format("{}{}", ownerLabel, plan.owner),
                                 "--label",
                                 fmt::format("{}{}", processLabel, thisProcess()),
                                 "--cap-drop=ALL",
                                 "--security-opt=no-new-privileges",
                                 "--pids-limit=512",
                                 "--memory=4g",
                                 "--cpus=2",
                                 "--tmpfs=/tmp:rw,nosuid,nodev,size=512m",
                                 "--user",
                                 "agent"};
  for (const auto& mount : plan.mounts) words.insert(words.end(), {"--mount", mountSpec(mount)});
  words.insert(words.end(), {"-w", plan.folder});
  for (const auto& [name, value] : plan.variables) words.insert(words.end(), {"-e", fmt::format("{}={}", name, value)});
  // Engines give a container the user's proxy, which can't reach this machine: the model is there.
  auto direct = Environment::ofThisProcess().get("no_proxy");
  for (const auto* name : {"no_proxy", "NO_PROXY"}) {
    words.insert(words.end(), {"-e", fmt::format("{}={}", name, direct.empty() ? hostName : direct)});
  }
  // Podman knows the name already, and rejects the option.
  if (engine.program != "podman") words.push_back(fmt::format("--add-host={}:host-gateway", hostName));
  words.insert(words.end(), {engine.image, "sleep", "infinity"});
  return words;
}

}  // namespace

Container::Container(const ContainerEngine& engine, const ContainerPlan& plan)
    : program_(engine.program),
      name_(plan.name),
      folder_(plan.folder),
      hostName_(engine.program == "podman" ? "host.containers.internal" : "host.docker.internal") {}

Container::~Container() {
  if (!caretaker_) return;
  caretaker_->closeInput();
  caretaker_->leaveRunning();
}

Result<std::unique_ptr<Container>> Container::start(const Context& context, const ContainerEngine& engine,
                                                    const ContainerPlan& plan) {
  std::unique_ptr<Container> container(new Container(engine, plan));
  Command command{.program = "sh", .arguments = {"-c", caretaker, "sh", engine.program, plan.name}, .clearsUp = true};
  for (auto& word : runArguments(engine, plan, container->hostName_)) command.arguments.push_back(std::move(word));
  auto begun = container->begin(context, command);
  if (begun) return container;
  return fail(begun.error().in("could not start the sandbox container"));
}

Result<> Container::begin(const Context& context, const Command& command) {
  auto hear = [this](const Context&, std::string_view bytes) { running_.offer(!bytes.empty()); };
  auto hearTrouble = [this](const Context&, std::string_view bytes) { trouble_.add(bytes); };
  caretaker_ = TRY(Child::start(command, {hear, hearTrouble}));
  auto running = running_.pop(context);
  if (!running) return fail(context.cause());
  if (!*running) {
    (void)caretaker_->drain(context);
    return fail("{}", text::trim(trouble_.text()));
  }
  // On Linux, only the owner can write to mounted files. Other systems show them as the container user's own.
  auto owner = run(context, this->command({{"sh", "-c", "[ -O . ] || stat -c %u:%g ."}}));
  TRY(owner.succeeded());
  user_ = text::trim(owner.output);
  return {};
}

Command Container::command(const Task& task) const {
  Command command{.program = program_, .arguments = {"exec"}, .environment = Environment::ofThisProcess()};
  auto& words = command.arguments;
  if (task.hasInput) words.push_back("-i");
  // That user has no home folder there. Codex can't set itself up completely in "/tmp".
  if (!user_.empty()) words.insert(words.end(), {"--user", user_, "-e", "HOME=/var/tmp"});
  words.insert(words.end(), {"-w", folder_});
  for (const auto& [name, value] : task.variables) {
    words.insert(words.end(), {"-e", name});  // without a value it is that of the engine's program
    command.environment->set(name, value);
  }
  words.push_back(name_);
  words.insert(words.end(), task.words.begin(), task.words.end());
  return command;
}

std::string Container::hostAddress(const Context& context) const {
  auto hosts = run(context, command({{"cat", "/etc/hosts"}}));
  for (auto line : text::split(hosts.output, "\n")) {
    auto entry = text::onOneLine(line.substr(0, line.find('#')));
    auto names = text::split(entry, " ");
    if (std::find(names.begin() + 1, names.end(), hostName_) != names.end()) return std::string(names.front());
  }
  return {};
}

bool Container::isRunning(const Context& context) const {
  auto asked = run(context.within(removalTime),
                   {.program = program_, .arguments = {"inspect", "--format", "{{.State.Running}}", name_}});
  return asked.succeeded() && text::trim(asked.output) != "false";
}

Result<> Container::stop(Duration patience) {
  caretaker_->closeInput();
  auto ended = caretaker_->wait(Context().within(patience));
  if (ended && ended->ok()) return {};
  return fail(stillWorks, "the sandbox container {} could not be removed yet, and the agent may still work there",
              name_);
}

Result<std::vector<std::string>> removeLeftContainers(const Context& context, const std::string& engine,
                                                      const std::string& owner) {
  using Words = std::vector<std::string>;
  auto call = [&](Words arguments) {
    return run(context.within(removalTime), {.program = engine, .arguments = std::move(arguments)});
  };
  auto containersWith = [&](std::string_view label, std::string_view value) -> Result<Words> {
    auto listed = call({"ps", "-a", "--filter", fmt::format("label={}{}", label, value), "--format", "{{.Names}}"});
    TRY(listed.succeeded());
    Words names;
    for (auto line : text::split(text::trim(listed.output), "\n")) {
      if (!line.empty()) names.emplace_back(line);
    }
    return names;
  };
  auto left = TRY(containersWith(ownerLabel, owner));
  if (left.empty()) return left;
  const auto own = TRY(containersWith(processLabel, thisProcess()));
  std::erase_if(left, [&](const auto& name) {
    return text::isOneOf(name, own) || call({"rm", "-f", name}).succeeded().has_value();
  });
  return left;
}

}  // namespace pelora::agents
