#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/context.h"
#include "bridge/generations.h"

// What those who watch a turn of an agent's program are told beside its answer.
namespace pelora::agents {

// How far it is.
void recordStatus(Generation& generation, std::string_view message);

inline constexpr std::string_view noResponse = "The assistant did not return a response. Please try again.";
inline constexpr std::string_view brokenOff = "The assistant's answer broke off before its end. Please try again.";

// What the user is told about a turn that brought no answer; empty when it did, or when it was taken back. `stalled`
// tells that the agent was ended for its silence.
std::string_view chatRunOutcome(const Context& turn, bool stalled, std::string_view answer);

// How the same turn went, in a word for the log: "success", "error", "stalled", "timed_out" or "cancelled".
std::string_view chatRunResult(const Context& turn, bool stalled, bool failed);

// The event for it. `code` and `hint` are those of a CLIError.
std::string chatErrorFrameDetailed(std::string_view message, std::string_view code, std::string_view hint,
                                   std::string_view detail);

// What an agent said of its failure, with how it ended.
std::string chatErrorDetail(std::string_view said, const std::optional<Error>& error);

}  // namespace pelora::agents
