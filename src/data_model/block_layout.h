#pragma once

#include <functional>

#include "data_model/block_catalogue.h"

// A page as a flat list of blocks, in which a "layout-row" holds one to four columns of further blocks.
namespace pelora::data_model {

// How many blocks and columns a page may have in all.
inline constexpr std::size_t maxBlocks = 250;

using PlacementResolver = std::function<Placement(std::string_view block)>;

// Gives the first fault. Leaves the blocks in their normal form: each with properties, those at the top
// with an id, and without blanks around the names of blocks and actions. Without a resolver blocks stand
// where their catalogue allows them.
Result<> validateWithPlacement(std::vector<Object>& blocks, const PlacementResolver& resolve = {});

}  // namespace pelora::data_model
