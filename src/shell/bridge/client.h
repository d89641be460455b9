#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/context.h"
#include "base/json_value.h"

// How the shell finds the bridge and talks to it. Every call reads the bridge's configuration file
// anew; the shell never writes it.
namespace pelora::shell {

Result<json::Value> readBridgeConfig();

// Members of the configuration; empty or 0 when they are missing or of another type.
std::string textMember(const json::Value& config, const char* name);
std::uint64_t numberMember(const json::Value& config, const char* name);

// The port that it names, unless nobody or another user's program listens there.
Result<std::uint16_t> portOf(const json::Value& config);

// The port on which the bridge answers by its name.
Result<std::uint16_t> findActiveBridgePort(const Context& context);

// Whether a bridge answers there that has been updated since it was started. It lacks what pages ask for by now.
bool isEarlierRelease(const Context& context, std::uint16_t port);

// Whether agents work on the user's repositories now.
bool hasWorkingAgents(const Context& context);

// Posts `body` to a route and gives the answer's JSON text whatever its status is. For routes that
// answer at once: 3 s of silence end the call.
Result<std::string> postJSONRaw(const Context& context, std::uint16_t port, std::string_view route,
                                const std::string& body);

// The same for routes that want a bearer token and may take their time. Only a success is an answer.
Result<std::string> postBridgeJSON(const Context& context, std::uint16_t port, std::string_view route,
                                   const std::string& body, const std::string& token);

}  // namespace pelora::shell
