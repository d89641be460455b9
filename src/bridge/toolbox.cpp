#include "bridge/toolbox.h"

#include <cmath>

#include "base/text.h"

namespace pelora {

Result<> Toolbox::add(std::vector<Tool> tools) {
  for (auto& tool : tools) {
    bool taken = std::any_of(tools_.begin(), tools_.end(), [&](const auto& other) { return other.name == tool.name; });
    if (taken) return fail("two tools named {}", tool.name);
    tools_.push_back(std::move(tool));
  }
  return {};
}

std::vector<json::Raw> Toolbox::list(const Context& context, const std::vector<ToolGroup>& groups) const {
  std::vector<json::Raw> listed;
  for (auto group : groups) {
    for (const auto& tool : tools_) {
      if (tool.group == group && allowed(tool)) listed.push_back({json::encode(tool)});
    }
    for (const auto& source : sources_) {
      if (source.group != group) continue;
      auto found = source.list(context).value_or(std::vector<json::Raw>());
      std::move(found.begin(), found.end(), std::back_inserter(listed));
    }
  }
  return listed;
}

Result<json::Value> Toolbox::invokeTool(const Context& context, std::string_view name,
                                        const json::Value& arguments) const {
  auto result = run(context, name, arguments);
  if (result) {
    for (const auto& step : steps_) step(context, name, *result);
  }
  return result;
}

Result<json::Value> Toolbox::run(const Context& context, std::string_view name, const json::Value& arguments) const {
  auto ask = [&](bool first) -> std::optional<Result<json::Value>> {
    for (const auto& source : sources_) {
      if (source.first != first) continue;
      if (auto result = source.run(context, name, arguments)) return result;
    }
    return {};
  };
  if (auto result = ask(true)) return std::move(*result);
  auto tool = std::find_if(tools_.begin(), tools_.end(), [&](const auto& each) { return each.name == name; });
  if (tool != tools_.end()) {
    if (!allowed(*tool)) return fail(errors::denied, "{}", tool->refusal);
    return tool->run(context, arguments);
  }
  if (auto result = ask(false)) return std::move(*result);
  return fail("unknown tool: {}", name);
}

std::string Toolbox::instructions() const {
  std::vector<std::string> parts;
  for (const auto& text : instructions_) {
    if (auto part = text(); !part.empty()) parts.push_back(std::move(part));
  }
  return text::join(parts, "\n\n");
}

json::Value textResult(std::string_view text) {
  return {{"content", json::Value::array({{{"type", "text"}, {"text", text}}})}};
}

std::int64_t intArg(const json::Value& arguments, const char* name, std::int64_t otherwise) {
  auto found = arguments.find(name);
  if (found == arguments.end()) return otherwise;
  if (found->is_number_integer()) return found->get<std::int64_t>();
  if (found->is_number_float()) {
    auto number = std::trunc(found->get<double>());
    return std::abs(number) < 9.2e18 ? std::int64_t(number) : otherwise;
  }
  if (!found->is_string()) return otherwise;
  return text::toNumber<std::int64_t>(text::trim(found->get_ref<const std::string&>())).value_or(otherwise);
}

std::string textArg(const json::Value& arguments, const char* name) {
  auto found = arguments.find(name);
  return found != arguments.end() && found->is_string() ? found->get<std::string>() : std::string();
}

}  // namespace pelora
