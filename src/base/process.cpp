#include "base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <stdlib.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <shared_mutex>

#include "base/queue.h"
#include "base/tasks.h"
#include "base/text.h"

extern char** environ;

namespace pelora {

namespace {

struct ShellVariables {
  std::mutex mutex;
  Variables variables;
};

ShellVariables& ofShell() {
  static auto& known = *new ShellVariables;  // never destroyed: threads may go on while the process ends
  return known;
}

std::function<Variables()>& alsoAsked() {
  static auto& more = *new std::function([] { return Variables(); });  // never destroyed, either
  return more;
}

// Each folder once. Relative ones would lead into whatever repository a program works in.
std::string searchPath(std::string_view folders) {
  std::vector<std::string> known;
  for (auto folder : text::split(folders, ":")) {
    if (folder.starts_with('/') && !text::isOneOf(folder, known)) known.emplace_back(folder);
  }
  return text::join(known, ":");
}

}  // namespace

void Environment::complete(Variables variables) {
  std::lock_guard lock(ofShell().mutex);
  ofShell().variables = std::move(variables);
}

void Environment::alsoSet(std::function<Variables()> more) { alsoAsked() = std::move(more); }

Environment Environment::inherited() {
  Environment environment;
  for (char** entry = environ; *entry; ++entry) {
    std::string_view line(*entry);
    if (auto at = line.find('='); at != line.npos)
      environment.set(std::string(line.substr(0, at)), std::string(line.substr(at + 1)));
  }
  return environment;
}

Environment Environment::ofThisProcess() {
  auto environment = inherited();
  auto more = alsoAsked()();  // before the lock, as it asks for others
  std::lock_guard lock(ofShell().mutex);
  auto shells = ofShell().variables;
  shells["PATH"] = searchPath(shells["PATH"] + ":" + environment.get("PATH"));
  for (auto* counts : {&shells, &more}) {
    for (const auto& [name, value] : *counts) environment.set(name, value);
  }
  return environment;
}

std::string Environment::get(const std::string& name) const {
  auto found = variables_.find(name);
  return found == variables_.end() ? std::string() : found->second;
}

std::string environmentVariable(const char* name) {
  if (const char* value = std::getenv(name)) return value;
  std::lock_guard lock(ofShell().mutex);
  auto found = ofShell().variables.find(name);
  return found == ofShell().variables.end() ? "" : found->second;
}

void endWithThisThread(Command& command) {
  auto setpriv = findProgram("setpriv", environmentVariable("PATH"));
  if (!setpriv) return;
  command.arguments.insert(command.arguments.begin(), {"--pdeathsig", "KILL", "--", command.program});
  command.program = *setpriv;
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

OutputHandler byLine(std::function<void(const Context& context, std::string_view line)> handler, std::size_t longest) {
  return [handler = std::move(handler), longest, line = std::string(), tooLong = false](
             const Context& context, std::string_view bytes) mutable {
    auto take = [&](std::string_view part) {
      tooLong = tooLong || part.size() > longest - line.size();
      tooLong ? line.clear() : void(line += part);
    };
    auto handOut = [&] {
      if (line.ends_with('\r')) line.pop_back();
      if (!std::exchange(tooLong, false)) handler(context, line);
      line.clear();
    };
    if (bytes.empty() && !line.empty()) handOut();
    for (std::size_t end; (end = bytes.find('\n')) != bytes.npos; bytes.remove_prefix(end + 1)) {
      take(bytes.substr(0, end));
      handOut();
    }
    take(bytes);
  };
}

OutputHandler byLine(std::function<void(std::string_view line)> handler, std::size_t longest) {
  return byLine([handler = std::move(handler)](const Context&, std::string_view line) { handler(line); }, longest);
}

namespace {

constexpr std::size_t pipeSize = 64 << 10;

constexpr std::size_t longestOutput = 64 << 20;

class SpawnPlan {
 public:
  SpawnPlan() {
    ::posix_spawn_file_actions_init(&actions_);
    ::posix_spawnattr_init(&attributes_);
  }
  ~SpawnPlan() {
    ::posix_spawn_file_actions_destroy(&actions_);
    ::posix_spawnattr_destroy(&attributes_);
  }

  // What becomes the program's descriptor `number`.
  void use(int number, int descriptor) { ::posix_spawn_file_actions_adddup2(&actions_, descriptor, number); }
  void open(int number, const char* file) { ::posix_spawn_file_actions_addopen(&actions_, number, file, O_RDWR, 0); }

  Result<pid_t> start(const Command& command);

 private:
  posix_spawn_file_actions_t actions_;
  posix_spawnattr_t attributes_;
};

std::vector<char*> pointersTo(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const auto& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

Result<pid_t> SpawnPlan::start(const Command& command) {
  auto environment = command.environment ? *command.environment : Environment::ofThisProcess();
  auto program = findProgram(command.program, environment.get("PATH"));
  if (!program) return fail(errors::notFound, "{}: executable file not found", command.program);
  std::error_code unreadable;
  if (!command.folder.empty() && !fs::is_directory(command.folder, unreadable)) {
    return fail(errors::notFound, "{}: no such folder", command.folder.string());
  }

  std::vector<std::string> arguments{command.program}, variables;
  arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
  for (const auto& [name, value] : environment.variables()) variables.push_back(name + "=" + value);

  // Libraries open descriptors that would stay with the program.
  ::posix_spawn_file_actions_addclosefrom_np(&actions_, 3);
  // Relative programs are meant as seen from here, so they are resolved before the folder changes.
  auto file = fs::absolute(*program, unreadable);
  if (!command.folder.empty()) ::posix_spawn_file_actions_addchdir_np(&actions_, command.folder.c_str());

  // This process ignores or blocks some signals; the program starts with them as usual.
  sigset_t none, usual;
  ::sigemptyset(&none);
  ::sigfillset(&usual);
  ::posix_spawnattr_setsigmask(&attributes_, &none);
  ::posix_spawnattr_setsigdefault(&attributes_, &usual);
  ::posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  pid_t pid = 0;
  auto spawn = [&] {
    return ::posix_spawn(&pid, file.c_str(), &actions_, &attributes_, pointersTo(arguments).data(),
                         pointersTo(variables).data());
  };
  // One that has just been written can't start while another, on its way to its own program, still holds what was open
  // here.
  static auto& starting = *new std::shared_mutex;  // never destroyed: threads may go on while the process ends
  std::shared_lock together(starting);
  int error = spawn();
  together.unlock();
  if (error == ETXTBSY) {
    std::lock_guard alone(starting);
    error = spawn();
  }
  if (error != 0) return fail(Error::ofSystem(error).in(command.program));
  return pid;
}

// A program's standard streams: the ends that stay here, and those that are only kept until it has them.
struct Streams {
  Descriptor input, output, errorOutput;
  std::vector<Descriptor> given;
};

Result<Streams> connectPipes(SpawnPlan& plan, bool hasOutput, bool hasErrorOutput, bool oneOutput) {
  Streams streams;
  auto connect = [&](int number) -> Result<Descriptor> {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return fail(Error::ofSystem(errno));
    if (number == 0) std::swap(ends[0], ends[1]);
    ::fcntl(ends[0], F_SETFL, O_NONBLOCK);
    streams.given.emplace_back(ends[1]);
    plan.use(number, ends[1]);
    return Descriptor(ends[0]);
  };
  streams.input = TRY(connect(0));
  if (hasOutput) {
    streams.output = TRY(connect(1));
  } else {
    plan.open(1, "/dev/null");
  }
  if (oneOutput) {
    plan.use(2, 1);
  } else if (hasErrorOutput) {
    streams.errorOutput = TRY(connect(2));
  } else {
    plan.open(2, "/dev/null");
  }
  return streams;
}

void setSize(int terminal, TerminalSize size) {
  winsize value{.ws_row = size.rows, .ws_col = size.columns};
  ::ioctl(terminal, TIOCSWINSZ, &value);
}

Result<Streams> connectTerminal(SpawnPlan& plan, TerminalSize size) {
  Streams streams;
  streams.input = Descriptor(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
  int terminal = streams.input.number();
  char name[64];
  if (terminal < 0 || ::unlockpt(terminal) != 0 || ::ptsname_r(terminal, name, sizeof name) != 0) {
    return fail(Error::ofSystem(errno).in("open a terminal"));
  }
  ::fcntl(terminal, F_SETFL, O_NONBLOCK);
  setSize(terminal, size);
  streams.output = Descriptor(::fcntl(terminal, F_DUPFD_CLOEXEC, 3));
  if (!streams.output) return fail(Error::ofSystem(errno).in("open a terminal"));
  // The first terminal that a session's leader opens itself is the one that controls the session.
  plan.open(0, name);
  plan.use(1, 0);
  plan.use(2, 0);
  return streams;
}

// The programs of all Children. Each stays in the process table until it is taken out here, so that its number
// can't pass on to a stranger.
class Programs {
 public:
  void add(pid_t pid) {
    std::lock_guard lock(mutex_);
    pids_.push_back(pid);
  }

  // Nobody waits for this one any more. It leaves the process table when another one is left.
  void leave(pid_t pid) {
    std::lock_guard lock(mutex_);
    std::erase(pids_, pid);
    left_.push_back(pid);
    std::erase_if(left_, [](pid_t left) { return hasEnded(left, 0); });
  }

  // False when it still runs.
  bool takeOut(pid_t pid) {
    std::lock_guard lock(mutex_);
    if (!hasEnded(pid, 0)) return false;
    std::erase(pids_, pid);
    return true;
  }

  void endAll() {
    std::lock_guard lock(mutex_);
    for (auto pid : pids_) {
      if (!hasEnded(pid, WNOWAIT)) ::kill(-pid, SIGKILL);
    }
  }

 private:
  static bool hasEnded(pid_t pid, int options) {
    siginfo_t info{};
    return ::waitid(P_PID, id_t(pid), &info, WEXITED | WNOHANG | options) != 0 || info.si_pid != 0;
  }

  std::mutex mutex_;
  std::vector<pid_t> pids_, left_;
};

Programs& programs() {
  static auto& programs = *new Programs;  // never destroyed: threads may go on while the process ends
  return programs;
}

}  // namespace

void endAllChildren() { programs().endAll(); }

struct Child::State {
  pid_t pid = 0;
  Descriptor process;  // becomes readable when the program ends
  bool hasTerminal = false, isLeft = false;

  TaskLock writing;
  Context inputClosed;
  Descriptor input;
  void refuseInput() const { inputClosed.cancel(Error("input is closed", errors::closed)); }

  // How long others that hold an output of a program that has ended may still add to it.
  std::atomic<Duration> lastWordsTime{300ms};

  Tasks readers;

  Result<> read(const std::string& name, Descriptor output, OutputHandler handler);
  void readAll(const Context& context, int output, const OutputHandler& handler) const;
};

Result<> Child::State::read(const std::string& name, Descriptor output, OutputHandler handler) {
  if (!output) return {};
  // Closed with its reader, whatever ends that: the program mustn't wait for somebody to read.
  auto held = std::make_shared<Descriptor>(std::move(output));
  return readers.start(name, [this, held, handler = std::move(handler)](const Context& context) {
    readAll(context, held->number(), handler);
  });
}

void Child::State::readAll(const Context& context, int output, const OutputHandler& handler) const {
  char buffer[32 << 10];
  std::optional<Context> lastWords;  // once the program has ended
  std::size_t left = pipeSize;       // of what it may have written before; others may write for ever
  while (left > 0) {
    pollfd ready[] = {{output, POLLIN, 0}, {lastWords ? -1 : process.number(), POLLIN, 0}};
    bool inTime = (lastWords ? *lastWords : context).waitFor(ready).has_value();
    if (context.ended()) return;
    if (ready[1].revents != 0) lastWords = context.within(lastWordsTime);
    auto size = ::read(output, buffer, sizeof buffer);
    if (size < 0 && inTime && (errno == EAGAIN || errno == EINTR)) continue;
    if (size <= 0) break;  // a terminal ends with an error
    if (lastWords) left -= std::min(left, std::size_t(size));
    if (handler) handler(context, {buffer, std::size_t(size)});
  }
  if (handler) handler(context, {});
}

namespace {

// What a job has left running when it ended isn't the shell's any more, such as the browser that a sign-in has opened.
bool isLeftByJob(pid_t pid) { return ::getsid(::getpgid(pid)) < 0; }

bool hangUpSession(pid_t leader) {
  bool found = false;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator("/proc", unreadable)) {
    auto pid = text::toNumber<pid_t>(entry.path().filename().native());
    bool isOther = !pid || *pid == leader || ::getsid(*pid) != leader || isLeftByJob(*pid);
    if (!isOther && ::kill(*pid, SIGHUP) == 0) found = true;
  }
  return found;
}

// A shell's jobs have groups of their own. It tells them that the terminal has gone, but not one that it was just about
// to start, which may miss the first signal, too. Who ignores it wants to stay.
void endJobsOf(pid_t shell) {
  for (int round = 0; round < 10 && hangUpSession(shell); ++round) (void)Context().sleep(10ms);
}

}  // namespace

Child::Child() : state_(std::make_unique<State>()) {}

Result<std::unique_ptr<Child>> Child::start(const Command& command, Handlers handlers) {
  // A program that ends without reading its input must not end this one.
  [[maybe_unused]] static const auto former = ::signal(SIGPIPE, SIG_IGN);
  SpawnPlan plan;
  auto streams =
      TRY(command.terminal ? connectTerminal(plan, *command.terminal)
                           : connectPipes(plan, bool(handlers.output), bool(handlers.errorOutput), command.oneOutput));
  std::unique_ptr<Child> child(new Child);
  auto& state = *child->state_;
  state.pid = TRY(plan.start(command));
  if (!command.clearsUp) programs().add(state.pid);
  state.hasTerminal = command.terminal.has_value();
  state.input = std::move(streams.input);
  streams.given.clear();  // first: there may be no descriptor left
  state.process = Descriptor(int(::syscall(SYS_pidfd_open, state.pid, 0)));
  if (!state.process) return fail(Error::ofSystem(errno).in(command.program));
  auto name = fs::path(command.program).filename().string();
  TRY(state.read(name + " output", std::move(streams.output), std::move(handlers.output)));
  TRY(state.read(name + " error output", std::move(streams.errorOutput), std::move(handlers.errorOutput)));
  return child;
}

Child::~Child() {
  if (state_->pid == 0 || state_->isLeft || programs().takeOut(state_->pid)) return;
  if (state_->hasTerminal) {  // as when its window is closed: a shell passes it on to its jobs
    signal(SIGHUP);
    (void)wait(Context().within(500ms));
  }
  signal(SIGKILL);
  siginfo_t info{};
  while (::waitid(P_PID, id_t(state_->pid), &info, WEXITED | WNOWAIT) != 0 && errno == EINTR) {
  }
  if (state_->hasTerminal) endJobsOf(state_->pid);
  programs().takeOut(state_->pid);
}

pid_t Child::pid() const { return state_->pid; }

Result<> Child::write(const Context& context, std::string_view text) {
  auto writing = context.endingWith(state_->inputClosed);
  auto held = TRY(state_->writing.take(writing));
  for (bool begun = false; !text.empty();) {
    if (writing.ended()) {
      if (begun && !state_->hasTerminal) {  // what comes next would be taken for the rest
        state_->refuseInput();
        state_->input.close();
      }
      return fail(writing.cause());
    }
    auto size = ::write(state_->input.number(), text.data(), text.size());
    if (size < 0 && errno != EAGAIN && errno != EINTR) return fail(Error::ofSystem(errno));
    if (size > 0) begun = true, text.remove_prefix(std::size_t(size));
    if (size > 0 || errno == EINTR) continue;
    pollfd ready[] = {{state_->input.number(), POLLOUT, 0}, {state_->process.number(), POLLIN, 0}};
    (void)writing.waitFor(ready);
    if (ready[1].revents != 0) return fail(errors::closed, "the program has ended");
  }
  return {};
}

void Child::closeInput() {
  if (state_->hasTerminal) return;
  state_->refuseInput();
  auto held = state_->writing.take(Context());
  state_->input.close();
}

void Child::resize(TerminalSize terminal) {
  if (state_->hasTerminal) setSize(state_->input.number(), terminal);
}

// The program stays in the process table as long as its Child lives. So its number can't pass on to a
// stranger, whom signal() would hit.
Result<ExitStatus> Child::wait(const Context& context) const {
  auto waited = context.waitReadable(state_->process.number());
  siginfo_t info{};
  if (::waitid(P_PID, id_t(state_->pid), &info, WEXITED | WNOHANG | WNOWAIT) != 0) return fail(Error::ofSystem(errno));
  if (!waited && info.si_pid == 0) return fail(waited.error());
  if (info.si_code == CLD_EXITED) return ExitStatus{.code = info.si_status};
  return ExitStatus{.signal = info.si_status};
}

bool Child::drain(const Context& context) { return state_->readers.finish(context); }

void Child::leaveRunning() {
  state_->isLeft = true;
  programs().leave(state_->pid);
}

void Child::signal(int number) const { ::kill(-state_->pid, number); }

void Child::end(Duration patience) {
  auto soon = Context().within(patience);
  state_->lastWordsTime = patience;  // whoever tidies up holds an output, by which we know of it
  signal(SIGTERM);
  if (wait(soon)) drain(soon);
  signal(SIGKILL);
  drain(Context().within(1s));
}

Result<> Finished::succeeded() const {
  if (!status) return fail(status.error());
  if (!status->ok()) return fail("{}", status->text());
  return {};
}

Finished run(const Context& context, const Command& command, std::string_view input, Child::Handlers handlers) {
  Finished finished;
  auto keep = [](OutputHandler& handler, std::string& output) {
    if (handler) return;
    handler = [&output](const Context&, std::string_view bytes) {
      output += bytes.substr(0, longestOutput + 1 - output.size());
    };
  };
  keep(handlers.output, finished.output);
  keep(handlers.errorOutput, finished.errorOutput);
  auto child = Child::start(command, std::move(handlers));
  if (!child) {
    finished.status = fail(child.error());
    return finished;
  }
  (void)(*child)->write(context, input);  // a program need not read its input
  (*child)->closeInput();
  finished.status = (*child)->wait(context);
  if (!finished.status) {
    (*child)->end(1s);
  } else if (!(*child)->drain(context)) {
    finished.status = fail(context.cause());
  }
  child->reset();
  for (auto* output : {&finished.output, &finished.errorOutput}) {
    if (output->size() <= longestOutput) continue;
    finished.cut = true;
    output->resize(longestOutput);
  }
  return finished;
}

}  // namespace pelora
