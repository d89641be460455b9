#pragma once

#include <string>
#include <string_view>

// What agents and models say, as it may leave this machine: whole characters, and neither secrets nor places of its
// files. Cleaning a text twice changes nothing.
namespace pelora::remote {

std::string sanitiseRemoteRunOutput(std::string_view text);        // at most 3500 bytes
std::string sanitiseRemoteAssistantOutput(std::string_view text);  // at most 16,000

// Why something has failed, for logs and lists: on one line, at most 240 bytes.
std::string sanitiseRemoteFailure(std::string_view text);

}  // namespace pelora::remote
