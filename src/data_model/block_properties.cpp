/*
 * Checks the properties of a single block without changing them. validateTypedProps is the way in:
 * it tests the block's opacities, then the editor's underscored properties through
 * validateElementProps, then the properties that the catalogue defines for the block. The first
 * fault is returned, so this order decides which of several is reported. Null counts as absent for
 * most properties, but not for the two opacities.
 */
#include "data_model/block_properties.h"

#include <algorithm>
#include <set>

#include "base/text.h"

namespace pelora::data_model {

namespace {

// Bounds three things: the elements in one layout or style map, the groups of a block and the keys
// of one group.
constexpr std::size_t mostElements = 256;

struct Range {
  std::string_view key;
  double lower, upper;
};

// Both ends are allowed, so a width of 5 or 100 passes and 4.9 fails. A name that isn't listed is
// refused by validateLayout, so a new geometry property needs a row here.
constexpr Range geometryRanges[] = {
    {"x", -100, 100},     {"y", -2000, 2000},   {"width", 5, 100},    {"height", 8, 2000},
    {"order", -250, 250}, {"scaleX", 0.05, 20}, {"scaleY", 0.05, 20},
};

// The length 3 is needed because the set starts with a NUL. Without it the view would end there,
// be empty and match nothing.
bool hasControl(std::string_view text) { return text.find_first_of(std::string_view("\0\r\n", 3)) != text.npos; }

// Names that would reach into the page editor's own objects are no keys.
bool validElementKey(std::string_view key) {
  // Sizes are in bytes. The reserved names are compared whole and with their case, so
  // "constructor2" is a valid key.
  return !key.empty() && key.size() <= 256 && !hasControl(key) && key != "__proto__" && key != "constructor" &&
         key != "prototype";
}

bool elementNumberInRange(const json::Value& value, double lower, double upper) {
  if (!value.is_number()) return false;
  auto number = value.get<double>();
  return number >= lower && number <= upper;
}

// Types without a line of their own, such as image and color, are held as text and end at the last
// return.
bool matchesPropType(std::string_view type, const json::Value& value) {
  if (type == "number") return value.is_number();
  if (type == "boolean") return value.is_boolean();
  if (type == "array") return value.is_array();
  if (type == "object") return value.is_object();
  return value.is_string();
}

// Takes one element's layouts, a map from device to geometry. A device may be missing, and so may
// any part of its geometry, but null stands for neither.
Result<> validateLayout(const Object& devices) {
  for (const auto& [device, value] : devices) {
    if (device != "desktop" && device != "tablet" && device != "mobile") {
      return fail("unsupported element layout device {}", device);
    }
    if (!value.is_object()) return fail("element geometry must be an object");
    for (const auto& [key, part] : value.get_ref<const Object&>()) {
      // The flag is the one part that isn't a number, so it must be taken out before the search in
      // the ranges, which would refuse it.
      if (key == "inline") {
        if (!part.is_boolean()) return fail("element inline flag must be a boolean");
        continue;
      }
      auto range = std::find_if(std::begin(geometryRanges), std::end(geometryRanges),
                                [&](const Range& range) { return range.key == key; });
      if (range == std::end(geometryRanges) || !elementNumberInRange(part, range->lower, range->upper)) {
        return fail("invalid element geometry {}", key);
      }
    }
  }
  return {};
}

// A font size must be text as well: "16px" passes and the number 16 doesn't. Names outside the two
// groups are refused, so a new style has to be added to one of them.
Result<> validateStyle(const Object& style) {
  for (const auto& [key, value] : style) {
    if (key == "color" || key == "fontSize" || key == "fontFamily" || key == "backgroundColor") {
      auto text = value.get_ptr<const std::string*>();
      if (!text || text->size() > 160 || hasControl(*text)) return fail("{} must be a short style value", key);
    } else if (key == "opacity" || key == "backgroundOpacity") {
      if (!elementNumberInRange(value, 0, 1)) return fail("{} must be between 0 and 1", key);
    } else {
      return fail("unsupported element style {}", key);
    }
  }
  return {};
}

// Walks a map from element key to object and leaves the object's content to the given function, so
// that layouts and styles share the limits on count and keys.
Result<> validateElements(const Object& props, std::string_view name, Result<> (*validate)(const Object&)) {
  auto elements = memberOf(props, name);
  if (!elements || elements->is_null()) return {};
  if (!elements->is_object() || elements->size() > mostElements) {
    return fail("{} must contain at most {} elements", name, mostElements);
  }
  for (const auto& [key, element] : elements->get_ref<const Object&>()) {
    if (!validElementKey(key)) return fail("{} has an invalid element key", name);
    if (!element.is_object()) return fail("{} element must be an object", name);
    TRY(validate(element.get_ref<const Object&>()));
  }
  return {};
}

struct ElementGroup {
  std::string id;
  std::vector<std::string> keys;

  // Names the JSON members for json::decode, which fills the fields through it.
  void members(auto&& json) {
    json("id", id);
    json("keys", keys);
  }
};

Result<> validateGroups(const Object& props) {
  auto value = memberOf(props, "_elementGroups");
  if (!value || value->is_null()) return {};
  // Going through text lets the decoder check the shape of the whole list. What it can't read as
  // groups ends in the same fault as too many groups.
  auto groups = json::decode<std::vector<ElementGroup>>(json::encode(*value));
  if (!groups || groups->size() > mostElements) {
    return fail("element groups must be an array of at most {} groups", mostElements);
  }
  // The views point into the strings of groups, which must therefore stay unchanged while the sets
  // are in use. Keys are gathered over all groups, so an element can belong to one group only, and
  // a key given twice within a group fails too.
  std::set<std::string_view> ids, keys;
  for (const auto& group : *groups) {
    // A group needs at least two elements.
    bool sized = group.keys.size() >= 2 && group.keys.size() <= mostElements;
    if (!sized || !validElementKey(group.id) || !ids.insert(group.id).second) return fail("invalid element group");
    for (const auto& key : group.keys) {
      if (!validElementKey(key) || !keys.insert(key).second) return fail("element groups must have unique valid keys");
    }
  }
  return {};
}

Result<> validateElementProps(const Object& props) {
  TRY(validateElements(props, "_elementLayouts", validateLayout));
  TRY(validateElements(props, "_elementStyles", validateStyle));
  TRY(validateGroups(props));
  auto pageSpecific = memberOf(props, "_pageSpecific");
  if (pageSpecific && !pageSpecific->is_null() && !pageSpecific->is_boolean()) {
    return fail("_pageSpecific must be a boolean");
  }
  return {};
}

}  // namespace

// A member that holds JSON null gives a pointer to that null, not a null pointer. Callers that
// take null for absent must test for both. The pointer leads into the object and is good only
// while the member stays there.
const json::Value* memberOf(const Object& object, std::string_view key) {
  auto found = object.find(key);
  return found == object.end() ? nullptr : &found->second;
}

// A value that isn't text matches nothing, even if it would look the same when printed.
bool isOneOf(const json::Value& value, const std::vector<std::string_view>& allowed) {
  auto text = value.get_ptr<const std::string*>();
  return text && text::isOneOf(*text, allowed);
}

Result<> validateTypedProps(std::string_view block, const Object& props) {
  for (auto key : {"_backgroundOpacity", "_opacity"}) {
    auto opacity = memberOf(props, key);
    // A null opacity is no number and fails here, unlike null in the catalogue's properties below.
    if (opacity && !elementNumberInRange(*opacity, 0, 1)) return fail("{} must be between 0 and 1", key);
  }
  TRY(validateElementProps(props));
  // The loop goes over the definitions, not over the properties given, so a property that the
  // catalogue doesn't list passes unnoticed.
  for (const auto& prop : blockPropDefinitions(block)) {
    auto value = memberOf(props, prop.key);
    if (!value || value->is_null()) continue;
    // The type comes before the allowed values, so a number given for a choice is reported as a
    // wrong type and not as a wrong choice.
    if (!matchesPropType(prop.type, *value)) return fail("{} {} must be {}", block, prop.key, prop.type);
    if (!prop.allowed.empty() && !isOneOf(*value, prop.allowed)) {
      return fail("{} {} must be one of [{}]", block, prop.key, fmt::join(prop.allowed, " "));
    }
  }
  return {};
}

}  // namespace pelora::data_model
