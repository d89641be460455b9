#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/json_value.h"
#include "bridge/configuration.h"

namespace pelora {

class Bridge;

// Where a tool stands in the lists that agents and local models get; in the order of the agents'.
enum class ToolGroup { wiki, editing, permission, office, synced, builder, video, writing, skills, web };

// A function that an agent or a model may call by name.
struct Tool {
  std::string name, description;
  json::Raw inputSchema;

  // Gives an MCP tool result: {"content": [...]}. An error's text is what the caller reads.
  std::function<Result<json::Value>(const Context& context, const json::Value& arguments)> run;

  // The switch of the configuration without which the tool is neither listed nor run.
  bool Config::*needs = nullptr;
  std::string_view refusal = {};  // "write tools are disabled on this device"
};

// All tools of the process. Rooms put theirs in at start-up; read-only afterwards.
class Toolbox {
 public:
  explicit Toolbox(Bridge& bridge) : bridge_(bridge) {}

  void add(ToolGroup group, Tool tool);

  // The tools of these groups that may be used now, group by group.
  std::vector<const Tool*> list(const std::vector<ToolGroup>& groups) const;

  // Runs the tool of that name, listed or not.
  Result<json::Value> invokeTool(const Context& context, std::string_view name, const json::Value& arguments) const;

 private:
  bool allowed(const Tool& tool) const;

  Bridge& bridge_;
  std::vector<std::pair<ToolGroup, Tool>> tools_;
};

Toolbox& toolbox(Bridge& bridge);

// {"content": [{"type": "text", "text": text}]}
json::Value textResult(std::string_view text);

// An argument as a whole number: a number without its fraction, or decimal text; else `otherwise`.
std::int64_t intArg(const json::Value& arguments, const char* name, std::int64_t otherwise);
std::string textArg(const json::Value& arguments, const char* name);  // empty when it is no text

}  // namespace pelora
