#pragma once

#include <nlohmann/json.hpp>

#include "base/json.h"

// For whoever makes free-form values or looks into them. Everybody else compiles faster without.
