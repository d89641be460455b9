#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::wiki {

// A vector's direction in one byte for each dimension: a quarter of the room and of the time to read,
// for a ranking that is practically the same.
std::string packVector(const std::vector<float>& vector);

// How near the directions of two packed vectors are: 1 when equal, 0 when unrelated or of different
// models.
float similarity(std::string_view a, std::string_view b);

}  // namespace pelora::wiki
