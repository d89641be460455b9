#pragma once

#include <string>
#include <vector>

#include "base/files.h"
#include "base/json.h"

namespace pelora::agents {

// A picture that came with a request.
struct ChatImage {
  std::string name, contentType, data;  // in Base64
  bool historical = false;              // of an earlier message

  void members(auto&& json) {
    json("Name", name);
    json("ContentType", contentType);
    json("Data", data);
    json("Historical", historical, json::OmitEmpty);
  }
};

// Writes them as files that agents can open. Not for the folder in which the agent works: it may commit what lies
// there.
Result<std::vector<fs::path>> writeImages(const fs::path& folder, const std::vector<ChatImage>& images);

}  // namespace pelora::agents
