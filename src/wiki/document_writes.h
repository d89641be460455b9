#pragma once

#include <optional>
#include <string>

#include "bridge/bridge.h"

// Documents written on this machine. They go to the cloud first; the offline copy then takes the same
// values, so that reading one back is right before the next synchronisation.
namespace pelora::wiki {

struct NewDocument {
  std::string title, markdown;
  std::int64_t spaceID = 0;  // 0: none
};

// The number that the service gave it.
Result<std::int64_t> createDocument(Bridge& bridge, const Context& context, const NewDocument& document);

// Changes only what is given.
Result<> updateDocument(Bridge& bridge, const Context& context, std::int64_t id,
                        const std::optional<std::string>& title, const std::optional<std::string>& markdown);

}  // namespace pelora::wiki
