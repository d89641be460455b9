#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Command lines as a shell reads them.
namespace pelora {

bool isShell(std::string_view program);  // "bash", "/bin/zsh"

// What `/bin/bash -lc '…'` runs. None for a command that is more than that, or something else.
std::optional<std::string> withoutShell(std::string_view command);
std::optional<std::string> withoutShell(const std::vector<std::string>& words);

}  // namespace pelora
