#include "base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <thread>

#include "base/text.h"

extern char** environ;

namespace pelora {

Environment Environment::ofThisProcess() {
  Environment environment;
  for (char** entry = environ; *entry; ++entry) {
    std::string_view line(*entry);
    if (auto at = line.find('='); at != line.npos)
      environment.set(std::string(line.substr(0, at)), std::string(line.substr(at + 1)));
  }
  return environment;
}

std::string Environment::get(const std::string& name) const {
  auto found = variables_.find(name);
  return found == variables_.end() ? std::string() : found->second;
}

std::string environmentVariable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::string ExitStatus::text() const {
  if (code) return fmt::format("exit status {}", *code);
  return fmt::format("signal: {}", text::lower(::strsignal(signal)));
}

std::optional<fs::path> findProgram(std::string_view program, std::string_view searchPath) {
  if (program.empty()) return {};
  auto usable = [](const fs::path& file) { return ::access(file.c_str(), X_OK) == 0 && fs::is_regular_file(file); };
  if (program.find('/') != program.npos) return usable(program) ? std::optional<fs::path>(program) : std::nullopt;
  for (auto folder : text::split(searchPath, ":")) {
    if (folder.empty()) continue;
    if (auto file = fs::path(folder) / program; usable(file)) return file;
  }
  return {};
}

OutputHandler byLine(std::function<void(std::string_view line)> handler, std::size_t longest) {
  return [handler = std::move(handler), longest, rest = std::string()](std::string_view bytes) mutable {
    auto handOut = [&] {
      std::string_view line(rest);
      if (line.ends_with('\r')) line.remove_suffix(1);
      handler(line);
      rest.clear();
    };
    if (bytes.empty() && !rest.empty()) handOut();
    while (!bytes.empty()) {
      auto end = bytes.find('\n');
      auto part = bytes.substr(0, std::min(end, longest - rest.size()));
      bool whole = part.size() == end;
      rest += part;
      bytes.remove_prefix(part.size() + (whole ? 1 : 0));
      if (whole || rest.size() == longest) handOut();
    }
  };
}

namespace {

struct Pipe {
  Descriptor reading, writing;
};

Result<Pipe> newPipe() {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return fail(Error::ofSystem(errno));
  return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

std::vector<char*> pointersTo(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const auto& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

struct SpawnPlan {
  posix_spawn_file_actions_t actions;
  posix_spawnattr_t attributes;

  SpawnPlan() {
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawnattr_init(&attributes);
  }
  ~SpawnPlan() {
    ::posix_spawn_file_actions_destroy(&actions);
    ::posix_spawnattr_destroy(&attributes);
  }
};

Result<pid_t> spawn(const Command& command, int input, int output, int errorOutput) {
  auto environment = command.environment ? *command.environment : Environment::ofThisProcess();
  auto program = findProgram(command.program, environment.get("PATH"));
  if (!program) return fail(errors::notFound, "{}: program not found", command.program);

  std::vector<std::string> arguments{command.program}, variables;
  arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
  for (const auto& [name, value] : environment.variables()) variables.push_back(name + "=" + value);

  SpawnPlan plan;
  ::posix_spawn_file_actions_adddup2(&plan.actions, input, 0);
  ::posix_spawn_file_actions_adddup2(&plan.actions, output, 1);
  ::posix_spawn_file_actions_adddup2(&plan.actions, errorOutput, 2);
  // Libraries open descriptors that would stay with the program.
  ::posix_spawn_file_actions_addclosefrom_np(&plan.actions, 3);
  // Relative programs are meant as seen from here, so they are resolved before the folder changes.
  auto file = fs::absolute(*program);
  if (!command.folder.empty()) ::posix_spawn_file_actions_addchdir_np(&plan.actions, command.folder.c_str());

  // This process ignores or blocks some signals; the program starts with them as usual.
  sigset_t none, usual;
  ::sigemptyset(&none);
  ::sigfillset(&usual);
  ::posix_spawnattr_setsigmask(&plan.attributes, &none);
  ::posix_spawnattr_setsigdefault(&plan.attributes, &usual);
  ::posix_spawnattr_setpgroup(&plan.attributes, 0);
  ::posix_spawnattr_setflags(&plan.attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  pid_t pid = 0;
  int error = ::posix_spawn(&pid, file.c_str(), &plan.actions, &plan.attributes, pointersTo(arguments).data(),
                            pointersTo(variables).data());
  if (error != 0) return fail(Error::ofSystem(error).in(command.program));
  return pid;
}

}  // namespace

struct Child::State {
  pid_t pid = 0;
  Descriptor process;  // becomes readable when the program ends
  Descriptor output, errorOutput;
  Context drained;  // ended when both outputs have

  std::mutex handlersMutex;  // held while one runs
  Handlers handlers;

  std::mutex inputMutex;
  Descriptor input;

  std::mutex endMutex;
  std::optional<ExitStatus> ended;

  void readOutputs();
  void readSome(Descriptor& from, const OutputHandler& handler);
  Result<ExitStatus> wait(const Context& context);
  void signal(int number, bool group);
};

void Child::State::readOutputs() {
  while (output || errorOutput) {
    pollfd descriptors[] = {{output.number(), POLLIN, 0}, {errorOutput.number(), POLLIN, 0}};
    if (::poll(descriptors, 2, -1) < 0 && errno != EINTR) break;
    if (descriptors[0].revents != 0) readSome(output, handlers.output);
    if (descriptors[1].revents != 0) readSome(errorOutput, handlers.errorOutput);
  }
  drained.cancel();
}

void Child::State::readSome(Descriptor& from, const OutputHandler& handler) {
  char buffer[64 << 10];
  auto size = ::read(from.number(), buffer, sizeof buffer);
  if (size < 0 && errno == EINTR) return;
  if (size <= 0) from.close();
  std::lock_guard lock(handlersMutex);
  if (handler) handler({buffer, std::size_t(std::max<ssize_t>(size, 0))});
}

Result<ExitStatus> Child::State::wait(const Context& context) {
  TRY(context.waitReadable(process.number()));
  std::lock_guard lock(endMutex);
  if (!ended) {
    siginfo_t info{};
    while (::waitid(P_PID, id_t(pid), &info, WEXITED) != 0 && errno == EINTR) {
    }
    ended = info.si_code == CLD_EXITED ? ExitStatus{.code = info.si_status}
                                       : ExitStatus{.code = {}, .signal = info.si_status};
  }
  return *ended;
}

// Under the lock that guards reaping: afterwards the number may belong to another process. A group
// lives on while any of its members does, and keeps its number from being given out again.
void Child::State::signal(int number, bool group) {
  std::lock_guard lock(endMutex);
  if (group) {
    ::kill(-pid, number);
  } else if (!ended) {
    ::kill(pid, number);
  }
}

Result<std::unique_ptr<Child>> Child::start(const Command& command, Handlers handlers) {
  auto input = TRY(newPipe()), output = TRY(newPipe()), errorOutput = TRY(newPipe());
  // A program that ends without reading its input must not end this one.
  [[maybe_unused]] static const auto former = ::signal(SIGPIPE, SIG_IGN);
  auto state = std::make_shared<State>();
  state->handlers = std::move(handlers);
  state->pid = TRY(spawn(command, input.reading.number(), output.writing.number(), errorOutput.writing.number()));
  state->process = Descriptor(int(::syscall(SYS_pidfd_open, state->pid, 0)));
  state->input = std::move(input.writing);
  state->output = std::move(output.reading);
  state->errorOutput = std::move(errorOutput.reading);
  ::fcntl(state->input.number(), F_SETFL, O_NONBLOCK);
  std::thread([state] { state->readOutputs(); }).detach();  // may stay as long as anybody holds the pipes
  return std::unique_ptr<Child>(new Child(std::move(state)));
}

Child::~Child() {
  if (!state_) return;
  closeInput();
  state_->signal(SIGKILL, true);
  (void)state_->wait(Context());
  std::lock_guard lock(state_->handlersMutex);
  state_->handlers = {};
}

pid_t Child::pid() const { return state_->pid; }

Result<> Child::write(const Context& context, std::string_view text) {
  std::lock_guard lock(state_->inputMutex);
  if (!state_->input) return fail(errors::closed, "input is closed");
  while (!text.empty()) {
    auto size = ::write(state_->input.number(), text.data(), text.size());
    if (size >= 0) {
      text.remove_prefix(std::size_t(size));
    } else if (errno == EAGAIN) {
      TRY(context.waitWritable(state_->input.number()));
    } else if (errno != EINTR) {
      return fail(Error::ofSystem(errno));
    }
  }
  return {};
}

void Child::closeInput() {
  std::lock_guard lock(state_->inputMutex);
  state_->input.close();
}

Result<ExitStatus> Child::wait(const Context& context) { return state_->wait(context); }

void Child::drain(const Context& context) {
  Waiter waiter(context);
  auto watch = state_->drained.onCancel([&] { waiter.wake(); });
  while (!state_->drained.ended() && waiter.wait()) {
  }
}

void Child::signal(int number) { state_->signal(number, false); }
void Child::signalGroup(int number) { state_->signal(number, true); }

ExitStatus Child::stop(Duration grace) {
  signalGroup(SIGTERM);
  auto status = wait(Context().within(grace));
  signalGroup(SIGKILL);
  return status ? *status : *wait(Context());
}

void Child::release() {
  closeInput();
  // Somebody has to take note of the program's end, or it stays in the process table.
  std::thread([state = std::exchange(state_, nullptr)] { (void)state->wait(Context()); }).detach();
}

Result<Finished> run(const Context& context, const Command& command, std::string_view input, RunLimits limits) {
  Finished finished;
  auto collect = [most = limits.output](std::string& into) {
    return [&into, most](std::string_view bytes) { into += bytes.substr(0, most - into.size()); };
  };
  auto child = TRY(Child::start(command, {collect(finished.output), collect(finished.errorOutput)}));
  (void)child->write(context, input);  // a program need not read its input
  child->closeInput();
  finished.status = TRY(child->wait(context));
  child->drain(context.within(1s));
  child.reset();
  return finished;
}

}  // namespace pelora
