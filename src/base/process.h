#pragma once

#include <sys/types.h>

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

// Environment variables for a child process.
class Environment {
 public:
  static Environment ofThisProcess();

  void set(std::string name, std::string value) { variables_.insert_or_assign(std::move(name), std::move(value)); }
  void unset(const std::string& name) { variables_.erase(name); }
  std::string get(const std::string& name) const;
  const std::map<std::string, std::string>& variables() const { return variables_; }

 private:
  std::map<std::string, std::string> variables_;
};

// The value of one of this process's own variables; empty when it has none.
std::string environmentVariable(const char* name);

struct Command {
  std::string program;  // looked up on the command's PATH when it has no "/"
  std::vector<std::string> arguments;
  fs::path folder;                         // empty: this process's
  std::optional<Environment> environment;  // none: this process's
};

// How a process ended: with a code, or by a signal.
struct ExitStatus {
  std::optional<int> code;
  int signal = 0;

  bool ok() const { return code == 0; }
  std::string text() const;  // "exit status 2", "signal: killed"
};

// Takes what a program writes, piece by piece; an empty piece at the end.
using OutputHandler = std::function<void(std::string_view bytes)>;

// Hands out whole lines, without their line break. A longer line than `longest` comes in pieces.
OutputHandler byLine(std::function<void(std::string_view line)> handler, std::size_t longest = 64 << 20);

// A running program in a process group of its own. It inherits no descriptor but its three
// standard ones.
class Child {
 public:
  // Both run on one thread of the child's own, and no more once the Child is gone. They may not
  // destroy it. Output without a handler is dropped.
  struct Handlers {
    OutputHandler output, errorOutput;
  };

  static Result<std::unique_ptr<Child>> start(const Command& command, Handlers handlers);

  // Ends the whole group at once, unless left alone by release().
  ~Child();

  pid_t pid() const;

  // To the program's standard input.
  Result<> write(const Context& context, std::string_view text);
  void closeInput();

  // Waits for the program itself, not for others that may still hold its pipes.
  Result<ExitStatus> wait(const Context& context);

  // Waits until both outputs have ended and all of them has been handed out. After wait(), with a
  // short limit: a program that outlives its parent may hold them open.
  void drain(const Context& context);

  void signal(int number);       // the program alone
  void signalGroup(int number);  // with all that it started

  // Asks the group to end, and after `grace` makes it.
  ExitStatus stop(Duration grace);

  // Lets the program live on; its input is closed.
  void release();

 private:
  struct State;
  explicit Child(std::shared_ptr<State> state) : state_(std::move(state)) {}
  std::shared_ptr<State> state_;
};

struct Finished {
  ExitStatus status;
  std::string output, errorOutput;
};

struct RunLimits {
  std::size_t output = 64 << 20;  // what goes beyond is dropped
};

// Runs a command to its end, with `input` as its standard input. When the context ends first the
// whole group is killed and the cause returned.
Result<Finished> run(const Context& context, const Command& command, std::string_view input = {},
                     RunLimits limits = {});

// Where `program` stands on a search path ("a:b"), or nowhere.
std::optional<fs::path> findProgram(std::string_view program, std::string_view searchPath);

}  // namespace pelora
