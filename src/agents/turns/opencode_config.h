#pragma once

#include <optional>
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

// What holds whatever that says, for the variable `OPENCODE_CONFIG_CONTENT`. Also for edits that the user has allowed
// beforehand OpenCode asks: it doesn't see where links lead.
std::string opencodeSafetyConfig();

// An `opencode.json` in the folder of a run, hidden from git and there until this is dropped. One that the user or the
// repository has there stays as it is: then this one lies elsewhere.
class OpencodeConfigFile {
 public:
  static Result<OpencodeConfigFile> write(const Context& context, const fs::path& folder, std::string content);
  OpencodeConfigFile(OpencodeConfigFile&&) = default;
  ~OpencodeConfigFile();

  const fs::path& path() const { return path_; }

 private:
  OpencodeConfigFile(fs::path path, std::string content) : path_(std::move(path)), content_(std::move(content)) {}

  fs::path path_;
  std::string content_;
  std::optional<TemporaryFolder> elsewhere_;
};

}  // namespace pelora::agents
