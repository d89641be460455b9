#include "runtime/protocol/provider_instance.h"

#include <algorithm>

#include "base/text.h"

namespace pelora::runtime {

namespace {

using text::isBlank, text::isOneOf;

constexpr std::string_view locations[] = {"desktop", "cloud", "paired-desktop"};
constexpr std::string_view healthStates[] = {"ready", "degraded", "updating", "unavailable", "authentication-required"};

// Whether no item's `member` is blank, or the same as an earlier one's.
template <class Item>
bool areDistinct(const std::vector<Item>& items, std::string Item::*member) {
  for (auto item = items.begin(); item != items.end(); ++item) {
    bool repeated = std::any_of(items.begin(), item, [&](auto& earlier) { return earlier.*member == (*item).*member; });
    if (repeated || isBlank((*item).*member)) return false;
  }
  return true;
}

}  // namespace

bool isPlainName(std::string_view name, std::size_t longest, std::string_view others) {
  auto fits = [&](char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || others.find(c) != others.npos;
  };
  return !name.empty() && name.size() <= longest && std::all_of(name.begin(), name.end(), fits);
}

Result<> validateInstance(const ProviderInstance& instance) {
  if (instance.schemaVersion != 1) return fail("unsupported schema version {}", instance.schemaVersion);
  for (const auto& member : {instance.id, instance.provider, instance.label, instance.runnerID}) {
    if (isBlank(member)) return fail("provider instance identity is incomplete");
  }
  if (!isOneOf(instance.location, locations)) return fail("provider location is not supported");
  if (!isOneOf(instance.health.state, healthStates)) return fail("provider health state is not supported");
  if (!instance.health.checkedAt) return fail("provider health has no check time");
  for (const auto& model : instance.models) {
    if (isBlank(model.id)) return fail("provider model has no id");
  }
  return {};
}

Result<> validateControls(const ModelDescriptor& model) {
  using Control = ModelControlDescriptor;
  if (!areDistinct(model.controls, &Control::id) || !areDistinct(model.controls, &Control::label)) {
    return fail("model controls must have distinct ids and labels");
  }
  for (const auto& [id, label, options, defaultOption] : model.controls) {
    using Option = ModelControlOption;
    if (options.empty() || !areDistinct(options, &Option::id) || !areDistinct(options, &Option::label)) {
      return fail("the options of model control {} must be distinct", text::quote(id));
    }
    bool known = std::any_of(options.begin(), options.end(), [&](auto& option) { return option.id == defaultOption; });
    if (!defaultOption.empty() && !known) return fail("the default of model control {} is no option", text::quote(id));
  }
  return {};
}

ModelControlDescriptor modelSelectControl(std::string id, std::string label, const std::vector<std::string>& values,
                                          std::string defaultOption) {
  ModelControlDescriptor control{std::move(id), std::move(label), {}, std::move(defaultOption)};
  for (const auto& value : values) {
    bool known =
        std::any_of(control.options.begin(), control.options.end(), [&](auto& one) { return one.id == value; });
    if (!known && isPlainName(value, 96, "._-")) control.options.push_back({value, value});
  }
  return control;
}

}  // namespace pelora::runtime
