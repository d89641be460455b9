#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/json.h"
#include "bridge/bridge.h"

namespace pelora {

// Where a tool stands in the lists that agents and local models get; in the order of the agents'.
enum class ToolGroup { wiki, editing, permission, office, synced, builder, video, writing, skills, web };

// A function that an agent or a model may call by name.
struct Tool {
  ToolGroup group = ToolGroup::wiki;
  std::string name, description;
  json::Raw inputSchema;

  // Gives an MCP tool result: {"content": [...]}. An error's text is what the caller reads.
  std::function<Result<json::Value>(const Context& context, const json::Value& arguments)> run;

  // The switch of the configuration without which the tool is neither listed nor run.
  bool Config::*needs = nullptr;
  std::string_view refusal = {};  // "write tools are disabled on this device"

  // What others get to see of it.
  void members(auto&& json) {
    json("name", name);
    json("description", description);
    json("inputSchema", inputSchema);
  }
};

// Tools that come and go while the process runs: asked anew for each list and each call.
struct ToolSource {
  ToolGroup group = ToolGroup::synced;

  // Their definitions as MCP has them. After an error the list goes without them.
  std::function<Result<std::vector<json::Raw>>(const Context& context)> list;

  // None when it has no tool of that name.
  std::function<std::optional<Result<json::Value>>(const Context& context, std::string_view name,
                                                   const json::Value& arguments)>
      run;

  bool first = false;  // its tools win over fixed ones of the same name
};

// All tools of the process. Rooms put theirs in at start-up, then any thread may call them.
class Toolbox {
 public:
  explicit Toolbox(Bridge& bridge) : bridge_(bridge) {}

  // Fails when there is a tool of that name already.
  Result<> add(std::vector<Tool> tools);
  void add(ToolSource source) { sources_.push_back(std::move(source)); }

  // Called after each tool that succeeded, before its caller gets the result.
  using Step = std::function<void(const Context& context, std::string_view name, const json::Value& result)>;
  void afterCall(Step step) { steps_.push_back(std::move(step)); }

  // Brings in a part of what an agent is told when it connects; may be empty at times.
  void instruct(std::function<std::string()> text) { instructions_.push_back(std::move(text)); }

  // The definitions of the tools of these groups that may be used now, group by group.
  std::vector<json::Raw> list(const Context& context, const std::vector<ToolGroup>& groups) const;

  // Runs the tool of that name, listed or not.
  Result<json::Value> invokeTool(const Context& context, std::string_view name, const json::Value& arguments) const;

  std::string instructions() const;

 private:
  bool allowed(const Tool& tool) const { return !tool.needs || (*bridge_.config()).*tool.needs; }
  Result<json::Value> run(const Context& context, std::string_view name, const json::Value& arguments) const;

  Bridge& bridge_;
  std::vector<Tool> tools_;
  std::vector<ToolSource> sources_;
  std::vector<Step> steps_;
  std::vector<std::function<std::string()>> instructions_;
};

// {"content": [{"type": "text", "text": text}]}
json::Value textResult(std::string_view text);

// An argument as a whole number: a number without its fraction, or decimal text; else `otherwise`.
std::int64_t intArg(const json::Value& arguments, const char* name, std::int64_t otherwise);
std::string textArg(const json::Value& arguments, const char* name);  // empty when it is no text

}  // namespace pelora
