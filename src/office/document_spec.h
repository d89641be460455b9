#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// What documents look like from which the service's page makes files.
namespace pelora::office {

struct OfficeArtifactKind {
  std::string_view toolName, kind, extension, mimeType;
  std::string_view specKey;  // under which a description has the parts of the document
};

// In the order of the tools.
inline constexpr OfficeArtifactKind officeArtifactKinds[] = {
    {"create_word_document", "word", ".docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
     "sections"},
    {"create_spreadsheet", "spreadsheet", ".xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
     "sheets"},
    {"create_presentation", "presentation", ".pptx",
     "application/vnd.openxmlformats-officedocument.presentationml.presentation", "slides"},
};

// The errors are for the agent that has written it, and tell where: "spec.slides[2].body must contain at most 8 items".
Result<> validateOfficeArtifactFilename(std::string_view name, std::string_view extension);
Result<> validateOfficeArtifactSpec(const OfficeArtifactKind& kind, const json::Raw& spec);

}  // namespace pelora::office
