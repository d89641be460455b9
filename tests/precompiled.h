#pragma once

// What nearly every test includes; compiled once.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "bridge/precompiled.h"
