#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// What documents look like from which the service's page makes files.
namespace pelora::office {

struct OfficeArtifactKind {
  std::string_view toolName, kind, extension, mimeType;
  std::string_view description;  // of the tool
  std::string_view specKey;      // under which a document has its parts
  std::size_t mostParts;
  std::string_view partsSchema;
  bool hasTitle = true;
};

// In the order of the tools.
extern const OfficeArtifactKind officeArtifactKinds[3];

// The errors are for the agent that has written it, and tell where: "spec.slides[2].body must contain at most 8 items".
Result<> validateOfficeArtifactFilename(std::string_view name, std::string_view extension);
Result<> validateOfficeArtifactSpec(const OfficeArtifactKind& kind, const json::Raw& spec);

}  // namespace pelora::office
