// See fakes/scripted_agent.h.
#include <fcntl.h>
#include <unistd.h>

#include <deque>
#include <thread>

#include "base/json_items.h"
#include "base/json_value.h"
#include "base/process.h"

using namespace pelora;

namespace {

// The first of these members that is there gives the name. A message with none of them gets the
// empty name.
std::string nameOf(const json::Value& message) {
  for (auto* member : {"method", "op", "type"}) {
    if (message.contains(member)) return message[member];
  }
  return {};
}

// Puts parts of the awaited message in the place of their "$/…".
json::Value filled(json::Value value, const json::Value& awaited) {
  if (value.is_structured()) {
    for (auto& part : value) part = filled(part, awaited);
  } else if (value.is_string() && value.get<std::string>().starts_with("$/")) {
    // Without its "$", "$/params/id" is the JSON pointer "/params/id". A part that the awaited
    // message lacks becomes null.
    return awaited.value(json::Value::json_pointer(value.get<std::string>().substr(1)), json::Value());
  }
  return value;
}

void write(int output, const std::string& text) { (void)files::writeAll(output, text); }

void say(const json::Value& message, const json::Value& awaited) {
  write(STDOUT_FILENO, filled(message, awaited).dump() + "\n");
}

// Messages wait in arrived_ between reading and use. read() feeds bytes to values_, which logs and
// queues each complete message; next() takes them out one by one and deals with the standing ones
// itself, so that perform() sees only the others.
class Conversation {
 public:
  explicit Conversation(const std::string& script)
      : log_(::open((script + ".log").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600)) {}

  void perform(const json::Value& step) {
    if (step.contains("standing")) {
      // The entry is made even without a "say", so that next() swallows such messages in silence.
      // Further steps for the same name add answers.
      auto& answers = standing_[step["standing"]];
      if (step.contains("say")) answers.push_back(step["say"]);
    } else if (step.contains("await")) {
      // Messages with other names are dropped. The last one stays in awaited_, from which later
      // "say" steps are filled.
      while (nameOf(awaited_ = next()) != step["await"]) {
      }
    } else if (step.contains("say")) {
      say(step["say"], awaited_);
    } else if (step.contains("print")) {
      write(STDOUT_FILENO, step["print"]);
    } else if (step.contains("complain")) {
      write(STDERR_FILENO, step["complain"]);
    } else if (step.contains("run")) {
      // The shell inherits standard output, so what it prints reaches the same reader as the
      // agent's messages.
      if (::fork() == 0) ::execl("/bin/sh", "sh", "-c", step["run"].get<std::string>().c_str(), nullptr);
    } else if (step.contains("find")) {
      while (!fs::exists(step["find"].get<std::string>())) std::this_thread::sleep_for(1ms);
    } else if (step.contains("pause")) {
      std::this_thread::sleep_for(std::chrono::milliseconds(step["pause"]));
    } else if (step.contains("hang")) {
      while (true) ::pause();
    } else if (step.contains("exit")) {
      ::_exit(step["exit"]);
    }
  }

  // Ends the program with its input.
  json::Value next() {
    while (true) {
      while (arrived_.empty()) read();
      auto message = std::move(arrived_.front());
      arrived_.pop_front();
      auto standing = standing_.find(nameOf(message));
      if (standing == standing_.end()) return message;
      // Filled from the message just taken, not from awaited_, which the script may still need.
      for (const auto& answer : standing->second) say(answer, message);
    }
  }

 private:
  void read() {
    char buffer[4096];
    auto size = ::read(STDIN_FILENO, buffer, sizeof buffer);
    // The end of the input and a failed read both end the program with status 0.
    if (size <= 0) ::_exit(0);
    (void)values_.feed({buffer, std::size_t(size)});
  }

  const int log_;
  std::map<std::string, std::vector<json::Value>> standing_;
  std::deque<json::Value> arrived_;
  json::Value awaited_;
  json::Values values_{[this](std::string_view value) -> Result<> {
    // Logged before it is queued, so whoever sees a reaction to a message finds that message in
    // the log.
    write(log_, std::string(value) + "\n");
    arrived_.push_back(json::Value::parse(value));
    return {};
  }};
};

}  // namespace

int main() {
  auto script = environmentVariable("AGENT_SCRIPT");
  Conversation conversation(script);
  auto steps = files::read(script).value();
  for (auto line : text::split(steps, "\n")) {
    if (!text::isBlank(line)) conversation.perform(json::Value::parse(line));
  }
  while (true) conversation.next();
}
