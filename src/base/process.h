#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/files.h"

namespace pelora {

using Variables = std::map<std::string, std::string>;  // of an environment, by name

// Environment variables for a child process.
class Environment {
 public:
  // Those that this process was started with.
  static Environment inherited();

  // With those of complete() and what alsoSet() adds.
  static Environment ofThisProcess();

  // What the user's own shell has counts from now on: whoever was started from a menu knows only little, or another
  // SSH agent. The shell must have inherited this process's variables. Any thread may call.
  static void complete(Variables ofShell);

  // Asked for more variables at each start of a program: some change while this process runs. Before the first.
  static void alsoSet(std::function<Variables()> more);

  void set(std::string name, std::string value) { variables_.insert_or_assign(std::move(name), std::move(value)); }
  void unset(const std::string& name) { variables_.erase(name); }
  std::string get(const std::string& name) const;
  const std::map<std::string, std::string>& variables() const { return variables_; }

 private:
  std::map<std::string, std::string> variables_;
};

// The value that this process has, or else the user's shell; empty when there is none.
std::string environmentVariable(const char* name);

struct TerminalSize {
  std::uint16_t columns = 80, rows = 24;
};

struct Command {
  std::string program;  // looked up on the command's PATH when it has no "/"
  std::vector<std::string> arguments;
  fs::path folder;                         // empty: this process's
  std::optional<Environment> environment;  // none: this process's
  bool oneOutput = false;                  // both outputs come as one, in the order written
  std::optional<TerminalSize> terminal;    // gives the program one, for its input and its one output
  bool clearsUp = false;                   // endAllChildren() leaves it alone: it ends by itself after its input
};

// Has a program end together with the thread that starts it. So it goes also when this process is killed, instead of
// keeping processor and memory busy for nobody.
void endWithThisThread(Command& command);

// How a process ended: with a code, or by a signal.
struct ExitStatus {
  std::optional<int> code;
  int signal = 0;

  bool ok() const { return code == 0; }
  std::string text() const;  // "exit status 2", "signal: killed"
};

// Takes what a program writes, in pieces of up to 32 KiB; an empty piece is the end. A handler that
// waits does so with `context`, which ends with the Child.
using OutputHandler = std::function<void(const Context& context, std::string_view bytes)>;

// Hands out whole lines, without their line break. A line of more than `longest` bytes is left out.
OutputHandler byLine(std::function<void(const Context& context, std::string_view line)> handler,
                     std::size_t longest = 1 << 20);
OutputHandler byLine(std::function<void(std::string_view line)> handler, std::size_t longest = 1 << 20);

// A running program, in a session of its own: no terminal stops it, and it can ask nobody for a
// password. It inherits no descriptor but its three standard ones. Any thread may call.
class Child {
 public:
  // Each has a thread of its own, until its output ends. When others still hold that after the program's
  // end, they are heard for a moment more. A handler may not destroy the Child. Output without one is
  // dropped.
  struct Handlers {
    OutputHandler output, errorOutput;
  };

  static Result<std::unique_ptr<Child>> start(const Command& command, Handlers handlers);

  // Ends the program at once, with all that it started. When it has ended before, those are left alone.
  ~Child();

  pid_t pid() const;

  // To the program's standard input. Texts of several threads don't mix; one that the context cuts
  // short closes the input. A terminal's input can't be closed.
  Result<> write(const Context& context, std::string_view text);
  void closeInput();

  void resize(TerminalSize terminal);

  // Waits for the program itself, not for others that may still hold its outputs.
  Result<ExitStatus> wait(const Context& context) const;

  // Waits until the handlers have had everything. False when the context ended first.
  bool drain(const Context& context);

  // Lets the program go on when this goes. For one that ends by itself after its input.
  void leaveRunning();

  // To the program and all that it started, also when the program itself has ended.
  void signal(int number) const;

  // Tells the program and all that it started to end, and ends after `patience` who still hasn't. Git, for one, would
  // leave its locks behind.
  void end(Duration patience);

 private:
  struct State;
  Child();
  std::unique_ptr<State> state_;
};

// For a process that leaves without its destructors: ends at once all that its Children still run.
void endAllChildren();

struct Finished {
  Result<ExitStatus> status;        // or why there is none: not started, or the context's cause
  std::string output, errorOutput;  // also of a program that was ended
  bool cut = false;                 // an output went on beyond 64 MiB

  // Fails unless the program ended by itself with 0: "exit status 2", "context deadline exceeded".
  Result<> succeeded() const;
};

// Runs a command to its end, with `input` as its standard input. When the context ends first, so does the
// program with all that it started. An output with a handler goes there instead of into the result.
Finished run(const Context& context, const Command& command, std::string_view input = {},
             Child::Handlers handlers = {});

// Where `program` stands on a search path ("a:b"), or nowhere.
std::optional<fs::path> findProgram(std::string_view program, std::string_view searchPath);

}  // namespace pelora
