#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "bridge/configuration.h"

namespace pelora::models {

// What a model server computes with: "cpu", "cuda", "metal" or "vulkan".
inline constexpr std::string_view probedEngine = "cpu";  // what "auto" stands for on this system

std::string engineFromString(std::string_view text);  // "auto" when it names none
std::string resolvedEngine(const Config& config);     // what a server would use now

inline constexpr ErrorKind binaryNotFound{"engine binary not found"};

// A program that serves models. Each engine may have a build of its own, in a folder of its name.
struct ServerProgram {
  std::string name;
  std::vector<fs::path> folders;
  std::string remedy;  // for the user when it is missing

  // Falls back to the build for the processor, then to whatever is found. The error is binaryNotFound.
  Result<fs::path> path(std::string_view engine) const;
};
ServerProgram llamaServer();
ServerProgram whisperServer();

std::vector<std::string> availableEngines();

std::uint64_t totalMemoryBytes();  // 0 when the system can't tell

// How many tokens a model's server keeps in mind: `configured` within bounds, or what fits this machine.
int chooseContextSize(std::int64_t modelBytes, int configured, std::uint64_t memory = totalMemoryBytes());

// The most that a language model has been trained for, beyond which no server goes; 0 when its file doesn't tell.
int trainedContextSize(const fs::path& model);

}  // namespace pelora::models
