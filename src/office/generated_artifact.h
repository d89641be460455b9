#pragma once

#include <optional>

#include "office/document_spec.h"

namespace pelora::office {

inline constexpr std::string_view acknowledgement =
    "Artifact prepared. Pelora will generate, validate, and attach the downloadable file to this conversation.";

// A document as the service's page gets it, to make the file.
struct OfficeArtifact {
  std::string clientArtifactID, kind, name;
  std::string status;  // "pending", "complete" or "failed"
  json::Raw spec;
  std::optional<std::string> contentType;

  void members(auto&& json) {
    json("ClientArtifactID", clientArtifactID);
    json("Kind", kind);
    json("Name", name);
    json("Status", status);
    json("Spec", spec);
    json("ContentType", contentType);
  }
};

// What a tool's result holds for the page beside the text for the model.
struct GeneratedArtifact {
  bool generatedArtifact = false;
  OfficeArtifact artifact;
  std::string ack;

  void members(auto&& json) {
    json("generatedArtifact", generatedArtifact);
    json("artifact", artifact);
    json("ack", ack);
  }
};

}  // namespace pelora::office
