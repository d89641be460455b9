#pragma once

#include <string_view>
#include <vector>

#include "base/json_value.h"

// The block types that pages of the site builder are made of, and where their links may lead.
namespace pelora::data_model {

// A JSON object, such as a block or its properties.
using Object = json::Value::object_t;

// The catalogue's version, named to whoever uses a block that it doesn't have.
inline constexpr int manifestVersion = 2;

using Placement = std::string_view;
inline constexpr Placement topLevelOnly = "top-level-only", columnSafe = "column-safe";

struct PropDefinition {
  std::string_view key;
  std::string_view type;                  // string, image, color, number, boolean, array or object
  std::vector<std::string_view> allowed;  // empty: any value of the type
  std::string_view description;
};

struct Definition {
  std::string_view key, name, description;
  std::string_view category;  // website or app
  Placement placement = columnSafe;
  bool editable = true;
  std::vector<std::string_view> capabilities, editableProps;
  std::vector<PropDefinition> propDefinitions;  // in the order in which they are checked
  std::vector<std::string_view> visualCapabilities;
};

const std::vector<Definition>& definitions();

// Where the links and buttons of a block may lead.
inline constexpr std::string_view knownSemanticActionKeys[] = {
    "page",          "external",     "email",         "phone",      "shop.home",
    "shop.products", "shop.product", "shop.category", "shop.cart",  "shop.checkout",
    "shop.wishlist", "shop.account", "shop.orders",   "shop.about", "shop.contact"};

// An unknown block is column safe and has no definitions, as blocks have whose properties take any value.
bool isKnownBlock(std::string_view key);
Placement defaultPlacement(std::string_view key);
const std::vector<PropDefinition>& blockPropDefinitions(std::string_view key);

// Every member whose name ends with "Action", at any depth, must be empty or name a known action. It is
// left without the blanks around it.
Result<> validateSemanticActions(json::Value& value);

}  // namespace pelora::data_model
