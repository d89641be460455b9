#include "bridge/toolbox.h"

#include <map>
#include <set>

#include "base/json_object.h"
#include "base/text.h"

namespace pelora {

namespace {

struct Named {
  std::string name;
  void members(auto&& json) { json("name", name); }
};

}  // namespace

Result<> Toolbox::add(std::vector<Tool> tools) {
  for (auto& tool : tools) {
    bool taken = std::any_of(tools_.begin(), tools_.end(), [&](const auto& other) { return other.name == tool.name; });
    if (taken) return fail("two tools named {}", tool.name);
    tools_.push_back(std::move(tool));
  }
  return {};
}

std::vector<json::Raw> Toolbox::list(const Context& context, const std::vector<ToolGroup>& groups) const {
  auto wanted = [&](ToolGroup group) { return std::find(groups.begin(), groups.end(), group) != groups.end(); };
  std::map<ToolGroup, std::vector<json::Raw>> found;
  std::set<std::string> names;
  auto add = [&](ToolGroup group, json::Raw definition) {
    auto name = toolNameOf(definition);
    if (!name.empty() && names.insert(std::move(name)).second) found[group].push_back(std::move(definition));
  };
  auto ask = [&](bool first) {
    for (const auto& source : sources_) {
      if (source.first != first || !wanted(source.group)) continue;
      for (auto& definition : source.list(context).value_or(std::vector<json::Raw>())) {
        add(source.group, std::move(definition));
      }
    }
  };
  // In the order in which run() looks for a name.
  ask(true);
  for (const auto& tool : tools_) {
    if (allowed(tool) && wanted(tool.group)) add(tool.group, {json::encode(tool)});
    names.insert(tool.name);
  }
  ask(false);

  std::vector<json::Raw> listed;
  for (auto group : groups) std::move(found[group].begin(), found[group].end(), std::back_inserter(listed));
  return listed;
}

Result<json::Raw> Toolbox::invokeTool(const Context& context, std::string_view name, const json::Raw& arguments) const {
  if (bridge_.isOtherSignedIn() && !servesAnyTime(name)) {
    return fail(errors::denied,
                "Another Pelora workspace or account is open now than the one that this work belongs to. "
                "This tool works again once the user has gone back there.");
  }
  auto result = TRY(run(context, name, arguments));
  for (const auto& step : steps_) TRY(step(context, name, result));
  return result;
}

Result<json::Raw> Toolbox::run(const Context& context, std::string_view name, const json::Raw& arguments) const {
  auto ask = [&](bool first) -> std::optional<Result<json::Raw>> {
    for (const auto& source : sources_) {
      if (source.first != first) continue;
      if (auto result = source.run(context, name, arguments)) return result;
    }
    return {};
  };
  if (auto result = ask(true)) return std::move(*result);
  auto tool = find(name);
  if (tool != tools_.end()) {
    if (!allowed(*tool)) return fail(errors::denied, "{}", tool->refusal);
    return tool->run(context, arguments);
  }
  if (auto result = ask(false)) return std::move(*result);
  return fail("unknown tool: {}", name);
}

std::vector<Tool>::const_iterator Toolbox::find(std::string_view name) const {
  return std::find_if(tools_.begin(), tools_.end(), [&](const auto& each) { return each.name == name; });
}

// A question reaches the account that the work belongs to, whoever is signed in, and the copy of its wiki is here.
bool Toolbox::servesAnyTime(std::string_view name) const {
  auto tool = find(name);
  return tool != tools_.end() && (tool->group == ToolGroup::permission || tool->group == ToolGroup::wiki);
}

std::string numberText(json::Reader& reader) {
  std::string text;
  if (reader.peek() == '"') {
    reader.readText(text);
  } else {
    text = reader.skip();
  }
  return text::trimmed(text);
}

void WholeNumber::readJSON(json::Reader& reader) {
  if (reader.takeNull()) return;
  auto text = numberText(reader);
  std::string_view digits = text;
  auto point = std::min(digits.find('.'), digits.size());
  bool whole = digits.find_first_not_of('0', std::min(point + 1, digits.size())) == digits.npos;
  auto number = text::toNumber<std::int64_t>(digits.substr(0, point));
  if (!whole || !number) return reader.fail("a whole number expected");
  value = *number;
}

Result<> refuseUnknown(const json::Raw& arguments, const std::vector<std::string_view>& names) {
  if (names.empty()) return {};  // some clients make one up for tools that take none
  std::string unknown;
  json::Reader reader(arguments.text);
  reader.readObject([&](std::string_view given) {
    auto isGiven = [&](std::string_view name) { return text::sameIgnoringCase(name, given); };
    bool saysNothing = reader.skip() == "null";
    if (!saysNothing && std::none_of(names.begin(), names.end(), isGiven)) unknown = given;
  });
  if (unknown.empty()) return {};
  return fail("there is no argument {}, only {}", text::quote(unknown), fmt::join(names, ", "));
}

std::string toolNameOf(const json::Raw& definition) {
  return json::decode<Named>(definition.text).value_or(Named()).name;
}

json::Raw textResult(const std::vector<std::string>& texts, json::Raw meta) {
  std::vector<TextPart> content;
  for (const auto& text : texts) content.push_back({text});
  return {json::encode(json::object("content", content, "_meta", meta, json::OmitEmpty))};
}

json::Raw errorResult(const Error& error) {
  const std::vector<TextPart> content{{error.text()}};
  return {json::encode(json::object("content", content, "isError", true))};
}

}  // namespace pelora
