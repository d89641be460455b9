#pragma once

// What nearly every source above the bridge includes; compiled once.
#include "base/precompiled.h"
#include "bridge/bridge.h"
#include "bridge/room.h"
#include "http/message.h"
