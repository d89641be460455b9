#pragma once

#include <memory>
#include <string>

#include "base/files.h"
#include "base/process.h"

// OpenCode's settings for a turn: its model, and what it has to ask for. They hold no key, only the name of the
// variable with it.
namespace pelora::agents {

// The model of a turn.
struct OpencodeModel {
  std::string providerID, modelID;  // both empty when OpenCode chooses
  std::string modelSlug;            // "openrouter/z-ai/glm-4.7"
  std::string baseURL;              // empty when OpenCode knows it
  int contextSize = 0;              // of a local model, in tokens; 0: OpenCode knows it
  std::string localKey;             // for a local model's server
  std::string reasoningEffort;
  Variables variables;              // for its server: the one with the key, if it needs any
  bool configured = false;          // with the user's own settings and sign-in
  std::shared_ptr<const void> use;  // a local model's server runs for as long as this is kept
};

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

// For the variable `OPENCODE_CONFIG_CONTENT` of a server that the bridge starts: `runConfig`, which may be empty, with
// settings that always apply. OpenCode has to ask even for edits that the user has allowed beforehand, as it doesn't
// see where links lead.
std::string opencodeServerConfig(const std::string& runConfig);

// An `opencode.json` in the folder of a run, for a server that the user has started. It is hidden from git, and removed
// with this object. An existing one stays as it is, and is used instead.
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
