#pragma once

#include "base/json_value.h"
#include "base/process.h"
#include "fakes/folder.h"

namespace pelora::fakes {

// Passes for an agent program that speaks JSON over its standard input and output. It goes through a script of one
// step a line, and then answers what is standing until its input ends:
//   {"await": "turn/start"}                  until a message with this "method", "op" or "type" comes; "" for an answer
//   {"say": {…}}                             writes a message; "$/params/id" in it is that part of the awaited one
//   {"standing": "initialize", "say": {…}}   from now on says this, or nothing, whenever such a message comes
//   {"print": "…"}, {"complain": "…"}        writes a text as it is, to its output or its error output
//   {"run": "…"}                             starts a shell command and doesn't wait for it
//   {"find": "/file"}                        until that is there
//   {"pause": 100}                           in milliseconds
//   {"hang": true}                           neither reads nor writes any more
//   {"exit": 1}
class ScriptedAgent {
 public:
  explicit ScriptedAgent(std::string_view script) { (void)files::create(file(), script); }

  Command command(std::vector<std::string> arguments = {}) const {
    auto environment = Environment::ofThisProcess();
    environment.set("AGENT_SCRIPT", file());
    return {.program = SCRIPTED_AGENT, .arguments = std::move(arguments), .environment = std::move(environment)};
  }

  // All that it was told.
  std::vector<json::Value> heard() const {
    std::vector<json::Value> messages;
    auto log = files::read(file().string() + ".log").value_or("");
    for (auto line : text::split(log, "\n")) {
      if (!line.empty()) messages.push_back(json::Value::parse(line));
    }
    return messages;
  }

 private:
  fs::path file() const { return folder_.path() / "script"; }

  Folder folder_;
};

}  // namespace pelora::fakes
