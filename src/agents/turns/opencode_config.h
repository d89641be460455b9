#pragma once

#include <string>
#include <string_view>

#include "agents/turns/chosen_model.h"
#include "base/json.h"

// What OpenCode is told before it works: its model, and what it has to ask for. No key stands there, only the name of
// the variable that has it.
namespace pelora::agents {

// "allow" or "ask".
struct OpencodePermissions {
  std::string anything = "allow";
  std::string bash = "ask", edit = "allow", webfetch = "ask";

  void members(auto&& json) {
    json("*", anything);  // first: the last that fits counts
    json("bash", bash);
    json("edit", edit);
    json("webfetch", webfetch);
  }
};

// The content of an `opencode.json`.
std::string opencodeRunConfig(const OpencodeModel& model, const OpencodePermissions& permissions);

// The same for the variable `OPENCODE_CONFIG_CONTENT` of a server that the bridge starts, with what holds whatever
// `runConfig` says; that may be empty. Also for edits that the user has allowed beforehand OpenCode asks: it doesn't
// see where links lead.
std::string opencodeServerConfig(const std::string& runConfig);

// An `opencode.json` in the folder of a run, hidden from git and there until this is dropped: what a server of the
// user's own goes by. One that the user or the repository has there stays as it is, and counts.
class OpencodeConfigFile {
 public:
  static Result<OpencodeConfigFile> write(const Context& context, const fs::path& folder, std::string content);
  OpencodeConfigFile(OpencodeConfigFile&&) = default;
  ~OpencodeConfigFile();

 private:
  OpencodeConfigFile(fs::path path, std::string content) : path_(std::move(path)), content_(std::move(content)) {}
  bool isOurs() const;  // the agent may have been told to write settings there

  fs::path path_;
  std::string content_;
};

}  // namespace pelora::agents
