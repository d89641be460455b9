#include "chat/builder_event.h"

#include <array>

#include "base/json_value.h"

namespace pelora::chat {

namespace {

struct Kind {
  std::string_view name;
  const char* flag;                    // the member that is true in the result of a tool
  std::array<const char*, 3> members;  // of the result, for the event; none: all of them
};

constexpr Kind kinds[] = {
    {"site_change_proposal", "siteChangeProposal", {}},
    {"site_updated", "siteUpdated", {"siteId", "pageId", "draftChanges"}},
    {"design_system_updated", "designSystemUpdated", {"designSystemId"}},
    {"generated_images", "generatedImages", {"images"}},
};

const Kind* kindOf(std::string_view name) {
  auto kind = std::find_if(std::begin(kinds), std::end(kinds), [&](const Kind& each) { return each.name == name; });
  return kind == std::end(kinds) ? nullptr : kind;
}

json::Value valueOf(const json::Value& object, const char* member) {
  auto found = object.find(member);
  return found == object.end() ? json::Value() : *found;
}

}  // namespace

std::optional<BuilderEvent> builderEvent(const json::Value& result) {
  if (!result.is_object()) return {};
  for (const auto& kind : kinds) {
    if (valueOf(result, kind.flag) != json::Value(true)) continue;
    if (!kind.members[0]) return BuilderEvent{std::string(kind.name), {json::encode(result)}};
    json::Value data;
    for (auto member : kind.members) {
      if (member) data[member] = valueOf(result, member);
    }
    return BuilderEvent{std::string(kind.name), {json::encode(data)}};
  }
  return {};
}

bool isBuilderEvent(std::string_view name) { return kindOf(name); }

std::string resultOf(const BuilderEvent& event) {
  auto data = json::decode<json::Value>(event.data.text).value_or(json::Value());
  if (!data.is_object()) data = json::Value::object();
  if (auto kind = kindOf(event.name)) data[kind->flag] = true;
  return json::encode(data);
}

}  // namespace pelora::chat
