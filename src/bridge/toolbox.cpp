#include "bridge/toolbox.h"

#include <cmath>

#include "base/text.h"
#include "bridge/bridge.h"

namespace pelora {

void Toolbox::add(ToolGroup group, Tool tool) { tools_.emplace_back(group, std::move(tool)); }

std::vector<const Tool*> Toolbox::list(const std::vector<ToolGroup>& groups) const {
  std::vector<const Tool*> listed;
  for (auto group : groups) {
    for (const auto& [place, tool] : tools_) {
      if (place == group && allowed(tool)) listed.push_back(&tool);
    }
  }
  return listed;
}

Result<json::Value> Toolbox::invokeTool(const Context& context, std::string_view name,
                                        const json::Value& arguments) const {
  auto found = std::find_if(tools_.begin(), tools_.end(), [&](const auto& entry) { return entry.second.name == name; });
  if (found == tools_.end()) return fail("unknown tool: {}", name);
  const auto& tool = found->second;
  if (!allowed(tool)) return fail(errors::denied, "{}", tool.refusal);
  return tool.run(context, arguments);
}

bool Toolbox::allowed(const Tool& tool) const { return !tool.needs || (*bridge_.config()).*tool.needs; }

Toolbox& toolbox(Bridge& bridge) {
  return bridge.component<Toolbox>([&] { return std::make_unique<Toolbox>(bridge); });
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
