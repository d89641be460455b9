#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/json.h"
#include "base/queue.h"
#include "bridge/bridge.h"

namespace pelora {

// Where a tool stands in the lists that agents and local models get; in the order of the agents'.
enum class ToolGroup { wiki, editing, permission, office, synced, builder, video, writing, skills, web };

// Takes the arguments, an object, and gives a tool result as MCP has it: {"content": [...]}. An error's text is
// what the caller reads.
using ToolRun = std::function<Result<json::Raw>(const Context& context, const json::Raw& arguments)>;

// A function that an agent or a model may call by name.
struct Tool {
  ToolGroup group = ToolGroup::wiki;
  std::string name, description;
  json::Raw inputSchema;
  ToolRun run;  // see calling()

  // The switch of the configuration without which the tool is neither listed nor run.
  bool Config::*needs = nullptr;
  std::string_view refusal = {};  // "write tools are disabled on this device"

  bool onlyReads = false;  // agents may use it without asking the user

  // What others get to see of it.
  void members(auto&& json) {
    json("name", name);
    json("description", description);
    json("inputSchema", inputSchema);
    json::Raw annotations{onlyReads ? R"({"readOnlyHint":true})" : ""};
    json("annotations", annotations, json::OmitEmpty);
  }
};

// Tools that come and go while the process runs: asked anew for each list and each call.
struct ToolSource {
  ToolGroup group = ToolGroup::synced;

  // Their definitions as MCP has them. After an error the list goes without them.
  std::function<Result<std::vector<json::Raw>>(const Context& context)> list;

  // None when it has no tool of that name.
  std::function<std::optional<Result<json::Raw>>(const Context& context, std::string_view name,
                                                 const json::Raw& arguments)>
      run;

  bool first = false;  // its tools win over fixed ones of the same name
};

// A text that the user of an agent can call up by its name.
struct Prompt {
  std::string name, description;
  std::string text = {};  // not in lists

  void members(auto&& json) {
    json("name", name);
    json("description", description);
  }
};

// Where these come from, and what an agent is told when it connects; may be nothing at times.
struct PromptSource {
  std::function<std::vector<Prompt>()> list = [] { return std::vector<Prompt>(); };
  std::function<std::optional<Prompt>(const Context& context, std::string_view name)> find =
      [](const Context&, std::string_view) { return std::optional<Prompt>(); };
  std::function<std::string(const Context& context)> instructions = [](const Context&) { return std::string(); };
};

// All that the process offers to agents and models. Rooms put theirs in at start-up, then any thread may call.
class Toolbox {
 public:
  explicit Toolbox(Bridge& bridge) : bridge_(bridge) {}

  const Bridge& bridge() const { return bridge_; }

  // Fails when there is a tool of that name already.
  Result<> add(std::vector<Tool> tools);
  void add(ToolSource source) { sources_.push_back(std::move(source)); }
  void add(PromptSource source) { prompts_ = std::move(source); }  // there is only one

  // Called after each tool that succeeded, before its caller gets the result. An error is what that gets instead.
  using Step = std::function<Result<>(const Context& context, std::string_view name, const json::Raw& result)>;
  void afterCall(Step step) { steps_.push_back(std::move(step)); }

  // The definitions of the tools of these groups that may be used now, group by group. Agents refuse a list in
  // which a tool has no name or that of another, so such definitions are left out.
  std::vector<json::Raw> list(const Context& context, const std::vector<ToolGroup>& groups) const;

  // Runs the tool of that name, listed or not. In a process that works for one account only, those that need the
  // service fail while another one is signed in.
  Result<json::Raw> invokeTool(const Context& context, std::string_view name, const json::Raw& arguments) const;

  const PromptSource& prompts() const { return prompts_; }

  // For sources whose tools have changed, and for the server that notifies its agent of it. Several changes may count
  // as one. False when the context ended first.
  void listChanged() const { changed_.offer(0); }
  bool awaitChange(const Context& context) const { return changed_.pop(context).has_value(); }

 private:
  std::vector<Tool>::const_iterator find(std::string_view name) const;
  bool servesAnyTime(std::string_view name) const;
  bool allowed(const Tool& tool) const { return !tool.needs || (*bridge_.config()).*tool.needs; }
  Result<json::Raw> run(const Context& context, std::string_view name, const json::Raw& arguments) const;

  Bridge& bridge_;
  std::vector<Tool> tools_;
  std::vector<ToolSource> sources_;
  PromptSource prompts_;
  std::vector<Step> steps_;
  mutable Queue<char> changed_{1};
};

std::string numberText(json::Reader& reader);  // what the next value says, also within quotes

// A whole number as models write it: 2, 2.0 or "2".
struct WholeNumber {
  std::int64_t value = 0;

  operator std::int64_t() const { return value; }
  void readJSON(json::Reader& reader);
};

// Fails when an argument has none of the names, as what it says would get lost. Null says nothing.
Result<> refuseUnknown(const json::Raw& arguments, const std::vector<std::string_view>& names);

// A tool's arguments as a record. What is null counts as left out; the error for a wrong type names the argument.
template <class Arguments>
Result<Arguments> readArguments(const json::Raw& arguments) {
  auto record = json::decode<Arguments>(arguments.text);
  if (!record) {
    const auto& reason = record.error().text();
    return fail("{}", reason.substr(0, reason.rfind(" at ")));  // in a text that the caller never saw
  }
  std::vector<std::string_view> names;
  record->members([&](std::string_view name, const auto&...) { names.push_back(name); });
  TRY(refuseUnknown(arguments, names));
  return record;
}

// `run`, a function of (object, context, record of arguments), as a tool's. The object must outlive it.
//   struct Reading { WholeNumber id; void members(auto&& json) { json("id", id); } };
//   Result<json::Raw> read(Wiki& wiki, const Context& context, const Reading& arguments);
//   … .run = calling(read, wiki)
template <class Object, class Arguments>
ToolRun calling(Result<json::Raw> (*run)(Object& object, const Context& context, const Arguments& arguments),
                Object& object) {
  return [run, &object](const Context& context, const json::Raw& arguments) -> Result<json::Raw> {
    auto record = TRY(readArguments<Arguments>(arguments));
    return run(object, context, record);
  };
}

// The name in a definition; empty when there is none.
std::string toolNameOf(const json::Raw& definition);

// A text in what agents are answered: {"type": "text", "text": text}.
struct TextPart {
  std::string_view text, type = "text";

  void members(auto&& json) {
    json("type", type);
    json("text", text);
  }
};

// A tool result with these texts. `meta` is for the programs between the tool and the model.
json::Raw textResult(const std::vector<std::string>& texts, json::Raw meta = {});
inline json::Raw textResult(std::string text) { return textResult(std::vector{std::move(text)}); }

// The same for a failure.
json::Raw errorResult(const Error& error);

}  // namespace pelora
