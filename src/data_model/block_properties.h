#pragma once

#include "data_model/block_catalogue.h"

// What may stand in the properties of a block: those that the catalogue gives a type, and those with an
// underscore, by which the page editor places, styles and groups the elements within a block.
namespace pelora::data_model {

// The member, or null where the object has none.
const json::Value* memberOf(const Object& object, std::string_view key);

bool isOneOf(const json::Value& value, const std::vector<std::string_view>& allowed);

// Of an unknown block only the editor's own properties are checked.
Result<> validateTypedProps(std::string_view block, const Object& props);

}  // namespace pelora::data_model
