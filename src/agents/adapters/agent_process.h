#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/json_items.h"
#include "base/process.h"
#include "base/stray_processes.h"

namespace pelora::agents {

// A long-running agent program that is spoken to in JSON, over its standard input and output. It is never started
// again, and ends with all that it started. Any thread may call.
class AgentProcess {
 public:
  using Log = std::function<void(std::string_view line)>;
  using Answered = std::function<void(Result<std::string> answer)>;

  // All are called on the one thread that reads the program's output, which goes on when they return. So they may
  // write and ask, but never wait for an answer.
  struct Listener {
    // One value that the program wrote. An error means that it can't be understood, and ends the program.
    std::function<Result<>(std::string_view value)> onValue;
    // The program has ended, and nothing more will come. Not called when its owner destroys it.
    std::function<void()> onEnd;
  };

  // `name` stands in errors: "Cursor has ended". `log` gets what the program writes to its error output.
  static Result<std::unique_ptr<AgentProcess>> start(Command command, std::string name, Log log);
  ~AgentProcess();  // not from the Listener

  // What the program writes is read from now on.
  void listen(Listener listener);

  // One message, on a line of its own.
  Result<> write(std::string_view message);

  // Writes a message that is answered under `id`. `answered` is called once: by answer(), or when there can't be
  // an answer any more.
  void ask(const std::string& id, std::string_view message, Answered answered);
  // The same, and waits.
  Result<std::string> ask(const Context& context, const std::string& id, std::string_view message);

  // For the Listener: the value was the answer to `id`, which perhaps nobody waits for any more.
  void answer(const std::string& id, Result<std::string> answer);

  bool ended() const;

  // Ends the commands that the agent has left running in the background. While it does nothing, that is.
  void endLeftCommands() const { mark_.endLeftBy(child_->pid()); }

  // Ends the program at once. Everybody who waits fails.
  void close();

 private:
  explicit AgentProcess(std::string name);
  void read(std::string_view bytes);
  Error hasEnded() const;
  Answered takeAsked(const std::string& id);

  const std::string name_;
  const ProcessMark mark_;
  Listener listener_;
  const Event listening_;  // there is a listener
  json::Values values_;
  bool readAll_ = false;

  mutable std::mutex mutex_;
  std::map<std::string, Answered> asked_;
  bool ended_ = false;

  std::unique_ptr<Child> child_;  // last: its threads use all the others
};

}  // namespace pelora::agents
