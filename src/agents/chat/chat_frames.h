#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/context.h"
#include "bridge/generations.h"

// Status and errors for those who watch a turn of an agent's program.
namespace pelora::agents {

// "Codex is working - 30 seconds elapsed"
void recordStatus(Generation& generation, std::string_view message);

inline constexpr std::string_view noResponse = "The assistant did not return a response. Please try again.";
inline constexpr std::string_view brokenOff = "The assistant's answer broke off before its end. Please try again.";

// The message for a turn without an answer; empty when there is one, or the turn was cancelled. `stalled`: it was ended
// because the agent was silent.
std::string_view chatRunOutcome(const Context& turn, bool stalled, std::string_view answer);

// How the same turn went, in a word for the log: "success", "error", "stalled", "timed_out" or "cancelled".
std::string_view chatRunResult(const Context& turn, bool stalled, bool failed);

// The event for it. `code` and `hint` are those of a CLIError.
std::string chatErrorFrameDetailed(std::string_view message, std::string_view code, std::string_view hint,
                                   std::string_view detail);

// What an agent said of its failure, with how it ended.
std::string chatErrorDetail(std::string_view said, const std::optional<Error>& error);

}  // namespace pelora::agents
